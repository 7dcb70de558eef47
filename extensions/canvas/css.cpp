#include "extensions/canvas/css.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <utility>

#include "support/json.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere::canvas {

std::string_view trim_start(std::string_view text) {
    for (std::size_t position = 0; position < text.size(); text.remove_prefix(std::exchange(position, 0))) {
        if (!u_isUWhiteSpace(static_cast<UChar32>(utf::next(text, position)))) break;
    }
    return text;
}

std::string_view trim(std::string_view text) {
    text = trim_start(text);
    std::size_t end = 0;
    for (std::size_t position = 0; position < text.size();) {
        if (!u_isUWhiteSpace(static_cast<UChar32>(utf::next(text, position)))) end = position;
    }
    return text.substr(0, end);
}

namespace {

/// The whole text as a number: digits with a point and an exponent behind a sign, "inf" or "nan".
template <class Number>
std::optional<Number> read_decimal(std::string_view text) {
    const std::string_view whole = text;
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    Number number;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (text.empty() || end != text.data() + text.size() || text.ends_with(')')) return {};
    if (error == std::errc::result_out_of_range) return static_cast<Number>(string_to_number(whole));  // 0 or infinity
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

}

std::vector<double> read_numbers(std::string_view text) {
    std::vector<double> numbers;
    const auto json = parse_json(text);
    if (const auto* const array = json ? json->as<JsonValue::Array>() : nullptr) {
        for (const JsonValue& element : *array) {
            if (const double* const number = element.as<double>()) numbers.push_back(*number);
        }
        if (numbers.size() == array->size()) return numbers;
        numbers.clear();
    }
    while (!text.empty()) {
        const std::size_t comma = std::min(text.find(','), text.size());
        if (const auto number = read_decimal<double>(trim(text.substr(0, comma)))) numbers.push_back(*number);
        text.remove_prefix(std::min(comma + 1, text.size()));
    }
    return numbers;
}

// --- Colours

namespace {

using Parsed = std::expected<Color, std::string>;

/// The pieces of "name(1, 2, 3)". Neither the closing parenthesis nor only one opening one is asked for.
struct Call {
    Call(std::string_view text, std::string_view name) : has_alpha(name.ends_with("a(")) {
        while (text.starts_with(name)) text.remove_prefix(name.size());
        while (text.ends_with(')')) text.remove_suffix(1);
        for (std::size_t comma = 0; comma != text.npos; ++count) {
            comma = text.find(',');
            if (count < 4) pieces[count] = trim(text.substr(0, comma));
            text.remove_prefix(std::min(comma + 1, text.size()));
        }
    }
    bool is_complete() const { return count == (has_alpha ? 4 : 3); }

    bool has_alpha;
    std::size_t count = 0;
    std::string_view pieces[4];
};

std::unexpected<std::string> invalid(std::string_view what) { return std::unexpected("Invalid " + std::string(what)); }

Parsed parse_hex(std::string_view digits) {
    digits.remove_prefix(std::min(digits.find_first_not_of('#'), digits.size()));
    const bool is_short = digits.size() == 3;
    if (!is_short && digits.size() != 6 && digits.size() != 8) return invalid("hex color length");
    float channels[] = {0, 0, 0, 1};
    for (std::size_t i = 0; i < (is_short ? 3 : digits.size() / 2); ++i) {
        const std::string pair(is_short ? std::string(2, digits[i]) : digits.substr(2 * i, 2));
        const auto byte = pair.starts_with('+') ? std::nullopt : read_integer<std::uint8_t>(pair, 16);
        if (!byte) return invalid("hex color");
        channels[i] = static_cast<float>(*byte) / 255;
    }
    return Color{channels[0], channels[1], channels[2], channels[3]};
}

Parsed parse_rgb(const Call& call) {
    if (!call.is_complete()) return invalid("rgb/rgba format");
    constexpr std::string_view names[] = {"red value", "green value", "blue value", "alpha value"};
    float channels[] = {0, 0, 0, 1};
    for (std::size_t i = 0; i < call.count; ++i) {
        const auto number = read_decimal<float>(call.pieces[i]);
        if (!number) return invalid(names[i]);
        channels[i] = i < 3 ? *number / 255 : *number;
    }
    return Color{channels[0], channels[1], channels[2], channels[3]};
}

float hue_to_rgb(float p, float q, float t) {
    if (t < 0) t += 1;
    if (t > 1) t -= 1;
    if (t < 1.f / 6) return p + (q - p) * 6 * t;
    if (t < 1.f / 2) return q;
    if (t < 2.f / 3) return p + (q - p) * (2.f / 3 - t) * 6;
    return p;
}

Parsed parse_hsl(Call call) {
    if (!call.is_complete()) return invalid("hsl/hsla format");
    for (std::string_view& percentage : {std::ref(call.pieces[1]), std::ref(call.pieces[2])}) {
        while (percentage.ends_with('%')) percentage.remove_suffix(1);
    }
    constexpr std::string_view names[] = {"hue", "saturation", "lightness", "alpha value"};
    float numbers[] = {0, 0, 0, 1};
    for (std::size_t i = 0; i < call.count; ++i) {
        const auto number = read_decimal<float>(call.pieces[i]);
        if (!number) return invalid(names[i]);
        numbers[i] = *number;
    }
    const float s = numbers[1] / 100, l = numbers[2] / 100, alpha = numbers[3];
    if (s == 0) return Color{l, l, l, alpha};
    float h = std::fmod(numbers[0], 360.f);
    if (h < 0) h += 360;
    h /= 360;
    const float q = l < 0.5f ? l * (1 + s) : l + s - l * s, p = 2 * l - q;
    return Color{hue_to_rgb(p, q, h + 1.f / 3), hue_to_rgb(p, q, h), hue_to_rgb(p, q, h - 1.f / 3), alpha};
}

struct NamedColor {
    std::string_view name;
    std::uint16_t r, g, b;
};
constexpr NamedColor named_colors[] = {
#define COLOR(name, r, g, b) {#name, r, g, b},
#include "extensions/canvas/colors.def"
};
static_assert(std::ranges::is_sorted(named_colors, {}, &NamedColor::name));

Parsed find_color(std::string_view text) {
    std::string name;
    icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())})
        .toLower(icu::Locale::getRoot())
        .toUTF8String(name);
    const auto found = std::ranges::lower_bound(named_colors, std::string_view(name), {}, &NamedColor::name);
    if (found == std::end(named_colors) || found->name != name)
        return std::unexpected("Unknown color name: " + std::string(text));
    return Color{found->r / 1000.f, found->g / 1000.f, found->b / 1000.f};
}

}

std::expected<Color, std::string> parse_color(std::string_view text) {
    text = trim(text);
    if (text.starts_with('#')) return parse_hex(text);
    for (const std::string_view name : {"rgb(", "rgba("}) {
        if (text.starts_with(name)) return parse_rgb({text, name});
    }
    for (const std::string_view name : {"hsl(", "hsla("}) {
        if (text.starts_with(name)) return parse_hsl({text, name});
    }
    return find_color(text);
}

std::string color_text(Color color) {
    const auto byte = [](float channel) {
        return std::to_string(channel > 0 ? static_cast<int>(std::min(channel * 255, 255.f)) : 0);
    };
    std::string text = byte(color.r) + ", " + byte(color.g) + ", " + byte(color.b);
    return color.a == 1 ? "rgb(" + text + ")" : "rgba(" + text + ", " + positional(color.a) + ")";
}

// --- Fonts and lengths

namespace {

/// Takes the first word off the text; none is left when it is empty.
std::string_view take_word(std::string_view& text) {
    text = trim_start(text);
    std::size_t end = 0;
    for (std::size_t next = 0; next < text.size(); end = next) {
        if (u_isUWhiteSpace(static_cast<UChar32>(utf::next(text, next)))) break;
    }
    const std::string_view word = text.substr(0, end);
    text = trim_start(text.substr(end));
    return word;
}

std::optional<std::uint16_t> read_weight(std::string_view word) {
    if (word == "normal") return 400;
    if (word == "bold" || word == "bolder") return 700;
    if (word == "lighter") return 300;
    const auto weight = read_integer<std::uint16_t>(word);
    return weight && *weight >= 100 && *weight <= 900 ? weight : std::nullopt;
}

}

std::expected<Font, std::string> parse_font(std::string_view text) {
    const auto fail = [](std::string_view reason, std::string_view word = {}) {
        return std::unexpected(std::string(reason).append(word));
    };
    std::string_view word = take_word(text);
    if (word.empty()) return fail("Empty font string");
    Font font;
    font.is_italic = word == "italic" || word == "oblique";
    if (font.is_italic || word == "normal") word = take_word(text);
    if (const auto weight = read_weight(word)) {
        font.weight = *weight;
        word = take_word(text);
    }
    if (word.empty()) return fail("Missing font size");
    if (!word.ends_with("px")) return fail("Font size must have 'px' suffix: ", word);
    const auto size = read_decimal<float>(word.substr(0, word.size() - 2));
    if (!size) return fail("Invalid font size: ", word);
    font.size = *size;
    if (text.empty()) return fail("Missing font family");

    std::string family;
    while (!text.empty()) (family += family.empty() ? "" : " ") += take_word(text);
    std::string_view first = trim(std::string_view(family).substr(0, family.find(',')));
    constexpr std::string_view quotes = "'\"";
    first.remove_prefix(std::min(first.find_first_not_of(quotes), first.size()));
    first = first.substr(0, first.find_last_not_of(quotes) + 1);
    if (!first.empty()) font.family = first;
    return font;
}

std::optional<double> parse_length(std::string_view text, double font_size) {
    text = trim(text);
    const bool is_em = text.ends_with("em");
    if (!is_em && !text.ends_with("px")) return {};
    const auto number = read_decimal<double>(trim(text.substr(0, text.size() - 2)));
    if (!number || !std::isfinite(*number)) return {};
    return is_em ? *number * font_size : *number;
}

}
