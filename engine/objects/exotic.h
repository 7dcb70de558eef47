#pragma once

// What other kinds of objects add to the ordinary one.
//
// Every object but Proxy and module namespace is: properties that its own record answers, then a backing object, then
// the prototype. The backing object is an ordinary one, made when a script first adds something; the record's index of
// it is always its first field. Which properties the records answer:
//
//     always                Array: length, elements. String objects: length, characters. Typed arrays: elements.
//                           RegExp: lastIndex. Closures: prototype
//     until it is made      functions: length, name. Error: message, cause
//
// Objects of different kinds never share shapes. So what is remembered of a shape holds for every object that has it.

#include "engine/objects/object.h"

namespace quor {

struct ExoticKind {
    enum Answer : std::uint8_t {
        Ordinary,  // no name of this kind: the backing object has it, or not
        NotNow,    // a name that the record may answer, but not at present: the backing object is asked, nothing is
                   // remembered
        Found,
        Stop,  // absent, and the prototypes aren't asked either
    };
    /// Fills kind, attributes and value of the slot.
    Answer (*own)(Agent&, Object, PropertyKey, PropertySlot&) = nullptr;
    /// [[DefineOwnProperty]] and [[Set]] on the object itself. No answer: as with ordinary objects.
    ThrowOr<std::optional<bool>> (*define)(Agent&, Object, PropertyKey, const PropertyDescriptor&, Gc) = nullptr;
    ThrowOr<std::optional<bool>> (*set)(Agent&, Object, PropertyKey, Value, Gc) = nullptr;
    /// [[Delete]]
    std::optional<bool> (*remove)(Agent&, Object, PropertyKey) = nullptr;
    /// False: the object refuses.
    bool (*prevent_extensions)(Agent&, Object) = nullptr;
    /// Puts the record's own keys where they belong in the list of the backing object's.
    void (*keys)(Agent&, Object, std::vector<PropertyKey>&) = nullptr;
    /// Moves what the record answers for a time into the new backing object.
    void (*materialise)(Agent&, Object, Index<ObjectRecord>) = nullptr;
};

/// The row of a kind. Not for ordinary objects, Proxy and module namespaces.
const ExoticKind& exotic_kind(Tag tag);

extern const ExoticKind array_kind;        // array.cpp
extern const ExoticKind typed_array_kind;  // typed_array.cpp

inline bool answers_itself(Value object) { return object.tag() == Tag::Proxy || object.tag() == Tag::Module; }

/// The ordinary record with an object's properties; 0 when there is none yet. Not for what answers itself.
inline Index<ObjectRecord> existing_backing_object(const Heap& heap, Object object) {
    if (object.is_ordinary_object()) return Index<ObjectRecord>(object);
    return *static_cast<const Index<ObjectRecord>*>(heap.record_address(object));
}

/// A bare object has the prototype of whichever realm looks at it. So where there are several, a new one gets its
/// backing object at once, and stays one of its own realm's.
inline Object keep_realm(Agent& agent, Object object) {
    if (agent.realms.size() > 1) [[unlikely]]
        backing_object(agent, object);
    return object;
}

/// The property `prototype` of a closure: made when first asked for. Word 0: it has none.
Value function_prototype(Agent& agent, Object function);

/// The prototype that all bare objects of a kind have; None when their records decide.
Intrinsic kind_prototype(Tag tag);
/// The prototype that stands for a primitive when its properties are read. Not for undefined and null.
Intrinsic prototype_of_primitive(Value primitive);

/// What lookup() finds in an ordinary record.
bool find_stored(const Heap& heap, Index<ObjectRecord> record, PropertyKey key, PropertySlot& slot);
/// The keys of an ordinary record as [[OwnPropertyKeys]] orders them.
std::vector<PropertyKey> stored_keys(const Heap& heap, Index<ObjectRecord> record);
/// Where the array indexes, which come first, end in such a list.
inline auto end_of_indexes(std::vector<PropertyKey>& keys) {
    return std::ranges::find_if_not(keys, &PropertyKey::is_array_index);
}
/// OrdinaryDefineOwnProperty on the record itself.
bool define_stored(Agent& agent, Index<ObjectRecord> record, PropertyKey key, const PropertyDescriptor& descriptor);
/// OrdinaryDelete on the record itself.
bool delete_stored(Agent& agent, Index<ObjectRecord> record, PropertyKey key);

}
