#pragma once

#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>

namespace quillmere {

/// The double nearest to limbs × 2^exponent (64-bit limbs, lowest first), ties to even. Rounds once, as long as the
/// result is not subnormal.
inline double nearest_double(std::span<const std::uint64_t> limbs, int exponent = 0) {
    std::size_t count = limbs.size();
    while (count > 0 && limbs[count - 1] == 0) --count;
    if (count == 0) return 0;
    const int shift = std::countl_zero(limbs[count - 1]);
    std::uint64_t top = limbs[count - 1] << shift;
    if (count > 1) {
        const std::uint64_t next = limbs[count - 2];
        if (shift > 0) top |= next >> (64 - shift);
        // Whatever lies below the top 64 bits only breaks ties, so one bit can stand for all of it.
        bool rest = next << shift != 0;
        for (std::size_t i = 0; i + 2 < count && !rest; ++i) rest = limbs[i] != 0;
        top |= rest;
    }
    const auto scale = static_cast<std::ptrdiff_t>(count - 1) * 64 - shift + exponent;
    return scale > 1024 ? HUGE_VAL : std::ldexp(static_cast<double>(top), static_cast<int>(scale));
}

}
