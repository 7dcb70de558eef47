// 23.2.3 Properties of the %TypedArray% Prototype Object

#include "engine/builtins/binary/binary.h"

namespace quor {

namespace {

using namespace typed_array_builtins;

// Defines the accessors of the typed array prototype and the table that the prototype object is
// built from. The accessors for buffer, sizes and offset go through `this_array`, which checks
// only the type, so they don't validate bounds as the iterator methods do. The table joins them
// with the methods of `typed_array_builtins`.
ThrowOr<Object> this_array(Agent& agent, Value value) {
    if (!value.is_typed_array()) return agent.throw_type_error("Expected this to be TypedArray");
    return Object(value);
}
Value number_value(std::uint64_t number) { return Value::integer(static_cast<std::int64_t>(number)); }

/// 23.2.3.2 get %TypedArray%.prototype.buffer
ThrowOr<> get_buffer(Agent& agent, Value this_value, Arguments, Gc) {
    return viewed_buffer(agent.heap, TRY(this_array(agent, this_value)));
}
/// 23.2.3.3 get %TypedArray%.prototype.byteLength
ThrowOr<> get_byte_length(Agent& agent, Value this_value, Arguments, Gc) {
    const View elements = view(agent, TRY(this_array(agent, this_value)));
    // Follows from the present view, so it changes with a tracking array: 5 elements of 4 bytes
    // give 20.
    return number_value(elements.length() * size_of(elements.type));
}
/// 23.2.3.4 get %TypedArray%.prototype.byteOffset
ThrowOr<> get_byte_offset(Agent& agent, Value this_value, Arguments, Gc) {
    const Object array = TRY(this_array(agent, this_value));
    // The record keeps its offset even when the buffer no longer reaches the view, so the bounds
    // are asked first and 0 is given instead.
    return number_value(view(agent, array).in_bounds ? agent.heap[Index<ViewHeapData>(array)].offset : 0);
}
/// 23.2.3.21 get %TypedArray%.prototype.length
ThrowOr<> get_length(Agent& agent, Value this_value, Arguments, Gc) {
    return number_value(view(agent, TRY(this_array(agent, this_value))).length());
}
/// 23.2.3.38 get %TypedArray%.prototype [ %Symbol.toStringTag% ]
ThrowOr<> get_tag(Agent& agent, Value this_value, Arguments, Gc) {
    // Other values give undefined rather than an exception, because Object.prototype.toString
    // reads this tag from objects of many kinds.
    if (!this_value.is_typed_array()) return undefined;
    // The names come from the element list by macro, and are indexed by the element type. Their
    // order therefore has to agree with the `Element` values.
    constexpr std::string_view names[] = {
#define ELEMENT(Name, type) #Name "Array",
#include "engine/values/elements.def"
    };
    return intern(agent.heap, names[std::size_t(element_of(this_value))]);
}

// One template serves entries, keys and values. The array is validated when the method is called,
// before an iterator exists.
template <CollectionIteratorHeapData::Kind kind>
ThrowOr<> iterate(Agent& agent, Value this_value, Arguments, Gc) {
    (void)TRY(ValidateTypedArray(agent, this_value));
    return CreateArrayIterator(agent, Object(this_value), kind);
}

// The number after a name is the function's `length` property. `values` is also recorded as an
// intrinsic, so that the Symbol.iterator entry can refer to the same function object, as the
// standard demands.
constexpr BuiltinProperty properties[] = {
    {"at", 1, at},
    getter("buffer", get_buffer),
    getter("byteLength", get_byte_length),
    getter("byteOffset", get_byte_offset),
    link("constructor", Intrinsic::TypedArray),
    {"copyWithin", 2, copy_within},
    {"entries", 0, iterate<CollectionIteratorHeapData::Entries>},
    {"every", 1, every},
    {"fill", 1, fill},
    {"filter", 1, filter},
    {"find", 1, find},
    {"findIndex", 1, find_index},
    {"findLast", 1, find_last},
    {"findLastIndex", 1, find_last_index},
    {"forEach", 1, for_each},
    {"includes", 1, includes},
    {"indexOf", 1, index_of},
    {"join", 1, join},
    {"keys", 0, iterate<CollectionIteratorHeapData::Keys>},
    {"lastIndexOf", 1, last_index_of},
    getter("length", get_length),
    {"map", 1, map},
    {"reduce", 1, reduce},
    {"reduceRight", 1, reduce_right},
    {"reverse", 0, reverse},
    {"set", 1, set},
    {"slice", 2, slice},
    {"some", 1, some},
    {"sort", 1, sort},
    {"subarray", 2, subarray},
    {"toLocaleString", 0, to_locale_string},
    {"toReversed", 0, to_reversed},
    {"toSorted", 1, to_sorted},
    link("toString", Intrinsic::ArrayPrototypeToString),
    {"values", 0, iterate<CollectionIteratorHeapData::Values>, Intrinsic::TypedArrayPrototypeValues},
    {"with", 2, with},
    getter("[Symbol.toStringTag]", get_tag),
    same_as("[Symbol.iterator]", Intrinsic::TypedArrayPrototypeValues),
};

}

const BuiltinObject builtins::typed_array_prototype{Intrinsic::TypedArrayPrototype, properties};

}
