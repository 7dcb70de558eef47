// 24.2 Set Objects

#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

constexpr std::string_view no_set = "Object is not a Set";

Value add(Agent& agent, Value this_value, Arguments arguments);

ThrowOr<OrderedTable<SetEntry>*> this_table(Agent& agent, Value value) {
    if (value.tag() != Tag::Set) return agent.throw_type_error(no_set);
    return &agent.heap.edit(Index<SetHeapData>(value)).table;
}

/// 24.2.2.1 Set ( [ iterable ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("Cannot call Set as a function");
    const Scoped set(agent,
                     TRY(construct_collection<SetHeapData>(agent, Tag::Set, new_target, Intrinsic::SetPrototype, gc)));
    if (arguments[0].is_nullish()) return *set;
    const Value adder = TRY(Get(agent, *set, "add", gc));
    if (!is_callable(agent, adder)) return agent.throw_type_error("Invalid adder function");
    TRY(add_from_iterable(agent, *set, arguments[0], adder, add, false, gc));
    return *set;
}

/// 24.2.4.2 Set.prototype.clear ( )
ThrowOr<> clear(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(this_table(agent, this_value))->clear();
    return undefined;
}

template <CollectionIteratorHeapData::Kind kind>
ThrowOr<> iterate(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(this_table(agent, this_value));
    return create_collection_iterator(agent, Tag::SetIterator, Object(this_value), kind);
}

/// 24.2.4.7 Set.prototype.forEach ( callback [ , thisArg ] )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(this_table(agent, this_value));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Callback function is not a function");
    return call_for_each<SetHeapData>(agent, Tag::SetIterator, Object(this_value), arguments, gc);
}

// These do without a frame: they only throw for what is no Set.
ThrowOr<> refuse(Agent& agent, Value, Arguments, Gc) { return agent.throw_type_error(no_set); }

/// 24.2.4.1 Set.prototype.add ( value )
Value add(Agent& agent, Value this_value, Arguments arguments) {
    SetHeapData* const set = record_of<SetHeapData>(agent, this_value);
    if (!set) return {};
    set->table.find_or_insert(agent.heap, canonical_key(arguments[0]));
    return this_value;
}

/// 24.2.4.4 Set.prototype.delete ( value )
Value remove(Agent& agent, Value this_value, Arguments arguments) {
    SetHeapData* const set = record_of<SetHeapData>(agent, this_value);
    return set ? boolean(set->table.erase(agent.heap, canonical_key(arguments[0]))) : Value();
}

/// 24.2.4.8 Set.prototype.has ( value )
Value has(Agent& agent, Value this_value, Arguments arguments) {
    SetHeapData* const set = record_of<SetHeapData>(agent, this_value);
    return set ? boolean(set->table.find(agent.heap, canonical_key(arguments[0])) != set->table.none) : Value();
}

/// 24.2.4.14 get Set.prototype.size
ThrowOr<> size(Agent& agent, Value this_value, Arguments, Gc) {
    return Value::integer(TRY(this_table(agent, this_value))->live);
}

constexpr BuiltinProperty prototype_properties[] = {
    {"add", 1, refuse, add},
    {"clear", 0, clear},
    link("constructor", Intrinsic::Set),
    {"delete", 1, refuse, remove},
    {"entries", 0, iterate<CollectionIteratorHeapData::Entries>},
    {"forEach", 1, for_each},
    {"has", 1, refuse, has},
    same_as("keys", Intrinsic::SetPrototypeValues),
    getter("size", size),
    {"values", 0, iterate<CollectionIteratorHeapData::Values>, Intrinsic::SetPrototypeValues},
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
