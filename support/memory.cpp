#include "support/memory.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <cstdlib>

namespace quillmere {

namespace {

constexpr std::uintptr_t page = 4 << 10, huge_page = 2 << 20;
/// From here on the C library maps each piece of memory by itself, anew.
constexpr std::size_t large_piece = 32 << 20;

/// The part of the C library's heap that lies on huge pages.
std::uintptr_t huge_from = 0;
std::atomic<std::uintptr_t> huge_to;

void keep_heap_on_huge_pages() {
    const auto end = reinterpret_cast<std::uintptr_t>(sbrk(0));
    if (!huge_from || end == huge_to) return;
    huge_to = end;
    madvise(reinterpret_cast<void*>(huge_from), end - huge_from, MADV_HUGEPAGE);
}

}

void take_memory_in_pieces() {
    constexpr std::size_t needed_at_once = 640 << 10;  // by any script
    constexpr int reserved = 60 << 20;                 // less than what free() would give back
    // The heap goes on so far in front of a border between huge pages. What it passes over stays untouched.
    malloc_trim(0);
    const auto end = reinterpret_cast<std::uintptr_t>(sbrk(0));
    const std::uintptr_t border = (end + needed_at_once + huge_page - 1) & ~(huge_page - 1);
    sbrk(static_cast<std::intptr_t>(border - needed_at_once - end));
    mallopt(M_TOP_PAD, reserved);
    // What is given back serves the next buffer or text.
    mallopt(M_TRIM_THRESHOLD, 64 << 20);
    mallopt(M_MMAP_THRESHOLD, large_piece);
    void* const block = std::malloc(needed_at_once - page);
    mallopt(M_TOP_PAD, 32 << 20);
    const auto start = reinterpret_cast<std::uintptr_t>(block) & ~(page - 1);
    madvise(reinterpret_cast<void*>(start), needed_at_once, MADV_POPULATE_WRITE);
    huge_from = border;
    keep_heap_on_huge_pages();
    std::free(block);
}

void give_memory_back() { malloc_trim(4 << 20); }

void expect_filling(void* memory, std::size_t size) {
    keep_heap_on_huge_pages();
    const auto start = (reinterpret_cast<std::uintptr_t>(memory) + page) & ~(page - 1);
    if (size < huge_page / 2 || (start >= huge_from && start < huge_to)) return;
    madvise(reinterpret_cast<void*>(start), size - page, MADV_HUGEPAGE);
}

}
