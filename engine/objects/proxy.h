#pragma once

#include "engine/objects/object.h"

namespace quor {

/// A Proxy. Revoked: target and handler are word 0; what it could do when it was made stays.
struct ProxyHeapData {
    Object target, handler;
    bool callable = false, constructor = false;

    void for_each_handle(auto&& visit) { visit(target), visit(handler); }
};

/// The function `revoke` that Proxy.revocable answers.
struct ProxyRevokerHeapData {
    Index<ObjectRecord> backing_object;
    Object proxy;  // word 0 after the first call

    void for_each_handle(auto&& visit) { visit(backing_object), visit(proxy); }
};

/// Proxies let a prototype chain become a circle. Walks along it throw the stack's RangeError after so many.
constexpr std::uint32_t most_proxies = 10'000;

ThrowOr<> proxy_get_prototype_of(Agent& agent, Object proxy, Gc gc);
ThrowOr<bool> proxy_set_prototype_of(Agent& agent, Object proxy, Value prototype, Gc gc);
ThrowOr<bool> proxy_is_extensible(Agent& agent, Object proxy, Gc gc);
ThrowOr<bool> proxy_prevent_extensions(Agent& agent, Object proxy, Gc gc);
ThrowOr<std::optional<PropertyDescriptor>> proxy_get_own_property(Agent& agent, Object proxy, PropertyKey key, Gc gc);
ThrowOr<bool> proxy_define_own_property(Agent& agent, Object proxy, PropertyKey key,
                                        const PropertyDescriptor& descriptor, Gc gc);
ThrowOr<bool> proxy_has_property(Agent& agent, Object proxy, PropertyKey key, Gc gc);
ThrowOr<> proxy_get(Agent& agent, Object proxy, PropertyKey key, Value receiver, Gc gc);
ThrowOr<bool> proxy_set(Agent& agent, Object proxy, PropertyKey key, Value value, Value receiver, Gc gc);
ThrowOr<bool> proxy_delete(Agent& agent, Object proxy, PropertyKey key, Gc gc);
ThrowOr<std::vector<PropertyKey>> proxy_own_property_keys(Agent& agent, Object proxy, Gc gc);

/// [[Call]] and [[Construct]] of a proxy whose target has them.
ThrowOr<> proxy_call(Agent& agent, Object proxy, Value this_value, Arguments arguments, Gc gc);
ThrowOr<Object> proxy_construct(Agent& agent, Object proxy, Arguments arguments, Object new_target, Gc gc);

}
