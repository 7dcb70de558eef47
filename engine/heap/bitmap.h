#pragma once

#include <atomic>
#include <bit>
#include <cstdint>
#include <cstring>

#include "engine/heap/address_range.h"

namespace quor {

/// One bit for each place of a pool or store. Between two collections it says which places the last one found alive.
class Bitmap {
public:
    /// `bits`: as many as it may ever have.
    void open(std::size_t bits) { range_.open(bits / 8 + 16); }
    explicit operator bool() const { return words_; }
    /// To be told before more bits come into use.
    void grow(std::size_t before, std::size_t after) {
        range_.grow(before / 8, after / 8 + 16);
        words_ = reinterpret_cast<std::uint64_t*>(range_.data());
    }

    bool test(std::size_t bit) const { return words_[bit / 64] >> bit % 64 & 1; }
    /// Sets a bit; answers whether it was clear. `shared`: other threads do so too.
    bool set(std::size_t bit, bool shared = false) {
        std::uint64_t& word = words_[bit / 64];
        const std::uint64_t mask = std::uint64_t{1} << bit % 64;
        if (shared) {
            const std::atomic_ref all(word);
            return !(all.load(std::memory_order_relaxed) & mask) &&
                   !(all.fetch_or(mask, std::memory_order_relaxed) & mask);
        }
        const bool was_clear = (word & mask) == 0;
        word |= mask;
        return was_clear;
    }

    /// The next place from `bit` on whose bit is `value`, at most `end`.
    std::size_t find(bool value, std::size_t bit, std::size_t end) const {
        if (bit >= end) return end;
        const std::uint64_t flip = value ? 0 : ~std::uint64_t{0};
        std::uint64_t word = (words_[bit / 64] ^ flip) >> bit % 64;
        if (word) return std::min(bit + std::countr_zero(word), end);
        for (std::size_t at = bit / 64 + 1; at * 64 < end; ++at) {
            if (words_[at] ^ flip) return std::min(at * 64 + std::countr_zero(words_[at] ^ flip), end);
        }
        return end;
    }
    /// One past the last set bit before `end`; bit 0 counts as set.
    std::size_t end_of_set(std::size_t end) const {
        std::size_t at = end / 64;
        std::uint64_t word = words_[at] & ((std::uint64_t{1} << end % 64) - 1);
        while (word == 0 && at > 0) word = words_[--at];
        return at * 64 + std::max<std::size_t>(std::bit_width(word), 1);
    }
    std::size_t count(std::size_t end) const {
        std::size_t sum = 0;
        for (std::size_t at = 0; at < end / 64; ++at) sum += std::popcount(words_[at]);
        if (end % 64) sum += std::popcount(words_[end / 64] & ((std::uint64_t{1} << end % 64) - 1));
        return sum;
    }
    std::uint64_t word(std::size_t at) const { return words_[at]; }
    void clear(std::size_t end) {
        if (end) std::memset(words_, 0, (end / 64 + 1) * 8);
    }

private:
    GrowingRange range_;
    std::uint64_t* words_ = nullptr;
};

}
