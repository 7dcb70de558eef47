// 19.2.6 URI Handling Functions, B.2.1.1 escape and B.2.1.2 unescape

#include "engine/execution/builtin_table.h"
#include "engine/values/convert.h"
#include "support/ascii.h"
#include "support/utf.h"

namespace quor {

namespace utf = quillmere::utf;

namespace {

/// A set of ASCII characters.
class CharacterSet {
public:
    consteval CharacterSet(std::string_view members) {
        for (const char c : members) words_[c >> 6] |= std::uint64_t{1} << (c & 63);
    }
    constexpr bool has(char32_t c) const { return c < 128 && words_[c >> 6] >> (c & 63) & 1; }
    bool has_all(std::string_view text) const {
        return std::ranges::all_of(text, [&](unsigned char c) { return has(c); });
    }

private:
    std::uint64_t words_[2]{};
};

#define ALPHANUMERIC "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"
constexpr CharacterSet uri_reserved("#$&+,/:;=?@");
constexpr CharacterSet uri_unescaped(ALPHANUMERIC "-_.!~*'();/?:@&=+$,#");
constexpr CharacterSet component_unescaped(ALPHANUMERIC "-_.!~*'()");
constexpr CharacterSet escape_unescaped(ALPHANUMERIC "@*_+-./");
#undef ALPHANUMERIC

/// The value of `count` hexadecimal digits at a position, or -1.
int read_hex(std::string_view text, std::size_t at, std::size_t count) {
    if (at + count > text.size()) return -1;
    int value = 0;
    for (const char c : text.substr(at, count)) {
        const int digit = quillmere::digit_value(c);
        if (digit >= 16) return -1;
        value = value * 16 + digit;
    }
    return value;
}

void append_hex(std::string& text, unsigned value, int digits) {
    while (digits-- > 0) text += "0123456789ABCDEF"[value >> digits * 4 & 15];
}

Threw throw_uri_error(Agent& agent, std::string_view message) {
    return agent.throw_error(ErrorType::URIError, message);
}

/// How many UTF-16 units follow from a position on, as far as 3 * 4.
std::size_t units_left(std::string_view text, std::size_t at) {
    return text.size() - at > 48 ? 12 : utf::utf16_length(text.substr(at));
}

/// 19.2.6.6 Decode ( string, preserveEscapeSet )
template <bool component>
ThrowOr<> decode(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String string = TRY(ToString(agent, arguments[0], gc));
    const std::string_view text = text_of(agent, string);
    std::size_t escape = text.find('%');
    if (escape == text.npos) return string;
    TextBuilder result;
    result.reserve(text.size());
    std::size_t at = 0;
    for (; escape != text.npos; escape = text.find('%', at)) {
        result.add(text.substr(at, escape - at));
        at = escape;
        if (units_left(text, at) < 3) return throw_uri_error(agent, "invalid escape character found");
        const int first = read_hex(text, at + 1, 2);
        if (first < 0) return throw_uri_error(agent, "invalid hexadecimal digit found");
        const auto count = static_cast<std::size_t>(std::countl_one(static_cast<unsigned char>(first)));
        if (count == 0) {
            const char character = static_cast<char>(first);
            const bool stays = !component && uri_reserved.has(static_cast<char32_t>(first));
            result.add(stays ? text.substr(at, 3) : std::string_view(&character, 1));
            at += 3;
            continue;
        }
        if (count == 1 || count > 4) return throw_uri_error(agent, "invalid escaped character found");
        if (units_left(text, at) < 3 * count) return throw_uri_error(agent, "non-terminated escape character found");
        std::string bytes(1, static_cast<char>(first));
        for (at += 3; bytes.size() < count; at += 3) {
            if (text[at] != '%') return throw_uri_error(agent, "escape characters must be preceded with a % sign");
            const int byte = read_hex(text, at + 1, 2);
            if (byte < 0) return throw_uri_error(agent, "invalid hexadecimal digit found");
            bytes += static_cast<char>(byte);
        }
        if (!utf::is_valid_utf8(bytes)) return throw_uri_error(agent, "invalid UTF-8 encoding found");
        result.add(bytes);
    }
    result.add(text.substr(at));
    return result.finish(agent);
}

/// 19.2.6.5 Encode ( string, extraUnescaped )
template <const CharacterSet& unescaped>
ThrowOr<> encode(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String string = TRY(ToString(agent, arguments[0], gc));
    const std::string_view text = text_of(agent, string);
    if (unescaped.has_all(text)) return string;
    if (!utf::is_valid_utf8(text)) return throw_uri_error(agent, "ill-formed Unicode string");
    TextBuilder result;
    result.reserve(text.size() + text.size() / 4);
    for (const unsigned char byte : text) {
        if (unescaped.has(byte)) {
            result.text() += static_cast<char>(byte);
        } else {
            result.text() += '%';
            append_hex(result.text(), byte, 2);
        }
    }
    return result.finish(agent);
}

/// B.2.1.1 escape ( string )
ThrowOr<> escape(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String string = TRY(ToString(agent, arguments[0], gc));
    const std::string_view text = text_of(agent, string);
    if (escape_unescaped.has_all(text)) return string;
    TextBuilder result;
    result.reserve(text.size() + text.size() / 4);
    const auto add_unit = [&](unsigned unit) {
        result.text() += unit < 256 ? "%" : "%u";
        append_hex(result.text(), unit, unit < 256 ? 2 : 4);
    };
    for (std::size_t at = 0; at < text.size();) {
        const char32_t point = utf::next(text, at);
        if (escape_unescaped.has(point)) {
            result.text() += static_cast<char>(point);
        } else if (point < 0x10000) {
            add_unit(point);
        } else {
            add_unit(0xD800 + ((point - 0x10000) >> 10));
            add_unit(0xDC00 + (point & 0x3FF));
        }
    }
    return result.finish(agent);
}

/// B.2.1.2 unescape ( string )
ThrowOr<> unescape(Agent& agent, Value, Arguments arguments, Gc gc) {
    const String string = TRY(ToString(agent, arguments[0], gc));
    const std::string_view text = text_of(agent, string);
    TextBuilder result;
    std::size_t copied = 0, at = text.find('%');
    for (; at != text.npos; at = text.find('%', at)) {
        const bool long_form = at + 1 < text.size() && text[at + 1] == 'u';
        const int unit = long_form ? read_hex(text, at + 2, 4) : read_hex(text, at + 1, 2);
        if (unit < 0) {
            ++at;
            continue;
        }
        result.add(text.substr(copied, at - copied));
        result.add_unit(static_cast<char16_t>(unit));
        copied = at += long_form ? 6 : 3;
    }
    if (copied == 0) return string;
    result.add(text.substr(copied));
    return result.finish(agent);
}

constexpr BuiltinProperty functions[] = {
    {"decodeURI", 1, decode<false>, Intrinsic::decodeURI},
    {"decodeURIComponent", 1, decode<true>, Intrinsic::decodeURIComponent},
    {"encodeURI", 1, encode<uri_unescaped>, Intrinsic::encodeURI},
    {"encodeURIComponent", 1, encode<component_unescaped>, Intrinsic::encodeURIComponent},
    {"escape", 1, escape, Intrinsic::escape},
    {"unescape", 1, unescape, Intrinsic::unescape},
};

}

const BuiltinObject builtins::uri_functions{Intrinsic::None, functions};

}
