#include <algorithm>

#include "engine/bytecode/operations.h"
#include "engine/objects/array.h"
#include "engine/objects/private_elements.h"
#include "engine/objects/proxy.h"
#include "engine/objects/typed_array.h"

namespace quor {

namespace {

/// Whether the running instruction reads for an object pattern.
bool destructures(const Agent& agent) {
    const Code& code = *agent.frame->code;
    return std::ranges::binary_search(code.patterns,
                                      static_cast<std::uint32_t>(agent.frame->ip - 1 - code.instructions.data()));
}

Threw throw_read(Agent& agent, std::string_view key, Value base) {
    if (destructures(agent)) {
        (void)ToObject(agent, base);
        return {};
    }
    std::string message = "Cannot read property '";
    message.append(key).append("' of ").append(base.is_null() ? "null." : "undefined.");
    return agent.throw_type_error(message);
}
Threw throw_read(Agent& agent, PropertyKey key, Value base) {
    return throw_read(agent, to_utf8(agent, key_text(agent, key)), base);
}

}

Value plain_accessor(Agent& agent, Value base, PropertyKey key, bool setter) {
    if (!base.is_object()) return {};
    const PropertySlot slot = find_named(agent, base, key);
    if (slot.kind != PropertySlot::Accessor) return {};
    const AccessorHeapData& accessor = agent.heap[Index<AccessorHeapData>(slot.value)];
    const Value function = setter ? accessor.setter : accessor.getter;
    if (!function || function.tag() != Tag::ECMAScriptFunction) return {};
    const Code* code = agent.heap[code_of(agent.heap, function)].code.get();
    return code && code->calls_plainly ? function : Value();
}

namespace {

/// Notes in an unused site whether base.key is an accessor that the loop can enter. The first time it isn't compiled
/// yet, so it is looked at twice.
void note_accessor(Agent& agent, Value base, PropertyKey key, bool setter, Site& site) {
    if (site.shape || site.slot >= found_other) return;
    site.slot = plain_accessor(agent, base, key, setter) ? found_closure : site.slot + 1;
}

}

ThrowOr<> get_value_named(Agent& agent, Value base, PropertyKey key, Site* sites, Gc gc) {
    if (!base.is_object()) {
        if (base.is_nullish()) return throw_read(agent, key, base);
        if (base.is_string() && key == PropertyKey("length")) return get_length(agent, base, gc);
        if (destructures(agent)) {
            Site unused;
            return get_named(agent, TRY(ToObject(agent, base)), key, unused, gc);
        }
    }
    note_accessor(agent, base, key, false, *sites);
    return Ways<1>{sites}.add([&](Site* made) { return get_named(agent, base, key, *made, gc); });
}
ThrowOr<void> put_value_named(Agent& agent, Value base, PropertyKey key, Value value, Site* sites, Gc gc) {
    const bool strict = is_strict(*agent.frame);
    if (base.is_nullish()) (void)TRY(ToObject(agent, base));
    if (base.is_ordinary_object()) {
        // A known shape whose slots are full.
        const std::uint32_t shape = agent.heap[Index<ObjectRecord>(base)].shape.number();
        Site* const known = Ways<2>{sites}.find([&](Site* site) { return site->shape == shape ? site : nullptr; });
        if (known) return put_named(agent, base, key, value, strict, known, gc);
    }
    note_accessor(agent, base, key, true, *sites);
    return Ways<2>{sites}.add([&](Site* made) { return put_named(agent, base, key, value, strict, made, gc); });
}
ThrowOr<> get_value_method(Agent& agent, Value base, PropertyKey key, Site* sites, Gc gc) {
    if (base.is_nullish()) return throw_read(agent, key, base);
    return Ways<2>{sites}.add([&](Site* made) { return get_method(agent, base, key, made, gc); });
}

ThrowOr<> get_length(Agent& agent, Value base, Gc gc) {
    if (base.is_string()) return Value::integer(utf16_length(agent, String(base)));
    if (base.is_nullish()) return throw_read(agent, PropertyKey("length"), base);
    return get_element(agent, base, "length", gc);
}

namespace {

/// An element that stands where its index says; word 0: ask in full.
Value stored_element(Agent& agent, Value base, std::int64_t index) {
    if (base.tag() == Tag::Array)
        return element_at(agent.heap[Index<ArrayHeapData>(base)], static_cast<std::uint64_t>(index));
    return base.is_typed_array() ? typed_element(agent, base, index) : indexed_value(agent.heap, base, index);
}

}

ThrowOr<> get_value_element(Agent& agent, Value base, Value key, Gc gc) {
    if (key.is_integer()) {
        if (const Value element = stored_element(agent, base, key.as_integer())) return element;
    }
    if (base.is_string() && key.is_integer()) {
        const String text(base);
        if (std::uint64_t(key.as_integer()) < utf16_length(agent, text))
            return unit_string(unit_at(agent, text, static_cast<std::uint32_t>(key.as_integer())));
    }
    if (base.is_nullish()) return throw_read(agent, message_text(agent, key), base);
    if (!base.is_object() && destructures(agent)) base = TRY(ToObject(agent, base));
    const PropertyKey simple = primitive_key(agent.heap, key);
    if (simple) return get_element(agent, base, simple, gc);
    const Scoped kept(agent, base);
    const PropertyKey name = TRY(ToPropertyKey(agent, key, gc));
    return get_element(agent, *kept, name, gc);
}

ThrowOr<> get_for_update(Agent& agent, Value base, Value key, Value* converted, Gc gc) {
    if (base.is_nullish()) return throw_read(agent, message_text(agent, key), base);
    const Scoped kept(agent, base);
    *converted = TRY(to_key_value(agent, key, gc));
    return get_value_element(agent, *kept, *converted, gc);
}

ThrowOr<void> put_value_element(Agent& agent, Value base, Value key, Value value, Gc gc) {
    const PropertyKey simple = primitive_key(agent.heap, key);
    if (simple && overwrite(agent, base, simple, value)) return {};
    const Scoped receiver(agent, base), kept(agent, value);
    const Scoped object(agent, TRY(ToObject(agent, base)));
    const Scoped name(agent, simple ? simple : TRY(ToPropertyKey(agent, key, gc)));
    if (TRY(set(agent, *object, *name, *kept, *receiver, gc)) || !is_strict(*agent.frame)) return {};
    return throw_not_set(agent, *name, *receiver);
}

ThrowOr<> to_key_value(Agent& agent, Value value, Gc gc) {
    const PropertyKey simple = primitive_key(agent.heap, value);
    return simple ? simple.value() : TRY(ToPropertyKey(agent, value, gc)).value();
}

ThrowOr<> delete_element(Agent& agent, Value base, Value key, bool strict, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, base)));
    const PropertyKey name = TRY(ToPropertyKey(agent, key, gc));
    const bool deleted = TRY(delete_property(agent, *object, name, gc));
    if (!deleted && strict) return agent.throw_type_error("Cannot delete property");
    return boolean(deleted);
}

// --- super

/// 13.3.7.3 MakeSuperPropertyReference: [[HomeObject]].[[GetPrototypeOf]](), or null
ThrowOr<void> find_super(Agent& agent, Value* function, Gc gc) {
    const Object home = parts_of(agent, *function).home_object;
    *function = home ? TRY(get_prototype_of(agent, home, gc)) : null;
    return {};
}

ThrowOr<> get_super(Agent& agent, Value this_value, Value key, Value base, Gc gc) {
    if (!base.is_object()) return throw_read(agent, message_text(agent, key), base);
    PropertyKey name = primitive_key(agent.heap, key);
    if (name) return get(agent, Object(base), name, this_value, gc);
    const Scoped receiver(agent, this_value), object(agent, base);
    name = TRY(ToPropertyKey(agent, key, gc));
    return get(agent, Object(*object), name, *receiver, gc);
}

ThrowOr<void> put_super(Agent& agent, Value this_value, Value key, Value base, Value value, Gc gc) {
    const Scoped receiver(agent, this_value), kept(agent, value);
    const Scoped object(agent, TRY(ToObject(agent, base)));
    const Scoped property(agent, TRY(ToPropertyKey(agent, key, gc)));
    if (TRY(set(agent, *object, *property, *kept, *receiver, gc)) || !is_strict(*agent.frame)) return {};
    return throw_not_set(agent, *property, *receiver);
}

// --- Private elements

ThrowOr<> get_private(Agent& agent, Value base, PropertyKey name, Site* sites, Gc gc) {
    const Value* field = Ways<2>{sites}.add([&](Site* made) { return private_field(agent, base, name, made); });
    return field ? *field : PrivateGet(agent, base, name, gc);
}

ThrowOr<void> put_private(Agent& agent, Value base, PropertyKey name, Value value, Site* sites, Gc gc) {
    Value* field = Ways<2>{sites}.add([&](Site* made) { return private_field(agent, base, name, made); });
    if (!field) return PrivateSet(agent, base, name, value, gc);
    *field = value;
    return {};
}

ThrowOr<> has_private(Agent& agent, PropertyKey name, Value object) {
    if (!object.is_object()) return throw_no_object(agent, object);
    return boolean(find_private_element(agent, Object(object), name).kind != PropertySlot::Absent);
}

}
