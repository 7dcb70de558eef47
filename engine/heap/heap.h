#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <limits>

#include "engine/heap/pool.h"
#include "engine/heap/slots.h"
#include "support/hash_index.h"

namespace quor {

/// Everything that scripts can reach: a pool for each kind of record (kinds.def) and the store of slots.
///
/// Allocation never collects. A reference to a record is good until the next call that takes `gc`. Reading goes through
/// heap[index], writing into a record that exists through heap.edit(index).
struct Heap {
    Heap();
    ~Heap();
    Heap(const Heap&) = delete;

#define POOL(name, Record) Pool<Record> name;
#include "engine/heap/kinds.def"
    SlotStore slots;

    /// The interned strings (positions are string numbers), see to_key().
    quillmere::HashIndex interned_strings;
    /// The string that to_key() answered last, and its hash. The search in a large dictionary that comes next finds the
    /// hash here, and need not wait for the string's record to come from memory. 0: none since the last collection.
    std::uint32_t last_key = 0, last_key_hash = 0;
    /// How far it lay from the one before. Keys mostly come up again in the order in which they were made, so the next
    /// one may lie as far behind.
    std::uint32_t key_step = 0;
    /// The string that to_key() interned last, while no object has had it as a key. 0: none.
    std::uint32_t fresh_key = 0;
    /// Shapes by what leads to them, see engine/objects/shape.h.
    quillmere::HashIndex shape_transitions;
    /// Symbols made by Symbol.for; `registered_texts` finds them by their descriptions.
    std::vector<Value> registered_symbols;
    quillmere::HashIndex registered_texts;
    std::uint64_t next_symbol_hash = 1;

    template <class Record>
    Index<Record> make(Record record) {
        charge(sizeof(Record));
        return pool<Record>().add(std::move(record));
    }
    template <class Record>
    Index<Record> make_empty() {
        charge(sizeof(Record));
        return pool<Record>().add_empty();
    }
    template <class Record>
    const Record& operator[](Index<Record> index) const {
        return const_cast<Heap*>(this)->pool<Record>()[index];
    }
    template <class Record>
    Record& edit(Index<Record> index) {
        return pool<Record>()[index];
    }

    template <class Record>
    Pool<Record>& pool() {
#define POOL(name, Type) \
    if constexpr (std::is_same_v<Record, Type>) return name;
#include "engine/heap/kinds.def"
    }
    /// Calls `visit` with each pool.
    void for_each_pool(auto&& visit) {
#define POOL(name, Record) visit(name);
#include "engine/heap/kinds.def"
    }
    /// The record that a word names, whatever its kind. Records of objects begin with their backing object.
    void* record_address(Word word) const { return by_tag_[std::uint8_t(word.tag())]->address(word.index()); }
    AnyPool& pool_of(Tag tag) const { return *by_tag_[std::uint8_t(tag)]; }

    /// Counts bytes that a new or grown record takes or owns. Past the threshold a collection is due; it starts between
    /// two instructions of the interpreter.
    void charge(std::size_t bytes) { budget_ -= static_cast<std::int64_t>(bytes); }
    bool collection_due() const { return budget_ < 0; }
    void collect_soon() {
        if (!collection_due()) full_budget_ -= std::exchange(budget_, -1) + 1;
    }
    /// Between two instructions, the interpreter has something else to do: a collection is due, or script is to end.
    bool is_interrupted() const { return budget_ < floor_.load(std::memory_order_relaxed); }

    using Time = std::chrono::steady_clock::time_point;
    /// On any thread: script ends at that time, see stop_agent().
    void stop_at(Time time) { stop_time_ = time, floor_ = std::numeric_limits<std::int64_t>::max(); }
    Time stop_time() const { return stop_time_.load(std::memory_order_relaxed); }
    bool is_stopped() const {
        return floor_.load(std::memory_order_relaxed) != 0 && std::chrono::steady_clock::now() >= stop_time();
    }

    /// What may live in the heap: a third of the machine's memory, since what grows takes more for a moment. Where more
    /// survives a collection, the interpreter throws the RangeError of throw_allocation_exception() before its next
    /// instruction.
    std::int64_t limit() const { return limit_ ? limit_ : limit_of_machine(); }
    void set_limit(std::int64_t bytes) { limit_ = bytes; }
    bool is_full() const { return used() > limit() || runs_out_; }
    /// The bytes that are charged: those that survived the last collection, and all since.
    std::int64_t used() const { return full_budget_ - budget_; }
    /// Whether `bytes` more can be had at once. Between two collections the heap may pass its limit by half.
    bool has_room(std::uint64_t bytes) const {
        if (!limit_ && used() < smallest_budget && bytes < smallest_budget)
            return true;  // asking the system takes time
        return bytes <= std::uint64_t(limit()) * 2 && used() + std::int64_t(bytes) <= limit() + limit() / 2;
    }
    /// To be called before memory is taken whose size scripts choose. Where there is no room for it, this throws
    /// std::bad_alloc like the standard library; run() makes the RangeError of it.
    void demand(std::uint64_t bytes) const {
        if (may_refuse && !has_room(bytes)) throw std::bad_alloc();
    }
    bool may_refuse = false;   // script runs
    bool has_refused = false;  // since the last collection

    /// Zeroed slots, charged; see SlotStore::allocate.
    Slots make_slots(std::size_t count) {
        if (count > SlotStore::sizes.back()) [[unlikely]]
            demand(count * sizeof(Value));
        const Slots made = slots.allocate(count);
        charge(count * sizeof(Value));
        return made;
    }
    /// The same with the first `used` values of an old array, which the caller forgets; see SlotStore::grow.
    Slots grow_slots(Slots old, std::size_t used, std::size_t count) {
        demand(count * sizeof(Value));
        const std::size_t before = slots.capacity(old);
        const Slots grown = slots.grow(old, used, count);
        charge((count - std::min(count, before)) * sizeof(Value));
        return grown;
    }

    /// Bytes outside the pools and the store that living records share (buffers, long texts): their owners add what
    /// they take and subtract what they free, so that the next collection is not too far off. What a single record owns
    /// it tells by a member owned_bytes(), which the marker asks.
    std::int64_t owned_bytes = 0;
    void own(std::int64_t bytes) {
        owned_bytes += bytes;
        if (bytes > 0) charge(bytes);
    }

    std::uint64_t collections = 0;  // since the start
    bool automatic = true;          // false: `disable_gc`

    // --- For the collector
    /// Tables that find records by hash, after records moved.
    void rebuild_tables();
    /// Settles when the next collection is due: after as many new bytes as survived, at least 2 MiB. `owned`: by the
    /// living records.
    void finish_collection(std::int64_t owned);
    /// Instead of a collection that finds no address space: the heap is full, and after 2 MiB more it is tried again.
    void put_off_collection();
    /// At least as many as there are records and slot arrays.
    std::size_t count_places();
    std::vector<AddressRange> mark_lists;  // of each thread that marks, see marker.h
    std::size_t most_marked = 0;           // records and environments that they have held

private:
    static std::int64_t limit_of_machine();

    static constexpr std::int64_t smallest_budget = 2 << 20;
    std::int64_t limit_ = 0;                      // 0: the machine's
    std::int64_t budget_ = smallest_budget;       // bytes until the next collection
    std::int64_t full_budget_ = smallest_budget;  // budget_ and used() together
    std::atomic<std::int64_t> floor_ = 0;         // of budget_: below it, script is interrupted
    std::atomic<Time> stop_time_ = Time::max();
    bool runs_out_ = false;  // of address space
    std::array<AnyPool*, 256> by_tag_{};
};

}
