#pragma once

#include <bit>
#include <cstddef>

namespace quor {

/// Address space that is committed by use: what lies in it never moves. Fresh memory reads as zero.
///
/// Ranges of up to 64 MiB lie side by side, since page tables for places far apart cost more than all else at the start.
/// How far a larger one will grow nobody knows; so those share what is reserved. Each begins in the middle of the largest
/// free room, and grows until it meets the next one. As long as the system has address space to give, that is farther
/// than the machine's memory reaches.
///
///     | A: in use  claimed |        free        | B: in use  claimed |        free        |
///
/// What a range has claimed is its own: all that it uses, and mostly as much again. New ones begin in what is free.
class AddressRange {
public:
    AddressRange() = default;
    /// `bytes`: as many as it may ever hold; of each part, if it has several. Those begin `bytes` apart.
    explicit AddressRange(std::size_t bytes, std::size_t parts = 1);
    AddressRange(AddressRange&& other) noexcept;
    AddressRange& operator=(AddressRange&& other) noexcept;
    ~AddressRange();

    std::byte* data() const { return data_; }
    std::size_t size() const { return size_; }
    /// How far each part can grow. Ranges that begin behind it take from that.
    std::size_t room() const;
    /// Whether `bytes` and as many more are its own, so that nobody need ask for room().
    bool has_twice(std::size_t bytes) const { return 2 * bytes <= claimed_; }
    explicit operator bool() const { return data_ != nullptr; }

    /// To be told when a part grows from `before` to `after` bytes in use, before they are used. Throws std::bad_alloc
    /// where it has met the next range.
    /// A page fault costs many times what a page does, so pages come in ever larger pieces, in the end huge ones.
    void grow(std::size_t before, std::size_t after, std::size_t part = 0) {
        if (std::bit_width(before - 1) != std::bit_width(after - 1)) [[unlikely]]
            pass_power_of_two(before, after, part);
    }
    /// Makes sure that each part can grow to so many bytes, whatever others take.
    void claim(std::size_t bytes);

private:
    void pass_power_of_two(std::size_t before, std::size_t after, std::size_t part);

    std::byte* data_ = nullptr;
    std::size_t size_ = 0;
    std::size_t claimed_ = 0;              // bytes of each part that nobody else gets
    struct SharedSpace* space_ = nullptr;  // that it shares; null: it is one of the small ones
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
    /// How far it can grow, for who is about to use so many bytes.
    std::size_t room(std::size_t bytes) const { return !range_ || range_.has_twice(bytes) ? size_ : range_.room(); }
    /// See AddressRange::grow().
    void grow(std::size_t before, std::size_t after) {
        if (after > window_bytes && !range_) [[unlikely]]
            leave_window();
        if (range_) range_.grow(before, after);
    }

private:
    static constexpr std::size_t window_bytes = 64 << 10;
    void leave_window();

    std::byte* window_ = nullptr;
    AddressRange range_;
    std::size_t size_ = 0;
};

}
