#include "support/number_text.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <concepts>
#include <iterator>
#include <limits>

#include "support/ascii.h"
#include "support/check.h"
#include "support/limbs.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr double nan = std::numeric_limits<double>::quiet_NaN();

/// The decimal digits of a finite magnitude: the value is d1.d2d3... × 10^exponent.
class Decimal {
public:
    enum class Digits { Shortest, Exact };

    Decimal(std::floating_point auto magnitude, Digits kind) {
        constexpr int most_digits = 767;  // of any double
        char* const end = std::end(text_);
        char* const behind =
            kind == Digits::Exact
                ? std::to_chars(text_, end, magnitude, std::chars_format::scientific, most_digits - 1).ptr
                : std::to_chars(text_, end, magnitude, std::chars_format::scientific).ptr;
        const char* mark = behind - 4;  // the exponent has two or three digits
        if (*mark != 'e') --mark;
        std::from_chars(mark + 2, behind, exponent);
        if (mark[1] == '-') exponent = -exponent;
        if (mark - text_ > 1) {  // close the gap of the point
            text_[1] = text_[0];
            digits = text_ + 1;
        }
        count = static_cast<int>(mark - digits);
    }
    Decimal(const Decimal&) = delete;

    /// Keeps `kept` digits, rounding half up. A carry out of the first digit makes it 1, with `kept` zeros behind.
    void round(int kept) {
        if (kept < 0) {
            count = 0;
            return;
        }
        QUOR_CHECK(kept < count);
        const bool up = digits[kept] >= '5';
        count = kept;
        if (!up) return;
        int last = kept - 1;
        while (last >= 0 && digits[last] == '9') digits[last--] = '0';
        if (last >= 0) {
            ++digits[last];
        } else {
            digits[count++] = '0';
            digits[0] = '1';
            ++exponent;
        }
    }

    /// Writes the first digits, all others behind a point, and the exponent.
    char* write_exponential(char* at, int shown) const {
        *at++ = digits[0];
        if (shown > 1) {
            *at++ = '.';
            at = std::copy_n(digits + 1, shown - 1, at);
        }
        *at++ = 'e';
        *at++ = exponent < 0 ? '-' : '+';
        return std::to_chars(at, at + 3, std::abs(exponent)).ptr;
    }

    /// Writes the first digits without an exponent, with zeros where the number needs more of them.
    char* write_positional(char* at, int shown) const {
        if (exponent < 0) {
            *at++ = '0';
            *at++ = '.';
            return std::copy_n(digits, shown, std::fill_n(at, -exponent - 1, '0'));
        }
        const int whole = exponent + 1;
        if (shown <= whole) return std::fill_n(std::copy_n(digits, shown, at), whole - shown, '0');
        at = std::copy_n(digits, whole, at);
        *at++ = '.';
        return std::copy_n(digits + whole, shown - whole, at);
    }

    char* digits = text_;
    int count, exponent = 0;

private:
    char text_[780];
};

using Digits = Decimal::Digits;

constexpr int most_limbs = 17;  // 1088 bits: any double, and two places below the smallest

/// limbs × factor + carry; returns what does not fit.
std::uint64_t multiply(std::span<std::uint64_t> limbs, unsigned factor, std::uint64_t carry = 0) {
    for (std::uint64_t& limb : limbs) {
        const unsigned __int128 product = static_cast<unsigned __int128>(limb) * factor + carry;
        limb = static_cast<std::uint64_t>(product);
        carry = static_cast<std::uint64_t>(product >> 64);
    }
    return carry;
}

void divide(std::span<std::uint64_t> limbs, unsigned divisor) {
    unsigned __int128 rest = 0;
    for (std::size_t i = limbs.size(); i-- > 0;) {
        rest = rest << 64 | limbs[i];
        limbs[i] = static_cast<std::uint64_t>(rest / divisor);
        rest %= divisor;
    }
}

void add_bits(std::span<std::uint64_t> limbs, std::uint64_t bits, int position) {
    limbs[position / 64] |= bits << position % 64;
    if (position % 64 != 0 && bits >> (64 - position % 64) != 0)
        limbs[position / 64 + 1] |= bits >> (64 - position % 64);
}

/// A finite magnitude as mantissa × 2^exponent.
struct Binary {
    explicit Binary(double magnitude) {
        const auto bits = std::bit_cast<std::uint64_t>(magnitude);
        const int biased = static_cast<int>(bits >> 52);
        mantissa = bits & ((std::uint64_t{1} << 52) - 1);
        if (biased > 0) mantissa |= std::uint64_t{1} << 52;
        exponent = std::max(biased, 1) - 1075;
        gap_below_is_half = biased > 1 && mantissa == std::uint64_t{1} << 52;
    }
    std::uint64_t mantissa;
    int exponent;
    bool gap_below_is_half;  // the next smaller double is half as far away as the next larger one
};

void append_integer(std::string& text, std::uint64_t value, int radix) {
    char digits[64];
    text.append(digits, std::to_chars(digits, std::end(digits), value, radix).ptr);
}

/// Digits that no longer tell the number from its neighbours are written as zeros.
void append_large_integer(std::string& text, const Binary& number, int radix) {
    std::uint64_t storage[most_limbs] = {};
    std::span<std::uint64_t> limbs = storage;
    add_bits(limbs, number.mantissa, number.exponent);
    std::size_t zeros = 0;
    for (;; ++zeros) {
        while (limbs.size() > 1 && limbs.back() == 0) limbs = limbs.first(limbs.size() - 1);
        if (limbs.size() == 1 && limbs[0] >> 54 < static_cast<unsigned>(radix)) break;
        divide(limbs, radix);
    }
    append_integer(text, limbs[0], radix);
    text.append(zeros, '0');
}

/// Adds one to the last digit of `text`, whose digits begin at `first` and have their point at `point`.
void round_up(std::string& text, std::size_t first, std::size_t point, int radix) {
    constexpr std::string_view alphabet = "0123456789abcdefghijklmnopqrstuvwxyz";
    const char highest = alphabet[radix - 1];
    while (text.size() > point + 1 && text.back() == highest) text.pop_back();
    std::size_t at = text.size() - 1;
    if (at == point) {
        text.pop_back();
        while (at > first && text[at - 1] == highest) text[--at] = '0';
        if (at == first) {
            text.insert(first, 1, '1');
            return;
        }
        --at;
    }
    text[at] = alphabet[alphabet.find(text[at]) + 1];
}

/// Appends the fewest fraction digits that tell the number from its neighbours.
void append_fraction(std::string& text, std::size_t first, const Binary& number, int radix) {
    const int places = -number.exponent;
    const std::uint64_t bits = places < 64 ? number.mantissa & ((std::uint64_t{1} << places) - 1) : number.mantissa;
    if (bits == 0) return;

    // All three are fractions of one: the rest of the number, and half the way to its neighbours.
    std::uint64_t storage[3][most_limbs] = {};
    const int size = (places + 2 + 63) / 64, unit = 64 * size - places;
    const std::span rest(storage[0], size), above(storage[1], size), below(storage[2], size);
    add_bits(rest, bits, unit);
    add_bits(above, 1, unit - 1);
    add_bits(below, 1, unit - (number.gap_below_is_half ? 2 : 1));

    const auto is_less = [&](std::span<const std::uint64_t> a, std::span<const std::uint64_t> b) {
        return std::lexicographical_compare(a.rbegin(), a.rend(), b.rbegin(), b.rend());
    };
    const auto reaches_past_one = [&] {  // rest + above > 1
        bool carry = false, any = false;
        for (int i = 0; i < size; ++i) {
            const unsigned __int128 sum = static_cast<unsigned __int128>(rest[i]) + above[i] + carry;
            carry = sum >> 64 != 0;
            any |= static_cast<std::uint64_t>(sum) != 0;
        }
        return carry && any;
    };
    const std::size_t point = text.size();
    text += '.';
    for (bool last = false; !last;) {
        const auto digit = static_cast<unsigned>(multiply(rest, radix));
        const bool far_above = multiply(above, radix) != 0, far_below = multiply(below, radix) != 0;
        text += static_cast<char>(digit < 10 ? '0' + digit : 'a' + digit - 10);
        constexpr std::uint64_t half = std::uint64_t{1} << 63;
        const bool is_half =
            rest.back() == half && std::ranges::all_of(rest.first(size - 1), [](auto limb) { return limb == 0; });
        const bool nearer_above = is_half ? digit % 2 != 0 : rest.back() >= half;
        if (nearer_above && (far_above || reaches_past_one())) return round_up(text, first, point, radix);
        last = far_below || is_less(rest, below);
    }
}

/// The magnitude × 10^places, rounded half up; nothing when 64 bits don't hold it, or the way there.
std::optional<std::uint64_t> shift_point(double magnitude, int places) {
    const Binary number(magnitude);
    if (places > 22 || number.exponent >= 0 || number.exponent < -126) return {};
    unsigned __int128 scaled = number.mantissa;  // 2^53 × 10^22 < 2^127
    for (int i = 0; i < places; ++i) scaled *= 10;
    scaled = (scaled + (static_cast<unsigned __int128>(1) << (-number.exponent - 1))) >> -number.exponent;
    if (scaled >> 64 != 0) return {};
    return static_cast<std::uint64_t>(scaled);
}

bool is_digit(std::string_view text, std::size_t position) {
    return position < text.size() && quillmere::is_digit(text[position]);
}

/// The length of the decimal literal without sign that `text` begins with, or 0.
std::size_t decimal_length(std::string_view text) {
    std::size_t end = 0;
    while (is_digit(text, end)) ++end;
    std::size_t digits = end;
    if (end < text.size() && text[end] == '.') {
        const std::size_t point = end++;
        while (is_digit(text, end)) ++end;
        digits += end - point - 1;
    }
    if (digits == 0) return 0;
    if (end < text.size() && (text[end] | 0x20) == 'e') {
        std::size_t exponent = end + 1;
        if (exponent < text.size() && (text[exponent] == '+' || text[exponent] == '-')) ++exponent;
        if (is_digit(text, exponent)) {
            end = exponent;
            while (is_digit(text, end)) ++end;
        }
    }
    return end;
}

/// The value of a decimal literal beyond the range of doubles: 0 or infinity.
double out_of_range(std::string_view literal) {
    const std::size_t mark = std::min(literal.find_first_of("eE"), literal.size());
    const std::string_view digits = literal.substr(0, mark);
    std::int64_t exponent = 0;
    if (mark < literal.size()) {
        std::string_view text = literal.substr(mark + 1);
        if (text[0] == '+') text.remove_prefix(1);
        if (std::from_chars(text.begin(), text.end(), exponent).ec != std::errc()) return text[0] == '-' ? 0 : HUGE_VAL;
    }
    const auto point = static_cast<std::int64_t>(std::min(digits.find('.'), digits.size()));
    return point - static_cast<std::int64_t>(digits.find_first_of("123456789")) + exponent > 0 ? HUGE_VAL : 0;
}

double decimal_value(std::string_view literal) {
    double value = 0;
    const auto result = std::from_chars(literal.begin(), literal.end(), value);
    return result.ec == std::errc::result_out_of_range ? out_of_range(literal) : value;
}

/// Takes the sign from the beginning of `text`; true for "-".
bool take_sign(std::string_view& text) {
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+')) text.remove_prefix(1);
    return negative;
}

constexpr std::string_view infinity = "Infinity";

}

NumberText NumberText::of(std::int64_t value) {
    NumberText result;
    result.length_ = std::to_chars(result.text_, std::end(result.text_), value).ptr - result.text_;
    return result;
}

NumberText NumberText::of(double value) {
    if (std::abs(value) < 1e15 && value == static_cast<double>(static_cast<std::int64_t>(value)))
        return of(static_cast<std::int64_t>(value));
    NumberText result;
    char* at = result.text_;
    if (std::isnan(value)) {
        at = std::ranges::copy(std::string_view("NaN"), at).out;
    } else {
        if (value < 0) *at++ = '-';
        if (std::isinf(value)) {
            at = std::ranges::copy(infinity, at).out;
        } else {
            const Decimal decimal(std::abs(value), Digits::Shortest);
            at = decimal.exponent >= -6 && decimal.exponent < 21 ? decimal.write_positional(at, decimal.count)
                                                                 : decimal.write_exponential(at, decimal.count);
        }
    }
    result.length_ = static_cast<std::uint8_t>(at - result.text_);
    return result;
}

std::string number_text(double value, int radix) {
    if (!std::isfinite(value)) return NumberText::of(value).string();
    const double magnitude = std::abs(value);
    const Binary number(magnitude);
    std::string text;
    if (value < 0) text += '-';
    const std::size_t first = text.size();
    if (number.exponent >= 0) {
        append_large_integer(text, number, radix);
    } else {
        append_integer(text, static_cast<std::uint64_t>(magnitude), radix);
        append_fraction(text, first, number, radix);
    }
    return text;
}

std::string to_fixed(double value, int fraction_digits) {
    if (!(std::abs(value) < 1e21)) return NumberText::of(value).string();
    char text[128], *at = text;
    if (const auto shifted = shift_point(std::abs(value), fraction_digits)) {  // faster than all digits of the number
        if (value < 0) *at++ = '-';
        char digits[20];
        const int count = static_cast<int>(std::to_chars(digits, std::end(digits), *shifted).ptr - digits);
        const int whole = count - fraction_digits;
        if (whole > 0) {
            at = std::copy_n(digits, whole, at);
        } else {
            *at++ = '0';
        }
        if (fraction_digits > 0) *at++ = '.';
        if (whole < 0) at = std::fill_n(at, -whole, '0');
        at = std::copy(digits + std::max(whole, 0), digits + count, at);
        return {text, at};
    }
    Decimal decimal(std::abs(value), Digits::Exact);
    decimal.round(decimal.exponent + 1 + fraction_digits);
    if (value < 0) *at++ = '-';
    if (decimal.count == 0) {  // less than half a unit of the last place
        *at++ = '0';
        if (fraction_digits > 0) *at++ = '.';
        at = std::fill_n(at, fraction_digits, '0');
    } else {
        at = decimal.write_positional(at, decimal.count);
    }
    return {text, at};
}

std::string to_exponential(double value, std::optional<int> fraction_digits) {
    if (!std::isfinite(value)) return NumberText::of(value).string();
    char text[128], *at = text;
    Decimal decimal(std::abs(value), fraction_digits ? Digits::Exact : Digits::Shortest);
    if (fraction_digits) decimal.round(*fraction_digits + 1);
    if (value < 0) *at++ = '-';
    at = decimal.write_exponential(at, fraction_digits ? *fraction_digits + 1 : decimal.count);
    return {text, at};
}

std::string to_precision(double value, int precision) {
    if (!std::isfinite(value)) return NumberText::of(value).string();
    char text[128], *at = text;
    Decimal decimal(std::abs(value), Digits::Exact);
    decimal.round(precision);
    if (value < 0) *at++ = '-';
    at = decimal.exponent < -6 || decimal.exponent >= precision ? decimal.write_exponential(at, precision)
                                                                : decimal.write_positional(at, precision);
    return {text, at};
}

template <std::floating_point Number>
std::string positional(Number value) {
    if (std::isnan(value)) return "NaN";
    char text[400], *at = text;
    if (std::signbit(value)) *at++ = '-';
    if (std::isinf(value)) {
        at = std::ranges::copy(std::string_view("inf"), at).out;
    } else {
        const Decimal decimal(std::abs(value), Digits::Shortest);
        at = decimal.write_positional(at, decimal.count);
    }
    return {text, at};
}

template std::string positional(double);
template std::string positional(float);

double read_digits(std::string_view& text, int radix) {
    std::size_t read = 0;
    std::uint64_t value = 0;
    const auto more = [&] { return read < text.size() && digit_value(text[read]) < radix; };
    for (; value >> 58 == 0 && more(); ++read) value = value * radix + digit_value(text[read]);
    if (read == 0) return nan;
    if (!more()) {
        text.remove_prefix(read);
        return static_cast<double>(value);
    }
    std::uint64_t limbs[most_limbs] = {value};
    std::size_t size = 1;
    bool too_large = false;
    for (; more(); ++read) {
        if (too_large) continue;
        const std::uint64_t carry = multiply({limbs, size}, radix, digit_value(text[read]));
        if (carry == 0) continue;
        if (size == most_limbs)
            too_large = true;
        else
            limbs[size++] = carry;
    }
    text.remove_prefix(read);
    return too_large ? HUGE_VAL : nearest_double({limbs, size});
}

double string_to_number(std::string_view text) {
    text = utf::trim(text);
    if (text.empty()) return 0;
    if (text.size() > 1 && text[0] == '0') {
        const char mark = text[1] | 0x20;
        if (const int radix = mark == 'x' ? 16 : mark == 'o' ? 8 : mark == 'b' ? 2 : 0; radix != 0) {
            text.remove_prefix(2);
            const double value = read_digits(text, radix);
            return text.empty() ? value : nan;
        }
    }
    const bool negative = take_sign(text);
    double value = nan;
    if (text == infinity)
        value = HUGE_VAL;
    else if (const std::size_t length = decimal_length(text); length > 0 && length == text.size())
        value = decimal_value(text);
    return negative ? -value : value;
}

double parse_float(std::string_view text) {
    text = utf::trim_start(text);
    const bool negative = take_sign(text);
    double value = nan;
    if (text.starts_with(infinity))
        value = HUGE_VAL;
    else if (const std::size_t length = decimal_length(text); length > 0)
        value = decimal_value(text.substr(0, length));
    return negative ? -value : value;
}

double parse_int(std::string_view text, std::int32_t radix) {
    text = utf::trim_start(text);
    const bool negative = take_sign(text);
    if (radix != 0 && (radix < 2 || radix > 36)) return nan;
    if ((radix == 0 || radix == 16) && (text.starts_with("0x") || text.starts_with("0X"))) {
        text.remove_prefix(2);
        radix = 16;
    }
    const double value = read_digits(text, radix == 0 ? 10 : radix);
    return negative ? -value : value;
}

}
