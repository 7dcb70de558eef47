#pragma once

#include <bit>
#include <cstdint>

#include "support/large_vector.h"

namespace quillmere {

/// A hash table of 32-bit positions. The keys live elsewhere: hash and equality come from the caller, so that a moving
/// collector can rewrite keys in place and rebuild the index at the next use.
///
/// Open addressing with linear probing, at most half full. A cell keeps 32 bits of the hash, so that neither growing
/// nor most of probing looks at the keys. An empty index owns no memory.
class HashIndex {
public:
    static constexpr std::uint32_t none = ~0u;

    std::uint32_t size() const { return used_ - erased_; }
    bool empty() const { return size() == 0; }
    std::size_t owned_bytes() const { return cells_.capacity() * sizeof(Cell); }

    /// The position with `hash` for which `equal(position)` holds, or `none`.
    std::uint32_t find(std::uint64_t hash, auto&& equal) const {
        if (cells_.empty()) return none;
        const std::uint32_t part = fold(hash);
        for (std::size_t at = part & mask();; at = (at + 1) & mask()) {
            const Cell cell = cells_[at];
            if (cell.hash == part && cell.position < erased && equal(cell.position)) return cell.position;
            if (cell.position == none) return none;
        }
    }

    /// Adds a position that is not there yet.
    void insert(std::uint64_t hash, std::uint32_t position) {
        if ((used_ + 1) * 2 > cells_.size()) resize();
        place({fold(hash), position});
        ++used_;
    }

    void erase(std::uint64_t hash, std::uint32_t position) {
        if (cells_.empty()) return;
        for (std::size_t at = fold(hash) & mask(); cells_[at].position != none; at = (at + 1) & mask()) {
            if (cells_[at].position != position) continue;
            cells_[at].position = erased;
            ++erased_;
            return;
        }
    }

    void clear() { *this = {}; }

    /// Makes the index anew over positions 0 to `count` - 1, leaving out those for which `live(position)` does not
    /// hold.
    void rebuild(std::uint32_t count, auto&& hash_of, auto&& live) {
        used_ = erased_ = 0;
        cells_.assign(capacity_for(count), {});
        for (std::uint32_t position = 0; position < count; ++position) {
            if (live(position)) place({fold(hash_of(position)), position}), ++used_;
        }
    }

private:
    struct Cell {
        std::uint32_t hash = 0, position = none;
    };
    static constexpr std::uint32_t erased = none - 1;

    static std::uint32_t fold(std::uint64_t hash) { return static_cast<std::uint32_t>(hash ^ hash >> 32); }
    static std::size_t capacity_for(std::size_t count) {
        return std::bit_ceil(std::max<std::size_t>(count * 2 + 1, 8));
    }
    std::size_t mask() const { return cells_.size() - 1; }

    void place(Cell cell) {
        std::size_t at = cell.hash & mask();
        while (cells_[at].position != none) at = (at + 1) & mask();
        cells_[at] = cell;
    }

    void resize() {
        LargeVector<Cell> old(capacity_for(size() + 1));
        old.swap(cells_);
        used_ = erased_ = 0;
        for (const Cell cell : old) {
            if (cell.position < erased) place(cell), ++used_;
        }
    }

    LargeVector<Cell> cells_;
    std::uint32_t used_ = 0, erased_ = 0;  // cells that are not free; those of them that were erased
};

}
