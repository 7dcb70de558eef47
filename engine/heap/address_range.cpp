#include "engine/heap/address_range.h"

#include <sys/mman.h>

#include <bit>
#include <cstdint>
#include <utility>

#include "support/check.h"

namespace quor {

namespace {

constexpr std::size_t page = 4 << 10, huge_page = 2 << 20;

}

AddressRange::AddressRange(std::size_t bytes) {
    for (size_ = bytes; size_ >= page; size_ /= 2) {
        mapped_ = size_ + 2 * huge_page;
        mapping_ = mmap(nullptr, mapped_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (mapping_ != MAP_FAILED) break;
    }
    QUOR_CHECK(mapping_ != MAP_FAILED);
    const auto start = std::bit_cast<std::uintptr_t>(mapping_);
    data_ = std::bit_cast<std::byte*>(((start + small_bytes + huge_page - 1) & ~(huge_page - 1)) - small_bytes);
    madvise(mapping_, mapped_, MADV_NOHUGEPAGE);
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

void AddressRange::populate(std::size_t from, std::size_t bytes) {
    if (from + bytes <= size_) madvise(data_ + from, bytes, MADV_POPULATE_WRITE);  // older systems refuse it
}

void AddressRange::use_huge_pages(std::size_t from) {
    // The range begins `small_bytes` before a border of huge pages.
    madvise(data_ + from + small_bytes, size_ - from - small_bytes, MADV_HUGEPAGE);
}

}
