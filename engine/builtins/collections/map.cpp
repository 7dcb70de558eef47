// 24.1 Map Objects

#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

using enum CollectionIteratorHeapData::Kind;
using namespace collection_builtins;

Value set(Agent& agent, Value this_value, Arguments arguments);

/// 24.1.1.1 Map ( [ iterable ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("Constructor Map requires 'new'");
    const Scoped map(agent,
                     TRY(construct_collection<MapHeapData>(agent, Tag::Map, new_target, Intrinsic::MapPrototype, gc)));
    TRY(fill_collection(agent, *map, arguments[0], "set", set, "Map.prototype.set is not callable", gc));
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

/// 24.1.3.9 Map.prototype.set ( key, value )
Value set(Agent& agent, Value this_value, Arguments arguments) {
    MapHeapData* const map = record_of<MapHeapData>(agent, this_value);
    if (!map) return {};
    map->table.entries[map->table.find_or_insert(agent.heap, canonical_key(arguments[0]))].value = arguments[1];
    return this_value;
}

constexpr BuiltinProperty prototype_properties[] = {
    {"clear", 0, clear<MapHeapData>},
    link("constructor", Intrinsic::Map),
    {"delete", 1, refuse<MapHeapData>, remove<MapHeapData>},
    {"entries", 0, iterate<MapHeapData, Entries>, Intrinsic::MapPrototypeEntries},
    {"forEach", 1, for_each<MapHeapData>},
    {"get", 1, refuse<MapHeapData>, get<MapHeapData>},
    {"has", 1, refuse<MapHeapData>, has<MapHeapData>},
    {"keys", 0, iterate<MapHeapData, Keys>},
    {"set", 2, refuse<MapHeapData>, set},
    getter("size", size<MapHeapData>),
    {"values", 0, iterate<MapHeapData, Values>},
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
