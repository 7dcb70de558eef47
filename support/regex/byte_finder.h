#pragma once

#include <algorithm>
#include <span>

#include "support/regex/characters.h"
#include "support/regex/lead.h"
#include "support/vector_instructions.h"

namespace quillmere::regex {

/// Finds the next byte that belongs to a set, 16 at a time.
class ByteFinder {
public:
    ByteFinder() = default;
    explicit ByteFinder(const Next& bytes) : all_(Next(bytes).set(text_end).all()) {
        // libstdc++'s own way through a set: most are small, and each new pattern makes several.
        for (std::size_t byte = bytes._Find_first(); byte < text_end; byte = bytes._Find_next(byte)) {
            contains_[byte] = true;
            columns_[byte >> 7][byte & 15] |= 1 << (byte >> 4 & 7);
        }
    }

    bool contains(Byte byte) const { return contains_[byte]; }

    /// The first such byte, or `end`.
    const Byte* find(const Byte* at, const Byte* end) const {
        if (all_) return at;
        for (int i = 0; i < 8; ++i, ++at) {  // often it is near
            if (at == end || contains_[*at]) return at;
        }
        for (; end - at >= 16; at += 16) {
            if (const unsigned places = find_16(at)) return at + __builtin_ctz(places);
        }
        while (at != end && !contains_[*at]) ++at;
        return at;
    }

    /// The first place where a byte of each set stands, one behind the other, or `end`.
    static const Byte* find_row(std::span<const ByteFinder> row, const Byte* at, const Byte* end) {
        const auto size = std::ssize(row);
        for (; end - at >= 15 + size; at += 16) {
            unsigned places = row[0].find_16(at);
            for (std::ptrdiff_t i = 1; places && i < size; ++i) places &= row[i].find_16(at + i);
            if (places) return at + __builtin_ctz(places);
        }
        for (; end - at >= size; ++at) {
            if (std::ranges::all_of(row, [next = at](const ByteFinder& set) mutable { return set.contains(*next++); }))
                return at;
        }
        return end;
    }

private:
    /// Which of the 16 bytes at `at` belong to the set, a bit for each.
    unsigned find_16(const Byte* at) const {
        // A column has a bit for each row of 16 bytes; pshufb looks up 16 columns and rows at once.
        const __m128i lower = load(columns_[0]), upper = load(columns_[1]);
        const __m128i rows = _mm_setr_epi8(1, 2, 4, 8, 16, 32, 64, -128, 1, 2, 4, 8, 16, 32, 64, -128);
        const __m128i nibble = _mm_set1_epi8(15), bytes = load(at);
        const __m128i low = _mm_and_si128(bytes, nibble), high = _mm_and_si128(_mm_srli_epi16(bytes, 4), nibble);
        const __m128i column = _mm_blendv_epi8(_mm_shuffle_epi8(lower, low), _mm_shuffle_epi8(upper, low), bytes);
        const __m128i found = _mm_and_si128(column, _mm_shuffle_epi8(rows, high));
        return 0xFFFF ^ _mm_movemask_epi8(_mm_cmpeq_epi8(found, _mm_setzero_si128()));
    }
    static __m128i load(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }

    bool all_ = true;
    bool contains_[256] = {};
    Byte columns_[2][16] = {};
};

}
