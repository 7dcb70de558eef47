#include "engine/heap/address_range.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "support/check.h"

namespace quor {

namespace {

constexpr std::size_t page = 4 << 10, huge_page = 2 << 20;

constexpr int readable = PROT_READ | PROT_WRITE, lazy = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;

/// Pieces of equal size out of larger ones; zeroed.
class Pieces {
public:
    /// Null: the system refuses.
    std::byte* take(std::size_t bytes, auto&& more) {
        const std::lock_guard lock(mutex_);
        for (auto& [data, size] : free_) {
            if (size != bytes) continue;
            std::byte* const found = data;
            std::swap(data, free_.back().first), std::swap(size, free_.back().second);
            free_.pop_back();
            return found;
        }
        if (bytes > left_) {
            const auto [data, size] = more();
            if (!data) return nullptr;
            next_ = data, left_ = size;
        }
        left_ -= bytes;
        return std::exchange(next_, next_ + bytes);
    }
    void give_back(std::byte* data, std::size_t bytes) {
        const std::lock_guard lock(mutex_);
        free_.emplace_back(data, bytes);
    }

private:
    std::mutex mutex_;
    std::byte* next_ = nullptr;
    std::size_t left_ = 0;
    std::vector<std::pair<std::byte*, std::size_t>> free_;
};
Pieces& ranges = *new Pieces;  // never destroyed: threads may end later
Pieces& windows = *new Pieces;

/// A multiple of 2 MiB, aligned so, out of 1 GiB that has one table of page tables, or less where the system refuses it.
std::byte* take_near(std::size_t bytes) {
    return ranges.take(bytes, [bytes]() -> std::pair<std::byte*, std::size_t> {
        std::size_t size = 1 << 30;
        void* data;
        while ((data = mmap(nullptr, 2 * size, readable, lazy, -1, 0)) == MAP_FAILED) {
            if ((size /= 2) < bytes) return {};
        }
        const auto start = std::bit_cast<std::uintptr_t>(data), aligned = (start + size - 1) & ~(size - 1);
        const auto place = std::bit_cast<std::byte*>(aligned);
        if (aligned > start) munmap(data, aligned - start);
        munmap(place + size, size - (aligned - start));
        madvise(place, size, MADV_NOHUGEPAGE);
        return {place, size};
    });
}

}

std::size_t largest_range() {
    static const std::size_t pages = sysconf(_SC_PHYS_PAGES), bytes = std::bit_ceil(pages * sysconf(_SC_PAGESIZE));
    return bytes;
}

AddressRange::AddressRange(std::size_t bytes) {
    constexpr std::size_t largest_near = 64 << 20;
    if (bytes <= largest_near) {
        mapped_ = (bytes + huge_page + huge_page - 1) & ~(huge_page - 1);
        mapping_ = take_near(mapped_);
        near_ = mapping_;
        size_ = bytes;
    }
    if (!near_) {
        for (size_ = bytes; size_ >= page; size_ /= 2) {
            mapped_ = size_ + 2 * huge_page;
            mapping_ = mmap(nullptr, mapped_, readable, lazy, -1, 0);
            if (mapping_ != MAP_FAILED) break;
        }
        if (mapping_ == MAP_FAILED) throw std::bad_alloc();
        if (size_ < bytes) {  // others need address space, too
            const std::size_t rest = size_ / 2 & ~(page - 1);
            size_ -= rest, mapped_ -= rest;
            munmap(static_cast<std::byte*>(mapping_) + mapped_, rest);
        }
        madvise(mapping_, mapped_, MADV_NOHUGEPAGE);
    }
    const auto start = std::bit_cast<std::uintptr_t>(mapping_);
    data_ = std::bit_cast<std::byte*>(((start + small_bytes + huge_page - 1) & ~(huge_page - 1)) - small_bytes);
}

AddressRange::AddressRange(AddressRange&& other) noexcept { *this = std::move(other); }

AddressRange& AddressRange::operator=(AddressRange&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(mapping_, other.mapping_);
    std::swap(mapped_, other.mapped_);
    std::swap(near_, other.near_);
    return *this;
}

AddressRange::~AddressRange() {
    if (!data_) return;
    if (!near_) {
        munmap(mapping_, mapped_);
    } else if (mmap(mapping_, mapped_, readable, lazy | MAP_FIXED, -1, 0) != MAP_FAILED) {
        madvise(mapping_, mapped_, MADV_NOHUGEPAGE);
        ranges.give_back(static_cast<std::byte*>(mapping_), mapped_);
    }
}

void AddressRange::populate(std::size_t from, std::size_t bytes) {
    if (from + bytes <= size_) madvise(data_ + from, bytes, MADV_POPULATE_WRITE);  // older systems refuse it
}

void AddressRange::use_huge_pages(std::size_t from, std::size_t end) {
    // Each part begins `small_bytes` before a border of huge pages, so the last one before the next part stays as it
    // is.
    if (end != size_) end -= huge_page;
    from += small_bytes;
    if (from < end) madvise(data_ + from, end - from, MADV_HUGEPAGE);
}

PartedRange::PartedRange(std::size_t parts, std::size_t part_bytes)
    : parts_(parts), part_bytes_(part_bytes), usable_(part_bytes), whole_(size()) {
    data_ = whole_.data();
    if (whole_.size() == size()) return;
    whole_ = {};
    void* const probe = mmap(nullptr, page, PROT_NONE, lazy, -1, 0);
    munmap(probe, page);
    const auto highest = static_cast<std::byte*>(probe) - (std::bit_cast<std::uintptr_t>(probe) & (huge_page - 1));
    while ((usable_ /= 2) >= huge_page) {
        // Below all that is there already; whatever else comes to lie between the fronts later does no harm.
        for (std::size_t tries = 1; tries <= 64; ++tries) {
            if (reserve_fronts(highest - tries * size())) return;
            if (errno == ENOMEM) break;
        }
    }
    throw std::bad_alloc();
}

bool PartedRange::reserve_fronts(std::byte* place) {
    for (std::size_t part = 0; part < parts_; ++part) {
        std::byte* const front = place + part * part_bytes_;
        if (mmap(front, usable_, readable, lazy | MAP_FIXED_NOREPLACE, -1, 0) == front) continue;
        const int reason = errno;
        while (part--) munmap(place + part * part_bytes_, usable_);
        errno = reason;
        return false;
    }
    usable_ /= 2;  // others need address space, too
    for (std::size_t part = 0; part < parts_; ++part) munmap(place + part * part_bytes_ + usable_, usable_);
    data_ = place;
    return true;
}

PartedRange::~PartedRange() {
    for (std::size_t part = 0; !whole_ && part < parts_; ++part) munmap(data_ + part * part_bytes_, usable_);
}

void GrowingRange::open(std::size_t bytes, bool fixed) {
    size_ = std::min(bytes, largest_range());
    if (!fixed) {
        window_ = windows.take(window_bytes, []() -> std::pair<std::byte*, std::size_t> {
            std::byte* const block = take_near(huge_page);
            if (!block) return {};
            madvise(block, huge_page, MADV_HUGEPAGE);
            return {block, huge_page};
        });
    }
    if (!window_) range_ = AddressRange(size_);
}

GrowingRange::~GrowingRange() {
    if (!window_) return;
    if (!range_) {
        std::memset(window_, 0, window_bytes);
    } else if (mmap(window_, window_bytes, readable, lazy | MAP_FIXED, -1, 0) == MAP_FAILED) {
        return;
    }
    windows.give_back(window_, window_bytes);
}

void GrowingRange::leave_window() {
    // Shared memory can lie at two places at once: at the front of the range and, instead of the old memory, in the
    // window.
    AddressRange range(size_);
    void* const shared = mmap(nullptr, window_bytes, readable, MAP_SHARED | MAP_ANONYMOUS | MAP_POPULATE, -1, 0);
    if (shared == MAP_FAILED) throw std::bad_alloc();
    std::memcpy(shared, window_, window_bytes);
    constexpr int there = MREMAP_MAYMOVE | MREMAP_FIXED;
    if (mremap(shared, 0, window_bytes, there, range.data()) == MAP_FAILED) {
        munmap(shared, window_bytes);
        throw std::bad_alloc();
    }
    QUOR_CHECK(mremap(shared, window_bytes, window_bytes, there, window_) != MAP_FAILED);
    madvise(range.data(), window_bytes, MADV_POPULATE_WRITE);
    range_ = std::move(range);
}

}
