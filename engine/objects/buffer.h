#pragma once

// ArrayBuffer, SharedArrayBuffer, DataView and typed arrays: a buffer owns a block of bytes, a view is a run of it.

#include <atomic>
#include <cstddef>

#include "engine/objects/object.h"

namespace quor {

/// Header and bytes of a buffer in one allocation. Never moves; exists at length 0 too. A resizable buffer is allocated
/// at its maximum and only changes `length`.
struct alignas(16) Block {
    std::atomic<std::uint32_t> owners{1};
    bool shared = false;
    std::uint64_t maximum = 0;
    std::atomic<std::uint64_t> length{0};
    std::byte* data() { return reinterpret_cast<std::byte*>(this + 1); }
};

/// A counted reference to a block; may be copied, moved and released on any thread.
class BlockPointer {
public:
    BlockPointer() = default;
    /// Zeroed bytes; null when the memory can't be had.
    static BlockPointer allocate(std::uint64_t length, std::uint64_t maximum, bool shared);
    BlockPointer(const BlockPointer& other) : block_(other.block_) {
        if (block_) ++block_->owners;
    }
    BlockPointer(BlockPointer&& other) noexcept : block_(std::exchange(other.block_, nullptr)) {}
    BlockPointer& operator=(BlockPointer other) noexcept {
        std::swap(block_, other.block_);
        return *this;
    }
    ~BlockPointer() {
        if (block_ && --block_->owners == 0) free(block_);
    }
    Block* get() const { return block_; }
    Block* operator->() const { return block_; }
    explicit operator bool() const { return block_ != nullptr; }

private:
    explicit BlockPointer(Block* block) : block_(block) {}
    static void free(Block* block);
    Block* block_ = nullptr;
};

struct BufferHeapData {  // no block: detached
    Index<ObjectRecord> backing_object;
    bool resizable = false;
    BlockPointer block;

    void for_each_handle(auto&& visit) { visit(backing_object); }
};

constexpr std::uint64_t tracking = ~std::uint64_t{0};  // a length: as far as the buffer goes

struct ViewHeapData {  // offset and length in bytes
    Index<ObjectRecord> backing_object;
    Index<BufferHeapData> buffer;
    std::uint64_t offset = 0, length = 0;
    // What the view covers while `epoch` is the agent's buffer epoch: for the interpreter's element access.
    std::byte* data = nullptr;
    std::uint64_t count = 0;

    void for_each_handle(auto&& visit) { visit(backing_object), visit(buffer); }
};

}
