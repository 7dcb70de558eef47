// Proxy (10.5): each internal method asks the handler's trap, then checks the answer against the target.

#include "engine/objects/proxy.h"

#include <unordered_set>

#include "engine/objects/array.h"
#include "engine/objects/exotic.h"
#include "engine/objects/operations.h"
#include "engine/values/compare.h"

namespace quor {

namespace {

/// What every method begins with: the proxy's target and handler, and the handler's trap.
class Trap {
public:
    Trap(Agent& agent, Object proxy)
        : target(agent, agent.heap[Index<ProxyHeapData>(proxy)].target),
          agent_(agent),
          handler_(agent, agent.heap[Index<ProxyHeapData>(proxy)].handler),
          function_(agent, Value()) {}

    /// Whether there is a trap. Without one the method runs on the target.
    ThrowOr<bool> find(PropertyKey name, Gc gc) {
        TRY(agent_.check_stack());
        if (!*target) return agent_.throw_type_error("Proxy target is missing");
        function_ = TRY(GetMethod(agent_, *handler_, name, gc));
        return !function_->is_undefined();
    }
    ThrowOr<> call(std::initializer_list<Value> arguments, Gc gc) const {
        return Call(agent_, *function_, *handler_, arguments, gc);
    }
    ThrowOr<bool> test(std::initializer_list<Value> arguments, Gc gc) const {
        return ToBoolean(agent_, TRY(call(arguments, gc)));
    }

    const Scoped<Object> target;

private:
    Agent& agent_;
    const Scoped<Object> handler_;
    Scoped<Value> function_;
};

/// A key as a trap gets it.
Value key_argument(Agent& agent, PropertyKey key) { return key.is_integer() ? key_text(agent, key) : key.value(); }

Threw refuse(Agent& agent, std::string_view before, PropertyKey key, std::string_view after) {
    return agent.throw_type_error(std::string(before) + display_text(agent, key) + std::string(after));
}

bool is_fixed(const std::optional<PropertyDescriptor>& descriptor) { return descriptor && !*descriptor->configurable; }

/// Whether a target is seen at once to have no such property, or a configurable one: it lets a trap answer anything.
bool is_free(Agent& agent, Object target, PropertyKey key) {
    if (answers_itself(target)) return false;
    const PropertySlot found = lookup_own(agent, target, key);
    return found.kind == PropertySlot::Absent ||
           (found.kind != PropertySlot::Exotic && found.attributes & Configurable);
}

}

ThrowOr<> proxy_get_prototype_of(Agent& agent, Object proxy, Gc gc) {
    Trap trap(agent, proxy);
    if (!TRY(trap.find("getPrototypeOf", gc))) return get_prototype_of(agent, *trap.target, gc);
    const Scoped prototype(agent, TRY(trap.call({*trap.target}, gc)));
    if (!prototype->is_object() && !prototype->is_null())
        return agent.throw_type_error("Handler prototype must be an object or null");
    if (TRY(is_extensible(agent, *trap.target, gc))) return *prototype;
    const Value current = TRY(get_prototype_of(agent, *trap.target, gc));
    if (current != *prototype) return agent.throw_type_error("handlerProto and targetProto are not the same value");
    return *prototype;
}

ThrowOr<bool> proxy_set_prototype_of(Agent& agent, Object proxy, Value prototype_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped prototype(agent, prototype_);
    if (!TRY(trap.find("setPrototypeOf", gc))) return set_prototype_of(agent, *trap.target, *prototype, gc);
    if (!TRY(trap.test({*trap.target, *prototype}, gc))) return false;
    if (TRY(is_extensible(agent, *trap.target, gc))) return true;
    const Value current = TRY(get_prototype_of(agent, *trap.target, gc));
    if (current != *prototype) {
        return agent.throw_type_error(
            "'setPrototypeOf' on proxy: trap returned truish for setting a new prototype on the non-extensible proxy "
            "target");
    }
    return true;
}

ThrowOr<bool> proxy_is_extensible(Agent& agent, Object proxy, Gc gc) {
    Trap trap(agent, proxy);
    if (!TRY(trap.find("isExtensible", gc))) return is_extensible(agent, *trap.target, gc);
    const bool answer = TRY(trap.test({*trap.target}, gc));
    if (TRY(is_extensible(agent, *trap.target, gc)) != answer)
        return agent.throw_type_error("proxy must report same extensiblitity as target");
    return answer;
}

ThrowOr<bool> proxy_prevent_extensions(Agent& agent, Object proxy, Gc gc) {
    Trap trap(agent, proxy);
    if (!TRY(trap.find("preventExtensions", gc))) return prevent_extensions(agent, *trap.target, gc);
    const bool answer = TRY(trap.test({*trap.target}, gc));
    if (answer && TRY(is_extensible(agent, *trap.target, gc)))
        return agent.throw_type_error("proxy can't report an extensible object as non-extensible");
    return answer;
}

ThrowOr<std::optional<PropertyDescriptor>> proxy_get_own_property(Agent& agent, Object proxy, PropertyKey key_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped key(agent, key_);
    if (!TRY(trap.find("getOwnPropertyDescriptor", gc))) return get_own_property(agent, *trap.target, *key, gc);
    const Scoped answer(agent, TRY(trap.call({*trap.target, key_argument(agent, *key)}, gc)));
    if (!answer->is_object() && !answer->is_undefined())
        return agent.throw_type_error("proxy [[GetOwnProperty]] must return an object or undefined");
    const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *trap.target, *key, gc));
    const Scoped target(agent, found.value_or(PropertyDescriptor()));
    const auto target_descriptor = [&] { return found ? std::optional(*target) : std::nullopt; };
    if (answer->is_undefined()) {
        if (!found) return std::optional<PropertyDescriptor>();
        if (is_fixed(found))
            return refuse(agent, "proxy can't report a non-configurable own property '", *key, "' as non-existent.");
        if (!TRY(is_extensible(agent, *trap.target, gc)))
            return refuse(agent, "proxy can't report a extensibleTarget own property '", *key, "' as non-existent.");
        return std::optional<PropertyDescriptor>();
    }
    const bool extensible = TRY(is_extensible(agent, *trap.target, gc));
    const PropertyDescriptor result = merge({}, TRY(ToPropertyDescriptor(agent, *answer, gc)));
    if (!IsCompatiblePropertyDescriptor(agent.heap, extensible, result, target_descriptor()))
        return agent.throw_type_error("valid");
    if (!*result.configurable) {
        if (!is_fixed(found))
            return refuse(agent, "proxy can't report a non-existent property '", *key, "' as non-configurable");
        if (result.writable == false && found->writable == true)
            return refuse(agent, "proxy can't report existing writable property '", *key, "' as non-writable");
    }
    return std::optional(result);
}

ThrowOr<bool> proxy_define_own_property(Agent& agent, Object proxy, PropertyKey key_,
                                        const PropertyDescriptor& descriptor_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped key(agent, key_);
    const Scoped descriptor(agent, descriptor_);
    if (!TRY(trap.find("defineProperty", gc))) return define_own_property(agent, *trap.target, *key, *descriptor, gc);
    const Value argument = FromPropertyDescriptor(agent, *descriptor);
    if (!TRY(trap.test({*trap.target, key_argument(agent, *key), argument}, gc))) return false;
    const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *trap.target, *key, gc));
    const Scoped target(agent, found.value_or(PropertyDescriptor()));
    const bool extensible = TRY(is_extensible(agent, *trap.target, gc));
    const bool fixes = descriptor->configurable == false;
    if (!found) {
        if (!extensible)
            return refuse(agent, "proxy can't define a new property '", *key, "' on a non-extensible object");
        if (fixes) return refuse(agent, "proxy can't define a non-existent '", *key, "' property as non-configurable");
        return true;
    }
    constexpr char incompatible[] = "proxy can't define an incompatible property descriptor ('";
    if (!IsCompatiblePropertyDescriptor(agent.heap, extensible, *descriptor, *target)) {
        return refuse(agent, incompatible, *key,
                      "', proxy can't report an existing non-configurable property as configurable)");
    }
    if (fixes && *found->configurable) {
        return refuse(agent, incompatible, *key,
                      "', proxy can't define an existing configurable property as non-configurable)");
    }
    if (is_fixed(found) && found->writable == true && descriptor->writable == false) {
        return refuse(agent, incompatible, *key,
                      "', proxy can't define an existing non-configurable writable property as non-writable)");
    }
    return true;
}

ThrowOr<bool> proxy_has_property(Agent& agent, Object proxy, PropertyKey key_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped key(agent, key_);
    if (!TRY(trap.find("has", gc))) return HasProperty(agent, *trap.target, *key, gc);
    if (TRY(trap.test({*trap.target, key_argument(agent, *key)}, gc))) return true;
    const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *trap.target, *key, gc));
    if (!found) return false;
    if (is_fixed(found))
        return refuse(agent, "proxy can't report a non-configurable own property '", *key, "' as non-existent");
    if (!TRY(is_extensible(agent, *trap.target, gc)))
        return agent.throw_type_error("proxy can't report an extensible object as non-extensible");
    return false;
}

ThrowOr<> proxy_get(Agent& agent, Object proxy, PropertyKey key_, Value receiver_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped key(agent, key_);
    const Scoped receiver(agent, receiver_);
    if (!TRY(trap.find("get", gc))) return get(agent, *trap.target, *key, *receiver, gc);
    const Scoped answer(agent, TRY(trap.call({*trap.target, key_argument(agent, *key), *receiver}, gc)));
    if (is_free(agent, *trap.target, *key)) return *answer;
    const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *trap.target, *key, gc));
    if (is_fixed(found)) {
        if (found->writable == false ? !SameValue(agent.heap, *answer, found->value)
                                     : found->getter.is_undefined() && !answer->is_undefined())
            return agent.throw_type_error("Invalid Proxy [[Get]] method");
    }
    return *answer;
}

ThrowOr<bool> proxy_set(Agent& agent, Object proxy, PropertyKey key_, Value value_, Value receiver_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped key(agent, key_);
    const Scoped value(agent, value_);
    const Scoped receiver(agent, receiver_);
    if (!TRY(trap.find("set", gc))) return set(agent, *trap.target, *key, *value, *receiver, gc);
    if (!TRY(trap.test({*trap.target, key_argument(agent, *key), *value, *receiver}, gc))) return false;
    if (is_free(agent, *trap.target, *key)) return true;
    const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *trap.target, *key, gc));
    if (is_fixed(found)) {
        if (found->writable == false ? !SameValue(agent.heap, *value, found->value) : found->setter.is_undefined())
            return agent.throw_type_error("Invalid Proxy [[Set]] method");
    }
    return true;
}

ThrowOr<bool> proxy_delete(Agent& agent, Object proxy, PropertyKey key_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped key(agent, key_);
    if (!TRY(trap.find("deleteProperty", gc))) return delete_property(agent, *trap.target, *key, gc);
    if (!TRY(trap.test({*trap.target, key_argument(agent, *key)}, gc))) return false;
    const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *trap.target, *key, gc));
    if (!found) return true;
    if (is_fixed(found)) return refuse(agent, "property '", *key, "' is non-configurable and can't be deleted");
    if (!TRY(is_extensible(agent, *trap.target, gc)))
        return refuse(agent, "proxy can't delete property '", *key, "' on a non-extensible object");
    return true;
}

ThrowOr<std::vector<PropertyKey>> proxy_own_property_keys(Agent& agent, Object proxy, Gc gc) {
    Trap trap(agent, proxy);
    if (!TRY(trap.find("ownKeys", gc))) return own_property_keys(agent, *trap.target, gc);
    const Value answer = TRY(trap.call({*trap.target}, gc));
    if (!answer.is_object()) return agent.throw_type_error("Not an object");
    const Scoped array(agent, Object(answer));
    const double length = TRY(LengthOfArrayLike(agent, *array, gc));
    if (length > 0xFFFFFFFF) return agent.throw_allocation_exception();
    ScopedList<PropertyKey> keys(agent);
    for (double i = 0; i < length; ++i) {
        const Value key = TRY(Get(agent, *array, PropertyKey::integer(static_cast<std::int64_t>(i)), gc));
        if (key.is_string()) {
            keys.push_back(to_key(agent.heap, String(key)));
        } else if (key.is_symbol()) {
            keys.push_back(PropertyKey(key));
        } else {
            return agent.throw_type_error(
                "proxy [[OwnPropertyKeys]] must return an array with only string and symbol elements");
        }
    }
    std::unordered_set<std::uint64_t> seen;
    for (const PropertyKey key : keys.span()) {
        if (!seen.insert(key.bits()).second)
            return refuse(agent, "proxy [[OwnPropertyKeys]] can't report property '", key, "' more than once");
    }

    const bool extensible = TRY(is_extensible(agent, *trap.target, gc));
    const ScopedList target_keys(agent, TRY(own_property_keys(agent, *trap.target, gc)));
    std::vector<bool> fixed;
    for (std::size_t i = 0; i < target_keys.size(); ++i)
        fixed.push_back(is_fixed(TRY(get_own_property(agent, *trap.target, target_keys[i], gc))));

    seen.clear();  // the keys may have moved
    for (const PropertyKey key : keys.span()) seen.insert(key.bits());
    for (std::size_t i = 0; i < target_keys.size(); ++i) {
        if (fixed[i] && !seen.erase(target_keys[i].bits()))
            return refuse(agent, "proxy can't skip a non-configurable property '", target_keys[i], "'");
    }
    if (extensible) return keys.items();
    for (std::size_t i = 0; i < target_keys.size(); ++i) {
        if (!fixed[i] && !seen.erase(target_keys[i].bits())) {
            return refuse(agent, "proxy can't report an existing own property '", target_keys[i],
                          "' as non-existent on a non-extensible object");
        }
    }
    if (!seen.empty()) return agent.throw_type_error("trap returned extra keys but proxy target is non-extensible");
    return keys.items();
}

ThrowOr<> proxy_call(Agent& agent, Object proxy, Value this_value_, Arguments arguments, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped this_value(agent, this_value_);
    if (!TRY(trap.find("apply", gc))) return Call(agent, *trap.target, *this_value, arguments.span(), gc);
    const Object list = create_array(agent, arguments.span());
    return trap.call({*trap.target, *this_value, list}, gc);
}

ThrowOr<Object> proxy_construct(Agent& agent, Object proxy, Arguments arguments, Object new_target_, Gc gc) {
    Trap trap(agent, proxy);
    const Scoped new_target(agent, new_target_);
    if (!TRY(trap.find("construct", gc))) return Construct(agent, *trap.target, arguments.span(), *new_target, gc);
    const Object list = create_array(agent, arguments.span());
    const Value made = TRY(trap.call({*trap.target, list, *new_target}, gc));
    if (!made.is_object()) return agent.throw_type_error("proxy [[Construct]] must return an object");
    return Object(made);
}

}
