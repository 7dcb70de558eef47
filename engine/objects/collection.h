#pragma once

// The records of Map, Set, the weak collections and their iterators. engine/builtins/collections/ knows what they do.

#include <optional>
#include <unordered_map>

#include "engine/objects/object.h"

namespace quor {

/// Entries in insertion order under a hash index. A deleted entry has key word 0 until the table is packed: by a
/// collection, which moves iterators along, or when it would have to grow and nobody walks it. So an iterator is a
/// number.
template <class Entry>
struct OrderedTable {
    std::vector<Entry> entries;
    std::uint32_t live = 0;     // entries that were not deleted
    std::uint32_t first = 0;    // no live entry lies before this one
    bool stale = false;         // objects moved: the index must be rebuilt before its next use
    bool walked = false;        // there may be iterators
    bool still_walked = false;  // the collection that goes on has seen one
    quillmere::HashIndex index;

    static constexpr std::uint32_t none = quillmere::HashIndex::none;
    std::uint32_t find(Heap& heap, Value key);
    std::uint32_t find_or_insert(Heap& heap, Value key);
    bool erase(Heap& heap, Value key);
    void clear();
    /// The place of the next live entry from `place` on; the number of entries at the end.
    std::uint32_t next_live(std::uint32_t place) const {
        while (place < entries.size() && !entries[place].key) ++place;
        return place;
    }

    std::size_t owned_bytes() const { return entries.capacity() * sizeof(Entry) + index.owned_bytes(); }
    bool worth_packing() const { return entries.size() - live > live + 8; }
    void pack();
    void after_collection();

    void for_each_handle(auto&& visit) {
        for (Entry& entry : entries) entry.for_each_handle(visit);
        visit.table(stale);
    }

private:
    void refresh(Heap& heap);
};
struct MapEntry {
    Value key, value;
    void for_each_handle(auto&& visit) { visit(key), visit(value); }
};
struct SetEntry {
    Value key;
    void for_each_handle(auto&& visit) { visit(key); }
};

struct MapHeapData {
    Index<ObjectRecord> backing_object;
    OrderedTable<MapEntry> table;

    void for_each_handle(auto&& visit) { visit(backing_object), table.for_each_handle(visit); }
    void after_collection(Agent&) { table.after_collection(); }
    std::size_t owned_bytes() const { return table.owned_bytes(); }
};
struct SetHeapData {
    Index<ObjectRecord> backing_object;
    OrderedTable<SetEntry> table;

    void for_each_handle(auto&& visit) { visit(backing_object), table.for_each_handle(visit); }
    void after_collection(Agent&) { table.after_collection(); }
    std::size_t owned_bytes() const { return table.owned_bytes(); }
};

/// Entries whose keys are held weakly, in no order.
template <class Entry>
struct WeakTable {
    std::vector<Entry> entries;
    bool stale = false;
    quillmere::HashIndex index;

    static constexpr std::uint32_t none = quillmere::HashIndex::none;
    std::uint32_t find(Heap& heap, Value key);
    std::uint32_t find_or_insert(Heap& heap, Value key);
    bool erase(Heap& heap, Value key);
    /// Forgets the entries whose keys died.
    void sweep();
    std::size_t owned_bytes() const { return entries.capacity() * sizeof(Entry) + index.owned_bytes(); }

private:
    void refresh(Heap& heap);
};

struct WeakMapHeapData {
    Index<ObjectRecord> backing_object;
    WeakTable<MapEntry> table;

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit.table(table.stale);
        for (MapEntry& entry : table.entries) visit.pair(entry.key, entry.value);
    }
    void after_collection(Agent&) { table.sweep(); }
    std::size_t owned_bytes() const { return table.owned_bytes(); }
};
struct WeakSetHeapData {
    Index<ObjectRecord> backing_object;
    WeakTable<SetEntry> table;

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit.table(table.stale);
        for (SetEntry& entry : table.entries) visit.weak(entry.key);
    }
    void after_collection(Agent&) { table.sweep(); }
    std::size_t owned_bytes() const { return table.owned_bytes(); }
};
struct WeakRefHeapData {
    Index<ObjectRecord> backing_object;
    Value target;

    void for_each_handle(auto&& visit) { visit(backing_object), visit.weak(target); }
};
struct FinalizationRegistryHeapData {
    static constexpr bool knows_its_address = true;  // see Pool
    struct Cell {
        Value target, held, token;  // target and token are weak; all word 0: unregistered
    };
    Index<ObjectRecord> backing_object;
    Value callback;
    std::vector<Cell> cells;
    /// Where the cells of a token stand. Made by the first unregister() after a collection.
    std::optional<std::unordered_multimap<std::uint64_t, std::size_t>> by_token;
    std::vector<Value> pending;  // held values whose target is gone: a clean-up job is queued
    bool queued = false;

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit(callback);
        for (Cell& cell : cells) visit.weak(cell.target), visit(cell.held), visit.weak(cell.token);
        for (Value& held : pending) visit(held);
    }
    void after_collection(Agent& agent);
    std::size_t owned_bytes() const { return cells.capacity() * sizeof(Cell) + pending.capacity() * sizeof(Value); }
};

/// An iterator of an Array, Map or Set.
struct CollectionIteratorHeapData {
    Index<ObjectRecord> backing_object;
    enum Kind : std::uint8_t { Keys, Values, Entries } kind = Values;
    Object target;  // word 0: finished
    std::uint64_t next = 0;

    void for_each_handle(auto&& visit) { visit(backing_object), visit(target); }
    void after_collection(Agent& agent);  // follows its table, which is packed next
};
struct StringIteratorHeapData {
    Index<ObjectRecord> backing_object;
    Value text;            // word 0: finished
    std::size_t next = 0;  // a position

    void for_each_handle(auto&& visit) { visit(backing_object), visit(text); }
};

}
