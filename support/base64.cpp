#include "support/base64.h"

#include <array>
#include <cstdint>

#include "support/ascii.h"
#include "support/vector_instructions.h"

namespace quillmere {

namespace {

constexpr std::string_view standard_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view url_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr std::uint8_t white_space = 64, fill = 65, foreign = 66;

constexpr auto digit_values(bool url) {
    std::array<std::uint8_t, 256> values;
    values.fill(foreign);
    for (const char space : {'\t', '\n', '\f', '\r', ' '}) values[space] = white_space;
    values['='] = fill;
    for (std::uint8_t i = 0; i < 64; ++i) values[standard_digits[i]] = i;
    if (url) values['-'] = 62, values['_'] = 63;
    return values;
}
constexpr std::array<std::uint8_t, 256> values_of[] = {digit_values(false), digit_values(true)};

/// The digits of the first 12 of 16 bytes.
__m128i encode_block(__m128i bytes, __m128i digit_offsets) {
    // Each 32-bit lane gets three bytes, ordered so that two multiplications move the four values to their places.
    bytes = _mm_shuffle_epi8(bytes, _mm_setr_epi8(1, 0, 2, 1, 4, 3, 5, 4, 7, 6, 8, 7, 10, 9, 11, 10));
    const __m128i odd = _mm_mulhi_epu16(_mm_and_si128(bytes, _mm_set1_epi32(0x0FC0FC00)), _mm_set1_epi32(0x04000040));
    const __m128i even = _mm_mullo_epi16(_mm_and_si128(bytes, _mm_set1_epi32(0x003F03F0)), _mm_set1_epi32(0x01000010));
    const __m128i values = _mm_or_si128(odd, even);
    // The row of the offset table: 0 for a-z, 1 to 10 for the digits, 11 and 12 for the last two, 13 for A-Z.
    __m128i rows = _mm_subs_epu8(values, _mm_set1_epi8(51));
    rows = _mm_or_si128(rows, _mm_and_si128(_mm_cmplt_epi8(values, _mm_set1_epi8(26)), _mm_set1_epi8(13)));
    return _mm_add_epi8(values, _mm_shuffle_epi8(digit_offsets, rows));
}

/// Decodes 16 digits to 12 bytes (and four zero bytes); false when one of them is no digit.
bool decode_block(const char* text, char* bytes, bool url) {
    const __m128i digits = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text));
    __m128i valid = _mm_setzero_si128(), offsets = valid;
    const auto range = [&](char first, char last, int value) {
        const __m128i inside = _mm_and_si128(_mm_cmpgt_epi8(digits, _mm_set1_epi8(static_cast<char>(first - 1))),
                                             _mm_cmplt_epi8(digits, _mm_set1_epi8(static_cast<char>(last + 1))));
        valid = _mm_or_si128(valid, inside);
        offsets = _mm_or_si128(offsets, _mm_and_si128(inside, _mm_set1_epi8(static_cast<char>(value - first))));
    };
    range('A', 'Z', 0), range('a', 'z', 26), range('0', '9', 52), range('+', '+', 62), range('/', '/', 63);
    if (url) range('-', '-', 62), range('_', '_', 63);
    if (_mm_movemask_epi8(valid) != 0xFFFF) return false;
    const __m128i pairs = _mm_maddubs_epi16(_mm_add_epi8(digits, offsets), _mm_set1_epi32(0x01400140));
    const __m128i triples = _mm_madd_epi16(pairs, _mm_set1_epi32(0x00011000));
    const __m128i packed =
        _mm_shuffle_epi8(triples, _mm_setr_epi8(2, 1, 0, 6, 5, 4, 10, 9, 8, 14, 13, 12, -1, -1, -1, -1));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(bytes), packed);
    return true;
}

}

std::string base64_encode(std::string_view bytes, Base64 alphabet) {
    const std::string_view digits = alphabet == Base64::Url ? url_digits : standard_digits;
    std::string text((bytes.size() + 2) / 3 * 4, '=');
    char* out = text.data();
    std::size_t i = 0;
    const auto offset = [&](int value) { return static_cast<char>(digits[value] - value); };
    const char zero = offset(52);
    const __m128i offsets = _mm_setr_epi8(offset(26), zero, zero, zero, zero, zero, zero, zero, zero, zero, zero,
                                          offset(62), offset(63), offset(0), 0, 0);
    for (; i + 16 <= bytes.size(); i += 12, out += 16) {
        const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(bytes.data() + i));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), encode_block(block, offsets));
    }
    const auto byte = [&](std::size_t at) { return at < bytes.size() ? static_cast<std::uint8_t>(bytes[at]) : 0u; };
    for (; i < bytes.size(); i += 3) {
        const std::uint32_t group = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
        const std::size_t count = std::min<std::size_t>(bytes.size() - i, 3) + 1;
        for (std::size_t k = 0; k < count; ++k) out[k] = digits[group >> (18 - 6 * k) & 63];
        out += alphabet == Base64::Url ? count : 4;
    }
    text.resize(static_cast<std::size_t>(out - text.data()));
    return text;
}

std::optional<std::string> base64_decode(std::string_view text, Base64 alphabet) {
    const bool url = alphabet == Base64::Url;
    const auto& values = values_of[url];
    std::string bytes(text.size() / 4 * 3 + 16, '\0');  // a block writes four bytes too many
    char* out = bytes.data();
    std::uint32_t group = 0;
    std::size_t i = 0, pending = 0, fills = 0;
    while (i < text.size()) {
        if (pending == 0 && fills == 0) {
            for (; i + 16 <= text.size() && decode_block(text.data() + i, out, url); i += 16) out += 12;
            if (i == text.size()) break;
        }
        const std::uint8_t value = values[static_cast<std::uint8_t>(text[i++])];
        if (value == white_space) continue;
        if (value == fill) {
            ++fills;
            continue;
        }
        if (value == foreign || fills > 0) return std::nullopt;
        group = group << 6 | value;
        if (++pending == 4) {
            for (const int shift : {16, 8, 0}) *out++ = static_cast<char>(group >> shift);
            pending = 0;
        }
    }
    if (pending == 1 || (fills > 0 && (fills > 2 || pending + fills != 4))) return std::nullopt;
    if (pending >= 2) *out++ = static_cast<char>(group >> (pending == 2 ? 4 : 10));
    if (pending == 3) *out++ = static_cast<char>(group >> 2);
    bytes.resize(static_cast<std::size_t>(out - bytes.data()));
    return bytes;
}

std::string hex_encode(std::string_view bytes) {
    std::string digits;
    digits.reserve(bytes.size() * 2);
    for (const char byte : bytes) {
        digits += "0123456789abcdef"[static_cast<std::uint8_t>(byte) >> 4];
        digits += "0123456789abcdef"[byte & 15];
    }
    return digits;
}

std::optional<std::string> hex_decode(std::string_view digits) {
    if (digits.size() % 2 != 0) return std::nullopt;
    std::string bytes(digits.size() / 2, '\0');
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const int high = digit_value(digits[2 * i]), low = digit_value(digits[2 * i + 1]);
        if (high >= 16 || low >= 16) return std::nullopt;
        bytes[i] = static_cast<char>(high << 4 | low);
    }
    return bytes;
}

}
