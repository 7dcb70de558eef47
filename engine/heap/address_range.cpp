#include "engine/heap/address_range.h"

#include <sys/mman.h>

#include <bit>
#include <cstdint>
#include <utility>

#include "support/check.h"

namespace quor {

namespace {

constexpr std::size_t page = 4 << 10, huge_page = 2 << 20;
// The first pages are small ones, so that a range that stays small stays cheap.
constexpr std::size_t small_pages = 256 << 10;

}

AddressRange::AddressRange(std::size_t bytes) {
    for (size_ = bytes; size_ >= page; size_ /= 2) {
        mapped_ = size_ + 2 * huge_page;
        mapping_ = mmap(nullptr, mapped_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (mapping_ != MAP_FAILED) break;
    }
    QUOR_CHECK(mapping_ != MAP_FAILED);
    const auto start = std::bit_cast<std::uintptr_t>(mapping_);
    const std::uintptr_t aligned = (start + small_pages + huge_page - 1) & ~(huge_page - 1);
    data_ = std::bit_cast<std::byte*>(aligned - small_pages);
    madvise(mapping_, aligned - start, MADV_NOHUGEPAGE);
    if (size_ > huge_page) madvise(std::bit_cast<void*>(aligned), size_ - small_pages, MADV_HUGEPAGE);
}

AddressRange::AddressRange(AddressRange&& other) noexcept { *this = std::move(other); }

AddressRange& AddressRange::operator=(AddressRange&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(mapping_, other.mapping_);
    std::swap(mapped_, other.mapped_);
    return *this;
}

AddressRange::~AddressRange() {
    if (data_) munmap(mapping_, mapped_);
}

void AddressRange::begin_part(std::size_t from) {
    // The part's first pages are the last ones of a huge page.
    madvise(data_ + from + small_pages - huge_page, huge_page, MADV_NOHUGEPAGE);
}

void AddressRange::release(std::size_t from, std::size_t to) {
    from = (from + page - 1) & ~(page - 1);
    to &= ~(page - 1);
    if (from < to) madvise(data_ + from, to - from, MADV_DONTNEED);
}

}
