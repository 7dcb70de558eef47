#pragma once

#include <bitset>

#include "support/regex/characters.h"
#include "support/vector_instructions.h"

namespace quillmere::regex {

/// Finds the next byte that belongs to a set, 16 at a time.
class ByteFinder {
public:
    ByteFinder() = default;
    explicit ByteFinder(const std::bitset<256>& bytes) : all_(bytes.all()) {
        for (unsigned byte = 0; byte < 256; ++byte) {
            contains_[byte] = bytes[byte];
            if (bytes[byte]) columns_[byte >> 7][byte & 15] |= 1 << (byte >> 4 & 7);
        }
    }

    bool contains(Byte byte) const { return contains_[byte]; }

    /// The first such byte, or `end`.
    const Byte* find(const Byte* at, const Byte* end) const {
        if (all_) return at;
        for (int i = 0; i < 8; ++i, ++at) {  // often it is near
            if (at == end || contains_[*at]) return at;
        }
        // A column has a bit for each row of 16 bytes; pshufb looks up 16 columns and rows at once.
        const __m128i lower = load(columns_[0]), upper = load(columns_[1]);
        const __m128i rows = _mm_setr_epi8(1, 2, 4, 8, 16, 32, 64, -128, 1, 2, 4, 8, 16, 32, 64, -128);
        const __m128i nibble = _mm_set1_epi8(15);
        for (; end - at >= 16; at += 16) {
            const __m128i bytes = load(at);
            const __m128i low = _mm_and_si128(bytes, nibble), high = _mm_and_si128(_mm_srli_epi16(bytes, 4), nibble);
            const __m128i column = _mm_blendv_epi8(_mm_shuffle_epi8(lower, low), _mm_shuffle_epi8(upper, low), bytes);
            const __m128i found = _mm_and_si128(column, _mm_shuffle_epi8(rows, high));
            const int misses = _mm_movemask_epi8(_mm_cmpeq_epi8(found, _mm_setzero_si128()));
            if (misses != 0xFFFF) return at + __builtin_ctz(~misses);
        }
        while (at != end && !contains_[*at]) ++at;
        return at;
    }

private:
    static __m128i load(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }

    bool all_ = true;
    bool contains_[256] = {};
    Byte columns_[2][16] = {};
};

}
