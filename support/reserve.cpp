#include "support/reserve.h"

#include <malloc.h>
#include <sys/mman.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <utility>

namespace quillmere {

namespace {

/// More than the C library asks the system for at once, see take_memory_in_pieces().
constexpr std::size_t reserve_size = 40 << 20;
constexpr std::size_t largest_small_request = 1 << 20;

std::mutex mutex;
void* reserve = nullptr;
std::atomic<bool> is_spent = false;
std::atomic<int> takers_of_all = 0;

bool map_reserve() {
    void* const made = mmap(nullptr, reserve_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    reserve = made == MAP_FAILED ? nullptr : made;
    return reserve;
}
void spend_reserve() {
    const std::lock_guard lock(mutex);
    if (!reserve) return;
    munmap(std::exchange(reserve, nullptr), reserve_size);
    is_spent = true;
}

/// What `take` answers, a function of the C library. Where that finds no memory, the reserve makes room for another try.
auto take_memory(std::size_t size, auto&& take) {
    const auto memory = take();
    if (memory || (size > largest_small_request && takers_of_all == 0)) [[likely]]
        return memory;
    spend_reserve();
    return take();
}

}

void make_reserve() { map_reserve(); }

bool restore_reserve() {
    if (!is_spent) return true;
    const std::lock_guard lock(mutex);
    if (!reserve && !map_reserve()) {
        malloc_trim(0);  // the C library may hold what the last reserve was
        map_reserve();
    }
    is_spent = !reserve;
    return reserve;
}

WholeReserve::WholeReserve() { ++takers_of_all; }
WholeReserve::~WholeReserve() { --takers_of_all; }

}

// The linker hands every call of the C library's functions for memory to these, also those of libraries (CMakeLists.txt).
extern "C" {

void* __real_malloc(std::size_t size);
void* __real_calloc(std::size_t count, std::size_t size);
void* __real_realloc(void* old, std::size_t size);
void* __real_aligned_alloc(std::size_t alignment, std::size_t size);
char* __real_strdup(const char* text);

void* __wrap_malloc(std::size_t size) {
    return quillmere::take_memory(size, [&] { return __real_malloc(size); });
}
void* __wrap_calloc(std::size_t count, std::size_t size) {
    std::size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) bytes = SIZE_MAX;
    return quillmere::take_memory(bytes, [&] { return __real_calloc(count, size); });
}
void* __wrap_realloc(void* old, std::size_t size) {
    if (size == 0) return __real_realloc(old, 0);  // frees it, and answers null
    return quillmere::take_memory(size, [&] { return __real_realloc(old, size); });
}
void* __wrap_aligned_alloc(std::size_t alignment, std::size_t size) {
    return quillmere::take_memory(size, [&] { return __real_aligned_alloc(alignment, size); });
}
char* __wrap_strdup(const char* text) {
    return quillmere::take_memory(std::strlen(text), [&] { return __real_strdup(text); });
}
}
