#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <vector>

namespace quillmere {

/// Wipes memory before giving it back, also when a vector grows or an exception leaves.
template <class T>
struct WipingAllocator {
    using value_type = T;
    WipingAllocator() = default;
    template <class Other>
    WipingAllocator(const WipingAllocator<Other>&) {}

    T* allocate(std::size_t count) { return std::allocator<T>().allocate(count); }
    void deallocate(T* place, std::size_t count) {
        explicit_bzero(place, count * sizeof(T));
        std::allocator<T>().deallocate(place, count);
    }
    bool operator==(const WipingAllocator&) const { return true; }
};

/// Bytes that nobody may find in memory later: keys, passwords, what was decrypted. A std::string would keep short ones
/// in itself, where nothing wipes them.
using Secret = std::vector<std::uint8_t, WipingAllocator<std::uint8_t>>;

/// The same on the stack.
template <std::size_t size>
struct SecretArray : std::array<std::uint8_t, size> {
    SecretArray() : std::array<std::uint8_t, size>{} {}
    SecretArray(const SecretArray&) = default;
    SecretArray& operator=(const SecretArray&) = default;
    ~SecretArray() { explicit_bzero(this->data(), size); }
};

}
