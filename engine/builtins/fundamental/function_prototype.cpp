// 20.2.3 Properties of the Function Prototype Object

#include "engine/bytecode/operations.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

ThrowOr<void> require_function(Agent& agent, Value value) {
    if (!is_callable(agent, value)) return agent.throw_type_error("Not a callable value");
    return {};
}

/// 20.2.3.1 Function.prototype.apply ( thisArg, argArray )
ThrowOr<> apply(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(require_function(agent, this_value));
    if (arguments[1].is_nullish()) return Call(agent, this_value, arguments[0], {}, gc);
    const Scoped function(agent, this_value);
    const ScopedList list(agent, TRY(CreateListFromArrayLike(agent, arguments[1], gc)));
    return Call(agent, *function, arguments[0], list.span(), gc);
}

/// The length of a bound function: what is left of the target's, 255 at most as with every function.
ThrowOr<> bound_length(Agent& agent, Object target, std::uint32_t bound, Gc gc) {
    const Scoped function(agent, target);
    if (!TRY(HasOwnProperty(agent, *function, "length", gc))) return Value::integer(0);
    const Value length = TRY(Get(agent, *function, "length", gc));
    if (!length.is_number()) return Value::integer(0);
    const double integer = TRY(ToIntegerOrInfinity(agent, length, gc));
    return Value::integer(static_cast<std::int64_t>(std::clamp(integer - bound, 0.0, 255.0)));
}

/// 20.2.3.2 Function.prototype.bind ( thisArg, ...args )
ThrowOr<> bind(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!is_callable(agent, this_value)) return agent.throw_type_error("Cannot bind a non-callable object");
    const Scoped target(agent, Object(this_value));
    const Scoped prototype(agent, TRY(get_prototype_of(agent, *target, gc)));
    const Arguments bound = arguments.from(1);
    const Scoped length(agent, TRY(bound_length(agent, *target, bound.size(), gc)));
    const Value name = TRY(Get(agent, *target, "name", gc));

    const String target_name = name.is_string() ? String(name) : String();
    BoundFunctionHeapData record;
    record.target = *target, record.constructor = is_constructor(agent, *target);
    record.this_value = arguments[0], record.length = *length;
    record.name = TRY(concat(agent, builtin("bound "), target_name));
    record.argument_count = bound.size();
    if (bound.size()) {
        record.arguments = agent.heap.make_slots(bound.size());
        std::ranges::copy(bound.span(), agent.heap.slots[record.arguments]);
    }
    const Object function(agent.heap.make(record).word());
    adopt_prototype(agent, function, *prototype);
    return function;
}

/// 20.2.3.3 Function.prototype.call ( thisArg, ...args )
ThrowOr<> call(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(require_function(agent, this_value));
    return Call(agent, this_value, arguments[0], arguments.from(1).span(), gc);
}

/// 20.2.3.5 Function.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc) {
    TRY(require_function(agent, this_value));
    return make_string(agent, function_text(agent, this_value));
}

/// 20.2.3.6 Function.prototype [ %Symbol.hasInstance% ] ( V )
ThrowOr<> has_instance(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return boolean(TRY(OrdinaryHasInstance(agent, this_value, arguments[0], gc)));
}

/// 10.2.4.1 %ThrowTypeError% ( )
ThrowOr<> throw_type_error(Agent& agent, Value, Arguments, Gc) {
    return agent.throw_type_error(
        "'caller', 'callee', and 'arguments' properties may not be accessed on strict mode functions or the arguments "
        "objects for calls to "
        "them");
}

constexpr BuiltinProperty properties[] = {
    accessor_link("caller", Intrinsic::ThrowTypeError),
    accessor_link("arguments", Intrinsic::ThrowTypeError),
    {"apply", 2, apply, Intrinsic::FunctionPrototypeApply},
    {"bind", 1, bind},
    {"call", 1, call, Intrinsic::FunctionPrototypeCall},
    link("constructor", Intrinsic::Function),
    {"toString", 0, to_string},
    with_attributes({"[Symbol.hasInstance]", 1, has_instance, Intrinsic::FunctionPrototypeHasInstance}, Attributes(0)),
};
constexpr BuiltinProperty hidden_functions[] = {{"", 0, throw_type_error, Intrinsic::ThrowTypeError}};

}

const BuiltinObject builtins::function_prototype{Intrinsic::FunctionPrototype, properties};
const BuiltinObject builtins::unnamed_functions{Intrinsic::None, hidden_functions};

}
