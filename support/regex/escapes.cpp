// What follows a backslash: 22.2.1 AtomEscape, CharacterEscape, CharacterClassEscape; group names.

#include <unicode/uchar.h>

#include <algorithm>

#include "support/ascii.h"
#include "support/regex/folding.h"
#include "support/regex/parser.h"
#include "support/regex/properties.h"
#include "support/utf.h"

namespace quillmere::regex {

namespace {

constexpr std::initializer_list<Range> digits = {{'0', '9'}};
constexpr std::initializer_list<Range> word_characters = {{'0', '9'}, {'A', 'Z'}, {'_', '_'}, {'a', 'z'}};
constexpr std::initializer_list<Range> white_space = {
    {9, 13},          {' ', ' '},       {0xA0, 0xA0},     {0x1680, 0x1680}, {0x2000, 0x200A},
    {0x2028, 0x2029}, {0x202F, 0x202F}, {0x205F, 0x205F}, {0x3000, 0x3000}, {0xFEFF, 0xFEFF}};

bool is_letter(char32_t character) { return (character | 32) >= 'a' && (character | 32) <= 'z'; }

}

Node Parser::parse_atom_escape() {
    const Byte* start = at_ - 1;
    if (at_ == end_) {
        fail("\\ at end of pattern", start);
        return {};
    }
    if (*at_ >= '1' && *at_ <= '9') {
        std::uint32_t group = 0;
        for (; is_digit(); ++at_) group = std::min(group * 10 + (*at_ - '0'), 100'000'000u);
        if (group <= all_groups_) {
            tree_.references.push_back({group});
            return back_reference(static_cast<std::uint32_t>(tree_.references.size() - 1));
        }
        if (points_) {
            fail("Invalid escape", start);
            return {};
        }
        at_ = start + 1;
    } else if (*at_ == 'k' && (points_ || has_names_)) {
        ++at_;
        const std::optional<std::string> name = take('<') ? parse_name() : std::nullopt;
        if (!name) {
            fail("Invalid named reference", start);
            return {};
        }
        const auto reference = static_cast<std::uint32_t>(tree_.references.size());
        tree_.references.emplace_back();
        named_references_.push_back({*name, start, reference});
        return back_reference(reference);
    } else if (std::optional<Contents> contents = parse_class_escape()) {
        return matching(std::move(*contents));
    }
    return character(parse_character_escape(false));
}

Node Parser::back_reference(std::uint32_t reference) {
    return {.kind = Node::Kind::BackReference, .ignore_case = has(ignore_case), .index = reference};
}

/// The character that the text behind a backslash stands for.
char32_t Parser::parse_character_escape(bool in_class) {
    const Byte* start = at_ - 1;
    const auto refuse = [&] {
        fail("Invalid escape", start);
        return char32_t{0};
    };
    if (at_ == end_) {
        fail("\\ at end of pattern", start);
        return 0;
    }
    switch (const char32_t character = next()) {
        case 't': return '\t';
        case 'n': return '\n';
        case 'v': return '\v';
        case 'f': return '\f';
        case 'r': return '\r';
        case 'c':
            if (at_ != end_ && (is_letter(*at_) || (in_class && !points_ && (is_digit() || is('_'))))) {
                return *at_++ & 31;
            }
            if (points_) return refuse();
            --at_;
            return '\\';
        case 'x': {
            if (const auto value = parse_hex(2)) return *value;
            return points_ ? refuse() : 'x';
        }
        case 'u': return parse_unicode_escape();
        case '0':
        case '1':
        case '2':
        case '3':
        case '4':
        case '5':
        case '6':
        case '7': {
            if (character == '0' && !is_digit()) return 0;
            if (points_) return refuse();
            char32_t value = character - '0';
            for (int i = 0; i < 2 && is_digit() && *at_ < '8' && value * 8 <= 0377; ++i) {
                value = value * 8 + (*at_++ - '0');
            }
            return value;
        }
        default: {
            if (!points_) return character == 'k' && has_names_ ? refuse() : character;
            const auto among = [&](std::string_view characters) {
                return character < 0x80 && characters.contains(static_cast<char>(character));
            };
            if (among("^$\\.*+?()[]{}|/") || (in_class && character == '-')) return character;
            if (in_class && has(unicode_sets) && among("&!#%,:;<=>@`~")) return character;
            return refuse();
        }
    }
}

/// What follows "\u". Two escapes that make a surrogate pair are one character with the flags u and v.
char32_t Parser::parse_unicode_escape() {
    const Byte* start = at_ - 2;
    if (points_ && take('{')) {
        char32_t value = 0;
        const Byte* first = at_;
        while (at_ != end_ && !is('}')) {
            const auto digit = parse_hex(1);
            value = digit ? value * 16 + *digit : 0x110000;
            if (value > 0x10FFFF) break;
        }
        if (value <= 0x10FFFF && at_ != first && take('}')) return value;
    } else if (const auto lead = parse_hex(4)) {
        if (!points_ || !utf::is_lead_surrogate(*lead) || !is("\\u")) return *lead;
        const Byte* behind = at_;
        at_ += 2;
        const auto trail = parse_hex(4);
        if (trail && utf::is_trail_surrogate(*trail)) return utf::join_surrogates(*lead, *trail);
        at_ = behind;
        return *lead;
    } else if (!points_) {
        return 'u';
    }
    fail("Invalid Unicode escape", start);
    return 0;
}

/// Exactly `count` hexadecimal digits, or nothing is taken.
std::optional<char32_t> Parser::parse_hex(int count) {
    if (end_ - at_ < count) return std::nullopt;
    char32_t value = 0;
    for (int i = 0; i < count; ++i) {
        const int digit = digit_value(static_cast<char>(at_[i]));
        if (digit >= 16) return std::nullopt;
        value = value * 16 + digit;
    }
    at_ += count;
    return value;
}

/// d, D, s, S, w, W and, with the flags u and v, p{...} and P{...}.
std::optional<Parser::Contents> Parser::parse_class_escape() {
    if (at_ == end_) return std::nullopt;
    const char letter = static_cast<char>(*at_);
    CodePoints points;
    switch (letter | 32) {
        case 'd': points = digits; break;
        case 's': points = white_space; break;
        case 'w':
            points = word_characters;
            if (points_ && has(ignore_case) && !has(unicode_sets)) points = close_over(std::move(points), true);
            break;
        case 'p':
            if (!points_) return std::nullopt;
            ++at_;
            return parse_property();
        default: return std::nullopt;
    }
    ++at_;
    Contents contents = of_points(std::move(points));
    if (!(letter & 32)) contents.points = complement(contents.points);
    return contents;
}

/// What follows "\p" or "\P".
Parser::Contents Parser::parse_property() {
    const Byte* start = at_ - 2;
    const bool negative = at_[-1] == 'P';
    const auto is_name_character = [](char c) {
        return is_letter(static_cast<Byte>(c)) || (c >= '0' && c <= '9') || c == '_';
    };
    const auto word = [&] {
        const std::string_view text = rest();
        const auto end = std::ranges::find_if_not(text, is_name_character);
        at_ += end - text.begin();
        return std::string_view(text.begin(), end);
    };
    std::optional<Property> property;
    if (take('{')) {
        const std::string_view name = word();
        std::optional<std::string_view> value;
        if (take('=')) value = word();
        if (take('}')) property = find_property(name, value, has(unicode_sets), contents_);
    }
    if (!property || (negative && property->of_strings)) {
        fail("Invalid property name", start);
        return {};
    }
    Contents contents = of_points(std::move(property->points));
    if (negative) contents.points = complement(contents.points);
    contents.strings = std::move(property->strings);
    contents.may_have_strings = property->of_strings;
    std::ranges::sort(contents.strings);
    return contents;
}

/// What follows "<" in "(?<name>" and "\k<name>".
std::optional<std::string> Parser::parse_name() {
    std::string name;
    while (!take('>')) {
        const auto character = parse_name_character(name.empty());
        if (!character) return std::nullopt;
        utf::append(name, *character);
    }
    return name.empty() ? std::nullopt : std::optional(std::move(name));
}

/// RegExpIdentifierStart or RegExpIdentifierPart: code points also without the flag u.
std::optional<char32_t> Parser::parse_name_character(bool first) {
    if (at_ == end_) return std::nullopt;
    char32_t character = next_character(at_, true);
    if (character == '\\') {
        if (!take('u')) return std::nullopt;
        if (take('{')) {
            character = 0;
            const Byte* digits = at_;
            while (const auto digit = parse_hex(1)) {
                if ((character = character * 16 + *digit) > 0x10FFFF) return std::nullopt;
            }
            if (at_ == digits || !take('}')) return std::nullopt;
        } else {
            const auto unit = parse_hex(4);
            if (!unit) return std::nullopt;
            character = *unit;
            if (utf::is_lead_surrogate(*unit) && take("\\u")) {
                const auto trail = parse_hex(4);
                if (!trail || !utf::is_trail_surrogate(*trail)) return std::nullopt;
                character = utf::join_surrogates(*unit, *trail);
            }
        }
    }
    const auto point = static_cast<UChar32>(character);
    const bool joiner = character == 0x200C || character == 0x200D;
    const bool valid =
        character == '$' || character == '_' ||
        (first ? u_hasBinaryProperty(point, UCHAR_ID_START) : joiner || u_hasBinaryProperty(point, UCHAR_ID_CONTINUE));
    return valid ? std::optional(character) : std::nullopt;
}

}
