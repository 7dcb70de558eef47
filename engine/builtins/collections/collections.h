#pragma once

#include "engine/bytecode/repeated_calls.h"
#include "engine/execution/iteration.h"
#include "engine/objects/collection.h"
#include "engine/objects/function.h"

namespace quor {

/// -0 and 0 are one key.
inline Value canonical_key(Value key) { return key == minus_zero ? Value::integer(0) : key; }

/// The record of a receiver of the right kind, else null.
template <class Record>
Record* record_of(Agent& agent, Value value) {
    return value.tag() == first_tag_of(TagOf<Record>::pool) ? &agent.heap.edit(Index<Record>(value)) : nullptr;
}

Object create_collection_iterator(Agent& agent, Tag tag, Object target, CollectionIteratorHeapData::Kind kind);

/// AddEntriesFromIterable and its siblings: calls `adder` with what `iterable` yields, as [key, value] pairs or single
/// values. `own` is the collection's own method.
ThrowOr<void> add_from_iterable(Agent& agent, Object collection, Value iterable, Value adder, QuickFunction own,
                                bool pairs, Gc gc);

/// What a constructor of a collection does: a new record with new_target's prototype.
template <class Record>
ThrowOr<Object> construct_collection(Agent& agent, Tag tag, Value new_target, Intrinsic prototype, Gc gc) {
    const Scoped parent(agent, TRY(GetPrototypeFromConstructor(agent, Object(new_target), prototype, gc)));
    const Object collection(tag, agent.heap.make(Record()).number());
    adopt_prototype(agent, collection, *parent);
    return collection;
}

/// What an entry's value is to scripts: a Set's values are its keys.
inline Value value_of(const MapEntry& entry) { return entry.value; }
inline Value value_of(const SetEntry& entry) { return entry.key; }

/// forEach of Map and Set: calls arguments[0] with each entry. It walks with a real iterator, since a collection may
/// pack the table meanwhile and moves iterators along.
template <class Record>
ThrowOr<> call_for_each(Agent& agent, Tag iterator_tag, Object collection, Arguments arguments, Gc gc) {
    const Scoped object(agent, collection);
    const Scoped iterator(
        agent, create_collection_iterator(agent, iterator_tag, *object, CollectionIteratorHeapData::Entries));
    const auto next = [&](Value, Value* call) -> ThrowOr<bool> {
        const auto& table = agent.heap[Index<Record>(*object)].table;
        std::uint64_t& next_place = agent.heap.edit(Index<CollectionIteratorHeapData>(*iterator)).next;
        const std::uint32_t place = table.next_live(static_cast<std::uint32_t>(next_place));
        if (place == table.entries.size()) return false;
        next_place = place + 1;
        const auto& entry = table.entries[place];
        set_call(call, arguments[0], arguments[1], value_of(entry), entry.key, *object);
        return true;
    };
    TRY(call_repeatedly<3>(agent, next, gc));
    return undefined;
}

}
