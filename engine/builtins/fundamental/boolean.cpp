// 20.3 Boolean Objects

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

/// 20.3.1.1 Boolean ( value )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    const Value value = boolean(ToBoolean(agent, arguments[0]));
    if (!new_target) return value;
    const Object prototype =
        TRY(GetPrototypeFromConstructor(agent, Object(new_target), Intrinsic::BooleanPrototype, gc));
    PrimitiveObjectHeapData record;
    record.primitive = value;
    const Object object(agent.heap.make(record).word());
    adopt_prototype(agent, object, prototype);
    return object;
}

/// 20.3.3.3.1 ThisBooleanValue ( value )
ThrowOr<bool> ThisBooleanValue(Agent& agent, Value value) {
    if (value.tag() == Tag::PrimitiveObject) value = agent.heap[Index<PrimitiveObjectHeapData>(value)].primitive;
    if (!value.is_boolean()) return agent.throw_type_error("Not a Boolean or Boolean object");
    return value.as_boolean();
}

/// 20.3.3.2 Boolean.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc) {
    return String(TRY(ThisBooleanValue(agent, this_value)) ? "true" : "false");
}

/// 20.3.3.3 Boolean.prototype.valueOf ( )
ThrowOr<> value_of(Agent& agent, Value this_value, Arguments, Gc) {
    return boolean(TRY(ThisBooleanValue(agent, this_value)));
}

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::Boolean),
    {"toString", 0, to_string},
    {"valueOf", 0, value_of},
};
constexpr BuiltinProperty properties[] = {link("prototype", Intrinsic::BooleanPrototype, Attributes(0))};

}

const BuiltinObject builtins::boolean_prototype{Intrinsic::BooleanPrototype, prototype_properties};
const BuiltinConstructor builtins::boolean{Intrinsic::Boolean, "Boolean", 1, construct, properties};

}
