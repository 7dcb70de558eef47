// 7.3 Operations on Objects, but for calls.

#include "engine/objects/operations.h"

#include "engine/bytecode/operations.h"
#include "engine/execution/script.h"
#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/objects/primitive_object.h"
#include "engine/objects/proxy.h"
#include "engine/objects/typed_array.h"
#include "engine/values/bigint.h"
#include "engine/values/convert.h"

namespace quor {

ThrowOr<> GetV(Agent& agent, Value value, PropertyKey key, Gc gc) {
    if (value.is_nullish()) return TRY(ToObject(agent, value));
    return get_element(agent, value, key, gc);
}

ThrowOr<void> Set(Agent& agent, Object object, PropertyKey key, Value value, OnRefusal refusal, Gc gc) {
    const Scoped kept(agent, key);
    if (!TRY(set(agent, object, key, value, object, gc)) && refusal == OnRefusal::Throw)
        return agent.throw_type_error("Could not set property '" + display_text(agent, *kept) + "'.");
    return {};
}

ThrowOr<bool> CreateDataProperty(Agent& agent, Object object, PropertyKey key, Value value, Gc gc) {
    return define_own_property(agent, object, key, PropertyDescriptor::data(value), gc);
}

ThrowOr<void> CreateDataPropertyOrThrow(Agent& agent, Object object, PropertyKey key, Value value, Gc gc) {
    const Scoped kept(agent, key);
    if (!TRY(CreateDataProperty(agent, object, key, value, gc)))
        return agent.throw_type_error("Could not create property '" + display_text(agent, *kept) + "'.");
    return {};
}

ThrowOr<void> DefinePropertyOrThrow(Agent& agent, Object object, PropertyKey key, const PropertyDescriptor& descriptor,
                                    Gc gc) {
    const Scoped kept(agent, key);
    if (!TRY(define_own_property(agent, object, key, descriptor, gc)))
        return agent.throw_type_error("Failed to defined property '" + display_text(agent, *kept) + "' on object");
    return {};
}

ThrowOr<void> DeletePropertyOrThrow(Agent& agent, Object object, PropertyKey key, Gc gc) {
    if (!TRY(delete_property(agent, object, key, gc))) return agent.throw_type_error("Failed to delete property");
    return {};
}

ThrowOr<> GetMethod(Agent& agent, Value value, PropertyKey key, Gc gc) {
    const Value method = TRY(GetV(agent, value, key, gc));
    if (method.is_nullish()) return undefined;
    if (!is_callable(agent, method)) return agent.throw_type_error("Not a callable object");
    return method;
}

ThrowOr<bool> HasOwnProperty(Agent& agent, Object object, PropertyKey key, Gc gc) {
    if (!answers_itself(object)) return lookup_own(agent, object, key).kind != PropertySlot::Absent;
    return TRY(get_own_property(agent, object, key, gc)).has_value();
}

ThrowOr<bool> SetIntegrityLevel(Agent& agent, Object object_, Integrity level, Gc gc) {
    const Scoped object(agent, object_);
    if (object_ == agent.realm().global_object) {  // what waits to be made would bring its own attributes
        const ScopedList keys(agent, TRY(own_property_keys(agent, *object, gc)));
        for (std::size_t i = 0; i < keys.size(); ++i) TRY(get_own_property(agent, *object, keys[i], gc));
    }
    if (object->is_ordinary_object()) {
        set_integrity(agent, Index<ObjectRecord>(*object), level);
        return true;
    }
    if (!TRY(prevent_extensions(agent, *object, gc))) return false;
    if (object->tag() == Tag::Array) {
        ArrayHeapData& array = agent.heap.edit(Index<ArrayHeapData>(*object));
        if (!array.dictionary) {
            set_integrity(agent, array.backing_object, level);
            array.sealed = true;
            if (level == Integrity::Frozen) array.frozen = true, array.length_writable = false;
            return true;
        }
    }
    const ScopedList keys(agent, TRY(own_property_keys(agent, *object, gc)));
    for (std::size_t i = 0; i < keys.size(); ++i) {
        PropertyDescriptor descriptor{.configurable = false};
        if (level == Integrity::Frozen) {
            const std::optional<PropertyDescriptor> current = TRY(get_own_property(agent, *object, keys[i], gc));
            if (!current) continue;
            if (!current->is_accessor()) descriptor.writable = false;
        }
        if (answers_itself(*object)) {
            TRY(DefinePropertyOrThrow(agent, *object, keys[i], descriptor, gc));
        } else if (!TRY(define_own_property(agent, *object, keys[i], descriptor, gc))) {
            return agent.throw_type_error("Failed to defined property on object");
        }
    }
    return true;
}

namespace {

/// Whether all that an object keeps itself is sealed, or frozen.
bool has_integrity(const Heap& heap, Index<ObjectRecord> object, Integrity level) {
    const std::uint8_t refused = level == Integrity::Frozen ? Configurable | Writable : Configurable;
    const ObjectShape& shape = heap[heap[object].shape];
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        const KeyList& list = heap[shape.keys];
        if (list.attributes[i] & refused && list.keys[i] && !list.keys[i].is_private()) return false;
    }
    return true;
}

}

ThrowOr<bool> TestIntegrityLevel(Agent& agent, Object object_, Integrity level, Gc gc) {
    const Scoped object(agent, object_);
    if (TRY(is_extensible(agent, *object, gc))) return false;
    if (object->is_ordinary_object() && *object != agent.realm().global_object)
        return has_integrity(agent.heap, Index<ObjectRecord>(*object), level);
    if (object->tag() == Tag::Array) {
        const ArrayHeapData& array = agent.heap[Index<ArrayHeapData>(*object)];
        const bool elements = level == Integrity::Frozen ? array.frozen && !array.length_writable : array.sealed;
        if (elements) return !array.backing_object || has_integrity(agent.heap, array.backing_object, level);
    }
    const ScopedList keys(agent, TRY(own_property_keys(agent, *object, gc)));
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const std::optional<PropertyDescriptor> current = TRY(get_own_property(agent, *object, keys[i], gc));
        if (!current) continue;
        if (*current->configurable || (level == Integrity::Frozen && current->writable == true)) return false;
    }
    return true;
}

namespace {

/// The value of keys[i], when it is an enumerable property of the object's own; undefined unless `reads`.
[[gnu::always_inline]] inline ThrowOr<std::optional<Value>> enumerable_value(Agent& agent, const Scoped<Object>& object,
                                                                             const ScopedList<PropertyKey>& keys,
                                                                             std::size_t i, bool reads, Gc gc) {
    if (answers_itself(*object)) {
        const std::optional<PropertyDescriptor> found = TRY(get_own_property(agent, *object, keys[i], gc));
        if (!found || !*found->enumerable) return std::optional<Value>();
        return std::optional(reads ? TRY(Get(agent, *object, keys[i], gc)) : undefined);
    }
    const PropertySlot slot = lookup_own(agent, *object, keys[i]);
    if (slot.kind == PropertySlot::Absent || !(slot.attributes & Enumerable)) return std::optional<Value>();
    return std::optional(reads ? TRY(finish_get(agent, slot, keys[i], *object, gc)) : undefined);
}

}

ThrowOr<std::vector<Value>> EnumerableOwnProperties(Agent& agent, Object object_, PropertyPart part, Gc gc) {
    const Scoped object(agent, object_);
    const ScopedList keys(agent, TRY(own_property_keys(agent, *object, gc)));
    ScopedList result(agent);
    result.reserve(keys.size());
    for (std::size_t i = 0; i < keys.size(); ++i) {
        if (keys[i].is_symbol()) continue;
        const auto value = TRY(enumerable_value(agent, object, keys, i, part != PropertyPart::Key, gc));
        if (!value) continue;
        if (part == PropertyPart::Value) {
            result.push_back(*value);
        } else {
            const Value key = key_text(agent, keys[i]);
            result.push_back(part == PropertyPart::Key ? key : create_array(agent, std::array{key, *value}));
        }
    }
    return std::move(result.items());
}

ThrowOr<void> CopyDataProperties(Agent& agent, Object target_, Value source, std::span<const PropertyKey> excluded_,
                                 Gc gc) {
    if (source.is_nullish()) return {};
    if (excluded_.empty() && source.tag() == Tag::Object && target_.tag() == Tag::Object) {
        const Index<ObjectRecord> to(target_), from(source);
        if (copy_all(agent, to, from) || copy_plain(agent, to, from, {})) return {};
    }
    const Scoped target(agent, target_);
    const ScopedList excluded(agent, std::vector(excluded_.begin(), excluded_.end()));
    const Scoped from(agent, TRY(ToObject(agent, source)));
    const ScopedList keys(agent, TRY(own_property_keys(agent, *from, gc)));
    for (std::size_t i = 0; i < keys.size(); ++i) {
        if (std::ranges::find(excluded.span(), keys[i]) != excluded.span().end()) continue;
        const auto value = TRY(enumerable_value(agent, from, keys, i, true, gc));
        if (value) TRY(CreateDataProperty(agent, *target, keys[i], *value, gc));
    }
    return {};
}

ThrowOr<double> LengthOfArrayLike(Agent& agent, Object object, Gc gc) {
    if (object.tag() == Tag::Array) return double(agent.heap[Index<ArrayHeapData>(object)].length);
    const Value length = TRY(Get(agent, object, "length", gc));
    return ToLength(agent, length, gc);
}

namespace {

/// Whether a closure has the usual method %Symbol.hasInstance%. That of %Function.prototype% can't be replaced.
bool has_plain_instances(const Agent& agent, Value function) {
    while (function.tag() == Tag::ECMAScriptFunction) {
        const Index<ObjectRecord> own = existing_backing_object(agent.heap, Object(function));
        if (!own) return true;
        const Index<ObjectShape> shape = agent.heap[own].shape;
        if (position_of(agent.heap, shape, WellKnownSymbol::HasInstance)) return false;
        function = agent.heap[shape].prototype;
    }
    return function && function == agent.realm()[Intrinsic::FunctionPrototype];
}

}

ThrowOr<bool> InstanceofOperator(Agent& agent, Value value_, Value target_, Gc gc) {
    if (has_plain_instances(agent, target_)) return OrdinaryHasInstance(agent, target_, value_, gc);
    if (!target_.is_object())
        return agent.throw_type_error("Invalid instanceof target " + display_text(agent, target_) + ".");
    const Scoped value(agent, value_);
    const Scoped target(agent, target_);
    const Value handler = TRY(GetMethod(agent, *target, WellKnownSymbol::HasInstance, gc));
    if (!handler.is_undefined() && handler != agent.realm()[Intrinsic::FunctionPrototypeHasInstance]) {
        const Value answer = TRY(Call(agent, handler, *target, {*value}, gc));
        return ToBoolean(agent, answer);
    }
    if (handler.is_undefined() && !is_callable(agent, *target)) {
        return agent.throw_type_error("Invalid instanceof target " + display_text(agent, *target) +
                                      " is not a function.");
    }
    return OrdinaryHasInstance(agent, *target, *value, gc);
}

namespace {

/// The same as Get() for one of few names: what a function with many properties answers is remembered, too.
ThrowOr<> get_usual(Agent& agent, Object object, PropertyKey key, Gc gc) {
    return finish_get(agent, find_named(agent, object, key), key, object, gc);
}

/// The property `prototype` of a constructor. Closures answer it from their record.
ThrowOr<> prototype_property(Agent& agent, Object constructor, Gc gc) {
    if (constructor.tag() == Tag::ECMAScriptFunction) {
        if (const Value own = function_prototype(agent, constructor)) return own;
    }
    return get_usual(agent, constructor, "prototype", gc);
}

}

ThrowOr<bool> OrdinaryHasInstance(Agent& agent, Value constructor, Value value_, Gc gc) {
    if (!is_callable(agent, constructor)) return false;
    if (constructor.tag() == Tag::BoundFunction) {
        TRY(agent.check_stack());
        const Object target = agent.heap[Index<BoundFunctionHeapData>(constructor)].target;
        return InstanceofOperator(agent, value_, target, gc);
    }
    if (!value_.is_object()) return false;
    const Scoped value(agent, Object(value_));
    const Value prototype = TRY(prototype_property(agent, Object(constructor), gc));
    if (!prototype.is_object()) return agent.throw_type_error("Non-object prototype found");
    return is_prototype_of(agent, Object(prototype), *value, gc);
}

ThrowOr<bool> is_prototype_of(Agent& agent, Object object_, Object value, Gc gc) {
    while (value.is_ordinary_object()) {  // most are, and run no script
        const Value prototype = agent.heap[agent.heap[Index<ObjectRecord>(value)].shape].prototype;
        if (!prototype) return false;
        if (prototype == object_) return true;
        value = Object(prototype);
    }
    const Scoped object(agent, object_);
    for (std::uint32_t proxies = 0;;) {
        Value prototype;
        if (value.tag() == Tag::Proxy) {
            if (++proxies > most_proxies) return agent.throw_stack_overflow();
            prototype = TRY(get_prototype_of(agent, value, gc));
            if (prototype.is_null()) return false;
        } else {
            prototype = ordinary_prototype(agent, value);
            if (!prototype) return false;
        }
        if (prototype == *object) return true;
        value = Object(prototype);
    }
}

ThrowOr<Object> SpeciesConstructor(Agent& agent, Object object, Intrinsic default_constructor, Gc gc) {
    const Value constructor = TRY(get_usual(agent, object, "constructor", gc));
    if (constructor.is_undefined()) return agent.realm()[default_constructor];
    if (!constructor.is_object()) return agent.throw_type_error("constructor property value is not an object");
    const Value species = TRY(get_usual(agent, Object(constructor), WellKnownSymbol::Species, gc));
    if (species.is_nullish()) return agent.realm()[default_constructor];
    if (!is_constructor(agent, species)) return agent.throw_type_error("species constructor is not a constructor");
    return Object(species);
}

ThrowOr<bool> IsArray(Agent& agent, Value value) {
    while (value.tag() == Tag::Proxy) {
        const ProxyHeapData& proxy = agent.heap[Index<ProxyHeapData>(value)];
        if (!proxy.target) return agent.throw_type_error("Proxy target is missing");
        value = proxy.target;
    }
    return value.tag() == Tag::Array;
}

ThrowOr<> Invoke(Agent& agent, Value value_, PropertyKey key, std::initializer_list<Value> arguments, Gc gc) {
    if (value_.is_object()) {
        const PropertySlot found = lookup_known(agent, Object(value_), key);
        if (found.kind == PropertySlot::Data && is_callable(agent, found.value))
            return Call(agent, found.value, value_, arguments, gc);
    }
    const Scoped value(agent, value_);
    const ScopedList kept(agent, std::vector(arguments));
    const Value method = TRY(GetV(agent, *value, key, gc));
    if (!is_callable(agent, method)) return agent.throw_type_error("Not a callable object");
    return Call(agent, method, *value, kept.span(), gc);
}

ThrowOr<std::vector<Value>> CreateListFromArrayLike(Agent& agent, Value value, Gc gc) {
    if (!value.is_object()) return agent.throw_type_error("Not an object");
    if (const auto known = listed_arguments(agent, value)) return std::vector(known->begin(), known->end());
    const Scoped object(agent, Object(value));
    const double length = TRY(LengthOfArrayLike(agent, *object, gc));
    // The list becomes the arguments of a call.
    if (length > double(agent.stack_end - agent.stack)) return agent.throw_allocation_exception();
    ScopedList list(agent);
    for (std::uint32_t i = 0; i < length; ++i) {
        const PropertyKey key = PropertyKey::integer(i);
        if (object->is_typed_array()) {
            const Value element = typed_element(agent, *object, i);
            list.push_back(element ? element : undefined);
        } else if (object->tag() == Tag::Array) {  // a hole is undefined, whatever the prototypes hold
            const PropertySlot slot = lookup_own(agent, *object, key);
            list.push_back(TRY(finish_get(agent, slot, key, *object, gc)));
        } else {
            list.push_back(TRY(Get(agent, *object, key, gc)));
        }
    }
    return std::move(list.items());
}

ThrowOr<Index<RealmRecord>> GetFunctionRealm(Agent& agent, Object function) {
    const Heap& heap = agent.heap;
    for (;;) {
        switch (function.tag()) {
            case Tag::BoundFunction: function = heap[Index<BoundFunctionHeapData>(function)].target; break;
            case Tag::BuiltinFunction:
            case Tag::BuiltinConstructorFunction: return heap[Index<BuiltinFunctionHeapData>(function)].realm;
            case Tag::ECMAScriptFunction:
                return heap[heap[heap[Index<ECMAScriptFunctionHeapData>(function)].code].source].realm;
            case Tag::Proxy:
                function = heap[Index<ProxyHeapData>(function)].target;
                if (!function) return agent.throw_type_error("Proxy target is missing");
                break;
            default: return realm_index(agent);
        }
    }
}

ThrowOr<Object> GetPrototypeFromConstructor(Agent& agent, Object constructor_, Intrinsic default_prototype, Gc gc) {
    const Scoped constructor(agent, constructor_);
    const Value prototype = TRY(prototype_property(agent, *constructor, gc));
    if (prototype.is_object()) return Object(prototype);
    const Index<RealmRecord> realm = TRY(GetFunctionRealm(agent, *constructor));
    return agent.heap[realm][default_prototype];
}

Object create_object(Agent& agent, std::initializer_list<NamedValue> properties) {
    const Index<ObjectRecord> object = make_object(agent, agent.realm().object_shape);
    for (const NamedValue& property : properties)
        add_property(agent, object, property.key, property.value, AllAttributes);
    return Object(object.word());
}

Object create_object_with_prototype(Agent& agent, Value prototype) {
    return Object(make_object(agent, root_shape(agent, prototype.is_null() ? Value() : prototype)).word());
}

Object create_iterator_result(Agent& agent, Value value, bool done) {
    const Index<ObjectRecord> object = make_object(agent, agent.realm().iterator_result_shape);
    Value* slots = agent.heap.slots[agent.heap[object].slots];
    slots[0] = value, slots[1] = boolean(done);
    return Object(object.word());
}

std::string display_text(Agent& agent, PropertyKey key) {
    if (key.is_symbol()) return display_text(agent, key.value());
    return to_utf8(agent, key_text(agent, key));
}

std::string display_text(Agent& agent, Value value) {
    if (value.is_symbol()) {
        const Value description = agent.heap[Index<SymbolHeapData>(value)].description;
        return "Symbol(" + (description.is_undefined() ? std::string() : to_utf8(agent, String(description))) + ")";
    }
    if (value.is_string()) return to_utf8(agent, String(value));
    if (value.is_function_kind()) return "[object Function]";
    switch (value.tag()) {
        case Tag::Undefined: return "undefined";
        case Tag::Null: return "null";
        case Tag::Boolean: return value.as_boolean() ? "true" : "false";
        case Tag::Arguments: return "[object Arguments]";
        case Tag::Array: return "[object Array]";
        case Tag::Error: return "[object Error]";
        case Tag::RegExp: return "[object RegExp]";
        case Tag::Module: return "[object Module]";
        default: break;
    }
    if (value.is_object()) return "[object Object]";
    return value.is_bigint() ? bigint::to_text(agent, value) : to_utf8(agent, number_string(agent, value));
}

}
