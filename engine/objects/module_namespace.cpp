// Module namespace objects (10.4.6): their properties are the variables of modules.

#include "engine/objects/module_namespace.h"

#include "engine/execution/environment.h"
#include "engine/execution/module.h"
#include "engine/objects/operations.h"

namespace quor {

const NamespaceHeapData::Export* find_export(const Agent& agent, Object name_space, PropertyKey key) {
    const auto& exports = agent.heap[Index<NamespaceHeapData>(name_space)].exports;
    const auto found = std::ranges::find(exports, key, &NamespaceHeapData::Export::name);
    return found == exports.end() ? nullptr : &*found;
}

ThrowOr<std::optional<PropertyDescriptor>> namespace_get_own_property(Agent& agent, Object name_space,
                                                                      PropertyKey key) {
    if (key == PropertyKey(WellKnownSymbol::ToStringTag))
        return std::optional(PropertyDescriptor::data(String("Module"), 0));
    const NamespaceHeapData::Export* const found = find_export(agent, name_space, key);
    if (!found) return std::optional<PropertyDescriptor>();
    const SourceTextModuleRecord& module = agent.heap[found->module];
    Value value = module.name_space;
    if (found->slot) value = module.environment ? agent.heap.slots[module.environment][found->slot] : Value();
    if (!value) {
        return agent.throw_error(ErrorType::ReferenceError,
                                 "attempted to access uninitialized binding " + display_text(agent, key));
    }
    return std::optional(PropertyDescriptor::data(value, Writable | Enumerable));
}

bool namespace_has_property(const Agent& agent, Object name_space, PropertyKey key) {
    return key == PropertyKey(WellKnownSymbol::ToStringTag) || find_export(agent, name_space, key);
}

std::vector<PropertyKey> namespace_keys(const Agent& agent, Object name_space) {
    std::vector<PropertyKey> keys;
    for (const auto& entry : agent.heap[Index<NamespaceHeapData>(name_space)].exports) keys.push_back(entry.name);
    keys.push_back(WellKnownSymbol::ToStringTag);
    return keys;
}

}
