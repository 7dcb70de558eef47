// 21.2 BigInt Objects

#include "engine/values/bigint.h"

#include "engine/execution/builtin_table.h"
#include "engine/objects/object.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

/// 21.2.1.1 BigInt ( value )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (new_target) return agent.throw_type_error("BigInt is not a constructor");
    const Value primitive = TRY(ToPrimitive(agent, arguments[0], Hint::Number, gc));
    if (!primitive.is_number()) return ToBigInt(agent, primitive, gc);
    const double number = number_of(agent.heap, primitive);
    if (!std::isfinite(number) || std::trunc(number) != number) {
        return agent.throw_range_error("Can't convert number to BigInt because it isn't an integer");
    }
    return bigint::from_double(agent, number);
}

/// The width for BigInt.asIntN and BigInt.asUintN: ToIndex, below 2^32.
ThrowOr<double> read_width(Agent& agent, Value value, std::string_view message, Gc gc) {
    const double bits = TRY(ToIndex(agent, value, gc));
    if (bits >= 4294967296.0) return agent.throw_range_error(message);
    return bits;
}

/// 21.2.2.1 BigInt.asIntN ( bits, bigint )
ThrowOr<> as_int_n(Agent& agent, Value, Arguments arguments, Gc gc) {
    const double bits = TRY(read_width(agent, arguments[0], "Ridiculous bits value for BigInt.asIntN", gc));
    return bigint::as_int(agent, bits, TRY(ToBigInt(agent, arguments[1], gc)));
}

/// 21.2.2.2 BigInt.asUintN ( bits, bigint )
ThrowOr<> as_uint_n(Agent& agent, Value, Arguments arguments, Gc gc) {
    const double bits = TRY(read_width(agent, arguments[0], "Ridiculous bits value for BigInt.asUintN", gc));
    return bigint::as_uint(agent, bits, TRY(ToBigInt(agent, arguments[1], gc)));
}

/// 21.2.3.4.1 ThisBigIntValue ( value )
ThrowOr<> this_bigint(Agent& agent, Value value) {
    if (value.tag() == Tag::PrimitiveObject) value = agent.heap[Index<PrimitiveObjectHeapData>(value)].primitive;
    if (!value.is_bigint()) return agent.throw_type_error("Not a BigInt");
    return value;
}

/// 21.2.3.2 BigInt.prototype.toLocaleString ( )
ThrowOr<> to_locale_string(Agent& agent, Value this_value, Arguments, Gc) {
    return make_string(agent, bigint::to_text(agent, TRY(this_bigint(agent, this_value))));
}

/// 21.2.3.3 BigInt.prototype.toString ( [ radix ] )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped value(agent, TRY(this_bigint(agent, this_value)));
    const int radix = TRY(read_radix(agent, arguments[0], gc));
    return make_string(agent, bigint::to_text(agent, *value, radix));
}

/// 21.2.3.4 BigInt.prototype.valueOf ( )
ThrowOr<> value_of(Agent& agent, Value this_value, Arguments, Gc) { return this_bigint(agent, this_value); }

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::BigInt),
    {"toLocaleString", 0, to_locale_string},
    {"toString", 0, to_string},
    {"valueOf", 0, value_of},
    tag("BigInt"),
};
constexpr BuiltinProperty constructor_properties[] = {
    {"asIntN", 2, as_int_n},
    {"asUintN", 2, as_uint_n},
    link("prototype", Intrinsic::BigIntPrototype, Attributes(0)),
};

}

const BuiltinObject builtins::bigint_prototype{Intrinsic::BigIntPrototype, prototype_properties};
const BuiltinConstructor builtins::bigint_constructor{Intrinsic::BigInt, "BigInt", 1, construct,
                                                      constructor_properties};

}
