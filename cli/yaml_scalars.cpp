#include "cli/yaml_scalars.h"

#include <algorithm>
#include <cmath>

#include "support/ascii.h"
#include "support/record_source.h"

namespace quillmere::yaml {

namespace {

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::find(words, text) != words.end();
}
bool is_digits(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789") == text.npos; }

}

bool is_null_word(std::string_view text) { return is_one_of(text, {"~", "null", "Null", "NULL"}); }
bool is_true_word(std::string_view text) { return is_one_of(text, {"true", "True", "TRUE"}); }
bool is_false_word(std::string_view text) { return is_one_of(text, {"false", "False", "FALSE"}); }

bool is_zero_run(std::string_view text) {
    if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
    return text.size() > 1 && text[0] == '0' && is_digits(text);
}

std::optional<Integer> parse_integer(std::string_view text) {
    if (is_zero_run(text)) return std::nullopt;
    Integer integer{.magnitude = 0, .negative = text.starts_with('-')};
    if (integer.negative || text.starts_with('+')) text.remove_prefix(1);
    const unsigned radix = text.starts_with("0x") ? 16 : text.starts_with("0o") ? 8 : text.starts_with("0b") ? 2 : 10;
    if (radix != 10) text.remove_prefix(2);
    if (text.empty()) return std::nullopt;
    const unsigned __int128 most =
        integer.negative ? static_cast<unsigned __int128>(1) << 127 : ~static_cast<unsigned __int128>(0);
    for (const char c : text) {
        const auto digit = static_cast<unsigned>(digit_value(c));
        if (digit >= radix || integer.magnitude > (most - digit) / radix) return std::nullopt;
        integer.magnitude = integer.magnitude * radix + digit;
    }
    return integer;
}

std::optional<double> parse_float(std::string_view text) {
    if (is_zero_run(text)) return std::nullopt;
    if (is_one_of(text, {".nan", ".NaN", ".NAN"})) return std::nan("");
    const bool negative = text.starts_with('-');
    std::string_view rest = text;
    if (negative || text.starts_with('+')) rest.remove_prefix(1);
    if (is_one_of(rest, {".inf", ".Inf", ".INF"})) return negative ? -HUGE_VAL : HUGE_VAL;
    const std::size_t e = std::min(rest.find_first_of("eE"), rest.size());
    std::string digits(rest.substr(0, e));
    if (const std::size_t point = digits.find('.'); point != digits.npos) digits.erase(point, 1);
    if (!is_digits(digits)) return std::nullopt;
    if (e < rest.size()) {
        const std::string_view exponent = rest.substr(e + 1);
        if (!is_digits(exponent.substr(exponent.starts_with('+') || exponent.starts_with('-')))) return std::nullopt;
    }
    const double value = std::strtod(std::string(text).c_str(), nullptr);
    return std::isinf(value) ? std::nullopt : std::optional(value);
}

std::string Integer::phrase() const {
    std::string digits;
    for (auto rest = magnitude; rest > 0 || digits.empty(); rest /= 10)
        digits.insert(digits.begin(), static_cast<char>('0' + static_cast<int>(rest % 10)));
    const bool small = negative ? magnitude <= 1ull << 63 : fits_u64();
    return found_integer((negative && magnitude > 0 ? "-" : "") + digits) + (small      ? ""
                                                                             : negative ? " as i128"
                                                                                        : " as u128");
}

}
