#pragma once

#include <cstddef>

namespace quor {

/// Enough for whatever must fit into the machine's memory. To reserve more would take away from others: many ARM systems
/// give a process only 512 GiB of address space.
std::size_t largest_range();

/// Address space that is reserved once and committed by use: what lies in it never moves. Fresh memory reads as zero.
/// Ranges of up to 64 MiB lie side by side, since page tables for places far apart cost more than all else at the
/// start.
class AddressRange {
public:
    AddressRange() = default;
    /// Where the system refuses `bytes`, half of it is tried, and so on; size() tells what was had.
    explicit AddressRange(std::size_t bytes);
    AddressRange(AddressRange&& other) noexcept;
    AddressRange& operator=(AddressRange&& other) noexcept;
    ~AddressRange();

    std::byte* data() const { return data_; }
    std::size_t size() const { return size_; }
    explicit operator bool() const { return data_ != nullptr; }

    /// To be told when the part from `from` to `end`, multiples of 2 MiB, grows from `before` to `after` bytes in use.
    /// A page fault costs many times what a page does, so pages come in ever larger pieces, in the end huge ones.
    void grow(std::size_t from, std::size_t end, std::size_t before, std::size_t after) {
        for (std::size_t piece = first_piece; piece <= small_bytes; piece *= 4) {
            const std::size_t start = piece == first_piece ? 0 : piece / 4;
            if (before <= start && after > start) [[unlikely]]
                populate(from + start, piece - start);
        }
        if (before <= small_bytes && after > small_bytes) [[unlikely]]
            use_huge_pages(from, end);
    }

private:
    static constexpr std::size_t first_piece = 16 << 10, small_bytes = 256 << 10;
    void populate(std::size_t from, std::size_t bytes);
    void use_huge_pages(std::size_t from, std::size_t end);

    std::byte* data_ = nullptr;
    std::size_t size_ = 0;
    void* mapping_ = nullptr;
    std::size_t mapped_ = 0;
    bool near_ = false;  // a part of what small ranges share
};

/// Address space in equal parts, each used from its front on. Where the system refuses so much, only the fronts are
/// reserved, at the same distances: half of each part, and so on.
class PartedRange {
public:
    PartedRange(std::size_t parts, std::size_t part_bytes);
    PartedRange(const PartedRange&) = delete;
    ~PartedRange();

    std::byte* data() const { return data_; }
    std::size_t size() const { return parts_ * part_bytes_; }
    /// What can be used of each part.
    std::size_t usable() const { return usable_; }
    /// See AddressRange::grow().
    void grow(std::size_t part, std::size_t before, std::size_t after) {
        if (whole_) whole_.grow(part * part_bytes_, (part + 1) * part_bytes_, before, after);
    }

private:
    bool reserve_fronts(std::byte* place);

    const std::size_t parts_, part_bytes_;
    std::size_t usable_;
    AddressRange whole_;
    std::byte* data_ = nullptr;
};

/// Address space for what mostly stays small. It begins as a window of 64 KiB, side by side with those of others. What
/// outgrows its window gets a range of its own: data() changes then, but the window shows the same memory ever after,
/// so references stay good.
class GrowingRange {
public:
    GrowingRange() = default;
    GrowingRange(const GrowingRange&) = delete;
    ~GrowingRange();

    /// `bytes`: as much as it may ever hold. `fixed`: data() never changes.
    void open(std::size_t bytes, bool fixed = false);
    std::byte* data() const { return range_ ? range_.data() : window_; }
    std::size_t size() const { return range_ ? range_.size() : size_; }
    /// See AddressRange::grow(). To be called before the memory is used.
    void grow(std::size_t before, std::size_t after) {
        if (after > window_bytes && !range_) [[unlikely]]
            leave_window();
        if (range_) range_.grow(0, range_.size(), before, after);
    }

private:
    static constexpr std::size_t window_bytes = 64 << 10;
    void leave_window();

    std::byte* window_ = nullptr;
    AddressRange range_;
    std::size_t size_ = 0;
};

}
