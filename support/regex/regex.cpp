#include "support/regex/regex.h"

#include "support/regex/parser.h"

namespace quillmere::regex {

std::optional<Flags> parse_flags(std::string_view letters) {
    constexpr std::string_view known = "gimsuydv";  // in the order of the bits
    Flags flags = 0;
    for (const char letter : letters) {
        const std::size_t bit = known.find(letter);
        if (bit == known.npos || flags >> bit & 1) return std::nullopt;
        flags |= 1 << bit;
    }
    if (flags & unicode && flags & unicode_sets) return std::nullopt;
    return flags;
}

std::optional<Error> check(std::string_view pattern, Flags flags) {
    auto tree = Parser(pattern, flags, false).parse();
    if (tree) return std::nullopt;
    return std::move(tree.error());
}

}
