#pragma once

// Numbers as text and back, as ECMA-262 has it. Texts are WTF-8. Every result is rounded once, from the exact value.

#include <charconv>
#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quillmere {

/// The text of a number in radix 10, kept in place: it is at most 25 bytes long.
class NumberText {
public:
    static NumberText of(double value);  // Number::toString ( x, 10 ): the shortest digits that read back as `value`
    static NumberText of(std::int64_t value);

    operator std::string_view() const { return {text_, length_}; }
    std::string string() const { return {text_, length_}; }

private:
    char text_[31];
    std::uint8_t length_;
};

/// Number::toString in a radix from 2 to 36, never in exponential form.
std::string number_text(double value, int radix);

/// Number.prototype.toFixed, toExponential (without a count: as many digits as needed) and toPrecision for counts that
/// their callers have checked: 0 to 100, and 1 to 100 for the last.
std::string to_fixed(double value, int fraction_digits);
std::string to_exponential(double value, std::optional<int> fraction_digits);
std::string to_precision(double value, int precision);

/// The shortest digits that read back as the same `Number`, double or float, never with an exponent: 1e-7 is
/// "0.0000001". Beyond ECMA-262's forms there are "-0", "inf" and "-inf".
template <std::floating_point Number>
std::string positional(Number value);

/// StringToNumber: the whole text, but for white space around it, or NaN.
double string_to_number(std::string_view text);

/// parseFloat: the longest beginning that is a decimal literal, or NaN.
double parse_float(std::string_view text);

/// parseInt with `radix` as ToInt32 gives it; 0 stands for 10, or 16 behind "0x".
double parse_int(std::string_view text, std::int32_t radix);

/// The value of the digits that `text` begins with, letters of both cases counting from 10, rounded once. `text` moves
/// behind them; without any digit the answer is NaN.
double read_digits(std::string_view& text, int radix);

/// The integer that the whole text is, perhaps behind "+"; none when it is anything else or too large.
template <class Integer>
std::optional<Integer> read_integer(std::string_view text, int radix = 10) {
    text.remove_prefix(text.starts_with('+') && !text.starts_with("+-"));
    Integer value;
    const char* const behind = text.data() + text.size();
    const auto [end, error] = std::from_chars(text.data(), behind, value, radix);
    return error == std::errc() && end == behind ? std::optional(value) : std::nullopt;
}

}
