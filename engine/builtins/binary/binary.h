#pragma once

// What the builtins of buffers and typed arrays share.

#include "engine/builtins/array/array.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/typed_array.h"

namespace quor {

/// 7.1.22 ToIndex
inline ThrowOr<std::uint64_t> to_index(Agent& agent, Value value, Gc gc) {
    if (value.is_integer() && value.as_integer() >= 0) [[likely]]
        return static_cast<std::uint64_t>(value.as_integer());
    return static_cast<std::uint64_t>(TRY(ToIndex(agent, value, gc)));
}

/// 23.2.4.4 ValidateTypedArray
ThrowOr<View> ValidateTypedArray(Agent& agent, Value value);
/// The same once more, after script ran.
ThrowOr<View> revalidate(Agent& agent, Object array);

/// 23.2.5.1.3 InitializeTypedArrayFromArrayBuffer: offset (bytes) and length (elements) as scripts give them.
ThrowOr<Object> create_over_buffer(Agent& agent, Element type, Object buffer, Value offset, Value length, Gc gc);

/// Steps 2 and 3 of 23.2.4.2 TypedArrayCreateFromConstructor, which check what the constructor answered.
ThrowOr<Object> check_constructed(Agent& agent, Object made, std::optional<std::uint64_t> length);
/// 23.2.4.1 TypedArraySpeciesCreate ( exemplar, « length » )
ThrowOr<Object> TypedArraySpeciesCreate(Agent& agent, Object exemplar, std::uint64_t length, Gc gc);

inline Intrinsic constructor_of(Element type) {
    constexpr Intrinsic constructors[] = {
#define ELEMENT(Name, type) Intrinsic::Name##Array,
#include "engine/values/elements.def"
    };
    return constructors[std::size_t(type)];
}

namespace typed_array_builtins {

using Method = ThrowOr<>(Agent& agent, Value this_value, Arguments arguments, Gc gc);

Method every, filter, find, find_index, find_last, find_last_index, for_each, map, some, reduce,
    reduce_right;                                                                             // walking.cpp
Method at, includes, index_of, last_index_of, join, to_locale_string;                         // searching.cpp
Method copy_within, fill, reverse, set, slice, sort, subarray, to_reversed, to_sorted, with;  // moving.cpp, sorting.cpp

}

}
