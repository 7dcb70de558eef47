#pragma once

#include <cstring>
#include <string_view>

#include "support/vector_instructions.h"

namespace quillmere {

/// Where `what`, which isn't empty, first stands in [at, end); null when it doesn't. Faster than memmem() for short
/// ones: looks at 16 places at once for their first and last byte.
inline const char* find_text(const char* at, const char* end, std::string_view what) {
    constexpr std::ptrdiff_t longest = 32;  // in "aaaa...", each place may have to be compared in full
    const auto size = static_cast<std::ptrdiff_t>(what.size());
    if (size == 1) return static_cast<const char*>(std::memchr(at, what[0], static_cast<std::size_t>(end - at)));
    if (size > longest)
        return static_cast<const char*>(memmem(at, static_cast<std::size_t>(end - at), what.data(), what.size()));
    const __m128i first = _mm_set1_epi8(what.front()), last = _mm_set1_epi8(what.back());
    const auto equal = [](const char* from, __m128i byte) {
        return _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)), byte);
    };
    for (; end - at >= size + 15; at += 16) {
        int places = _mm_movemask_epi8(_mm_and_si128(equal(at, first), equal(at + size - 1, last)));
        for (; places; places &= places - 1) {
            const char* place = at + __builtin_ctz(places);
            if (std::memcmp(place, what.data(), what.size()) == 0) return place;
        }
    }
    for (; end - at >= size; ++at) {
        if (*at == what[0] && std::memcmp(at, what.data(), what.size()) == 0) return at;
    }
    return nullptr;
}

}
