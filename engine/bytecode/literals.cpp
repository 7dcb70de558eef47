#include "engine/bytecode/operations.h"
#include "engine/objects/array.h"
#include "engine/objects/regexp.h"

namespace quor {

Value create_object_of(Agent& agent, Value shape, const Value* values) {
    const Index<ObjectRecord> object = make_object(agent, Index<ObjectShape>(shape));
    const std::uint32_t count = agent.heap[Index<ObjectShape>(shape)].length;
    std::copy_n(values, count, agent.heap.slots.small(agent.heap[object].slots));
    return Value(object.word());
}

Value create_array_for(Agent& agent, std::uint32_t count) {
    const Object array = create_array(agent);
    if (count) {
        ArrayHeapData& record = agent.heap.edit(Index<ArrayHeapData>(array));
        record.slots = agent.heap.make_slots(count);
        record.elements = agent.heap.slots[record.slots];
        record.capacity = static_cast<std::uint32_t>(agent.heap.slots.capacity(record.slots));
    }
    return array;
}

void push_hole(Agent& agent, Object array) {
    push_element(agent, array, undefined);
    ArrayHeapData& record = agent.heap.edit(Index<ArrayHeapData>(array));
    record.elements[record.stored - 1] = {};
    record.maybe_holes = true;
}

/// 13.2.8.4 GetTemplateObject
ThrowOr<> create_template_object(Agent& agent, Value* constants, std::uint32_t count, Gc gc) {
    const Object raw = create_array(agent, {constants + 1 + count, count});
    const Object cooked = create_array(agent, {constants + 1, count});
    add_property(agent, backing_object(agent, cooked), "raw", raw, 0);
    *constants = cooked;
    for (const Object array : {raw, cooked}) MUST(SetIntegrityLevel(agent, array, Integrity::Frozen, gc));
    return cooked;
}

bool spreads_plainly(Agent& agent, Value value) {
    return iterates_plainly(agent, value) &&
           plain_slots(agent, Object(value)).size() == agent.heap[Index<ArrayHeapData>(value)].length;
}

ThrowOr<void> array_append(Agent& agent, Value* array, Value iterable, Gc gc) {
    if (iterates_plainly(agent, iterable)) {
        const std::span<const Value> elements = plain_slots(agent, Object(iterable));
        const std::uint32_t length = agent.heap[Index<ArrayHeapData>(*array)].length;
        if (!elements.empty() && define_fast(agent, Object(*array), length, elements)) return {};
    }
    const Scoped source(agent, iterable);
    Value* record = top_of_stack(agent);
    if (!extend_stacks(agent, agent.frame, record + 3)) return Threw{};
    const ClaimStack claimed(agent, record + 3);
    TRY(begin_iteration(agent, record, *source, gc));
    for (;;) {
        const Value value = TRY(step_iteration(agent, record, gc));
        if (value == finished) return {};
        push_element(agent, Object(*array), value);
    }
}

ThrowOr<void> define_element(Agent& agent, Value object, Value key, Value value, Gc gc) {
    if (const PropertyKey simple = primitive_key(agent.heap, key))
        return CreateDataPropertyOrThrow(agent, Object(object), simple, value, gc);
    const Scoped target(agent, Object(object));
    const Scoped kept(agent, value);
    const PropertyKey name = TRY(ToPropertyKey(agent, key, gc));
    return CreateDataPropertyOrThrow(agent, *target, name, *kept, gc);
}

void name_function(Agent& agent, Value function, Value key) {
    const PropertyKey name(key);
    const syntax::FunctionKind kind = agent.heap[code_of(agent.heap, function)].node->kind;
    std::string text = kind == syntax::FunctionKind::Getter   ? "get "
                       : kind == syntax::FunctionKind::Setter ? "set "
                                                              : "";
    if (name.is_symbol()) {
        const Value description = agent.heap[Index<SymbolHeapData>(key)].description;
        if (description.is_string()) {
            const String part(description);
            text.append("[").append(text_of(agent, part)).append("]");
        }
    } else {
        const String part = key_text(agent, name);
        text.append(text_of(agent, part));
    }
    give_name(agent, function, make_string(agent, text));
}

ThrowOr<void> define_method(Agent& agent, Value object, Value key, Value function, bool enumerable, Gc gc) {
    name_function(agent, function, key);
    const syntax::Function& node = *agent.heap[code_of(agent.heap, function)].node;
    if (node.uses_super_property || node.has_direct_eval) parts_of(agent, function).home_object = Object(object);
    PropertyDescriptor descriptor{.enumerable = enumerable, .configurable = true};
    if (node.kind == syntax::FunctionKind::Method) {
        descriptor.value = function;
        descriptor.writable = true;
    } else {
        (node.kind == syntax::FunctionKind::Getter ? descriptor.getter : descriptor.setter) = function;
    }
    return DefinePropertyOrThrow(agent, Object(object), PropertyKey(key), descriptor, gc);
}

void set_literal_prototype(Agent& agent, Object object, Value prototype) {
    if (!prototype.is_object() && !prototype.is_null()) return;
    set_prototype(agent, Index<ObjectRecord>(object), prototype.is_null() ? Value() : prototype);
}

ThrowOr<> copy_rest(Agent& agent, Value* source, std::uint32_t count, Gc gc) {
    const Scoped rest(agent, create_object(agent));
    if (source->tag() == Tag::Object &&
        copy_plain(agent, Index<ObjectRecord>(*rest), Index<ObjectRecord>(*source), {source + 1, count}))
        return *rest;
    std::vector<PropertyKey> without;
    for (std::uint32_t i = 1; i <= count; ++i) without.push_back(PropertyKey(source[i]));
    const ScopedList<PropertyKey> excluded(agent, std::move(without));
    TRY(CopyDataProperties(agent, *rest, *source, excluded.span(), gc));
    return *rest;
}

}
