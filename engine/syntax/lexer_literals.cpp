// Numbers, strings, templates and regular expressions.

#include <charconv>
#include <cmath>
#include <cstdlib>

#include "engine/syntax/lexer.h"
#include "support/ascii.h"
#include "support/utf.h"

namespace quor::syntax {

namespace utf = quillmere::utf;

namespace {

using quillmere::digit_value;
using quillmere::is_digit;

/// Whether the ASCII character may stand in a name.
bool is_in_name(char c) { return digit_value(c) < 36 || c == '$' || c == '_'; }

/// The number that digits of a radix 2, 8 or 16 stand for, rounded once.
double power_of_two_value(std::string_view digits, int radix) {
    const int bits = radix == 16 ? 4 : radix == 8 ? 3 : 1;
    std::uint64_t value = 0;
    int exponent = 0;
    for (const char c : digits) {
        const std::uint64_t digit = digit_value(c);
        if (value >> (64 - bits) == 0) {
            value = value << bits | digit;
        } else {
            exponent += bits;
            value |= digit != 0;  // below the rounded part: only whether anything is there counts
        }
    }
    return std::ldexp(static_cast<double>(value), exponent);
}

double decimal_value(std::string_view text) {
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error == std::errc::result_out_of_range) return std::strtod(std::string(text).c_str(), nullptr);
    return value;
}

/// Reads digits with separators between them; answers whether the separators stand right.
bool read_digits(const char*& position, int radix, std::string* without_separators) {
    const char* start = position;
    for (;; ++position) {
        if (digit_value(*position) < radix) {
            if (without_separators) *without_separators += *position;
        } else if (*position != '_') {
            return true;
        } else if (position == start || position[-1] == '_' || digit_value(position[1]) >= radix) {
            return false;
        }
    }
}

constexpr const char* misplaced_separator = "A separator `_` stands only between two digits";

}

Token Lexer::read_number() {
    const char *start = position_, *p = start;
    const auto finish = [&](double value) {
        position_ = p;
        current.number = value;
        if (is_in_name(*p) || *p == '\\') { return invalid("A name cannot follow a number directly", p, p + 1); }
        return Token::Number;
    };
    if (*p == '0') {
        switch (p[1] | 0x20) {
            case 'x': return read_radix_number(16);
            case 'o': return read_radix_number(8);
            case 'b': return read_radix_number(2);
        }
        if (p[1] == '_') return invalid(misplaced_separator, p + 1, p + 2);
        if (is_digit(p[1])) {
            current.legacy_octal = true;
            bool octal = true;
            while (is_digit(*p)) octal &= *p++ < '8';
            if (octal) return finish(power_of_two_value({start, p}, 8));
            p = start;
        }
    }
    double small = 0;
    while (is_digit(*p)) small = small * 10 + (*p++ - '0');
    if (*p != '.' && (*p | 0x20) != 'e' && *p != '_' && *p != 'n' && p - start <= 15) return finish(small);

    std::string digits;
    bool separated = false;
    const auto read = [&] {
        const char* from = p;
        while (is_digit(*p)) ++p;
        if (*p != '_') return digits.append(from, p), true;
        p = from, separated = true;
        return read_digits(p, 10, &digits);
    };
    p = start;
    if (!read()) return invalid(misplaced_separator, p, p + 1);
    if (separated && current.legacy_octal) return invalid(misplaced_separator, start, p);
    if (*p == 'n' && !current.legacy_octal) {
        ++p;
        const Token token = finish(0);
        if (token == Token::Invalid) return token;
        current.name = names_.intern(digits);
        current.radix = 10;
        return Token::BigInt;
    }
    if (*p == '.') {
        digits += *p++;
        if (!read()) return invalid(misplaced_separator, p, p + 1);
    }
    if ((*p | 0x20) == 'e') {
        digits += *p++;
        if (*p == '+')
            ++p;
        else if (*p == '-')
            digits += *p++;
        if (!is_digit(*p)) return invalid("The exponent has no digits", p, p + 1);
        if (!read()) return invalid(misplaced_separator, p, p + 1);
    }
    return finish(decimal_value(digits));
}

Token Lexer::read_radix_number(int radix) {
    const char* p = position_ + 2;
    std::string digits;
    if (!read_digits(p, radix, &digits)) return invalid(misplaced_separator, p, p + 1);
    if (digits.empty()) return invalid("The number has no digits", position_, p);
    const bool big = *p == 'n';
    position_ = p += big;
    if (is_in_name(*p) || *p == '\\') { return invalid("A name cannot follow a number directly", p, p + 1); }
    if (!big) return current.number = power_of_two_value(digits, radix), Token::Number;
    current.name = names_.intern(digits);
    current.radix = radix;
    return Token::BigInt;
}

Token Lexer::read_string(char quote) {
    const char* start = position_;
    const char* p = start + 1;
    while (*p != quote && *p != '\\' && *p != '\n' && *p != '\r' && *p != '\0') ++p;
    if (*p == quote) {
        position_ = p + 1;
        current.name = names_.intern({start + 1, p});
        return Token::String;
    }
    std::string text(start + 1, p);
    position_ = p;
    while (*position_ != quote) {
        const char c = *position_;
        if (c == '\n' || c == '\r' || (c == '\0' && position_ >= end())) {
            return invalid("The string is not closed", start, position_);
        }
        if (c == '\\') {
            const char* escape = position_++;
            current.escaped = true;
            if (const char* problem = read_escape(text, false)) return invalid(problem, escape, position_);
        } else {
            const char* from = position_++;
            while (*position_ != quote && *position_ != '\\' && *position_ != '\n' && *position_ != '\r' &&
                   *position_ != '\0') {
                ++position_;
            }
            utf::append_text(text, {from, position_});
        }
    }
    ++position_;
    current.name = names_.intern(text);
    return Token::String;
}

/// `position_` is behind `\u`.
const char* Lexer::read_unicode_escape(char32_t& point) {
    point = 0;
    if (*position_ == '{') {
        const char* start = ++position_;
        for (; digit_value(*position_) < 16; ++position_) {
            point = point * 16 + digit_value(*position_);
            if (point > 0x10FFFF) return "The code point is above 0x10FFFF";
        }
        if (position_ == start || *position_ != '}') return "Invalid Unicode escape sequence";
        ++position_;
        return nullptr;
    }
    for (int i = 0; i < 4; ++i, ++position_) {
        if (digit_value(*position_) >= 16) return "Invalid Unicode escape sequence";
        point = point * 16 + digit_value(*position_);
    }
    return nullptr;
}

const char* Lexer::read_escape(std::string& text, bool in_template) {
    const char* start = position_;
    if (start >= end()) return nullptr;  // the caller reports the missing quote
    const char32_t c = code_point(position_);
    switch (c) {
        case 'n': text += '\n'; return nullptr;
        case 't': text += '\t'; return nullptr;
        case 'r': text += '\r'; return nullptr;
        case 'b': text += '\b'; return nullptr;
        case 'f': text += '\f'; return nullptr;
        case 'v': text += '\v'; return nullptr;
        case '\r': position_ += *position_ == '\n'; return nullptr;
        case '\n':
        case 0x2028:
        case 0x2029: return nullptr;
        case 'x': {
            const int high = digit_value(position_[0]), low = high < 16 ? digit_value(position_[1]) : 16;
            if (low >= 16) return "Invalid hexadecimal escape sequence";
            position_ += 2;
            utf::append(text, high * 16 + low);
            return nullptr;
        }
        case 'u': {
            char32_t point;
            if (const char* problem = read_unicode_escape(point)) return problem;
            if (point < 0x10000) {
                utf::append_unit(text, static_cast<char16_t>(point));
            } else {
                utf::append(text, point);
            }
            return nullptr;
        }
    }
    if (c < '0' || c > '9') return utf::append_text(text, {start, position_}), nullptr;
    if (c == '0' && !is_digit(*position_)) return text += '\0', nullptr;
    if (in_template) return "Octal escape sequences are not allowed in templates";
    current.legacy_octal = true;
    if (c >= '8') return text += static_cast<char>(c), nullptr;
    char32_t value = c - '0';
    for (int more = c <= '3' ? 2 : 1; more > 0 && *position_ >= '0' && *position_ <= '7'; --more) {
        value = value * 8 + (*position_++ - '0');
    }
    utf::append(text, value);
    return nullptr;
}

Lexer::TemplateText Lexer::template_part() {
    TemplateText result{};
    std::string cooked, raw;
    const char* copied = position_;  // what lies before is in `raw` and `cooked`, if they are used
    bool plain = true;
    const auto copy = [&] {
        raw.append(copied, position_);
        utf::append_text(cooked, {copied, position_});
        plain = false;
    };
    for (;;) {
        const char c = *position_;
        if (c == '`' || (c == '$' && position_[1] == '{')) break;
        if (c == '\0' && position_ >= end()) {
            current.token =
                invalid("The template is not closed: \"`\" is missing", text_.data() + current.span.start, position_);
            result.last = true;
            return result;
        }
        if (c == '\r') {
            copy();
            position_ += position_[1] == '\n' ? 2 : 1;
            raw += '\n', cooked += '\n';
            copied = position_;
        } else if (c == '\\') {
            copy();
            const char* escape = position_++;
            const char* problem = read_escape(cooked, true);
            if (problem && !result.problem) result.problem = problem;
            for (; escape < position_; ++escape) {  // lines end in "\n" here too
                if (*escape != '\r')
                    raw += *escape;
                else if (escape[1] != '\n')
                    raw += '\n';
            }
            copied = position_;
        } else {
            ++position_;
        }
    }
    if (plain) {
        result.part.cooked = result.part.raw = names_.intern({copied, position_});
    } else {
        copy();
        result.part.raw = names_.intern(raw);
        result.part.cooked = result.problem ? NameId{no_name} : names_.intern(cooked);
    }
    result.last = *position_ == '`';
    position_ += result.last ? 1 : 2;
    current.span.end = offset(position_);
    return result;
}

Lexer::RegularExpression Lexer::regular_expression() {
    const char* start = text_.data() + current.span.start + 1;
    RegularExpression result;
    bool in_class = false;
    for (position_ = start; *position_ != '/' || in_class; ++position_) {
        if (*position_ == '\\' && position_ + 1 < end())
            ++position_;
        else if (*position_ == '[')
            in_class = true;
        else if (*position_ == ']')
            in_class = false;
        if (*position_ == '\n' || *position_ == '\r' || (*position_ == '\0' && position_ >= end()) ||
            (*position_ == '\xE2' && position_[1] == '\x80' && (position_[2] & '\xFE') == '\xA8')) {
            current.token = invalid("The regular expression is not closed: `/` is missing", start - 1, position_);
            return result;
        }
    }
    result.pattern = {start, position_++};
    start = position_;
    while (is_in_name(*position_)) ++position_;
    result.flags = {start, position_};
    if (*position_ == '\\') {
        current.token = invalid("Invalid regular expression flag", position_, position_ + 1);
        return result;
    }
    current.span.end = offset(position_);
    return result;
}

}
