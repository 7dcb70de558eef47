#pragma once

// The internal methods of all objects. ECMA-262's operations above them stand in operations.h.

#include "engine/execution/realm.h"
#include "engine/objects/descriptor.h"
#include "engine/objects/function.h"

namespace quor {

// --- One lookup that runs no script. Get, Set, HasProperty and the interpreter's fast paths are this and a short tail.

struct PropertySlot {
    enum Kind : std::uint8_t {
        Absent,
        Data,
        Accessor,
        Exotic,  // the walk met a Proxy or a module namespace (`holder`), which answers itself
    } kind = Absent;
    std::uint8_t attributes = 0;
    bool stored = false;  // `slot` of the holder's storage holds the value
    bool stable = true;   // the answer follows from the shapes on the way alone, see engine/objects/inline_cache.h
    std::uint32_t slot = 0;
    Object holder;  // Absent: word 0, or the typed array where the walk ended
    Value value;    // Data: the value. Accessor: the AccessorHeapData
};
/// Walks the prototype chain in a loop. Never runs script, never collects.
PropertySlot lookup(Agent& agent, Object start, PropertyKey key);
/// The same for the object's own property.
PropertySlot lookup_own(Agent& agent, Object object, PropertyKey key);

// --- Internal methods

/// [[GetPrototypeOf]]: an object or null
ThrowOr<> get_prototype_of(Agent& agent, Object object, Gc gc);
ThrowOr<bool> set_prototype_of(Agent& agent, Object object, Value prototype, Gc gc);
ThrowOr<bool> is_extensible(Agent& agent, Object object, Gc gc);
ThrowOr<bool> prevent_extensions(Agent& agent, Object object, Gc gc);
ThrowOr<std::optional<PropertyDescriptor>> get_own_property(Agent& agent, Object object, PropertyKey key, Gc gc);
ThrowOr<bool> define_own_property(Agent& agent, Object object, PropertyKey key, const PropertyDescriptor& descriptor,
                                  Gc gc);
ThrowOr<bool> HasProperty(Agent& agent, Object object, PropertyKey key, Gc gc);
/// [[Get]] and [[Set]] with a receiver of their own
ThrowOr<> get(Agent& agent, Object object, PropertyKey key, Value receiver, Gc gc);
ThrowOr<bool> set(Agent& agent, Object object, PropertyKey key, Value value, Value receiver, Gc gc);
/// The same with the reason of a refusal, for messages.
enum class SetResult : std::uint8_t { Done, ReadOnly, NoSetter };
ThrowOr<SetResult> try_set(Agent& agent, Object object, PropertyKey key, Value value, Value receiver, Gc gc);
/// The rest of [[Get]], after a lookup.
ThrowOr<> finish_get(Agent& agent, const PropertySlot& slot, PropertyKey key, Value receiver, Gc gc);
ThrowOr<bool> delete_property(Agent& agent, Object object, PropertyKey key, Gc gc);
/// [[OwnPropertyKeys]]: array indexes ascending, strings, symbols. Put them into a ScopedList before the next call with
/// gc.
ThrowOr<std::vector<PropertyKey>> own_property_keys(Agent& agent, Object object, Gc gc);

/// The prototype of an object that is neither Proxy nor namespace: no script. Word 0: null.
Value ordinary_prototype(const Agent& agent, Object object);
/// The ordinary object that holds what scripts added to an object of another kind; made when needed.
Index<ObjectRecord> backing_object(Agent& agent, Object object);

}
