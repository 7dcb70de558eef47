#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere {

/// What differs between the components of a URL: a segment ends at the delimiter, and a group takes the prefix with it.
struct PatternSyntax {
    std::string_view delimiter, prefix;
};
inline constexpr PatternSyntax plain_syntax = {"", ""}, hostname_syntax = {".", ""}, pathname_syntax = {"/", "/"};

/// Appends the canonical form of a piece of a component. Answers an empty text, or what is wrong with the piece.
using Canonicalize = std::string_view (*)(std::string& result, std::string_view piece);

struct PatternPart {
    enum Type : std::uint8_t { FixedText, Regexp, SegmentWildcard, FullWildcard };

    Type type = FixedText;
    std::string value;     // fixed text or a regular expression
    std::string modifier;  // "", "?", "*" or "+"
    std::string name, prefix, suffix;
};

std::expected<std::vector<PatternPart>, std::string> parse_pattern(std::string_view pattern, PatternSyntax syntax,
                                                                   Canonicalize canonicalize);

/// The regular expression of the parts; each part with a name has one group in it.
std::string to_regexp(const std::vector<PatternPart>& parts, PatternSyntax syntax);

/// The shortest pattern with the same meaning.
std::string to_pattern(const std::vector<PatternPart>& parts, PatternSyntax syntax);

/// The text as a pattern that matches just it.
std::string escape_pattern(std::string_view text);

}
