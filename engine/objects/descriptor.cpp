#include "engine/objects/descriptor.h"

#include "engine/objects/operations.h"
#include "engine/values/compare.h"

namespace quor {

PropertyDescriptor descriptor_of(const Heap& heap, const PropertySlot& slot) {
    if (slot.kind == PropertySlot::Data) return PropertyDescriptor::data(slot.value, slot.attributes);
    const AccessorHeapData& accessor = heap[Index<AccessorHeapData>(slot.value)];
    return {.enumerable = bool(slot.attributes & Enumerable),
            .configurable = bool(slot.attributes & Configurable),
            .getter = accessor.getter ? accessor.getter : undefined,
            .setter = accessor.setter ? accessor.setter : undefined};
}

bool IsCompatiblePropertyDescriptor(const Heap& heap, bool extensible, const PropertyDescriptor& descriptor,
                                    const std::optional<PropertyDescriptor>& current) {
    if (!current) return extensible;
    if (*current->configurable) return true;
    if (descriptor.configurable.value_or(false)) return false;
    if (descriptor.enumerable && descriptor.enumerable != current->enumerable) return false;
    if (current->is_accessor()) {
        if (descriptor.is_data()) return false;
        return (!descriptor.getter || descriptor.getter == current->getter) &&
               (!descriptor.setter || descriptor.setter == current->setter);
    }
    if (descriptor.is_accessor()) return false;
    if (*current->writable) return true;
    return !descriptor.writable.value_or(false) &&
           (!descriptor.value || SameValue(heap, descriptor.value, current->value));
}

PropertyDescriptor merge(const std::optional<PropertyDescriptor>& current, const PropertyDescriptor& descriptor) {
    const auto either = [](std::optional<bool> given, std::optional<bool> kept) {
        return given ? *given : kept.value_or(false);
    };
    const auto value = [](Value given, Value kept) { return given ? given : kept ? kept : undefined; };
    static constexpr PropertyDescriptor none;
    const PropertyDescriptor& old = current ? *current : none;
    PropertyDescriptor merged{.enumerable = either(descriptor.enumerable, old.enumerable),
                              .configurable = either(descriptor.configurable, old.configurable)};
    if (descriptor.is_accessor() || (!descriptor.is_data() && old.is_accessor())) {
        merged.getter = value(descriptor.getter, old.getter);
        merged.setter = value(descriptor.setter, old.setter);
    } else {
        merged.value = value(descriptor.value, old.value);
        merged.writable = either(descriptor.writable, old.writable);
    }
    return merged;
}

std::uint8_t attributes_of(const PropertyDescriptor& descriptor) {
    return static_cast<std::uint8_t>((descriptor.writable.value_or(false) ? Writable : 0) |
                                     (descriptor.enumerable.value_or(false) ? Enumerable : 0) |
                                     (descriptor.configurable.value_or(false) ? Configurable : 0) |
                                     (descriptor.is_accessor() ? IsAccessor : 0));
}

Value stored_value(Agent& agent, const PropertyDescriptor& descriptor) {
    if (!descriptor.is_accessor()) return descriptor.value;
    const auto function = [](Value given) { return given.is_undefined() ? Value() : given; };
    return Value(agent.heap.make(AccessorHeapData{function(descriptor.getter), function(descriptor.setter)}).word());
}

Value FromPropertyDescriptor(Agent& agent, const std::optional<PropertyDescriptor>& descriptor) {
    if (!descriptor) return undefined;
    const Object object = create_object(agent);
    const auto add = [&](PropertyKey key, Value value) {
        if (value) add_property(agent, Index<ObjectRecord>(object), key, value, AllAttributes);
    };
    const auto flag = [](std::optional<bool> value) { return value ? boolean(*value) : Value(); };
    add("value", descriptor->value);
    add("writable", flag(descriptor->writable));
    add("get", descriptor->getter);
    add("set", descriptor->setter);
    add("enumerable", flag(descriptor->enumerable));
    add("configurable", flag(descriptor->configurable));
    return object;
}

ThrowOr<PropertyDescriptor> ToPropertyDescriptor(Agent& agent, Value value, Gc gc) {
    if (!value.is_object()) return agent.throw_type_error("Property descriptor must be an object");
    const Scoped object(agent, Object(value));
    Scoped result(agent, PropertyDescriptor());
    const auto field = [&](PropertyKey key) -> ThrowOr<std::optional<Value>> {
        if (!TRY(HasProperty(agent, *object, key, gc))) return std::optional<Value>();
        return std::optional(TRY(Get(agent, *object, key, gc)));
    };
    if (const auto found = TRY(field("enumerable"))) result.edit().enumerable = ToBoolean(agent, *found);
    if (const auto found = TRY(field("configurable"))) result.edit().configurable = ToBoolean(agent, *found);
    if (const auto found = TRY(field("value"))) result.edit().value = *found;
    if (const auto found = TRY(field("writable"))) result.edit().writable = ToBoolean(agent, *found);
    if (const auto found = TRY(field("get"))) {
        if (!found->is_undefined() && !is_callable(agent, *found))
            return agent.throw_type_error("getter is not callable");
        result.edit().getter = *found;
    }
    if (const auto found = TRY(field("set"))) {
        if (!found->is_undefined() && !is_callable(agent, *found))
            return agent.throw_type_error("setter is not callable");
        result.edit().setter = *found;
    }
    if (result->is_accessor() && result->is_data()) return agent.throw_type_error("Over-defined property descriptor");
    return *result;
}

}
