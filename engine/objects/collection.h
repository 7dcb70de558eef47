#pragma once

// The records of Map, Set, the weak collections and their iterators. engine/builtins/collections/ knows what they do.

#include "engine/objects/object.h"

namespace quor {

/// Entries in insertion order under a hash index. A deleted entry has key word 0; packing removes those.
struct MapHeapData {
    Index<ObjectRecord> backing_object;
    bool stale = false;               // objects moved: the index must be rebuilt before its next use
    std::uint32_t live = 0;           // entries that were not deleted
    std::uint32_t first = 0;          // no live entry lies before this one
    std::uint32_t packed = 0;         // times that the entries were packed, see CollectionIteratorHeapData
    std::vector<Value> keys, values;  // Set: no values
    quillmere::HashIndex index;

    void for_each_handle(auto&& visit) {
        visit(backing_object);
        for (Value& key : keys) visit(key);
        for (Value& value : values) visit(value);
        visit.table(stale);
    }
};
struct SetHeapData : MapHeapData {};

/// Entries whose keys are held weakly.
struct WeakMapHeapData {
    Index<ObjectRecord> backing_object;
    bool stale = false;
    std::uint32_t dead = 0;
    std::vector<Value> keys, values;
    quillmere::HashIndex index;

    void for_each_handle(auto&& visit) {
        visit(backing_object);
        for (std::size_t i = 0; i < keys.size(); ++i) visit.pair(keys[i], values[i]);
        visit.table(stale);
    }
    void after_collection(Agent& agent);  // forgets the dead entries
};
struct WeakSetHeapData {
    Index<ObjectRecord> backing_object;
    bool stale = false;
    std::uint32_t dead = 0;
    std::vector<Value> keys;
    quillmere::HashIndex index;

    void for_each_handle(auto&& visit) {
        visit(backing_object);
        for (Value& key : keys) visit.weak(key);
        visit.table(stale);
    }
    void after_collection(Agent& agent);
};
struct WeakRefHeapData {
    Index<ObjectRecord> backing_object;
    Value target;

    void for_each_handle(auto&& visit) { visit(backing_object), visit.weak(target); }
};
struct FinalizationRegistryHeapData {
    struct Cell {
        Value target, held, token;  // target and token are weak
    };
    Index<ObjectRecord> backing_object;
    Value callback;
    std::vector<Cell> cells;
    std::vector<Value> pending;  // held values whose target is gone: a clean-up job is queued
    bool queued = false;

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit(callback);
        for (Cell& cell : cells) visit.weak(cell.target), visit(cell.held), visit.weak(cell.token);
        for (Value& held : pending) visit(held);
    }
    void after_collection(Agent& agent);
};

/// Of Array, Map and Set: tags 64 to 66.
struct CollectionIteratorHeapData {
    Index<ObjectRecord> backing_object;
    enum Kind : std::uint8_t { Keys, Values, Entries } kind = Values;
    Object target;  // word 0: finished
    std::uint64_t next = 0;
    std::uint32_t packed = 0;  // the target's count when `next` was right

    void for_each_handle(auto&& visit) { visit(backing_object), visit(target); }
};
struct StringIteratorHeapData {
    Index<ObjectRecord> backing_object;
    Value text;            // word 0: finished
    std::size_t next = 0;  // a position

    void for_each_handle(auto&& visit) { visit(backing_object), visit(text); }
};

}
