#include "engine/bytecode/operations.h"
#include "engine/objects/private_elements.h"
#include "engine/objects/proxy.h"

namespace quor {

ClassParts& parts_of(Agent& agent, Value function) {
    const Index<ECMAScriptFunctionHeapData> index(function);
    Index<ClassParts> parts = agent.heap[index].parts;
    if (!parts) agent.heap.edit(index).parts = parts = agent.heap.make(ClassParts{});
    return agent.heap.edit(parts);
}

void give_name(Agent& agent, Value function, Value name) {
    parts_of(agent, function).name = name;
    const Index<ObjectRecord> object = agent.heap[Index<ECMAScriptFunctionHeapData>(function)].backing_object;
    if (!object) return;
    // Functions of the rarer kinds have their properties already.
    if (const auto position = position_of(agent.heap, agent.heap[object].shape, "name"))
        set_slot(agent, object, *position, name);
}

/// 15.7.14 ClassDefinitionEvaluation, up to the constructor
ThrowOr<void> create_class(Agent& agent, Value* place, Index<FunctionCode> constructor, Gc gc) {
    Value prototype_parent = agent.realm()[Intrinsic::ObjectPrototype];
    Object constructor_parent;
    const Scoped code(agent, constructor);
    if (const Value heritage = *place) {
        if (heritage.is_null()) {
            prototype_parent = null;
        } else {
            if (!is_constructor(agent, heritage)) return agent.throw_type_error("class heritage is not a constructor");
            prototype_parent = TRY(Get(agent, Object(heritage), "prototype", gc));
            if (!prototype_parent.is_object() && !prototype_parent.is_null())
                return agent.throw_type_error("class heritage is not an object or null");
            constructor_parent = Object(*place);
        }
    }
    const Object prototype = create_object_with_prototype(agent, prototype_parent);
    const Object function = create_closure(agent, *code, agent.frame->environment);
    if (constructor_parent) adopt_prototype(agent, function, constructor_parent);
    agent.heap.edit(Index<ECMAScriptFunctionHeapData>(function)).prototype = prototype;
    parts_of(agent, function).home_object = prototype;
    add_property(agent, Index<ObjectRecord>(prototype), "constructor", function, HiddenAttributes);
    place[0] = function;
    place[1] = prototype;
    return {};
}

void set_fields(Agent& agent, Value constructor, Value function) {
    parts_of(agent, function).home_object = parts_of(agent, constructor).home_object;
    parts_of(agent, constructor).fields = Object(function);
}

ThrowOr<void> run_statics(Agent& agent, Value constructor, Value function, Gc gc) {
    parts_of(agent, function).home_object = Object(constructor);
    (void)TRY(Call(agent, function, constructor, {}, gc));
    return {};
}

Value create_private_name(Agent& agent, Value description) {
    return Value(agent.heap.make(PrivateNameHeapData{description, agent.heap.next_symbol_hash++}).word());
}

namespace {

/// Defines a field, and notes in its sites when the object simply gained it.
ThrowOr<void> define_noted(Agent& agent, Value object, Site* sites, auto&& define) {
    const Heap& heap = agent.heap;
    if (!object.is_ordinary_object() || heap[heap[Index<ObjectRecord>(object)].shape].own) return define();
    const Index<ObjectRecord> record(object);
    const Index<ObjectShape> before = heap[record].shape;
    const std::uint32_t length = heap[before].length;
    TRY(define());  // runs no script, so nothing moves
    const Index<ObjectShape> now = heap[record].shape;
    if (heap[now].parent == before && heap[now].length > length)
        sites[0] = {before.number(), length}, sites[1] = {now.number(), agent.prototype_epoch};
    return {};
}

}

ThrowOr<void> define_field(Agent& agent, Value object, Value key, Value value, Site* sites, Gc gc) {
    return define_noted(agent, object, sites,
                        [&] { return CreateDataPropertyOrThrow(agent, Object(object), PropertyKey(key), value, gc); });
}

namespace {

/// What a private method, getter or setter is kept as. The second half of an accessor joins the first one, `known`.
Value private_value(Agent& agent, Value function, Value known) {
    const syntax::FunctionKind kind = agent.heap[code_of(agent.heap, function)].node->kind;
    if (kind == syntax::FunctionKind::Method) return function;
    const Value accessor = known ? known : Value(agent.heap.make(AccessorHeapData()).word());
    AccessorHeapData& halves = agent.heap.edit(Index<AccessorHeapData>(accessor));
    (kind == syntax::FunctionKind::Getter ? halves.getter : halves.setter) = function;
    return accessor;
}

}

ThrowOr<void> define_private(Agent& agent, Value object, Value name, Value value, PrivateElement kind, Site* sites) {
    const PropertyKey key(name);
    if (kind == PrivateElement::Field) {  // 7.3.28 PrivateFieldAdd
        return define_noted(agent, object, sites,
                            [&] { return add_private_element(agent, Object(object), key, value, Writable); });
    }
    name_function(agent, value, name);
    Object holder(object), home = holder;
    if (kind == PrivateElement::OfInstances) {
        if (!parts_of(agent, object).private_methods) {
            const Object methods = create_object_with_prototype(agent, null);
            parts_of(agent, object).private_methods = methods;
        }
        holder = parts_of(agent, object).private_methods, home = parts_of(agent, object).home_object;
    }
    parts_of(agent, value).home_object = home;
    // 7.3.29 PrivateMethodOrAccessorAdd
    const Value known = find_private_element(agent, holder, key).value;
    const Value kept = private_value(agent, value, known);
    if (known) return {};
    return add_private_element(agent, holder, key, kept, kept.tag() == Tag::Accessor ? IsAccessor : 0);
}

/// 7.3.34 InitializeInstanceElements
ThrowOr<void> initialise_fields(Agent& agent, Value object, Value constructor, Gc gc) {
    if (constructor.tag() != Tag::ECMAScriptFunction) return {};
    const Index<ClassParts> index = agent.heap[Index<ECMAScriptFunctionHeapData>(constructor)].parts;
    if (!index) return {};
    if (const Object methods = agent.heap[index].private_methods) {
        const Heap& heap = agent.heap;
        const ObjectRecord record = heap[Index<ObjectRecord>(methods)];
        for (std::uint32_t i = 0; i < heap[record.shape].length; ++i) {
            const KeyList& list = heap[heap[record.shape].keys];
            TRY(add_private_element(agent, Object(object), list.keys[i], heap.slots[record.slots][i],
                                    list.attributes[i]));
        }
    }
    const Object fields = agent.heap[index].fields;
    if (fields) (void)TRY(Call(agent, fields, object, {}, gc));
    return {};
}

// --- super()

Value plain_parent(const Agent& agent, Value constructor) {
    const Value parent = ordinary_prototype(agent, Object(constructor));
    if (!parent || parent.tag() != Tag::ECMAScriptFunction) return {};
    const Code* code = agent.heap[code_of(agent.heap, parent)].code.get();
    return code && code->news_plainly ? parent : Value();
}

ThrowOr<> super_call(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    const Value parent = TRY(get_prototype_of(agent, Object(base[0]), gc));
    base[0] = parent;
    if (!is_constructor(agent, parent)) return throw_not_constructor(agent, parent);
    return construct_on_stack(agent, base, count, Object(base[1]), gc);
}

ThrowOr<> super_call_forward(Agent& agent, Gc gc) {
    const Frame& frame = *agent.frame;
    const Value parent = TRY(get_prototype_of(agent, Object(frame.registers[-1]), gc));
    if (!is_constructor(agent, parent)) return agent.throw_type_error("Expected callable function");
    return TRY(Construct(agent, Object(parent), {frame.arguments, frame.argument_count}, Object(frame.new_target), gc));
}

void throw_super_called_twice(Agent& agent) {
    (void)agent.throw_error(ErrorType::ReferenceError, "[[ThisBindingStatus]] is INITIALIZED");
}

ThrowOr<> derived_result(Agent& agent, Value result, Value this_value) {
    if (result.is_undefined() && this_value) return this_value;
    const std::string text = result.is_undefined() ? "" : message_text(agent, result);
    // The constructor has ended: the error is one of its caller's realm, and shown there.
    --agent.frame;
    if (result.is_undefined()) {
        (void)throw_uninitialised(agent, "this");
    } else {
        (void)agent.throw_type_error("derived class constructor returned invalid value " + text);
    }
    ++agent.frame;
    return Threw{};
}

}
