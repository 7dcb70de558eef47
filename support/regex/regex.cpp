#include "support/regex/regex.h"

#include "support/regex/code.h"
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

std::expected<Program, Error> compile(std::string_view pattern, Flags flags) {
    auto tree = Parser(pattern, flags, true).parse();
    if (!tree) return std::unexpected(std::move(tree.error()));
    Program program;
    program.code_ = generate(std::move(*tree), flags);
    if (!program.code_) return std::unexpected(Error{"Regular expression too large", 0});
    return program;
}

std::size_t Program::capture_count() const { return code_->captures; }

const std::vector<GroupName>& Program::names() const { return code_->names; }

std::size_t Program::size_in_bytes() const {
    std::size_t size = sizeof(Code) + code_->instructions.size() * (sizeof(Instruction) + sizeof(Place)) +
                       code_->tables.size() * sizeof(Table) + code_->masks.size() * 8 + code_->prefix.size();
    for (const auto& ranges : code_->sets) size += sizeof(ranges) + ranges.size() * sizeof(Range);
    return size;
}

}
