#pragma once

#include <bit>
#include <cstdint>

#include "support/large_vector.h"

namespace quillmere {

/// A hash table of 32-bit positions. The keys live elsewhere: hash and equality come from the caller, so that a moving
/// collector can rewrite keys in place and rebuild the index at the next use.
///
/// Open addressing with linear probing, at most half full. An empty index owns no memory.
class HashIndex {
public:
    static constexpr std::uint32_t none = ~0u;

    std::uint32_t size() const { return used_ - erased_; }
    bool empty() const { return size() == 0; }
    std::size_t owned_bytes() const { return cells_.capacity() * sizeof(std::uint32_t); }

    /// The position with `hash` for which `equal(position)` holds, or `none`.
    std::uint32_t find(std::uint64_t hash, auto&& equal) const {
        if (cells_.empty()) return none;
        for (std::size_t cell = home(hash);; cell = (cell + 1) & mask()) {
            const std::uint32_t position = cells_[cell];
            if (position == none) return none;
            if (position != erased && equal(position)) return position;
        }
    }

    /// Adds a position that is not there yet. `hash_of(position)` answers the hash of any position when the table
    /// grows.
    void insert(std::uint64_t hash, std::uint32_t position, auto&& hash_of) {
        if ((used_ + 1) * 2 > cells_.size()) resize(size() + 1, hash_of);
        place(hash, position);
        ++used_;
    }

    void erase(std::uint64_t hash, std::uint32_t position) {
        if (cells_.empty()) return;
        for (std::size_t cell = home(hash); cells_[cell] != none; cell = (cell + 1) & mask()) {
            if (cells_[cell] == position) return cells_[cell] = erased, ++erased_, void();
        }
    }

    void clear() { *this = {}; }

    /// Makes the index anew over positions 0 to `count` - 1, leaving out those for which `live(position)` does not
    /// hold.
    void rebuild(std::uint32_t count, auto&& hash_of, auto&& live) {
        used_ = erased_ = 0;
        cells_.assign(capacity_for(count), none);
        for (std::uint32_t position = 0; position < count; ++position) {
            if (live(position)) place(hash_of(position), position), ++used_;
        }
    }

private:
    static constexpr std::uint32_t erased = none - 1;

    static std::size_t capacity_for(std::size_t count) {
        return std::bit_ceil(std::max<std::size_t>(count * 2 + 1, 8));
    }
    std::size_t mask() const { return cells_.size() - 1; }
    std::size_t home(std::uint64_t hash) const { return (hash ^ hash >> 32) & mask(); }

    void place(std::uint64_t hash, std::uint32_t position) {
        std::size_t cell = home(hash);
        while (cells_[cell] != none) cell = (cell + 1) & mask();
        cells_[cell] = position;
    }

    void resize(std::size_t count, auto&& hash_of) {
        LargeVector<std::uint32_t> old(capacity_for(count * 2), none);
        old.swap(cells_);
        used_ = erased_ = 0;
        for (const std::uint32_t position : old) {
            if (position < erased) place(hash_of(position), position), ++used_;
        }
    }

    LargeVector<std::uint32_t> cells_;
    std::uint32_t used_ = 0, erased_ = 0;  // cells that are not free; those of them that were erased
};

}
