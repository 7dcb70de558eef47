// 20.1.3 Properties of the Object Prototype Object

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/objects/proxy.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

/// 20.1.3.2 Object.prototype.hasOwnProperty ( V )
ThrowOr<> has_own_property(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped receiver(agent, this_value);
    const Scoped key(agent, TRY(ToPropertyKey(agent, arguments[0], gc)));
    const Object object = TRY(ToObject(agent, *receiver));
    return boolean(TRY(HasOwnProperty(agent, object, *key, gc)));
}

/// 20.1.3.3 Object.prototype.isPrototypeOf ( V )
ThrowOr<> is_prototype_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!arguments[0].is_object()) return boolean(false);
    const Object object = TRY(ToObject(agent, this_value));
    return boolean(TRY(quor::is_prototype_of(agent, object, Object(arguments[0]), gc)));
}

/// 20.1.3.4 Object.prototype.propertyIsEnumerable ( V )
ThrowOr<> property_is_enumerable(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped receiver(agent, this_value);
    const Scoped key(agent, TRY(ToPropertyKey(agent, arguments[0], gc)));
    const Object object = TRY(ToObject(agent, *receiver));
    const auto property = TRY(get_own_property(agent, object, *key, gc));
    return boolean(property && property->enumerable.value_or(false));
}

/// 20.1.3.5 Object.prototype.toLocaleString ( )
ThrowOr<> to_locale_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    return Invoke(agent, this_value, "toString", {}, gc);
}

std::string_view tag_of_primitive(Value value) {
    if (value.is_boolean()) return "Boolean";
    if (value.is_string()) return "String";
    return value.is_number() ? "Number" : "Object";
}

/// The builtin tag of an object; a Proxy answers for its target.
ThrowOr<String> builtin_tag(Agent& agent, Object object) {
    if (TRY(IsArray(agent, object))) return builtin("Array");
    if (is_callable(agent, object)) return builtin("Function");
    switch (object.tag()) {
        case Tag::Arguments: return builtin("Arguments");
        case Tag::Error: return builtin("Error");
        case Tag::Date: return builtin("Date");
        case Tag::RegExp: return builtin("RegExp");
        case Tag::PrimitiveObject:
            return String(tag_of_primitive(agent.heap[Index<PrimitiveObjectHeapData>(object)].primitive));
        default: return builtin("Object");
    }
}

/// 20.1.3.6 Object.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (this_value.is_undefined()) return builtin("[object Undefined]");
    if (this_value.is_null()) return builtin("[object Null]");
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    Scoped tag(agent, TRY(builtin_tag(agent, *object)));
    const Value own = TRY(Get(agent, *object, WellKnownSymbol::ToStringTag, gc));
    if (own.is_string()) tag = String(own);
    TextBuilder text;
    text.add("[object ");
    text.add(text_of(agent, *tag));
    text.add("]");
    return text.finish(agent);
}

/// 20.1.3.7 Object.prototype.valueOf ( )
ThrowOr<> value_of(Agent& agent, Value this_value, Arguments, Gc) { return ToObject(agent, this_value); }

constexpr BuiltinProperty properties[] = {
    link("constructor", Intrinsic::Object),
    {"hasOwnProperty", 1, has_own_property},
    {"isPrototypeOf", 1, is_prototype_of},
    {"propertyIsEnumerable", 1, property_is_enumerable},
    {"toLocaleString", 0, to_locale_string},
    {"toString", 0, to_string, Intrinsic::ObjectPrototypeToString},
    {"valueOf", 0, value_of},
};

}

const BuiltinObject builtins::object_prototype{Intrinsic::ObjectPrototype, properties, Intrinsic::None};

}
