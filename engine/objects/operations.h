#pragma once

// 7.3 Operations on objects, and what makes plain ones. Call and Construct stand in bytecode/calls.h.

#include "engine/bytecode/calls.h"
#include "engine/objects/object.h"

namespace quor {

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
/// 7.3.15 SetIntegrityLevel and 7.3.16 TestIntegrityLevel; Sealed or Frozen
ThrowOr<bool> SetIntegrityLevel(Agent& agent, Object object, Integrity level, Gc gc);
ThrowOr<bool> TestIntegrityLevel(Agent& agent, Object object, Integrity level, Gc gc);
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

// --- Texts for messages. They run no script.

/// A key: symbols as "Symbol(description)".
std::string display_text(Agent& agent, PropertyKey key);
/// Any value; objects by their kind, "[object Array]".
std::string display_text(Agent& agent, Value value);

}
