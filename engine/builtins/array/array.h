#pragma once

// What the methods of Arrays share. They work on any object; an Array's elements are read where they lie, and looked at
// anew after each call that may run script.

#include "engine/objects/array.h"
#include "engine/objects/collection.h"
#include "engine/objects/operations.h"
#include "engine/values/convert.h"

namespace quor {

/// What a search for an element answers when there is none. No value of a script.
inline constexpr Value absent = Value::from_bits(2 << 8);

inline PropertyKey index_key(std::int64_t index) { return PropertyKey::integer(index); }

/// HasProperty, then Get: the element or `absent`.
ThrowOr<> find_element_slow(Agent& agent, Object object, std::int64_t index, Gc gc);
inline ThrowOr<> find_element(Agent& agent, Object object, std::int64_t index, Gc gc) {
    if (object.tag() == Tag::Array) {
        if (const Value element = element_at(agent.heap[Index<ArrayHeapData>(object)], index)) return element;
    }
    return find_element_slow(agent, object, index, gc);
}
/// Get
inline ThrowOr<> read_element(Agent& agent, Object object, std::int64_t index, Gc gc) {
    if (object.tag() == Tag::Array) {
        if (const Value element = element_at(agent.heap[Index<ArrayHeapData>(object)], index)) return element;
    }
    return Get(agent, object, index_key(index), gc);
}
/// The first index from `index` on that may hold an element: passes over an Array's holes at once.
std::int64_t skip_holes(Agent& agent, Object object, std::int64_t index, std::int64_t length);
/// Where the holes at an Array's end begin; the length when there are none, or when something may show through them.
std::int64_t end_of_elements(Agent& agent, Object object, std::int64_t length);

/// The first element from index `k` on; `k` becomes its index. `absent`: there is none below `end`.
ThrowOr<> next_element_slow(Agent& agent, const Scoped<Object>& object, std::int64_t& k, std::int64_t end, Gc gc);
inline ThrowOr<> next_element(Agent& agent, const Scoped<Object>& object, std::int64_t& k, std::int64_t end, Gc gc) {
    if (k < end && object->tag() == Tag::Array) {
        if (const Value element = element_at(agent.heap[Index<ArrayHeapData>(*object)], k)) return element;
    }
    return next_element_slow(agent, object, k, end, gc);
}

/// CreateDataPropertyOrThrow
inline ThrowOr<void> create_element(Agent& agent, Object object, std::int64_t index, Value value, Gc gc) {
    if (define_fast(agent, object, std::uint64_t(index), {&value, 1})) return {};
    return CreateDataPropertyOrThrow(agent, object, index_key(index), value, gc);
}
/// Copies the elements in [from, to) to the places of `target` from `next` on; holes stay holes.
ThrowOr<void> copy_elements(Agent& agent, const Scoped<Object>& source, std::int64_t from, std::int64_t to,
                            const Scoped<Object>& target, std::int64_t next, Gc gc);
enum class Direction : std::uint8_t { Ascending, Descending };
/// Copies `count` elements to other indexes, one by one; holes stay holes.
ThrowOr<void> move_elements(Agent& agent, const Scoped<Object>& object, std::int64_t from, std::int64_t to,
                            std::int64_t count, Direction direction, Gc gc);
/// Set ( O, "length", length, true )
ThrowOr<void> set_length(Agent& agent, Object object, std::int64_t length, Gc gc);

inline ThrowOr<std::int64_t> length_of(Agent& agent, Object object, Gc gc) {
    if (object.tag() == Tag::Array) return std::int64_t{agent.heap[Index<ArrayHeapData>(object)].length};
    return static_cast<std::int64_t>(TRY(LengthOfArrayLike(agent, object, gc)));
}
/// ToIntegerOrInfinity of an argument, counted from the end when it is negative, within [0, length].
inline ThrowOr<std::int64_t> relative_index(Agent& agent, Value argument, std::int64_t length, Gc gc) {
    const double relative = TRY(ToIntegerOrInfinity(agent, argument, gc));
    return static_cast<std::int64_t>(clamp_index(relative, static_cast<double>(length)));
}
/// The same for an `end`: undefined stands for the length.
inline ThrowOr<std::int64_t> relative_end(Agent& agent, Value argument, std::int64_t length, Gc gc) {
    return argument.is_undefined() ? ThrowOr<std::int64_t>(length) : relative_index(agent, argument, length, gc);
}

/// What the arguments ( start, deleteCount, ...items ) of splice and toSpliced ask for.
struct Splicing {
    std::int64_t start, removed, new_length;
    Arguments items;
};
ThrowOr<Splicing> read_splicing(Agent& agent, Arguments arguments, std::int64_t length, Gc gc);

/// 10.4.2.3 ArraySpeciesCreate
ThrowOr<Object> ArraySpeciesCreate(Agent& agent, Object original, std::int64_t length, Gc gc);

/// 23.1.3.12.1 FindViaPredicate: the index, or -1, and the value
struct Found {
    std::int64_t index = -1;
    Value value = undefined;
};
ThrowOr<Found> FindViaPredicate(Agent& agent, Object object, std::int64_t length, Direction direction,
                                Arguments arguments, Gc gc);

/// 23.1.5.1 CreateArrayIterator
Object CreateArrayIterator(Agent& agent, Object object, CollectionIteratorHeapData::Kind kind);

namespace array_builtins {

using Method = ThrowOr<>(Agent& agent, Value this_value, Arguments arguments, Gc gc);
using QuickMethod = Value(Agent& agent, Value this_value, Arguments arguments);  // see QuickFunction

Method every, filter, find, find_index, find_last, find_last_index, for_each, map, some;  // walking.cpp
Method reduce, reduce_right, flat, flat_map;                                              // folding.cpp
Method at, includes, index_of, last_index_of;                                             // searching.cpp
Method join, to_string, to_locale_string;                                                 // joining.cpp
Method sort, to_sorted;                                                                   // sorting.cpp
Method pop, push, shift, unshift;                                                         // ends.cpp
QuickMethod pop_quickly, push_quickly, shift_quickly;
Method copy_within, fill, reverse, splice;            // rearranging.cpp
Method concat, slice, to_reversed, to_spliced, with;  // copying.cpp
Method entries, keys, values;                         // iterators.cpp

}

}
