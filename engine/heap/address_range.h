#pragma once

#include <cstddef>

namespace quor {

/// Address space that is reserved once and committed by use: what lies in it never moves. Fresh memory reads as zero.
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

    /// Begins a part that may stay small: like the range itself it gets small pages first. `from` is a multiple of 2
    /// MiB.
    void begin_part(std::size_t from);
    /// Gives the pages from `from` to `to` back to the system; they read as zero afterwards.
    void release(std::size_t from, std::size_t to);

private:
    std::byte* data_ = nullptr;
    std::size_t size_ = 0;
    void* mapping_ = nullptr;
    std::size_t mapped_ = 0;
};

}
