#pragma once

// The object behind `import * as name`: its properties are the exports of a module.

#include "engine/objects/object.h"

namespace quor {

/// The value of an export; ReferenceError when it isn't initialised. No descriptor: no such key.
ThrowOr<std::optional<PropertyDescriptor>> namespace_get_own_property(Agent& agent, Object name_space, PropertyKey key);
bool namespace_has_property(const Agent& agent, Object name_space, PropertyKey key);
std::vector<PropertyKey> namespace_keys(const Agent& agent, Object name_space);

}
