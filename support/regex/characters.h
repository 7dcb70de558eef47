#pragma once

// Characters of WTF-8 text, as a pattern sees them: code points, or UTF-16 units. Between the halves of a surrogate
// pair stands the position "start + 2": a continuation byte, which no other position points at.

#include <cstdint>

namespace quillmere::regex {

using Byte = unsigned char;

constexpr bool is_continuation(Byte byte) { return (byte & 0xC0) == 0x80; }

inline char32_t decode_4(const Byte* at) {
    return (at[0] & 7u) << 18 | (at[1] & 0x3Fu) << 12 | (at[2] & 0x3Fu) << 6 | (at[3] & 0x3Fu);
}

/// The character at `at`, which moves behind it.
inline char32_t next_character(const Byte*& at, bool points) {
    const Byte lead = *at;
    if (lead < 0x80) return ++at, lead;
    if (lead < 0xC0) return at += 2, 0xDC00 | (decode_4(at - 4) & 0x3FF);
    if (lead < 0xE0) return at += 2, (lead & 0x1Fu) << 6 | (at[-1] & 0x3Fu);
    if (lead < 0xF0) return at += 3, (lead & 0xFu) << 12 | (at[-2] & 0x3Fu) << 6 | (at[-1] & 0x3Fu);
    const char32_t point = decode_4(at);
    if (points) return at += 4, point;
    return at += 2, 0xD7C0 + (point >> 10);
}

/// The position before the character that ends at `at`.
inline const Byte* previous_position(const Byte* at, const Byte* end, bool points) {
    if (at[-1] < 0x80) return at - 1;
    if (!points && at != end && is_continuation(*at)) return at - 2;
    const Byte* start = at - 2;
    while (is_continuation(*start)) --start;
    return !points && *start >= 0xF0 ? start + 2 : start;
}

}
