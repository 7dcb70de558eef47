// 24.1 Map Objects

#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

constexpr std::string_view no_map = "Object is not a Map";

/// The table of the receiver; every method begins with it. Good until the next call that takes `gc`.
ThrowOr<OrderedTable<MapEntry>*> this_table(Agent& agent, Value value) {
    if (value.tag() != Tag::Map) return agent.throw_type_error(no_map);
    return &agent.heap.edit(Index<MapHeapData>(value)).table;
}

Value set(Agent& agent, Value this_value, Arguments arguments);

/// 24.1.1.1 Map ( [ iterable ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("Constructor Map requires 'new'");
    const Scoped map(agent,
                     TRY(construct_collection<MapHeapData>(agent, Tag::Map, new_target, Intrinsic::MapPrototype, gc)));
    if (arguments[0].is_nullish()) return *map;
    const Value adder = TRY(Get(agent, *map, "set", gc));
    if (!is_callable(agent, adder)) return agent.throw_type_error("Map.prototype.set is not callable");
    TRY(add_from_iterable(agent, *map, arguments[0], adder, set, true, gc));
    return *map;
}

/// 24.1.2.1 Map.groupBy ( items, callback )
ThrowOr<> group_by(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_nullish()) return agent.throw_type_error("Argument cannot be converted into an object");
    if (!is_callable(agent, arguments[1])) return agent.throw_type_error("Callback is not callable");
    const Scoped map(agent, Object(agent.heap.make(MapHeapData()).word()));
    std::int64_t count = 0;
    const auto add = [&](Value item) -> ThrowOr<bool> {
        const Scoped kept(agent, item);
        const Value key = canonical_key(TRY(Call(agent, arguments[1], undefined, {item, Value::integer(count++)}, gc)));
        OrderedTable<MapEntry>& groups = agent.heap.edit(Index<MapHeapData>(*map)).table;
        Value& group = groups.entries[groups.find_or_insert(agent.heap, key)].value;
        if (!group) group = create_array(agent);
        push_element(agent, Object(group), *kept);
        return true;
    };
    TRY(for_of(agent, arguments[0], add, gc));
    return *map;
}

/// 24.1.3.1 Map.prototype.clear ( )
ThrowOr<> clear(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(this_table(agent, this_value))->clear();
    return undefined;
}

template <CollectionIteratorHeapData::Kind kind>
ThrowOr<> iterate(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(this_table(agent, this_value));
    return create_collection_iterator(agent, Tag::MapIterator, Object(this_value), kind);
}

/// 24.1.3.5 Map.prototype.forEach ( callback [ , thisArg ] )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(this_table(agent, this_value));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Callback function parameter is not callable");
    return call_for_each<MapHeapData>(agent, Tag::MapIterator, Object(this_value), arguments, gc);
}

// These do without a frame: they only throw for what is no Map.
ThrowOr<> refuse(Agent& agent, Value, Arguments, Gc) { return agent.throw_type_error(no_map); }

/// 24.1.3.3 Map.prototype.delete ( key )
Value remove(Agent& agent, Value this_value, Arguments arguments) {
    MapHeapData* const map = record_of<MapHeapData>(agent, this_value);
    return map ? boolean(map->table.erase(agent.heap, canonical_key(arguments[0]))) : Value();
}

/// 24.1.3.6 Map.prototype.get ( key )
Value get(Agent& agent, Value this_value, Arguments arguments) {
    MapHeapData* const map = record_of<MapHeapData>(agent, this_value);
    if (!map) return {};
    const std::uint32_t place = map->table.find(agent.heap, canonical_key(arguments[0]));
    return place == map->table.none ? undefined : map->table.entries[place].value;
}

/// 24.1.3.7 Map.prototype.has ( key )
Value has(Agent& agent, Value this_value, Arguments arguments) {
    MapHeapData* const map = record_of<MapHeapData>(agent, this_value);
    return map ? boolean(map->table.find(agent.heap, canonical_key(arguments[0])) != map->table.none) : Value();
}

/// 24.1.3.9 Map.prototype.set ( key, value )
Value set(Agent& agent, Value this_value, Arguments arguments) {
    MapHeapData* const map = record_of<MapHeapData>(agent, this_value);
    if (!map) return {};
    map->table.entries[map->table.find_or_insert(agent.heap, canonical_key(arguments[0]))].value = arguments[1];
    return this_value;
}

/// 24.1.3.10 get Map.prototype.size
ThrowOr<> size(Agent& agent, Value this_value, Arguments, Gc) {
    return Value::integer(TRY(this_table(agent, this_value))->live);
}

constexpr BuiltinProperty prototype_properties[] = {
    {"clear", 0, clear},
    link("constructor", Intrinsic::Map),
    {"delete", 1, refuse, remove},
    {"entries", 0, iterate<CollectionIteratorHeapData::Entries>, Intrinsic::MapPrototypeEntries},
    {"forEach", 1, for_each},
    {"get", 1, refuse, get},
    {"has", 1, refuse, has},
    {"keys", 0, iterate<CollectionIteratorHeapData::Keys>},
    {"set", 2, refuse, set},
    getter("size", size),
    {"values", 0, iterate<CollectionIteratorHeapData::Values>},
    same_as("[Symbol.iterator]", Intrinsic::MapPrototypeEntries),
    tag("Map"),
};
constexpr BuiltinProperty constructor_properties[] = {
    {"groupBy", 2, group_by},
    link("prototype", Intrinsic::MapPrototype, Attributes(0)),
    species(),
};

}

const BuiltinObject builtins::map_prototype{Intrinsic::MapPrototype, prototype_properties};
const BuiltinConstructor builtins::map{Intrinsic::Map, "Map", 0, construct, constructor_properties};

}
