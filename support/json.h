#pragma once

// JSON text: a reader that hands what it finds to a builder, a small document type, and a writer.
// All texts are WTF-8 (see utf.h), so an escaped lone surrogate survives.

#include <bit>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "support/ascii.h"
#include "support/utf.h"
#include "support/vector_instructions.h"

namespace quillmere {

/// Why a text is no JSON, and where: the offset of the byte at which reading ended.
struct JsonError {
    std::string_view description;  // empty: the builder refused to go on
    std::size_t position = 0;
};

/// The whole message: the description, line and column, and the surroundings with a mark below the position.
std::string describe(const JsonError& error, std::string_view text);

/// Reads one JSON value without native recursion. The builder has these members:
///
///     bool begin_object();
///     bool begin_array();                    // false ends the reading, for instance when nesting too deeply
///     void key(std::string_view name);       // the next value belongs to this key
///     void end_object();
///     void end_array();
///     void string(std::string_view text);    // like a key's name: good until the builder returns
///     void integer(std::int64_t value);      // between -(2^53-1) and 2^53-1, never minus zero
///     void number(double value);             // any other number
///     void boolean(bool value);
///     void null();
///
/// Strings without escapes are views into the text.
template <class Builder>
class JsonReader {
public:
    JsonReader(std::string_view text, Builder& builder)
        : start_(text.data()), at_(start_), end_(start_ + text.size()), builder_(builder) {}

    /// False: `error()` tells why. The builder then has seen a part of the text.
    bool read();
    const JsonError& error() const { return error_; }

private:
    bool fail(std::string_view description) {
        error_ = {at_ == end_ ? "EOF while parsing" : description, static_cast<std::size_t>(at_ - start_)};
        return false;
    }
    /// The next character that is not white space, not yet taken; 0 at the end.
    char peek() {
        while (at_ != end_ && static_cast<unsigned char>(*at_) <= ' ') {
            if (*at_ != ' ' && *at_ != '\n' && *at_ != '\r' && *at_ != '\t') break;
            ++at_;
        }
        return at_ == end_ ? '\0' : *at_;
    }
    bool open(char bracket);
    void close();
    bool read_scalar(char first);
    bool read_literal(std::string_view word);
    bool read_number();
    bool read_key();
    bool read_string(std::string_view& text);
    bool read_escape();
    bool skip_plain_text();

    const char *start_, *at_, *end_;
    Builder& builder_;
    std::string open_;       // the closing brackets that are still to come, innermost last
    std::string unescaped_;  // the last string that had escapes
    JsonError error_;
};

template <class Builder>
bool JsonReader<Builder>::read() {
    while (true) {
        const char first = peek();
        if (first == '{' || first == '[') {
            if (!open(first)) return false;
            if (peek() != open_.back()) {
                if (first == '{' && !read_key()) return false;
                continue;
            }
        } else if (!read_scalar(first)) {
            return false;
        }
        // Behind a value, or in front of the closing bracket of an empty object or array.
        while (!open_.empty() && peek() == open_.back()) close();
        if (open_.empty()) {
            return peek(), at_ == end_ || fail("JSON has non-whitespace trailing characters after the value");
        }
        const bool in_object = open_.back() == '}';
        if (peek() != ',') {
            return fail(in_object ? "Expected this character to be either a ',' or a '}' while parsing"
                                  : "Expected this character to be either a ',' or a ']' while parsing");
        }
        ++at_;
        if (peek() == open_.back()) return fail("JSON has a comma after the last value in an array or object");
        if (in_object && !read_key()) return false;
    }
}

template <class Builder>
bool JsonReader<Builder>::open(char bracket) {
    if (!(bracket == '{' ? builder_.begin_object() : builder_.begin_array())) {
        error_.position = static_cast<std::size_t>(at_ - start_);
        return false;
    }
    open_ += bracket == '{' ? '}' : ']';
    ++at_;
    return true;
}

template <class Builder>
void JsonReader<Builder>::close() {
    open_.back() == '}' ? builder_.end_object() : builder_.end_array();
    open_.pop_back();
    ++at_;
}

template <class Builder>
bool JsonReader<Builder>::read_scalar(char first) {
    switch (first) {
        case '"':
            if (std::string_view text; read_string(text)) return builder_.string(text), true;
            return false;
        case 't': return read_literal("true") && (builder_.boolean(true), true);
        case 'f': return read_literal("false") && (builder_.boolean(false), true);
        case 'n': return read_literal("null") && (builder_.null(), true);
        default:
            if (first == '-' || (first >= '0' && first <= '9')) return read_number();
            return fail("Invalid JSON value");
    }
}

template <class Builder>
bool JsonReader<Builder>::read_literal(std::string_view word) {
    for (const char letter : word) {
        if (at_ == end_ || *at_ != letter) return fail("Invalid literal (`true`, `false`, or a `null`) while parsing");
        ++at_;
    }
    return true;
}

template <class Builder>
bool JsonReader<Builder>::read_number() {
    const char* const first = at_;
    const bool negative = *at_ == '-';
    at_ += negative;
    const char* const digits = at_;
    std::uint64_t value = 0;  // exact for up to 19 digits
    const auto skip_digits = [&] {
        const char* const from = at_;
        for (; at_ != end_ && *at_ >= '0' && *at_ <= '9'; ++at_) value = value * 10 + static_cast<unsigned>(*at_ - '0');
        return at_ != from;
    };
    if (!skip_digits()) return fail("Invalid number");
    if (*digits == '0' && at_ - digits > 1) return at_ = digits + 1, fail("Invalid number");
    const bool fraction = at_ != end_ && *at_ == '.';
    if (!fraction && (at_ == end_ || (*at_ | 0x20) != 'e') && at_ - digits <= 15 && (value || !negative)) {
        const auto integer = static_cast<std::int64_t>(value);
        return builder_.integer(negative ? -integer : integer), true;
    }
    if (fraction && (++at_, !skip_digits())) return fail("Invalid number");
    if (at_ != end_ && (*at_ | 0x20) == 'e') {
        ++at_;
        if (at_ != end_ && (*at_ == '+' || *at_ == '-')) ++at_;
        if (!skip_digits()) return fail("Invalid number");
    }
    double number = 0;
    if (std::from_chars(first, at_, number).ec != std::errc()) {  // too large or too small
        number = std::strtod(std::string(first, at_).c_str(), nullptr);
        if (std::isinf(number)) return at_ = first, fail("Float number must be finite, not be Infinity or NaN");
    }
    if (std::abs(number) < 0x1p53 && number == std::trunc(number) && (number != 0 || !std::signbit(number))) {
        return builder_.integer(static_cast<std::int64_t>(number)), true;
    }
    return builder_.number(number), true;
}

template <class Builder>
bool JsonReader<Builder>::read_key() {
    if (peek() != '"') return fail("Expected this character to be '\"' or '}'");
    std::string_view name;
    if (!read_string(name)) return false;
    builder_.key(name);
    if (peek() != ':') return fail("Expected this character to be a ':' while parsing");
    ++at_;
    return true;
}

/// Moves to the next quote or backslash.
template <class Builder>
bool JsonReader<Builder>::skip_plain_text() {
    while (end_ - at_ >= 16) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at_));
        const __m128i control = _mm_cmpeq_epi8(_mm_min_epu8(bytes, _mm_set1_epi8(0x1F)), bytes);
        const __m128i special =
            _mm_or_si128(_mm_cmpeq_epi8(bytes, _mm_set1_epi8('"')), _mm_cmpeq_epi8(bytes, _mm_set1_epi8('\\')));
        if (const int found = _mm_movemask_epi8(_mm_or_si128(control, special))) {
            at_ += std::countr_zero(static_cast<unsigned>(found));
            break;
        }
        at_ += 16;
    }
    while (at_ != end_ && *at_ != '"' && *at_ != '\\' && static_cast<unsigned char>(*at_) >= ' ') ++at_;
    if (at_ != end_ && static_cast<unsigned char>(*at_) >= ' ') return true;
    return fail("Control character found while parsing a string");
}

template <class Builder>
bool JsonReader<Builder>::read_string(std::string_view& text) {
    const char* plain = ++at_;
    if (!skip_plain_text()) return false;
    if (*at_ == '"') {
        text = {plain, at_++};
        return true;
    }
    unescaped_.assign(plain, at_);
    while (*at_ == '\\') {
        if (!read_escape()) return false;
        plain = at_;
        if (!skip_plain_text()) return false;
        utf::append_text(unescaped_, {plain, at_});
    }
    ++at_;
    text = unescaped_;
    return true;
}

template <class Builder>
bool JsonReader<Builder>::read_escape() {
    if (++at_ == end_) return fail("");
    constexpr std::string_view letters = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
    if (const std::size_t index = letters.find(*at_); index != letters.npos) {
        unescaped_ += meanings[index];
        ++at_;
        return true;
    }
    if (*at_ != 'u') return fail("Invalid escape chars");
    ++at_;
    int unit = 0;
    for (int i = 0; i < 4; ++i, ++at_) {
        const int digit = at_ == end_ ? 16 : digit_value(*at_);
        if (digit >= 16) return fail("Invalid escape chars");
        unit = unit * 16 + digit;
    }
    utf::append_unit(unescaped_, static_cast<char16_t>(unit));
    return true;
}

/// A JSON value as plain data, for configuration and for what passes between native code and embedded sources.
struct JsonValue {
    using Array = std::vector<JsonValue>;
    using Object =
        std::vector<std::pair<std::string, JsonValue>>;  // in the order of the text; a repeated key stays twice
    using Any = std::variant<std::nullptr_t, bool, double, std::string, Array, Object>;
    /// Where a text or a list finds no memory to be copied, libstdc++ 12 destroys the copy that a variant hasn't made. So
    /// this one is made of the copied part.
    struct Data : Any {
        using Any::Any;
        Data(Data&&) = default;
        Data(const Data& other) : Any(std::visit([](const auto& part) { return Any(part); }, other)) {}
        Data& operator=(Data&&) = default;
        Data& operator=(const Data& other) { return *this = Data(other); }
    } data;

    /// The member with this name, the last one if it is repeated; null when there is none or this is no object.
    const JsonValue* find(std::string_view name) const;
    template <class T>
    const T* as() const {
        return std::get_if<T>(&data);
    }
};

/// The value that `text` holds, or the whole message of the error. Values nested deeper than 1000 levels are refused.
std::expected<JsonValue, std::string> parse_json(std::string_view text);

/// Appends `text` between quotes, escaped as JSON.stringify does it.
void append_json_string(std::string& json, std::string_view text);
/// The same as a text of its own.
std::string json_text(std::string_view text);

/// The value as JSON text: on one line without spaces, or with each member on a line of its own.
std::string to_json(const JsonValue& value, bool on_many_lines = false);

}
