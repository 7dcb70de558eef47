#pragma once

// A shape says which keys an object has, where their values lie, with which attributes, and what its prototype is.
//
// Shapes are shared: an object that gains a key moves on to the child shape for that key. Shared shapes never change.
// An *own* shape belongs to exactly one object and changes in place: objects that are the prototype of anything,
// dictionary-like objects (more than `dictionary_keys` keys, or a key deleted that was not the last), and the global
// object. All changes of objects go through the functions below, the only code that knows the lookup caches.

#include <optional>
#include <span>

#include "engine/heap/heap.h"
#include "engine/values/property_key.h"

namespace quor {

class Agent;

/// The attributes of a property.
enum Attributes : std::uint8_t {
    Writable = 1,
    Enumerable = 2,
    Configurable = 4,
    IsAccessor = 8,  // the slot names an AccessorHeapData
    AllAttributes = Writable | Enumerable | Configurable,
    HiddenAttributes = Writable | Configurable,  // builtin methods
};

/// An append-only list of keys, shared by the shapes of a chain. Key i belongs to slot i. A shape sees the first
/// `length` of them; the rest belongs to its descendants.
struct KeyList {
    quillmere::LargeVector<PropertyKey> keys;  // in own shapes: word 0 where a key was deleted
    quillmere::LargeVector<std::uint8_t> attributes;

    // For searching more than `few_keys` keys. Who asks for them in the order in which they were added finds each close
    // behind the last one. The index gets new keys when somebody asks in another order; deleted ones stay in it until
    // there are many.
    static constexpr std::uint32_t few_keys = 8, nearby = 4;
    mutable quillmere::HashIndex index;
    mutable std::uint32_t indexed = 0;  // that many keys from the front are in the index
    mutable std::uint32_t last_found = 0;

    void for_each_handle(auto&& visit) {
        for (PropertyKey& key : keys) visit(key);
    }
    std::size_t owned_bytes() const {
        return keys.capacity() * sizeof(PropertyKey) + attributes.capacity() + index.owned_bytes();
    }
};

struct ObjectShape {
    Value prototype;  // word 0: null
    /// What leads here from the parent: a key gained, an attribute changed, or a marker (see shape.cpp).
    PropertyKey last_key;
    Index<ObjectShape> parent;  // 0 for root and own shapes
    Index<KeyList> keys;        // 0: none yet
    std::uint32_t length = 0;   // slots in use, those of deleted keys included
    std::uint32_t deleted = 0;
    std::uint8_t last_attributes = 0;
    /// Of a root shape: the slots that its objects came to need.
    std::uint8_t expected_slots = 0;
    /// Of a shared shape: the keys 0 to `indexes` - 1 are plain data in the slots from `first_index` on.
    std::uint8_t indexes = 0, first_index = 0;
    /// Objects of different kinds share no shape; ordinary ones are `Object`.
    Tag kind = Tag::Object;
    bool own : 1 = false;
    bool is_prototype : 1 = false;  // the object of this own shape is the prototype of something
    bool extensible : 1 = true;
    bool has_private_keys : 1 = false;
    bool has_index_keys : 1 = false;    // 0 to 2^32 - 2; also after they were deleted
    bool remembered : 1 = false;        // a site or the lookup cache knows a slot of this own shape
    bool holds_globals : 1 = false;     // see hold_globals()
    std::uint32_t transition_hash = 0;  // under which Heap::shape_transitions has it; 0: not there
    std::uint32_t last_child = 0;       // a hint: the child that was asked for last
    /// Of a prototype's own shape: the first of the root shapes for that prototype. Of a root shape: the next one.
    Index<ObjectShape> roots;

    void for_each_handle(auto&& visit) {
        visit(prototype), visit(last_key), visit(parent), visit(keys), visit(roots);
        bool moved = false;
        visit.table(moved);
        if (moved) last_child = 0;
    }
};

/// {getter, setter} of an accessor property. Word 0: undefined.
struct AccessorHeapData {
    Value getter, setter;
    bool lazy = false;  // stands in for a value that its getter makes; scripts never see the accessor itself
    void for_each_handle(auto&& visit) { visit(getter), visit(setter); }
};

/// An ordinary object, and the backing object of any other kind: it holds the properties that a script gave it.
struct ObjectRecord {
    Index<ObjectShape> shape;
    Slots slots;

    void for_each_handle(auto&& visit) { visit(shape), visit.slots(slots); }
};

constexpr std::size_t dictionary_keys = 64;

std::uint64_t hash(const Heap& heap, PropertyKey key);

/// The only place that searches keys.
std::optional<std::uint32_t> position_of(const Heap& heap, Index<ObjectShape> shape, PropertyKey key);
inline std::uint8_t attributes_at(const Heap& heap, Index<ObjectShape> shape, std::uint32_t position) {
    return heap[heap[shape].keys].attributes[position];
}

/// The shape without keys for a prototype (word 0: null) and a kind of object. Gives the prototype an own shape, marked
/// is_prototype.
Index<ObjectShape> root_shape(Agent& agent, Value prototype, Tag kind = Tag::Object);
/// The shape that an object of `shape` gets by gaining `key`; the same for all such objects. Not for own shapes.
Index<ObjectShape> child_shape(Agent& agent, Index<ObjectShape> shape, PropertyKey key, std::uint8_t attributes);

/// A new object with zeroed slots for the shape's keys.
Index<ObjectRecord> make_object(Agent& agent, Index<ObjectShape> shape);

/// Makes room for so many more properties, at once. Few objects will ever have the same ones: its shape becomes its own.
void expect_properties(Agent& agent, Index<ObjectRecord> object, std::uint32_t count);
/// Makes room for `count` slots.
void reserve_slots(Agent& agent, Index<ObjectRecord> object, std::uint32_t count);
/// Adds a key that the object doesn't have, with its value.
void add_property(Agent& agent, Index<ObjectRecord> object, PropertyKey key, Value value, std::uint8_t attributes);
/// The same for an object that has nothing but plain data: a repeated key gets the new value.
void put_property(Agent& agent, Index<ObjectRecord> object, PropertyKey key, Value value);
/// Makes an object that has no properties yet a copy of another one, at once. False: the properties must be copied one
/// by one, since some aren't plain or the shape cannot be shared.
bool copy_all(Agent& agent, Index<ObjectRecord> to, Index<ObjectRecord> from);
/// Gives an object of a literal the enumerable properties of another one, `without` some keys. False: they must be copied
/// one by one, over what was copied already, since some aren't plain.
bool copy_plain(Agent& agent, Index<ObjectRecord> to, Index<ObjectRecord> from, std::span<const Value> without);
void remove_property(Agent& agent, Index<ObjectRecord> object, std::uint32_t position);
/// Removes all properties whose keys are array indexes.
void remove_indexes(Agent& agent, Index<ObjectRecord> object);
void set_attributes(Agent& agent, Index<ObjectRecord> object, std::uint32_t position, std::uint8_t attributes);
/// Overwrites a value; the only way to do so on an object that may be a prototype.
void set_slot(Agent& agent, Index<ObjectRecord> object, std::uint32_t position, Value value);
void set_prototype(Agent& agent, Index<ObjectRecord> object, Value prototype);
enum class Integrity : std::uint8_t { NotExtensible, Sealed, Frozen };
/// Makes the object not extensible, and its properties not configurable, and its data not writable.
void set_integrity(Agent& agent, Index<ObjectRecord> object, Integrity level);
/// Makes the object's shape its own, so that it may change in place.
void ensure_own_shape(Agent& agent, Index<ObjectRecord> object);

}
