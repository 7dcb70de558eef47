#pragma once

// ArrayBuffer, SharedArrayBuffer, DataView and typed arrays: a buffer owns a block of bytes, a view is a run of it.

#include <atomic>
#include <cstddef>

#include "engine/objects/object.h"
#include "engine/values/element.h"

namespace quor {

/// Header and bytes of a buffer in one allocation. Never moves; exists at length 0 too. A resizable buffer is allocated
/// at its maximum and only changes `length`.
struct alignas(16) Block {
    std::atomic<std::uint32_t> owners{1};
    bool shared = false;
    bool secret = false;  // to be wiped in the end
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

/// The share of a heap's owned bytes that a record stands for: subtracted when the record dies.
class OwnedBytes {
public:
    OwnedBytes() = default;
    OwnedBytes(OwnedBytes&& other) noexcept
        : total_(std::exchange(other.total_, nullptr)), bytes_(std::exchange(other.bytes_, 0)) {}
    OwnedBytes& operator=(OwnedBytes&& other) noexcept {
        std::swap(total_, other.total_);
        std::swap(bytes_, other.bytes_);
        return *this;
    }
    ~OwnedBytes() {
        if (total_) *total_ -= bytes_;
    }
    void set(Heap& heap, std::uint64_t bytes) {
        heap.own(static_cast<std::int64_t>(bytes) - bytes_);
        total_ = &heap.owned_bytes, bytes_ = static_cast<std::int64_t>(bytes);
    }

private:
    std::int64_t* total_ = nullptr;
    std::int64_t bytes_ = 0;
};

struct BufferHeapData {  // no block: detached
    Index<ObjectRecord> backing_object;
    bool resizable = false;
    BlockPointer block;
    OwnedBytes owned;

    void for_each_handle(auto&& visit) { visit(backing_object); }
};

constexpr std::uint64_t tracking = ~std::uint64_t{0};  // a length: as far as the buffer goes

struct ViewHeapData {  // offset and length in bytes
    Index<ObjectRecord> backing_object;
    Index<BufferHeapData> buffer;
    std::uint64_t offset = 0, length = 0;
    // For element access: while `epoch` is the buffer epoch, the elements below `count` lie at `data`.
    std::byte* data = nullptr;
    std::uint64_t count = 0;
    std::uint32_t epoch = 0;

    void for_each_handle(auto&& visit) { visit(backing_object), visit(buffer); }
};

/// Moves on when a buffer is detached or shrinks, on the thread that owns it: what views remember then counts no more.
inline constinit thread_local std::uint32_t buffer_epoch = 1;

/// 25.1.3.1 AllocateArrayBuffer. RangeError when the memory can't be had. `maximum`: of a resizable buffer.
ThrowOr<Object> AllocateArrayBuffer(Agent& agent, std::uint64_t length, std::optional<std::uint64_t> maximum = {},
                                    bool shared = false);
/// An ArrayBuffer or SharedArrayBuffer over a block that exists.
Object create_buffer(Agent& agent, BlockPointer block, bool resizable);
/// 25.1.3.5 DetachArrayBuffer
void DetachArrayBuffer(Agent& agent, Index<BufferHeapData> buffer);
/// Changes the length of a resizable buffer, within its maximum. Added bytes are zero.
void resize_buffer(Agent& agent, Index<BufferHeapData> buffer, std::uint64_t length);
/// To be called when a shared buffer has grown.
void count_growth(Agent& agent, Index<BufferHeapData> buffer);

inline std::uint64_t byte_length(const Heap& heap, Index<BufferHeapData> buffer) {
    const Block* block = heap[buffer].block.get();
    return block ? block->length.load() : 0;
}

/// What a view covers now. Good until the next call that takes `gc`.
struct View {
    std::byte* data;
    std::uint64_t bytes;
    Element type;  // of a typed array
    bool shared, in_bounds;
    std::uint64_t length() const { return bytes / size_of(type); }
    /// The part from one element on.
    View from(std::uint64_t element) const {
        const std::uint64_t skipped = element * size_of(type);
        return {data + skipped, bytes - skipped, type, shared, in_bounds};
    }
};
View view(const Heap& heap, Object object);
inline View view(const Agent& agent, Object object) { return view(agent.heap, object); }

/// Calls `visit` with the elements' type and run: with_run(view, [&]<class T>(auto run) { ... }). The run is a
/// std::span<T>, or for shared memory a std::span<Racy<T>>.
decltype(auto) with_run(const View& view, auto&& visit) {
    return with_element(view.type, [&]<class T>() -> decltype(auto) {
        const std::uint64_t count = view.bytes / sizeof(T);
        if (view.shared) return visit.template operator()<T>(std::span(reinterpret_cast<Racy<T>*>(view.data), count));
        return visit.template operator()<T>(std::span(reinterpret_cast<T*>(view.data), count));
    });
}

/// Copies `count` elements in ascending order and converts them. Both hold Numbers, or both BigInts.
void copy_elements(const View& to, const View& from, std::uint64_t count);
/// The same as if through a copy of the source. False when there is no memory for one; nothing was written then.
bool copy_elements_at_once(const View& to, const View& from, std::uint64_t count);

}
