#pragma once

#include <bit>
#include <cstdint>

#include "support/vector_instructions.h"

namespace quor::syntax {

/// A word of up to 16 characters, filled up with zeros.
struct ShortWord {
    std::uint64_t low = 0, high = 0;
    bool operator==(const ShortWord&) const = default;
};

/// Sixteen characters of a source at once. The text must have so many.
class Characters {
public:
    static constexpr unsigned count = 16;

    explicit Characters(const char* start) : text_(_mm_loadu_si128(reinterpret_cast<const __m128i*>(start))) {}

    /// How many of them, from the first on, are none of `wanted`.
    unsigned before(auto... wanted) const { return std::countr_zero((equal(wanted) | ...) | end); }
    /// How many of them, from the first on, are `c`.
    unsigned run_of(char c) const { return std::countr_one(equal(c)); }
    /// The length of the word that begins here. Its first character may be anything.
    unsigned word() const {
        const __m128i letters = below(_mm_or_si128(text_, _mm_set1_epi8(0x20)), 'a', 26),
                      digits = below(text_, '0', 10);
        const unsigned parts = _mm_movemask_epi8(_mm_or_si128(letters, digits)) | equal('_') | equal('$');
        return std::countr_one(parts | 1);
    }
    /// The first `size` of them.
    ShortWord first(unsigned size) const {
        alignas(16) static constexpr std::uint64_t masks[] = {~0ull, ~0ull, 0, 0};
        const char* const mask = reinterpret_cast<const char*>(masks) + count - size;
        const __m128i text = _mm_and_si128(text_, _mm_loadu_si128(reinterpret_cast<const __m128i*>(mask)));
        return std::bit_cast<ShortWord>(text);
    }

private:
    static constexpr unsigned end = 1 << count;

    unsigned equal(char c) const { return _mm_movemask_epi8(_mm_cmpeq_epi8(text_, _mm_set1_epi8(c))); }
    /// Which bytes are one of `size` characters from `first` on. There is only a signed comparison.
    static __m128i below(__m128i bytes, char first, int size) {
        const __m128i places = _mm_sub_epi8(bytes, _mm_set1_epi8(static_cast<char>(first + 128)));
        return _mm_cmplt_epi8(places, _mm_set1_epi8(static_cast<char>(size - 128)));
    }

    __m128i text_;
};

}
