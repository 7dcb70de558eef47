#include "support/memory.h"

#include <link.h>
#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>

namespace quillmere {

namespace {

constexpr std::uintptr_t page = 4 << 10, huge_page = 2 << 20;
/// From here on the C library maps each piece of memory by itself, anew.
constexpr std::size_t large_piece = 32 << 20;

/// Maps the program's code at once, where it lies in the system's memory anyway.
int map_code(dl_phdr_info* program, std::size_t, void*) {
    for (int i = 0; i < program->dlpi_phnum; ++i) {
        const ElfW(Phdr)& segment = program->dlpi_phdr[i];
        if (segment.p_type != PT_LOAD || !(segment.p_flags & PF_X)) continue;
        const std::uintptr_t start = (program->dlpi_addr + segment.p_vaddr) & ~(segment.p_align - 1);
        const std::uintptr_t end = program->dlpi_addr + segment.p_vaddr + segment.p_memsz;
        madvise(reinterpret_cast<void*>(start), end - start, MADV_POPULATE_READ);
    }
    return 1;  // the libraries behind it are used little
}

}

void take_memory_in_pieces() {
    constexpr std::size_t needed_at_once = 640 << 10;  // by any script
    constexpr int reserved = 60 << 20;                 // less than what free() would give back
    mallopt(M_TOP_PAD, reserved);
    // What is given back serves the next buffer or text.
    mallopt(M_TRIM_THRESHOLD, 64 << 20);
    mallopt(M_MMAP_THRESHOLD, large_piece);
    void* const block = std::malloc(needed_at_once);
    if (!block) return;
    mallopt(M_TOP_PAD, 4 << 20);
    const auto start = (reinterpret_cast<std::uintptr_t>(block) + page) & ~(page - 1);
    madvise(reinterpret_cast<void*>(start), needed_at_once - page, MADV_POPULATE_WRITE);
    // All that lies behind comes in huge pages. The memory up to the first of them stays untouched.
    const std::uintptr_t behind = start + needed_at_once;
    const std::uintptr_t border = (behind + huge_page - 1) & ~(huge_page - 1);
    const auto end = reinterpret_cast<std::uintptr_t>(sbrk(0)) & ~(huge_page - 1);
    if (border < end && end - border < 2 * reserved) {  // not so where another allocator stands in for the C library's
        [[gnu::used]] static void* const gap = std::malloc(border - behind);
        madvise(reinterpret_cast<void*>(border), end - border, MADV_HUGEPAGE);
    }
    std::free(block);
    dl_iterate_phdr(map_code, nullptr);
}

void expect_filling(void* memory, std::size_t size) {
    if (size < large_piece) return;
    const auto start = (reinterpret_cast<std::uintptr_t>(memory) + page) & ~(page - 1);
    madvise(reinterpret_cast<void*>(start), size - page, MADV_HUGEPAGE);
}

}
