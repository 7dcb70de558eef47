#include "engine/heap/slots.h"

#include <sys/mman.h>

#include <cstdlib>

#include "io/thread_pool.h"

namespace quor {

namespace {

constexpr std::uint32_t few_classes_until = (128 << 10) / 16;  // units of one class
// From this size on a block is a mapping of its own, whose untouched pages cost nothing. A process may have only some
// 65,000 mappings, so smaller ones come from the C library.
constexpr std::size_t mapped_bytes = 8 << 20;

/// To fill a long Array would take most of its time in page faults.
void use_huge_pages(void* data, std::size_t bytes) { madvise(data, bytes, MADV_HUGEPAGE); }

}

SlotStore::SlotStore() : range_(class_bytes, 16), base_(range_.data()) {
    // Word 0 is no array; but it may be marked, as the environment of what has none.
    classes_[0].next = classes_[0].limit = classes_[0].end = classes_[0].gap_end = 1;
}

SlotStore::~SlotStore() {
    for (std::uint32_t place = 0; place < classes_[15].end; ++place) release(Slots(15u << 28 | place));
}

void SlotStore::open_piece(SizeClass& own, std::uint32_t size_class, std::uint32_t units) {
    const std::uint32_t wanted = std::max(units, piece / units * units);
    std::uint32_t next = own.next;
    while (next + units > own.gap_end) {
        // The next gap between living arrays. Only their first units are marked, so step over them as a whole.
        next = own.gap_end;
        while (next < own.end && own.marks.test(next)) next += units;
        if (next >= own.end) {  // none left: open new memory
            next = own.end;
            range_.grow(next > 1 ? std::size_t{next} * 16 : 0, (std::size_t{next} + wanted) * 16, size_class);
            own.end = own.gap_end = next + wanted;
            if (own.end > few_classes_until) class_for_ = &classes<1>;
            if (own.marks) own.marks.grow(next, own.end);
            break;
        }
        own.gap_end = own.marks.find(true, next, own.end);
    }
    own.next = next;
    own.limit = std::min(own.gap_end, next + wanted);
    std::memset(base_ + size_class * class_bytes + std::size_t{next} * 16, 0, std::size_t{own.limit - next} * 16);
}

Value* SlotStore::allocate_block(std::size_t count) {
    if (count > (std::size_t{1} << 40)) throw std::bad_alloc();
    const std::size_t bytes = count * sizeof(Value);
    void* data;
    if (bytes < mapped_bytes) {
        data = std::calloc(count, sizeof(Value));
        if (!data) throw std::bad_alloc();
    } else {
        data = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (data == MAP_FAILED) throw std::bad_alloc();
        use_huge_pages(data, bytes);
    }
    return static_cast<Value*>(data);
}

void SlotStore::free_block(LargeBlock& block) {
    const std::size_t bytes = block.capacity * sizeof(Value);
    bytes < mapped_bytes ? std::free(block.data) : void(munmap(block.data, bytes));
    block = {};
}

Slots SlotStore::allocate_large(std::size_t count) {
    Value* data = allocate_block(count);
    const Slots slots = allocate_class(15);
    *reinterpret_cast<LargeBlock*>(base_ + std::size_t{slots.number()} * 16) = {data, count};
    return slots;
}

Slots SlotStore::grow(Slots old, std::size_t used, std::size_t count) {
    if (old.is_large() && count > sizes.back() && count <= std::size_t{1} << 40) {
        LargeBlock& block = *reinterpret_cast<LargeBlock*>(base_ + std::size_t{old.number()} * 16);
        const std::size_t before = block.capacity * sizeof(Value), bytes = count * sizeof(Value);
        if (before >= mapped_bytes) {
            void* moved = mremap(block.data, before, bytes, MREMAP_MAYMOVE);
            if (moved == MAP_FAILED) throw std::bad_alloc();
            use_huge_pages(moved, bytes);
            block = {static_cast<Value*>(moved), count};
            return old;
        }
        if (bytes < mapped_bytes && count > block.capacity) {
            void* moved = std::realloc(static_cast<void*>(block.data), bytes);
            if (!moved) throw std::bad_alloc();
            block.data = static_cast<Value*>(moved);
            std::fill(block.data + block.capacity, block.data + count, Value());
            block.capacity = count;
            return old;
        }
    }
    const Slots slots = allocate(count);
    if (used) std::memcpy(static_cast<void*>((*this)[slots]), (*this)[old], used * sizeof(Value));
    release(old);
    return slots;
}

void SlotStore::release(Slots slots) {
    if (!slots.is_large()) return;
    LargeBlock& block = *reinterpret_cast<LargeBlock*>(base_ + std::size_t{slots.number()} * 16);
    if (block.data) free_block(block);
}

void SlotStore::begin_marking() {
    for (SizeClass& own : classes_) {
        if (!own.end) continue;
        if (!own.marks) {
            own.marks.open(std::size_t{1} << 28);
            own.marks.grow(0, own.end);
        }
        own.marks.clear(own.end);
    }
}

void SlotStore::sweep() {
    SizeClass& large = classes_[15];
    std::vector<LargeBlock> dead;
    std::size_t bytes = 0;
    for (std::uint32_t place = 0; (place = large.marks.find(false, place, large.end)) < large.end; ++place) {
        LargeBlock& block = *reinterpret_cast<LargeBlock*>(base_ + 15 * class_bytes + std::size_t{place} * 16);
        if (!block.data) continue;
        bytes += block.capacity * sizeof(Value);
        dead.push_back(std::exchange(block, {}));
    }
    auto free = [dead = std::move(dead)]() mutable { std::ranges::for_each(dead, free_block); };
    // The system takes some 50 us for a megabyte; script need not wait for that.
    bytes < mapped_bytes ? free() : quillmere::ThreadPool::shared().run(std::move(free));
    for (SizeClass& own : classes_) own.next = own.limit = own.gap_end = &own == &classes_[0] ? 1 : 0;
}

std::size_t SlotStore::count_places() const {
    std::size_t sum = classes_[15].end;
    for (std::size_t i = 0; i < sizes.size(); ++i) sum += classes_[i].end / (sizes[i] / 2);
    return sum;
}

SlotStore::Use SlotStore::marked() const {
    std::size_t bytes = 0, most = 0;
    for (std::size_t i = 0; i < sizes.size(); ++i) {
        if (classes_[i].end <= (i == 0)) continue;
        const std::size_t own = classes_[i].marks.count(classes_[i].end) * sizes[i] * sizeof(Value);
        bytes += own, most = std::max(most, own);
    }
    const SizeClass& large = classes_[15];
    for (std::uint32_t place = 0; (place = large.marks.find(true, place, large.end)) < large.end; ++place) {
        bytes += capacity(Slots(15u << 28 | place)) * sizeof(Value);
    }
    const std::size_t room = range_.room(), left = room - most;
    return {bytes, left, left < room / 16};
}

}
