#include "support/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

namespace quillmere {

void take_memory_in_pieces() {
    constexpr std::uintptr_t page = 4 << 10;
    constexpr std::size_t needed_at_once = 512 << 10;  // by any script
    mallopt(M_TOP_PAD, 4 << 20);                       // large enough for huge pages
    mallopt(M_TRIM_THRESHOLD, 64 << 20);
    mallopt(M_MMAP_THRESHOLD, 4 << 20);
    void* const block = std::malloc(needed_at_once);
    const auto start = (reinterpret_cast<std::uintptr_t>(block) + page) & ~(page - 1);
    if (block) madvise(reinterpret_cast<void*>(start), needed_at_once - page, MADV_POPULATE_WRITE);
    std::free(block);
}

}
