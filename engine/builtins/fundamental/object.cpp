// 20.1.1 and 20.1.2 The Object Constructor

#include "engine/objects/object.h"

#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"
#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/values/compare.h"

namespace quor {

namespace {

/// 20.1.1.1 Object ( [ value ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (new_target && new_target != agent.running_function()) {
        const Object prototype =
            TRY(GetPrototypeFromConstructor(agent, Object(new_target), Intrinsic::ObjectPrototype, gc));
        return create_object_with_prototype(agent, prototype);
    }
    if (arguments[0].is_nullish()) return create_object(agent);
    return ToObject(agent, arguments[0]);
}

Threw throw_for_value(Agent& agent, Value value, std::string_view message) {
    return agent.throw_type_error(display_text(agent, value) + std::string(message));
}

// --- Copying and defining

/// Copies a plain object into another. False: nothing is done yet.
bool assign_at_once(Agent& agent, Object to, Object from) {
    if (to.tag() != Tag::Object || from.tag() != Tag::Object) return false;
    const Heap& heap = agent.heap;
    const Index<ObjectRecord> target(to), source(from);
    const ObjectShape &old = heap[heap[target].shape], &shape = heap[heap[source].shape];
    if (!old.extensible || !shape.length) return false;
    const KeyList& list = heap[shape.keys];
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        const PropertyKey key = list.keys[i];
        const auto place = old.length ? position_of(heap, heap[target].shape, key) : std::nullopt;
        if (list.attributes[i] & IsAccessor) return false;
        if (place && attributes_at(heap, heap[target].shape, *place) != AllAttributes) return false;
        // A setter or a read-only property of a prototype would have its say.
        if (!place && key && old.prototype &&
            lookup_known(agent, Object(old.prototype), key).kind != PropertySlot::Absent)
            return false;
    }
    return copy_all(agent, target, source) || copy_plain(agent, target, source, {});
}

/// 20.1.2.1 Object.assign ( target, ...sources )
ThrowOr<> assign(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Scoped to(agent, TRY(ToObject(agent, arguments[0])));
    for (std::uint32_t i = 1; i < arguments.size(); ++i) {
        if (arguments[i].is_nullish()) continue;
        const Scoped from(agent, TRY(ToObject(agent, arguments[i])));
        if (assign_at_once(agent, *to, *from)) continue;
        const ScopedList keys(agent, TRY(own_property_keys(agent, *from, gc)));
        for (std::size_t k = 0; k < keys.size(); ++k) {
            PropertySlot slot = lookup_own(agent, *from, keys[k]);
            if (slot.kind == PropertySlot::Exotic) {
                const auto property = TRY(get_own_property(agent, *from, keys[k], gc));
                if (!property || !property->enumerable.value_or(false)) continue;
                slot.holder = *from;
            } else if (slot.kind == PropertySlot::Absent || !(slot.attributes & Enumerable)) {
                continue;
            }
            const Value value = TRY(finish_get(agent, slot, keys[k], *from, gc));
            TRY(Set(agent, *to, keys[k], value, OnRefusal::Throw, gc));
        }
    }
    return *to;
}

/// 20.1.2.3.1 ObjectDefineProperties: all descriptors are read before the first property is defined.
ThrowOr<> ObjectDefineProperties(Agent& agent, Object object_, Value properties, Gc gc) {
    const Scoped object(agent, object_);
    const Scoped source(agent, TRY(ToObject(agent, properties)));
    const ScopedList keys(agent, TRY(own_property_keys(agent, *source, gc)));
    ScopedList<PropertyKey> defined(agent);
    ScopedList<PropertyDescriptor> descriptors(agent);
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto property = TRY(get_own_property(agent, *source, keys[i], gc));
        if (!property || !property->enumerable.value_or(false)) continue;
        const Value description = TRY(Get(agent, *source, keys[i], gc));
        if (!description.is_object()) {  // this message shows which value it is
            return agent.throw_type_error("Property descriptor must be an object, got '" +
                                          display_text(agent, description) + "'.");
        }
        descriptors.push_back(TRY(ToPropertyDescriptor(agent, description, gc)));
        defined.push_back(keys[i]);
    }
    for (std::size_t i = 0; i < defined.size(); ++i) {
        TRY(DefinePropertyOrThrow(agent, *object, defined[i], descriptors[i], gc));
    }
    return *object;
}

/// 20.1.2.2 Object.create ( O, Properties )
ThrowOr<> create(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Value prototype = arguments[0];
    if (!prototype.is_object() && !prototype.is_null())
        return throw_for_value(agent, prototype, " is not an object or null");
    const Object object = create_object_with_prototype(agent, prototype);
    return arguments[1].is_undefined() ? ThrowOr<>(object) : ObjectDefineProperties(agent, object, arguments[1], gc);
}

/// 20.1.2.3 Object.defineProperties ( O, Properties )
ThrowOr<> define_properties(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_object()) return throw_for_value(agent, arguments[0], " is not an object");
    return ObjectDefineProperties(agent, Object(arguments[0]), arguments[1], gc);
}

/// 20.1.2.4 Object.defineProperty ( O, P, Attributes )
ThrowOr<> define_property(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_object()) return throw_for_value(agent, arguments[0], " is not an object");
    const Scoped key(agent, TRY(ToPropertyKey(agent, arguments[1], gc)));
    const Scoped descriptor(agent, TRY(ToPropertyDescriptor(agent, arguments[2], gc)));
    TRY(DefinePropertyOrThrow(agent, Object(arguments[0]), *key, *descriptor, gc));
    return arguments[0];
}

// --- Lists of what an object has

/// EnumerableOwnProperties without a step for each key, when the object is ordinary and has no accessors and no
/// indexes. False: take the steps.
bool list_plainly(Agent& agent, Object object, PropertyPart part, std::vector<Value>& list) {
    if (!object.is_ordinary_object()) return false;
    const Heap& heap = agent.heap;
    const ObjectRecord& record = heap[Index<ObjectRecord>(object)];
    const ObjectShape& shape = heap[record.shape];
    if (!shape.length) return true;
    if (shape.has_index_keys) return false;
    const KeyList& keys = heap[shape.keys];
    const Value* values = heap.slots[record.slots];
    list.reserve(shape.length);
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        const PropertyKey key = keys.keys[i];
        if (!(keys.attributes[i] & Enumerable) || !key || key.is_symbol() || key.is_private()) continue;
        if (part != PropertyPart::Key && keys.attributes[i] & IsAccessor) return list.clear(), false;
        const Value name = part == PropertyPart::Value ? Value() : key_text(agent, key);
        switch (part) {
            case PropertyPart::Key: list.push_back(name); break;
            case PropertyPart::Value: list.push_back(values[i]); break;
            case PropertyPart::Both: list.push_back(create_array(agent, std::array{name, values[i]})); break;
        }
    }
    return true;
}

/// 20.1.2.5 Object.entries ( O ), 20.1.2.19 Object.keys ( O ), 20.1.2.24 Object.values ( O )
template <PropertyPart part>
ThrowOr<> list_properties(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Object object = TRY(ToObject(agent, arguments[0]));
    std::vector<Value> list;
    if (!list_plainly(agent, object, part, list)) list = TRY(EnumerableOwnProperties(agent, object, part, gc));
    return create_array(agent, list);
}

/// 20.1.2.11.1 GetOwnPropertyKeys: the texts, or the symbols
template <bool symbols>
ThrowOr<> list_keys(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Object object = TRY(ToObject(agent, arguments[0]));
    const std::vector<PropertyKey> keys = TRY(own_property_keys(agent, object, gc));
    std::vector<Value> list;
    for (const PropertyKey key : keys) {
        if (key.is_symbol() == symbols) list.push_back(symbols ? key.value() : key_text(agent, key));
    }
    return create_array(agent, list);
}

/// 20.1.2.8 Object.getOwnPropertyDescriptor ( O, P )
ThrowOr<> get_own_property_descriptor(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, arguments[0])));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    const auto property = TRY(get_own_property(agent, *object, key, gc));
    return FromPropertyDescriptor(agent, property);
}

/// 20.1.2.9 Object.getOwnPropertyDescriptors ( O )
ThrowOr<> get_own_property_descriptors(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, arguments[0])));
    const ScopedList keys(agent, TRY(own_property_keys(agent, *object, gc)));
    const Scoped result(agent, create_object(agent));
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto property = TRY(get_own_property(agent, *object, keys[i], gc));
        if (!property) continue;
        const Value description = FromPropertyDescriptor(agent, property);
        MUST(CreateDataProperty(agent, *result, keys[i], description, gc));
    }
    return *result;
}

/// 20.1.2.14 Object.hasOwn ( O, P )
ThrowOr<> has_own(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, arguments[0])));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    return boolean(TRY(HasOwnProperty(agent, *object, key, gc)));
}

// --- Objects from iterables

/// 20.1.2.7 Object.fromEntries ( iterable )
ThrowOr<> from_entries(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(ToObject(agent, arguments[0]));
    const Scoped result(agent, create_object(agent));
    const auto add_entry = [&](Value item) -> ThrowOr<bool> {
        if (!item.is_object()) {
            return agent.throw_type_error("Invalid iterator next return value: " + display_text(agent, item) +
                                          " is not an object");
        }
        const Scoped entry(agent, Object(item));
        const Scoped key(agent, TRY(Get(agent, *entry, PropertyKey::integer(0), gc)));
        const Scoped value(agent, TRY(Get(agent, *entry, PropertyKey::integer(1), gc)));
        const PropertyKey name = TRY(ToPropertyKey(agent, *key, gc));
        put_property(agent, Index<ObjectRecord>(*result), name, *value);
        return true;
    };
    TRY(for_of(agent, arguments[0], add_entry, gc));
    return *result;
}

/// 20.1.2.13 Object.groupBy ( items, callback )
ThrowOr<> group_by(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(ToObject(agent, arguments[0]));
    if (!is_callable(agent, arguments[1])) return agent.throw_type_error("Callback is not callable");
    const Scoped groups(agent, create_object_with_prototype(agent, null));
    std::uint32_t count = 0;
    const auto add_item = [&](Value item_) -> ThrowOr<bool> {
        const Scoped item(agent, item_);
        const Value answer = TRY(Call(agent, arguments[1], undefined, {*item, Value::integer(count)}, gc));
        const PropertyKey key = TRY(ToPropertyKey(agent, answer, gc));
        const PropertySlot group = lookup_own(agent, *groups, key);
        if (group.kind == PropertySlot::Data) {
            push_element(agent, Object(group.value), *item);
        } else {
            const Value items[] = {*item};
            add_property(agent, Index<ObjectRecord>(*groups), key, create_array(agent, items), AllAttributes);
        }
        if (++count == ~0u) return agent.throw_type_error("Maximum array size of 2**53-1 exceeded");
        return true;
    };
    TRY(for_of(agent, arguments[0], add_item, gc));
    return *groups;
}

// --- Prototypes and integrity

/// 20.1.2.12 Object.getPrototypeOf ( O )
ThrowOr<> get_prototype(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Object object = TRY(ToObject(agent, arguments[0]));
    return get_prototype_of(agent, object, gc);
}

/// 20.1.2.23 Object.setPrototypeOf ( O, proto )
ThrowOr<> set_prototype(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_nullish()) return ToObject(agent, arguments[0]);
    if (!arguments[1].is_object() && !arguments[1].is_null())
        return throw_for_value(agent, arguments[1], " is not an object or null");
    if (!arguments[0].is_object()) return arguments[0];
    if (!TRY(set_prototype_of(agent, Object(arguments[0]), arguments[1], gc)))
        return agent.throw_type_error("Could not set prototype");
    return arguments[0];
}

/// 20.1.2.15 Object.is ( value1, value2 )
ThrowOr<> is(Agent& agent, Value, Arguments arguments, Gc) {
    return boolean(SameValue(agent.heap, arguments[0], arguments[1]));
}

/// 20.1.2.16 Object.isExtensible ( O )
ThrowOr<> test_extensible(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_object()) return boolean(false);
    return boolean(TRY(is_extensible(agent, Object(arguments[0]), gc)));
}

/// 20.1.2.20 Object.preventExtensions ( O )
ThrowOr<> prevent(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_object() && !TRY(prevent_extensions(agent, Object(arguments[0]), gc)))
        return agent.throw_type_error("Could not prevent extensions");
    return arguments[0];
}

/// 20.1.2.6 Object.freeze ( O ), 20.1.2.22 Object.seal ( O )
template <Integrity level>
ThrowOr<> set_level(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_object() && !TRY(SetIntegrityLevel(agent, Object(arguments[0]), level, gc)))
        return agent.throw_type_error(level == Integrity::Frozen ? "Could not freeze object" : "Could not seal object");
    return arguments[0];
}

/// 20.1.2.17 Object.isFrozen ( O ), 20.1.2.18 Object.isSealed ( O )
template <Integrity level>
ThrowOr<> test_level(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_object()) return boolean(true);
    return boolean(TRY(TestIntegrityLevel(agent, Object(arguments[0]), level, gc)));
}

constexpr BuiltinProperty properties[] = {
    {"assign", 2, assign},
    {"create", 2, create},
    {"defineProperties", 2, define_properties},
    {"defineProperty", 3, define_property},
    {"entries", 1, list_properties<PropertyPart::Both>},
    {"freeze", 1, set_level<Integrity::Frozen>},
    {"fromEntries", 1, from_entries},
    {"getOwnPropertyDescriptor", 2, get_own_property_descriptor},
    {"getOwnPropertyDescriptors", 1, get_own_property_descriptors},
    {"getOwnPropertyNames", 1, list_keys<false>},
    {"getOwnPropertySymbols", 1, list_keys<true>},
    {"getPrototypeOf", 1, get_prototype},
    {"groupBy", 2, group_by},
    {"hasOwn", 2, has_own},
    {"is", 2, is},
    {"isExtensible", 1, test_extensible},
    {"isFrozen", 1, test_level<Integrity::Frozen>},
    {"isSealed", 1, test_level<Integrity::Sealed>},
    {"keys", 1, list_properties<PropertyPart::Key>},
    {"preventExtensions", 1, prevent},
    link("prototype", Intrinsic::ObjectPrototype, Attributes(0)),
    {"seal", 1, set_level<Integrity::Sealed>},
    {"setPrototypeOf", 2, set_prototype},
    {"values", 1, list_properties<PropertyPart::Value>},
};

}

const BuiltinConstructor builtins::object{Intrinsic::Object, "Object", 1, construct, properties};

}
