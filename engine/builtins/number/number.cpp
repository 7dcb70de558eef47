// 21.1 Number Objects

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/bigint.h"
#include "engine/values/convert.h"
#include "support/number_text.h"

namespace quor {

namespace {

/// 21.1.1.1 Number ( value )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    Value number = Value::integer(0);
    if (arguments.size()) {
        number = TRY(ToNumeric(agent, arguments[0], gc));
        if (number.is_bigint()) number = make_number(agent.heap, bigint::to_double(agent, number));
    }
    if (!new_target) return number;
    const Scoped primitive(agent, number);
    const Object prototype =
        TRY(GetPrototypeFromConstructor(agent, Object(new_target), Intrinsic::NumberPrototype, gc));
    const Object object = TRY(ToObject(agent, *primitive));
    adopt_prototype(agent, object, prototype);
    return object;
}

/// The four tests of 21.1.2 that convert nothing.
template <bool (*holds)(double)>
ThrowOr<> test(Agent& agent, Value, Arguments arguments, Gc) {
    return boolean(arguments[0].is_number() && holds(number_of(agent.heap, arguments[0])));
}
bool is_finite(double x) { return std::isfinite(x); }
bool is_nan(double x) { return x != x; }
bool is_integer(double x) { return std::isfinite(x) && std::trunc(x) == x; }
bool is_safe_integer(double x) { return is_integer(x) && std::abs(x) <= static_cast<double>(Value::max_integer); }

/// 21.1.3.7.1 ThisNumberValue ( value )
ThrowOr<double> this_number(Agent& agent, Value value) {
    if (value.tag() == Tag::PrimitiveObject) value = agent.heap[Index<PrimitiveObjectHeapData>(value)].primitive;
    if (!value.is_number()) return agent.throw_type_error("Not a Number");
    return number_of(agent.heap, value);
}

/// 21.1.3.2 Number.prototype.toExponential ( fractionDigits )
ThrowOr<> to_exponential(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const double x = TRY(this_number(agent, this_value));
    const double digits = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    if (!std::isfinite(x)) return number_string(agent, make_number(agent.heap, x));
    if (digits < 0 || digits > 100) return agent.throw_range_error("Fraction digits count out of range");
    const auto count = arguments[0].is_undefined() ? std::nullopt : std::optional(static_cast<int>(digits));
    return make_string(agent, quillmere::to_exponential(x, count));
}

/// 21.1.3.3 Number.prototype.toFixed ( fractionDigits )
ThrowOr<> to_fixed(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const double x = TRY(this_number(agent, this_value));
    const double digits = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    if (digits < 0 || digits > 100) return agent.throw_range_error("Fraction digits count out of range");
    if (!(std::abs(x) < 1e21)) return number_string(agent, make_number(agent.heap, x));
    return make_string(agent, quillmere::to_fixed(x, static_cast<int>(digits)));
}

/// 21.1.3.4 Number.prototype.toLocaleString ( )
ThrowOr<> to_locale_string(Agent& agent, Value this_value, Arguments, Gc) {
    return number_string(agent, make_number(agent.heap, TRY(this_number(agent, this_value))));
}

/// 21.1.3.5 Number.prototype.toPrecision ( precision )
ThrowOr<> to_precision(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const double x = TRY(this_number(agent, this_value));
    if (arguments[0].is_undefined()) return number_string(agent, make_number(agent.heap, x));
    const double precision = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    if (!std::isfinite(x)) return number_string(agent, make_number(agent.heap, x));
    if (precision < 1 || precision > 100) return agent.throw_range_error("Precision out of range");
    return make_string(agent, quillmere::to_precision(x, static_cast<int>(precision)));
}

/// 21.1.3.6 Number.prototype.toString ( [ radix ] )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const double x = TRY(this_number(agent, this_value));
    const int radix = TRY(read_radix(agent, arguments[0], gc));
    if (radix == 10) return number_string(agent, make_number(agent.heap, x));
    return make_string(agent, quillmere::number_text(x, radix));
}

/// 21.1.3.7 Number.prototype.valueOf ( )
ThrowOr<> value_of(Agent& agent, Value this_value, Arguments, Gc) {
    return make_number(agent.heap, TRY(this_number(agent, this_value)));
}

constexpr BuiltinProperty prototype_properties[] = {
    link("constructor", Intrinsic::Number),
    {"toExponential", 1, to_exponential},
    {"toFixed", 1, to_fixed},
    {"toLocaleString", 0, to_locale_string},
    {"toPrecision", 1, to_precision},
    {"toString", 1, to_string},
    {"valueOf", 0, value_of},
};
constexpr BuiltinProperty constructor_properties[] = {
    constant("EPSILON", 0x1p-52),
    {"isFinite", 1, test<is_finite>},
    {"isInteger", 1, test<is_integer>},
    {"isNaN", 1, test<is_nan>},
    {"isSafeInteger", 1, test<is_safe_integer>},
    constant("MAX_SAFE_INTEGER", static_cast<double>(Value::max_integer)),
    constant("MAX_VALUE", 0x1.fffffffffffffp1023),
    constant("MIN_SAFE_INTEGER", -static_cast<double>(Value::max_integer)),
    constant("MIN_VALUE", 0x1p-1074),
    constant("NaN", __builtin_nan("")),
    constant("NEGATIVE_INFINITY", -HUGE_VAL),
    link("parseFloat", Intrinsic::parseFloat),
    link("parseInt", Intrinsic::parseInt),
    constant("POSITIVE_INFINITY", HUGE_VAL),
    link("prototype", Intrinsic::NumberPrototype, Attributes(0)),
};

}

ThrowOr<int> read_radix(Agent& agent, Value radix, Gc gc) {
    if (radix.is_undefined()) return 10;
    const double number = TRY(ToIntegerOrInfinity(agent, radix, gc));
    if (number < 2 || number > 36)
        return agent.throw_range_error("radix must be an integer at least 2 and no greater than 36");
    return static_cast<int>(number);
}

const BuiltinObject builtins::number_prototype{Intrinsic::NumberPrototype, prototype_properties};
const BuiltinConstructor builtins::number_constructor{Intrinsic::Number, "Number", 1, construct,
                                                      constructor_properties};

}
