#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere {

struct PatternToken {
    enum Type : std::uint8_t {
        Open,
        Close,
        Regexp,
        Name,
        Char,
        EscapedChar,
        OtherModifier,
        Asterisk,
        End,
        InvalidChar
    };

    Type type;
    std::size_t index;       // of its first byte
    std::string_view value;  // without the marks that make it this type: a name has no ":"
};

std::string_view name_of(PatternToken::Type type);

/// Takes a pattern apart. What fits no token is an error or, when `lenient`, an `InvalidChar`.
std::expected<std::vector<PatternToken>, std::string> tokenize_pattern(std::string_view pattern, bool lenient);

/// Whether the text begins with a character that may stand in a group's name, or begin one.
bool starts_with_name_character(std::string_view text, bool first);

}
