// Private elements stand among an object's properties, under keys that nothing lists.

#include "engine/objects/private_elements.h"

#include "engine/bytecode/calls.h"
#include "engine/objects/exotic.h"

namespace quor {

namespace {

constexpr char on_proxy[] = "can't access private field or method: proxy private fields are not supported yet";

/// The element of a value that must have it.
ThrowOr<PropertySlot> require(Agent& agent, Value base, PropertyKey name) {
    if (base.tag() == Tag::Proxy) return agent.throw_type_error(on_proxy);
    const PropertySlot found = base.is_object() ? find_private_element(agent, Object(base), name) : PropertySlot();
    if (found.kind == PropertySlot::Absent)
        return agent.throw_type_error("can't access private field or method: object is not the right class");
    return found;
}

}

ThrowOr<void> add_private_element(Agent& agent, Object object, PropertyKey name, Value value, std::uint8_t attributes) {
    if (answers_itself(object)) return agent.throw_error(on_proxy);
    const Index<ObjectRecord> record = backing_object(agent, object);
    if (position_of(agent.heap, agent.heap[record].shape, name))
        return agent.throw_type_error("attempted to initialize private elements twice");
    add_property(agent, record, name, value, attributes);
    return {};
}

PropertySlot find_private_element(Agent& agent, Object object, PropertyKey name) {
    PropertySlot slot{.holder = object};
    if (answers_itself(object)) return {};
    if (const Index<ObjectRecord> record = existing_backing_object(agent.heap, object))
        find_stored(agent.heap, record, name, slot);
    return slot;
}

ThrowOr<> PrivateGet(Agent& agent, Value base, PropertyKey name, Gc gc) {
    const PropertySlot found = TRY(require(agent, base, name));
    if (found.kind == PropertySlot::Accessor && !agent.heap[Index<AccessorHeapData>(found.value)].getter)
        return agent.throw_type_error("can't access private field or method: field was defined without a getter");
    return finish_get(agent, found, name, base, gc);
}

ThrowOr<void> PrivateSet(Agent& agent, Value base, PropertyKey name, Value value, Gc gc) {
    const PropertySlot found = TRY(require(agent, base, name));
    if (found.kind == PropertySlot::Accessor) {
        const Value setter = agent.heap[Index<AccessorHeapData>(found.value)].setter;
        if (!setter) return agent.throw_type_error("setting getter-only private field");
        TRY(Call(agent, setter, base, {value}, gc));
    } else if (found.attributes & Writable) {
        set_slot(agent, existing_backing_object(agent.heap, found.holder), found.slot, value);
    } else {
        return agent.throw_type_error("cannot assign to private method");
    }
    return {};
}

}
