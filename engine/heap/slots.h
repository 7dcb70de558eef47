#pragma once

#include <array>
#include <bit>

#include "engine/heap/bitmap.h"
#include "engine/values/value.h"

namespace quor {

/// Names a slot array of the store in 32 bits: the upper four say its size class, and the whole number times 16 is its
/// distance from the store's base. 0: no slots.
class Slots {
public:
    constexpr Slots() = default;
    constexpr explicit Slots(std::uint32_t word) : word_(word) {}
    constexpr std::uint32_t number() const { return word_; }
    constexpr std::uint32_t size_class() const { return word_ >> 28; }
    constexpr bool is_large() const { return word_ >= 15u << 28; }
    constexpr explicit operator bool() const { return word_ != 0; }
    friend constexpr bool operator==(Slots, Slots) = default;

private:
    std::uint32_t word_ = 0;
};

/// The one store for slots: properties, array elements, environments, and the bytes of middle-sized texts. Slot arrays
/// never move, have one owner, and start out as zeros, that is: holes. A collection marks the arrays that live; new
/// ones fill the gaps.
class SlotStore {
public:
    /// Slots of each size class; larger arrays are blocks of their own.
    static constexpr std::array<std::uint32_t, 15> sizes = {2,  4,  6,  8,   12,  16,  24,  32,
                                                            48, 64, 96, 128, 256, 512, 1024};

    SlotStore();
    ~SlotStore();
    SlotStore(const SlotStore&) = delete;

    /// A zeroed array of at least `count` slots (count > 0). Throws std::bad_alloc when the memory can't be had.
    Slots allocate(std::size_t count) {
        if (count > sizes.back()) [[unlikely]]
            return allocate_large(count);
        return allocate_class((*class_for_)[(count + 1) / 2]);
    }

    Value* operator[](Slots slots) const {
        std::byte* place = base_ + std::size_t{slots.number()} * 16;
        return slots.is_large() ? reinterpret_cast<LargeBlock*>(place)->data : reinterpret_cast<Value*>(place);
    }
    /// The same for an array that is known not to be large: environments, and what site caches know.
    Value* small(Slots slots) const { return reinterpret_cast<Value*>(base_ + std::size_t{slots.number()} * 16); }

    std::size_t capacity(Slots slots) const {
        if (!slots) return 0;
        if (slots.is_large()) return reinterpret_cast<LargeBlock*>(base_ + std::size_t{slots.number()} * 16)->capacity;
        return sizes[slots.size_class()];
    }
    /// An array of at least `count` slots with the first `used` values of the old one, which the caller forgets.
    Slots grow(Slots old, std::size_t used, std::size_t count);
    /// Gives a large block back at once; small arrays wait for the next collection.
    void release(Slots slots);

    // --- For the collector
    void begin_marking();
    /// Answers whether the array was not marked yet. `shared`: other threads mark, too.
    bool mark(Slots slots, bool shared) {
        return classes_[slots.size_class()].marks.set(slots.number() & 0x0FFFFFFF, shared);
    }
    bool is_marked(Slots slots) const { return classes_[slots.size_class()].marks.test(slots.number() & 0x0FFFFFFF); }
    void sweep();
    /// Places for arrays that have been in use.
    std::size_t count_places() const;
    /// Of the arrays that the last collection found alive; and what the fullest size class has left.
    struct Use {
        std::size_t bytes, room;
        bool runs_out;
    };
    Use marked() const;
    /// The array that a place in the store belongs to, by its first byte; word 0 for memory elsewhere, as that of large
    /// arrays is.
    Slots slots_at(const void* place) const {
        const auto distance = static_cast<std::size_t>(static_cast<const std::byte*>(place) - base_);
        return distance < sizes.size() * class_bytes ? Slots(static_cast<std::uint32_t>(distance / 16)) : Slots();
    }

private:
    struct LargeBlock {
        Value* data;
        std::size_t capacity;
    };
    struct SizeClass {
        std::uint32_t next = 0, limit = 0, end = 0;  // in units of 16 bytes, from the class's start
        std::uint32_t gap_end = 0;                   // of the gap that holds next; its rest is opened piece by piece
        Bitmap marks;                                // of the first unit of each array
    };
    static constexpr std::size_t class_bytes = std::size_t{16} << 28;
    static constexpr std::uint32_t piece = 4096 / 16;  // units that are zeroed and opened at a time

    /// Size classes by half the count, rounded up: out of all, or out of every `step`th.
    using ClassTable = std::array<std::uint8_t, 513>;
    template <std::size_t step>
    static constexpr ClassTable classes = [] {
        ClassTable table{};
        for (std::size_t half = 0, size_class = step - 1; half < table.size(); ++half) {
            if (half * 2 > sizes[size_class]) size_class = std::min(size_class + step, sizes.size() - 1);
            table[half] = static_cast<std::uint8_t>(size_class);
        }
        return table;
    }();
    /// The parts of the classes lie far apart, and the first page of each costs much: small programs do with few classes.
    const ClassTable* class_for_ = &classes<4>;

    Slots allocate_class(std::uint32_t size_class) {
        SizeClass& own = classes_[size_class];
        const std::uint32_t units = size_class == 15 ? 1 : sizes[size_class] / 2;
        if (own.next + units > own.limit) [[unlikely]]
            open_piece(own, size_class, units);
        const std::uint32_t place = own.next;
        own.next += units;
        return Slots(size_class << 28 | place);
    }
    void open_piece(SizeClass& own, std::uint32_t size_class, std::uint32_t units);
    Slots allocate_large(std::size_t count);
    static Value* allocate_block(std::size_t count);
    static void free_block(LargeBlock& block);

    AddressRange range_;  // a part for each class
    std::byte* base_ = nullptr;
    std::array<SizeClass, 16> classes_;
};

}
