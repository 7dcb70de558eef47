#pragma once

#include <sys/mman.h>

#include <cstdlib>
#include <new>
#include <vector>

namespace quillmere {

/// Memory for tables that may grow to many megabytes and are read in any order: large ones lie on huge pages, which
/// saves most of the faults and of the address translation.
template <class T>
struct LargeAllocator {
    using value_type = T;
    LargeAllocator() = default;
    template <class U>
    constexpr LargeAllocator(const LargeAllocator<U>&) {}

    T* allocate(std::size_t count) {
        constexpr std::size_t huge_page = 2 << 20;
        const std::size_t bytes = count * sizeof(T);
        void* memory;
        if (bytes < huge_page / 2) {
            memory = std::malloc(bytes);
        } else {
            const std::size_t rounded = (bytes + huge_page - 1) & ~(huge_page - 1);
            memory = std::aligned_alloc(huge_page, rounded);
            if (memory) madvise(memory, rounded, MADV_HUGEPAGE);
        }
        if (!memory) throw std::bad_alloc();
        return static_cast<T*>(memory);
    }
    void deallocate(T* memory, std::size_t) { std::free(memory); }
    template <class U>
    bool operator==(const LargeAllocator<U>&) const {
        return true;
    }
};

template <class T>
using LargeVector = std::vector<T, LargeAllocator<T>>;

}
