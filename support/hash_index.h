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

    std::uint32_t size() const { return size_; }
    std::size_t owned_bytes() const { return cells_.capacity() * sizeof(Cell); }

    /// The position with `hash` for which `equal(position)` holds, or `none`.
    std::uint32_t find(std::uint64_t hash, auto&& equal) const {
        if (cells_.empty()) return none;
        return cells_[cell_of(fold(hash), equal)].position;
    }

    /// Makes room for so many positions.
    void reserve(std::size_t count) {
        if (count * 2 > cells_.size()) grow(count);
    }

    /// Adds a position that is not there yet.
    void insert(std::uint64_t hash, std::uint32_t position) {
        reserve(size_ + 1);
        place({fold(hash), position});
        ++size_;
    }
    /// The position that is there; else `position`, which is added.
    std::uint32_t find_or_insert(std::uint64_t hash, std::uint32_t position, auto&& equal) {
        reserve(size_ + 1);
        Cell& cell = cells_[cell_of(fold(hash), equal)];
        if (cell.position == none) cell = {fold(hash), position}, ++size_;
        return cell.position;
    }

    /// Takes out the position for which `equal` holds. `none`: it isn't there.
    std::uint32_t take(std::uint64_t hash, auto&& equal) {
        if (cells_.empty()) return none;
        std::size_t hole = cell_of(fold(hash), equal);
        const std::uint32_t position = cells_[hole].position;
        if (position == none) return none;
        // Those behind the hole that began to search at or before it move up.
        for (std::size_t at = (hole + 1) & mask(); cells_[at].position != none; at = (at + 1) & mask()) {
            if (((at - cells_[at].hash) & mask()) < ((at - hole) & mask())) continue;
            cells_[hole] = cells_[at];
            hole = at;
        }
        cells_[hole] = {};
        --size_;
        return position;
    }

    void erase(std::uint64_t hash, std::uint32_t position) {
        take(hash, [position](std::uint32_t other) { return other == position; });
    }

    void clear() { *this = {}; }

    /// Makes the index anew over positions 0 to `count` - 1, leaving out those for which `live(position)` does not
    /// hold.
    void rebuild(std::uint32_t count, auto&& hash_of, auto&& live) {
        size_ = 0;
        cells_.assign(capacity_for(count), {});
        for (std::uint32_t position = 0; position < count; ++position) {
            if (live(position)) place({fold(hash_of(position)), position}), ++size_;
        }
    }

private:
    struct Cell {
        std::uint32_t hash = 0, position = none;
    };

    static std::uint32_t fold(std::uint64_t hash) { return static_cast<std::uint32_t>(hash ^ hash >> 32); }
    static std::size_t capacity_for(std::size_t count) { return std::bit_ceil(std::max<std::size_t>(count * 2, 8)); }
    std::size_t mask() const { return cells_.size() - 1; }

    /// The cell that `equal` accepts, or the free one where the search ends.
    std::size_t cell_of(std::uint32_t hash, auto&& equal) const {
        const Cell* cells = cells_.data();
        for (std::size_t at = hash & mask();; at = (at + 1) & mask()) {
            const Cell cell = cells[at];
            if (cell.position == none || (cell.hash == hash && equal(cell.position))) return at;
        }
    }

    void place(Cell cell) {
        std::size_t at = cell.hash & mask();
        while (cells_[at].position != none) at = (at + 1) & mask();
        cells_[at] = cell;
    }

    void grow(std::size_t count) {
        LargeVector<Cell> old(capacity_for(count));
        old.swap(cells_);
        for (const Cell cell : old) {
            if (cell.position != none) place(cell);
        }
    }

    LargeVector<Cell> cells_;
    std::uint32_t size_ = 0;
};

}
