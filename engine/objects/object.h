#pragma once

// The internal methods of all objects, and ECMA-262's operations on objects above them.

#include "engine/execution/realm.h"
#include "engine/objects/function.h"
#include "engine/objects/shape.h"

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
    bool stable = true;   // the answer follows from the shapes on the way alone, see engine/objects/lookup.h
    std::uint32_t slot = 0;
    Object holder;  // Absent: word 0, or the typed array where the walk ended
    Value value;    // Data: the value. Accessor: the AccessorHeapData
};
/// Walks the prototype chain in a loop. Never runs script, never collects.
PropertySlot lookup(Agent& agent, Object start, PropertyKey key);
/// The same for the object's own property.
PropertySlot lookup_own(Agent& agent, Object object, PropertyKey key);

// --- Descriptors

struct PropertyDescriptor {
    std::optional<bool> writable{}, enumerable{}, configurable{};
    Value value{};             // word 0: absent
    Value getter{}, setter{};  // word 0: absent; undefined: present and undefined

    bool is_accessor() const { return getter || setter; }
    bool is_data() const { return value || writable; }
    static PropertyDescriptor data(Value value, std::uint8_t attributes = AllAttributes) {
        return {bool(attributes & Writable), bool(attributes & Enumerable), bool(attributes & Configurable), value};
    }
    void for_each_handle(auto&& visit) { visit(value), visit(getter), visit(setter); }
};
/// 6.2.6.4 and 6.2.6.5
Value FromPropertyDescriptor(Agent& agent, const std::optional<PropertyDescriptor>& descriptor);
ThrowOr<PropertyDescriptor> ToPropertyDescriptor(Agent& agent, Value value, Gc gc);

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
/// 7.3.15 SetIntegrityLevel and 7.3.16 TestIntegrityLevel; Sealed or Frozen
ThrowOr<bool> SetIntegrityLevel(Agent& agent, Object object, Integrity level, Gc gc);
ThrowOr<bool> TestIntegrityLevel(Agent& agent, Object object, Integrity level, Gc gc);
/// [[OwnPropertyKeys]]: array indexes ascending, strings, symbols. Put them into a ScopedList before the next call with
/// gc.
ThrowOr<std::vector<PropertyKey>> own_property_keys(Agent& agent, Object object, Gc gc);

// --- 7.3 Operations on objects

inline ThrowOr<> Get(Agent& agent, Object object, PropertyKey key, Gc gc) {
    return get(agent, object, key, object, gc);
}
/// 7.3.3 GetV: of any value
ThrowOr<> GetV(Agent& agent, Value value, PropertyKey key, Gc gc);
enum class OnRefusal : std::uint8_t { Throw, Ignore };
ThrowOr<void> Set(Agent& agent, Object object, PropertyKey key, Value value, OnRefusal refusal, Gc gc);
ThrowOr<bool> CreateDataProperty(Agent& agent, Object object, PropertyKey key, Value value, Gc gc);
ThrowOr<void> CreateDataPropertyOrThrow(Agent& agent, Object object, PropertyKey key, Value value, Gc gc);
ThrowOr<void> DefinePropertyOrThrow(Agent& agent, Object object, PropertyKey key, const PropertyDescriptor& descriptor,
                                    Gc gc);
ThrowOr<void> DeletePropertyOrThrow(Agent& agent, Object object, PropertyKey key, Gc gc);
/// 7.3.11 GetMethod: a function or undefined
ThrowOr<> GetMethod(Agent& agent, Value value, PropertyKey key, Gc gc);
ThrowOr<bool> HasOwnProperty(Agent& agent, Object object, PropertyKey key, Gc gc);
/// 7.3.23 EnumerableOwnProperties: keys, values or [key, value] Arrays
enum class PropertyPart : std::uint8_t { Key, Value, Both };
ThrowOr<std::vector<Value>> EnumerableOwnProperties(Agent& agent, Object object, PropertyPart part, Gc gc);
/// 7.3.25 CopyDataProperties
ThrowOr<void> CopyDataProperties(Agent& agent, Object target, Value source, std::span<const PropertyKey> excluded,
                                 Gc gc);
ThrowOr<double> LengthOfArrayLike(Agent& agent, Object object, Gc gc);
/// 13.10.2 InstanceofOperator
ThrowOr<bool> InstanceofOperator(Agent& agent, Value value, Value target, Gc gc);
ThrowOr<bool> OrdinaryHasInstance(Agent& agent, Value constructor, Value value, Gc gc);
ThrowOr<Object> SpeciesConstructor(Agent& agent, Object object, Intrinsic default_constructor, Gc gc);
/// Whether `object` is on the prototype chain of `value`, through proxies.
ThrowOr<bool> is_prototype_of(Agent& agent, Object object, Object value, Gc gc);
/// 7.3.25 GetFunctionRealm
ThrowOr<Index<RealmRecord>> GetFunctionRealm(Agent& agent, Object function);
/// 7.2.2 IsArray, through proxies
ThrowOr<bool> IsArray(Agent& agent, Value value);

// --- Calls

bool is_callable(const Agent& agent, Value value);
bool is_constructor(const Agent& agent, Value value);
/// 7.3.14 Call. The values are copied to the value stack at once; nothing needs a root.
ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::initializer_list<Value> arguments, Gc gc);
ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::span<const Value> arguments, Gc gc);
/// 7.3.15 Construct. new_target word 0: the constructor itself.
ThrowOr<Object> Construct(Agent& agent, Object constructor, std::span<const Value> arguments, Object new_target, Gc gc);
/// 7.3.21 Invoke
ThrowOr<> Invoke(Agent& agent, Value value, PropertyKey key, std::initializer_list<Value> arguments, Gc gc);

/// 7.3.19 CreateListFromArrayLike
ThrowOr<std::vector<Value>> CreateListFromArrayLike(Agent& agent, Value value, Gc gc);

// --- Making objects

struct NamedValue {
    PropertyKey key;
    Value value;
};
/// A plain object of the running realm with these properties.
Object create_object(Agent& agent, std::initializer_list<NamedValue> properties = {});
/// A plain object with any prototype (word 0 or null: none).
Object create_object_with_prototype(Agent& agent, Value prototype);
/// 7.4.14 CreateIterResultObject
Object create_iterator_result(Agent& agent, Value value, bool done);

/// 10.1.14 GetPrototypeFromConstructor: runs script, so it comes before the record is made.
ThrowOr<Object> GetPrototypeFromConstructor(Agent& agent, Object constructor, Intrinsic default_prototype, Gc gc);
/// Gives a new object its prototype (an object or null), when that isn't its kind's default one in the running realm.
void adopt_prototype(Agent& agent, Object object, Value prototype);

// --- Private elements: properties whose key is a private name.

/// Adds a private element; TypeError when the object has it already, Error for a Proxy. Accessors: `value` is the
/// AccessorHeapData. Fields are Writable, methods are not.
ThrowOr<void> add_private_element(Agent& agent, Object object, PropertyKey name, Value value, std::uint8_t attributes);
/// PrivateElementFind: Absent, Data or Accessor.
PropertySlot find_private_element(Agent& agent, Object object, PropertyKey name);
/// 7.3.32 PrivateGet and 7.3.33 PrivateSet
ThrowOr<> PrivateGet(Agent& agent, Value base, PropertyKey name, Gc gc);
ThrowOr<void> PrivateSet(Agent& agent, Value base, PropertyKey name, Value value, Gc gc);

// --- Texts for messages. They run no script.

/// A key: symbols as "Symbol(description)".
std::string display_text(Agent& agent, PropertyKey key);
/// Any value; objects by their kind, "[object Array]".
std::string display_text(Agent& agent, Value value);

/// The prototype of an object that is neither Proxy nor namespace: no script. Word 0: null.
Value ordinary_prototype(const Agent& agent, Object object);
/// The ordinary object that holds what scripts added to an object of another kind; made when needed.
Index<ObjectRecord> backing_object(Agent& agent, Object object);

}
