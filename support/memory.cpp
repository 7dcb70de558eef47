#include "support/memory.h"

#include <link.h>
#include <malloc.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace quillmere {

namespace {

constexpr std::uintptr_t page = 4 << 10;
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
    mallopt(M_TOP_PAD, 4 << 20);                       // large enough for huge pages
    // What is given back serves the next buffer or text.
    mallopt(M_TRIM_THRESHOLD, 64 << 20);
    mallopt(M_MMAP_THRESHOLD, large_piece);
    void* const block = std::malloc(needed_at_once);
    const auto start = (reinterpret_cast<std::uintptr_t>(block) + page) & ~(page - 1);
    if (block) madvise(reinterpret_cast<void*>(start), needed_at_once - page, MADV_POPULATE_WRITE);
    std::free(block);
    dl_iterate_phdr(map_code, nullptr);
}

void expect_filling(void* memory, std::size_t size) {
    if (size < large_piece) return;
    const auto start = (reinterpret_cast<std::uintptr_t>(memory) + page) & ~(page - 1);
    madvise(reinterpret_cast<void*>(start), size - page, MADV_HUGEPAGE);
}

}
