#include "support/regex/regex.h"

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

}
