#pragma once

#include <bit>
#include <cmath>
#include <cstdint>

#include "support/limbs.h"

namespace quillmere {

/// The exact sum of doubles, rounded once at the end, as Math.sumPrecise has it.
class ExactSum {
public:
    void add(double value) {
        const auto bits = std::bit_cast<std::uint64_t>(value);
        const bool negative = bits >> 63 != 0;
        if (bits != std::uint64_t{1} << 63) only_minus_zeros_ = false;
        if (!std::isfinite(value)) {
            special_ += value;  // opposite infinities make NaN, which stays
            return;
        }
        const auto biased = static_cast<unsigned>(bits >> 52 & 0x7FF);
        std::uint64_t mantissa = bits & ((std::uint64_t{1} << 52) - 1);
        if (biased != 0) mantissa |= std::uint64_t{1} << 52;
        add_bits(sums_[negative], mantissa, biased == 0 ? 0 : biased - 1);
    }

    double result() const {
        if (special_ != 0) return special_;
        if (only_minus_zeros_) return -0.0;
        std::size_t top = size;
        while (top > 0 && sums_[0][top - 1] == sums_[1][top - 1]) --top;
        if (top == 0) return 0;
        const bool negative = sums_[0][top - 1] < sums_[1][top - 1];
        std::uint64_t difference[size];
        bool borrow = false;
        for (std::size_t i = 0; i < top; ++i) {
            const std::uint64_t larger = sums_[negative][i], smaller = sums_[!negative][i];
            difference[i] = larger - smaller - borrow;
            borrow = larger < smaller || (larger == smaller && borrow);
        }
        const double magnitude = nearest_double({difference, top}, unit);
        return negative ? -magnitude : magnitude;
    }

private:
    static constexpr int unit = -1074;       // the exponent of the lowest bit
    static constexpr std::size_t size = 34;  // 2098 bits of one double, and room for 2^78 of them

    static void add_bits(std::uint64_t* sum, std::uint64_t bits, unsigned position) {
        std::uint64_t* limb = sum + position / 64;
        const unsigned __int128 shifted = static_cast<unsigned __int128>(bits) << position % 64;
        const auto low = static_cast<std::uint64_t>(shifted);
        auto high = static_cast<std::uint64_t>(shifted >> 64);
        *limb += low;
        high += *limb < low;  // the mantissa leaves room for the carry
        *++limb += high;
        for (bool carry = *limb < high; carry;) carry = ++*++limb == 0;
    }

    std::uint64_t sums_[2][size] = {};  // of the positive values, and of the negative ones: so carries stay short
    double special_ = 0;                // the sum of the values that are not finite
    bool only_minus_zeros_ = true;
};

}
