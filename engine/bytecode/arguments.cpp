// What a function makes of what it was called with: `this`, rest parameters, the object `arguments`.

#include "engine/bytecode/operations.h"
#include "engine/objects/array.h"

namespace quor {

Value coerce_this(Agent& agent, Value this_value) {
    if (this_value.is_nullish()) return agent.realm().global_object;
    return MUST(ToObject(agent, this_value));
}

Value create_rest_array(Agent& agent, std::uint32_t first) {
    const Frame& frame = *agent.frame;
    if (frame.argument_count <= first) return create_array(agent);
    return create_array(agent, {frame.arguments + first, frame.argument_count - first});
}

namespace {

Index<ObjectShape> arguments_shape(Agent& agent, RealmRecord& realm, std::uint32_t count) {
    const bool kept = count < realm.arguments_shapes.size();
    if (kept && realm.arguments_shapes[count]) return realm.arguments_shapes[count];
    Index<ObjectShape> shape = child_shape(agent, realm.object_shape, "length", HiddenAttributes);
    shape = child_shape(agent, shape, "callee", IsAccessor);
    shape = child_shape(agent, shape, WellKnownSymbol::Iterator, HiddenAttributes);
    for (std::uint32_t i = 0; i < count && i < dictionary_keys - 3; ++i)
        shape = child_shape(agent, shape, PropertyKey::integer(i), AllAttributes);
    if (kept) realm.arguments_shapes[count] = shape;
    return shape;
}

}

Value create_arguments(Agent& agent) {
    const Frame& frame = *agent.frame;
    RealmRecord& realm = *frame.code->realm;
    const std::uint32_t count = frame.argument_count;
    const Index<ObjectRecord> object = make_object(agent, arguments_shape(agent, realm, count));
    if (!realm.arguments_callee) {
        const Value thrower = realm[Intrinsic::ThrowTypeError];
        realm.arguments_callee = Value(agent.heap.make(AccessorHeapData{thrower, thrower}).word());
    }
    Value* slots = agent.heap.slots[agent.heap[object].slots];
    slots[0] = Value::integer(count);
    slots[1] = realm.arguments_callee;
    slots[2] = realm[Intrinsic::ArrayPrototypeValues];
    for (std::uint32_t i = 0; i < count; ++i) {
        if (i < dictionary_keys - 3) {
            slots[3 + i] = frame.arguments[i];
        } else {
            add_property(agent, object, PropertyKey::integer(i), frame.arguments[i], AllAttributes);
        }
    }
    return Value(Tag::Arguments, object.number());
}

std::optional<std::span<const Value>> listed_arguments(Agent& agent, Value list) {
    const Heap& heap = agent.heap;
    if (list.tag() == Tag::Array) {
        const std::span<const Value> elements = plain_slots(agent, Object(list));
        if (elements.empty() && heap[Index<ArrayHeapData>(list)].length) return {};
        return elements;
    }
    if (list.tag() != Tag::Arguments) return {};
    const ObjectRecord& object = heap[Index<ObjectRecord>(list)];
    const std::uint8_t count = heap[object.shape].indexes;
    const Value* slots = heap.slots[object.slots];
    const auto& shapes = agent.realm().arguments_shapes;
    if (count >= shapes.size() || object.shape != shapes[count] || slots[0] != Value::integer(count)) return {};
    return std::span(slots + 3, count);
}

}
