#pragma once

#include "engine/values/value.h"

namespace quor {

/// Seeded once per process: keys come from outside, and nobody shall prepare some that collide.
extern const std::uint64_t hash_seed;

inline std::uint64_t mix(std::uint64_t a, std::uint64_t b = 0x9E3779B97F4A7C15) {
    const auto product = static_cast<unsigned __int128>(a) * b;
    return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
}

/// The hash of a word itself: a number, an inline text, or the place of a record. Keys that were made by counting are
/// mostly used in that order, too, and objects by their age. So those that differ only in the last three bits of the
/// number, or of the last character, come to neighbouring cells of a HashIndex. hash_text() does the same for long
/// texts.
inline std::uint64_t hash_word(Word word) {
    const unsigned last = word.tag() == Tag::SmallString ? 8 * String(word).inline_size()
                          : Value(word).is_object()      ? 32
                                                         : 8;
    const std::uint64_t low = word.bits() >> last & 7;
    return mix(word.bits() ^ low << last ^ hash_seed) ^ low;
}

}
