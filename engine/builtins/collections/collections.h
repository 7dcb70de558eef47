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

/// An iterator over a Map or Set.
Object create_collection_iterator(Agent& agent, Object target, CollectionIteratorHeapData::Kind kind);

/// What a constructor does with its argument: calls the new collection's method `name` with what `iterable` yields,
/// pairs for "set" and single values for "add". `own`: the builtin method. `complaint`: about one that is no function.
ThrowOr<void> fill_collection(Agent& agent, Object collection, Value iterable, PropertyKey name, QuickFunction own,
                              std::string_view complaint, Gc gc);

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

// --- Methods that several collections have. Those that answer a Value need no frame, since they throw only for another
//     receiver: then it is word 0, and the function in the same row of the table throws.

namespace collection_builtins {

/// Map.prototype.delete ( key ) and its like
template <class Record>
Value remove(Agent& agent, Value this_value, Arguments arguments) {
    Record* const record = record_of<Record>(agent, this_value);
    return record ? boolean(record->table.erase(agent.heap, canonical_key(arguments[0]))) : Value();
}

/// Map.prototype.has ( key ) and its like
template <class Record>
Value has(Agent& agent, Value this_value, Arguments arguments) {
    Record* const record = record_of<Record>(agent, this_value);
    if (!record) return {};
    return boolean(record->table.find(agent.heap, canonical_key(arguments[0])) != record->table.none);
}

/// Map.prototype.get ( key ), WeakMap.prototype.get ( key )
template <class Record>
Value get(Agent& agent, Value this_value, Arguments arguments) {
    Record* const record = record_of<Record>(agent, this_value);
    if (!record) return {};
    const std::uint32_t place = record->table.find(agent.heap, canonical_key(arguments[0]));
    return place == record->table.none ? undefined : record->table.entries[place].value;
}

// --- What Map and Set have in common

/// What their methods say to another receiver.
template <class Record>
ThrowOr<> refuse(Agent& agent, Value, Arguments, Gc) {
    return agent.throw_type_error(std::same_as<Record, MapHeapData> ? "Object is not a Map" : "Object is not a Set");
}

/// 24.1.3.1 Map.prototype.clear ( ), 24.2.4.2 Set.prototype.clear ( )
template <class Record>
ThrowOr<> clear(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Record* const record = record_of<Record>(agent, this_value);
    if (!record) return refuse<Record>(agent, this_value, arguments, gc);
    record->table.clear();
    return undefined;
}

/// 24.1.3.10 get Map.prototype.size, 24.2.4.14 get Set.prototype.size
template <class Record>
ThrowOr<> size(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Record* const record = record_of<Record>(agent, this_value);
    return record ? Value::integer(record->table.live) : refuse<Record>(agent, this_value, arguments, gc);
}

/// entries ( ), keys ( ) and values ( )
template <class Record, CollectionIteratorHeapData::Kind kind>
ThrowOr<> iterate(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!record_of<Record>(agent, this_value)) return refuse<Record>(agent, this_value, arguments, gc);
    return create_collection_iterator(agent, Object(this_value), kind);
}

/// 24.1.3.5 Map.prototype.forEach, 24.2.4.7 Set.prototype.forEach ( callback [ , thisArg ] )
///
/// Walks with a real iterator: the collector may pack the table meanwhile, and moves iterators along.
template <class Record>
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!record_of<Record>(agent, this_value)) return refuse<Record>(agent, this_value, arguments, gc);
    if (!is_callable(agent, arguments[0])) {
        return agent.throw_type_error(std::same_as<Record, MapHeapData> ? "Callback function parameter is not callable"
                                                                        : "Callback function is not a function");
    }
    const Scoped object(agent, Object(this_value));
    const Scoped iterator(agent, create_collection_iterator(agent, *object, CollectionIteratorHeapData::Entries));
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

}
