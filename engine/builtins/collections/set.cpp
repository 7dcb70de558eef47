// 24.2 Set Objects

#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

using enum CollectionIteratorHeapData::Kind;
using namespace collection_builtins;

Value add(Agent& agent, Value this_value, Arguments arguments);

/// 24.2.2.1 Set ( [ iterable ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("Cannot call Set as a function");
    const Scoped set(agent,
                     TRY(construct_collection<SetHeapData>(agent, Tag::Set, new_target, Intrinsic::SetPrototype, gc)));
    TRY(fill_collection(agent, *set, arguments[0], "add", add, "Invalid adder function", gc));
    return *set;
}

/// 24.2.4.1 Set.prototype.add ( value )
Value add(Agent& agent, Value this_value, Arguments arguments) {
    SetHeapData* const set = record_of<SetHeapData>(agent, this_value);
    if (!set) return {};
    set->table.find_or_insert(agent.heap, canonical_key(arguments[0]));
    return this_value;
}

constexpr BuiltinProperty prototype_properties[] = {
    {"add", 1, refuse<SetHeapData>, add},
    {"clear", 0, clear<SetHeapData>},
    link("constructor", Intrinsic::Set),
    {"delete", 1, refuse<SetHeapData>, remove<SetHeapData>},
    {"entries", 0, iterate<SetHeapData, Entries>},
    {"forEach", 1, for_each<SetHeapData>},
    {"has", 1, refuse<SetHeapData>, has<SetHeapData>},
    same_as("keys", Intrinsic::SetPrototypeValues),
    getter("size", size<SetHeapData>),
    {"values", 0, iterate<SetHeapData, Values>, Intrinsic::SetPrototypeValues},
    same_as("[Symbol.iterator]", Intrinsic::SetPrototypeValues),
    tag("Set"),
};
constexpr BuiltinProperty constructor_properties[] = {
    link("prototype", Intrinsic::SetPrototype, Attributes(0)),
    species(),
};

}

const BuiltinObject builtins::set_prototype{Intrinsic::SetPrototype, prototype_properties};
const BuiltinConstructor builtins::set{Intrinsic::Set, "Set", 0, construct, constructor_properties};

}
