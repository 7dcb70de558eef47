#include "engine/objects/buffer.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "engine/objects/exotic.h"

namespace quor {

BlockPointer BlockPointer::allocate(std::uint64_t length, std::uint64_t maximum, bool shared) {
    if (maximum >= std::uint64_t{1} << 53) return {};
    void* memory = std::calloc(1, sizeof(Block) + maximum);  // fresh pages cost nothing until they are touched
    if (!memory) return {};
    Block* block = new (memory) Block;
    block->shared = shared, block->maximum = maximum, block->length = length;
    return BlockPointer(block);
}

void BlockPointer::free(Block* block) {
    if (block->secret) explicit_bzero(block->data(), block->maximum);
    std::free(block);
}

namespace {

constexpr std::uint64_t fresh = 32 << 20;  // so much gets fresh pages

/// The memory that a block takes. The C library zeroes what it uses again, so it takes all that it may ever grow to,
/// unless that is so much that it gets fresh pages.
std::uint64_t bytes_taken(std::uint64_t length, std::uint64_t maximum) { return maximum < fresh ? maximum : length; }

}

ThrowOr<Object> AllocateArrayBuffer(Agent& agent, std::uint64_t length, std::optional<std::uint64_t> maximum,
                                    bool shared) {
    BlockPointer block;
    const std::uint64_t bytes = bytes_taken(length, maximum.value_or(length));
    // What is larger than all that may live would fail at the next instruction, perhaps behind the `try` around it.
    if (agent.heap.has_room(bytes) && (bytes < fresh || bytes <= std::uint64_t(agent.heap.limit())))
        block = BlockPointer::allocate(length, maximum.value_or(length), shared);
    if (!block) return agent.throw_range_error("Failed to allocate ArrayBuffer");
    return create_buffer(agent, std::move(block), maximum.has_value());
}

Object create_buffer(Agent& agent, BlockPointer block, bool resizable) {
    BufferHeapData record;
    record.resizable = resizable;
    record.owned.set(agent.heap, bytes_taken(block->length, block->maximum));
    const Tag tag = block->shared ? Tag::SharedArrayBuffer : Tag::ArrayBuffer;
    record.block = std::move(block);
    return keep_realm(agent, Object(tag, agent.heap.make(std::move(record)).number()));
}

void DetachArrayBuffer(Agent& agent, Index<BufferHeapData> buffer) {
    BufferHeapData& record = agent.heap.edit(buffer);
    record.block = {};
    record.owned.set(agent.heap, 0);
    ++buffer_epoch;
}

namespace {

/// Zeroes a run. Whole pages are given back to the system, since most may never have been touched.
void clear(std::byte* begin, std::byte* end) {
    static const auto page = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));
    const auto aligned = [](std::byte* place) {
        return reinterpret_cast<std::byte*>(reinterpret_cast<std::uintptr_t>(place) & ~(page - 1));
    };
    std::byte *first = aligned(begin + page - 1), *last = aligned(end);
    if (end - begin >= 1 << 16 && madvise(first, last - first, MADV_DONTNEED) == 0) {
        std::memset(begin, 0, first - begin);
        begin = last;
    }
    std::memset(begin, 0, end - begin);
}

}

void resize_buffer(Agent& agent, Index<BufferHeapData> buffer, std::uint64_t length) {
    BufferHeapData& record = agent.heap.edit(buffer);
    const std::uint64_t before = record.block->length;
    record.block->length = length;
    if (length < before) {
        clear(record.block->data() + length, record.block->data() + before);
        ++buffer_epoch;
    }
    count_growth(agent, buffer);
}

void count_growth(Agent& agent, Index<BufferHeapData> buffer) {
    BufferHeapData& record = agent.heap.edit(buffer);
    record.owned.set(agent.heap, bytes_taken(record.block->length, record.block->maximum));
}

View view(const Heap& heap, Object object) {
    const ViewHeapData& record = heap[Index<ViewHeapData>(object)];
    const Element type = object.is_typed_array() ? element_of(object) : Element::Uint8;
    Block* block = heap[record.buffer].block.get();
    const std::uint64_t have = block ? block->length.load() : 0;
    const bool fits =
        block && record.offset <= have && (record.length == tracking || record.length <= have - record.offset);
    if (!fits) return {nullptr, 0, type, block && block->shared, false};
    const std::uint64_t bytes = record.length == tracking ? have - record.offset : record.length;
    return {block->data() + record.offset, bytes, type, block->shared, true};
}

// --- Copies

namespace {

constexpr std::size_t window = 512;  // elements that go through private memory at a time

/// One relaxed load for each element of shared memory.
void fetch(std::byte* into, const std::byte* from, std::uint64_t count, Element type) {
    with_element(type, [&]<class T>() {
        std::copy_n(reinterpret_cast<const Racy<T>*>(from), count, reinterpret_cast<T*>(into));
    });
}
/// One relaxed store for each.
void publish(std::byte* into, const std::byte* from, std::uint64_t count, Element type) {
    with_element(type, [&]<class T>() {
        std::copy_n(reinterpret_cast<const T*>(from), count, reinterpret_cast<Racy<T>*>(into));
    });
}

void convert_run(std::byte* to, Element to_type, const std::byte* from, Element from_type, std::uint64_t count) {
    if (to_type == from_type) {
        std::memcpy(to, from, count * size_of(to_type));
        return;
    }
    with_element(to_type, [&]<class D>() {
        with_element(from_type, [&]<class S>() {
            if constexpr (is_bigint<D> == is_bigint<S>) {
                D* out = reinterpret_cast<D*>(to);
                const S* in = reinterpret_cast<const S*>(from);
                for (std::uint64_t i = 0; i < count; ++i) out[i] = convert<D>(in[i]);
            }
        });
    });
}

bool overlap(const View& a, const View& b, std::uint64_t count) {
    return a.data < b.data + count * size_of(b.type) && b.data < a.data + count * size_of(a.type);
}

}

void copy_elements(const View& to, const View& from, std::uint64_t count) {
    if (count == 0) return;  // the memory may be gone
    const std::uint32_t to_size = size_of(to.type), from_size = size_of(from.type);
    // Overlapping runs go one element at a time: what was written is read again.
    const std::uint64_t step = overlap(to, from, count) ? 1 : to.shared || from.shared ? window : count;
    alignas(8) std::byte in[window * 8], out[window * 8];
    for (std::uint64_t i = 0; i < count; i += step) {
        const std::uint64_t part = std::min(step, count - i);
        const std::byte* source = from.data + i * from_size;
        std::byte* target = to.data + i * to_size;
        if (from.shared) fetch(in, source, part, from.type), source = in;
        convert_run(to.shared ? out : target, to.type, source, from.type, part);
        if (to.shared) publish(target, out, part, to.type);
    }
}

bool copy_elements_at_once(const View& to, const View& from, std::uint64_t count) {
    if (count == 0 || !overlap(to, from, count)) {
        copy_elements(to, from, count);
        return true;
    }
    if (to.type == from.type && !to.shared) {
        std::memmove(to.data, from.data, count * size_of(to.type));
        return true;
    }
    const BlockPointer aside = BlockPointer::allocate(0, count * size_of(from.type), false);
    if (!aside) return false;
    const View copy{aside.get()->data(), count * size_of(from.type), from.type, false, true};
    copy_elements(copy, from, count);
    copy_elements(to, copy, count);
    return true;
}

}
