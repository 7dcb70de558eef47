#pragma once

// Private elements: properties whose key is a private name.

#include "engine/objects/object.h"

namespace quor {

/// Adds a private element; TypeError when the object has it already, Error for a Proxy. Accessors: `value` is the
/// AccessorHeapData. Fields are Writable, methods are not.
ThrowOr<void> add_private_element(Agent& agent, Object object, PropertyKey name, Value value, std::uint8_t attributes);
/// PrivateElementFind: Absent, Data or Accessor.
PropertySlot find_private_element(Agent& agent, Object object, PropertyKey name);
/// 7.3.32 PrivateGet and 7.3.33 PrivateSet
ThrowOr<> PrivateGet(Agent& agent, Value base, PropertyKey name, Gc gc);
ThrowOr<void> PrivateSet(Agent& agent, Value base, PropertyKey name, Value value, Gc gc);

}
