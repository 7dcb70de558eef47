#pragma once

#include <span>

#include "engine/objects/shape.h"
#include "engine/values/throw_or.h"

namespace quor {

/// An Array: a dense run of elements, or a dictionary.
///
/// Dense: elements[0 ... stored) are the elements, word 0 is a hole, and all have the same attributes, as `frozen` and
/// `sealed` tell. `length` may exceed `stored`: holes at the end need no memory. Dictionary (`elements` is null):
/// far-off indexes, and elements with attributes of their own, are integer keys of the backing object.
struct ArrayHeapData {
    Index<ObjectRecord> backing_object;  // 0: nothing but elements and length, and the realm's prototype
    std::uint32_t length = 0;
    Value* elements = nullptr;  // in `slots`; behind its start after shift()
    std::uint32_t stored = 0;
    std::uint32_t capacity = 0;  // slots from `elements` on; those from `stored` on are holes
    Slots slots;                 // owns the memory
    bool dictionary : 1 = false;
    bool sparse : 1 = false;  // a dictionary only because its elements were few for the length
    bool length_writable : 1 = true;
    bool extensible : 1 = true;
    bool sealed : 1 = false;
    bool frozen : 1 = false;
    bool maybe_holes : 1 = false;  // false: no hole lies below `stored`

    void for_each_handle(auto&& visit) { visit(backing_object), visit.slots(slots, elements + stored); }
};

/// A new Array of the running realm.
Object create_array(Agent& agent, std::span<const Value> elements = {});
/// 10.4.2.2 ArrayCreate: `length` holes. RangeError for what is no array length.
ThrowOr<Object> ArrayCreate(Agent& agent, double length);
/// Appends to an Array that no script has seen yet.
void push_element(Agent& agent, Object array, Value value);

/// All elements of a dense Array without holes, to be read and written in place; empty for any other object.
/// Good until the next call that takes `gc`, and while nobody changes the length.
std::span<Value> plain_slots(Agent& agent, Object array);

// Faster ways for the builtins. They answer false and do nothing when the Array isn't dense, writable and extensible;
// take the steps of ECMA-262 then.

/// [[Set]] of an element, when it exists or none of a prototype is in the way.
bool put_fast(Agent& agent, Object array, std::uint32_t index, Value value);
/// Appends while no element of a prototype is in the way.
bool push_fast(Agent& agent, Object array, std::span<const Value> values);
/// Takes the first element off in constant time. Word 0: take the steps.
Value shift_fast(Agent& agent, Object array);
/// Takes the last element off.
Value pop_fast(Agent& agent, Object array);
/// CreateDataProperty for the elements from `index` on, when that is where the others end.
bool define_fast(Agent& agent, Object array, std::uint64_t index, std::span<const Value> values);
/// The same with copies of the elements in [from, to) of another Array, holes as holes.
bool copy_fast(Agent& agent, Object source, std::size_t from, std::size_t to, Object target, std::uint64_t index);
/// Puts `values`, which lie elsewhere, in the place of the `removed` elements from `start` on.
bool replace_fast(Agent& agent, Object array, std::size_t start, std::size_t removed, std::span<const Value> values);
/// Overwrites the elements and fills the holes in [from, to), all below the length.
bool fill_fast(Agent& agent, Object array, std::size_t from, std::size_t to, Value value);
/// Copies `count` elements within the length, holes as holes.
bool move_fast(Agent& agent, Object array, std::size_t from, std::size_t to, std::size_t count);

/// Whether an Array inherits no elements: then its holes read as undefined, and new elements can't meet a setter.
bool inherits_no_elements(Agent& agent, Object array);

/// The element at an index of a dense Array; word 0: a hole, or elsewhere.
inline Value element_at(const ArrayHeapData& array, std::uint64_t index) {
    return index < array.stored ? array.elements[index] : Value();
}

}
