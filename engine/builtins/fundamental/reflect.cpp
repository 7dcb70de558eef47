// 28.1 The Reflect Object

#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

ThrowOr<void> require_object(Agent& agent, Value target) {
    if (!target.is_object()) return agent.throw_type_error("Value is not an object");
    return {};
}

/// 28.1.1 Reflect.apply ( target, thisArgument, argumentsList )
ThrowOr<> apply(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Value is not callable");
    const ScopedList list(agent, TRY(CreateListFromArrayLike(agent, arguments[2], gc)));
    return Call(agent, arguments[0], arguments[1], list.span(), gc);
}

/// 28.1.2 Reflect.construct ( target, argumentsList [ , newTarget ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::uint32_t new_target = arguments.size() < 3 ? 0 : 2;
    if (!is_constructor(agent, arguments[0]) || !is_constructor(agent, arguments[new_target]))
        return agent.throw_type_error("Value is not a constructor");
    const ScopedList list(agent, TRY(CreateListFromArrayLike(agent, arguments[1], gc)));
    return Construct(agent, Object(arguments[0]), list.span(), Object(arguments[new_target]), gc);
}

/// 28.1.3 Reflect.defineProperty ( target, propertyKey, attributes )
ThrowOr<> define_property(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const Scoped key(agent, TRY(ToPropertyKey(agent, arguments[1], gc)));
    const Scoped descriptor(agent, TRY(ToPropertyDescriptor(agent, arguments[2], gc)));
    return boolean(TRY(define_own_property(agent, Object(arguments[0]), *key, *descriptor, gc)));
}

/// 28.1.4 Reflect.deleteProperty ( target, propertyKey )
ThrowOr<> delete_property(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    return boolean(TRY(quor::delete_property(agent, Object(arguments[0]), key, gc)));
}

/// 28.1.5 Reflect.get ( target, propertyKey [ , receiver ] )
ThrowOr<> get(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    const Value receiver = arguments[arguments.size() < 3 ? 0 : 2];
    return quor::get(agent, Object(arguments[0]), key, receiver, gc);
}

/// 28.1.6 Reflect.getOwnPropertyDescriptor ( target, propertyKey )
ThrowOr<> get_own_property_descriptor(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    const auto property = TRY(get_own_property(agent, Object(arguments[0]), key, gc));
    return FromPropertyDescriptor(agent, property);
}

/// 28.1.7 Reflect.getPrototypeOf ( target )
ThrowOr<> get_prototype(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    return get_prototype_of(agent, Object(arguments[0]), gc);
}

/// 28.1.8 Reflect.has ( target, propertyKey )
ThrowOr<> has(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    return boolean(TRY(HasProperty(agent, Object(arguments[0]), key, gc)));
}

/// 28.1.9 Reflect.isExtensible ( target )
ThrowOr<> test_extensible(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    return boolean(TRY(is_extensible(agent, Object(arguments[0]), gc)));
}

/// 28.1.10 Reflect.ownKeys ( target )
ThrowOr<> own_keys(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const std::vector<PropertyKey> keys = TRY(own_property_keys(agent, Object(arguments[0]), gc));
    std::vector<Value> list;
    list.reserve(keys.size());
    for (const PropertyKey key : keys) list.push_back(key.is_symbol() ? key.value() : key_text(agent, key));
    return create_array(agent, list);
}

/// 28.1.11 Reflect.preventExtensions ( target )
ThrowOr<> prevent(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    return boolean(TRY(prevent_extensions(agent, Object(arguments[0]), gc)));
}

/// 28.1.12 Reflect.set ( target, propertyKey, V [ , receiver ] )
ThrowOr<> set(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    const PropertyKey key = TRY(ToPropertyKey(agent, arguments[1], gc));
    const Value receiver = arguments[arguments.size() < 4 ? 0 : 3];
    return boolean(TRY(quor::set(agent, Object(arguments[0]), key, arguments[2], receiver, gc)));
}

/// 28.1.13 Reflect.setPrototypeOf ( target, proto )
ThrowOr<> set_prototype(Agent& agent, Value, Arguments arguments, Gc gc) {
    TRY(require_object(agent, arguments[0]));
    if (!arguments[1].is_object() && !arguments[1].is_null())
        return agent.throw_type_error("Prototype must be an object or null");
    return boolean(TRY(set_prototype_of(agent, Object(arguments[0]), arguments[1], gc)));
}

constexpr BuiltinProperty properties[] = {
    {"apply", 3, apply},
    {"construct", 2, construct},
    {"defineProperty", 3, define_property},
    {"deleteProperty", 2, delete_property},
    {"get", 2, get},
    {"getOwnPropertyDescriptor", 2, get_own_property_descriptor},
    {"getPrototypeOf", 1, get_prototype},
    {"has", 2, has},
    {"isExtensible", 1, test_extensible},
    {"ownKeys", 1, own_keys},
    {"preventExtensions", 1, prevent},
    {"set", 3, set},
    {"setPrototypeOf", 2, set_prototype},
    tag("Reflect"),
};

}

const BuiltinObject builtins::reflect{Intrinsic::Reflect, properties};

}
