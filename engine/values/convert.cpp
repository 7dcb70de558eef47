#include "engine/values/convert.h"

#include "engine/objects/exotic.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/bigint.h"
#include "support/number_text.h"

namespace quor {

namespace {

/// ToNumber of what is neither a Number nor an object.
ThrowOr<double> primitive_to_number(Agent& agent, Value value) {
    if (value.is_undefined()) return std::nan("");
    if (value.is_null()) return 0.0;
    if (value.is_boolean()) return value.as_boolean() ? 1.0 : 0.0;
    if (value.is_symbol()) return agent.throw_type_error("cannot convert symbol to number");
    if (value.is_bigint()) return agent.throw_type_error("cannot convert bigint to number");
    const String text(value);
    return quillmere::string_to_number(text_of(agent, text));
}

}

/// 7.1.1.1 OrdinaryToPrimitive
ThrowOr<> OrdinaryToPrimitive(Agent& agent, Object receiver, Hint hint, Gc gc) {
    const Scoped object(agent, receiver);
    constexpr PropertyKey names[] = {"toString", "valueOf"};
    for (int turn = 0; turn < 2; ++turn) {
        const Value method = TRY(Get(agent, *object, names[(hint == Hint::String) == (turn == 0) ? 0 : 1], gc));
        if (!is_callable(agent, method)) continue;
        const Value result = TRY(Call(agent, method, *object, {}, gc));
        if (!result.is_object()) return result;
    }
    return agent.throw_type_error("Could not convert to primitive");
}

ThrowOr<> ToPrimitive(Agent& agent, Value value, Hint hint, Gc gc) {
    if (!value.is_object()) return value;
    const Scoped object(agent, Object(value));
    const Value method = TRY(Get(agent, *object, WellKnownSymbol::ToPrimitive, gc));
    if (method.is_nullish()) return OrdinaryToPrimitive(agent, *object, hint, gc);
    if (!is_callable(agent, method)) return agent.throw_type_error("Not a callable object");
    constexpr String hints[] = {String("default"), String("number"), String("string")};
    const Value result = TRY(Call(agent, method, *object, {hints[std::size_t(hint)]}, gc));
    if (result.is_object()) return agent.throw_type_error("Invalid toPrimitive return value");
    return result;
}

bool to_boolean_slow(const Heap& heap, Value value) {
    if (value.is_number()) {
        const double number = number_of(heap, value);
        return number != 0 && number == number;
    }
    if (value.is_string()) return value.bits() != String().bits();
    if (value.is_bigint()) return !bigint::is_zero(value);
    return true;
}

ThrowOr<> to_numeric_slow(Agent& agent, Value value, Gc gc) {
    if (value.is_boolean()) return Value::integer(value.as_boolean());
    const Value primitive = TRY(ToPrimitive(agent, value, Hint::Number, gc));
    if (primitive.is_numeric()) return primitive;
    return make_number(agent.heap, TRY(primitive_to_number(agent, primitive)));
}

ThrowOr<double> to_number_slow(Agent& agent, Value value, Gc gc) {
    const Value primitive = TRY(ToPrimitive(agent, value, Hint::Number, gc));
    if (primitive.is_number()) return number_of(agent.heap, primitive);
    return primitive_to_number(agent, primitive);
}

ThrowOr<> ToBigInt(Agent& agent, Value value, Gc gc) {
    const Value primitive = TRY(ToPrimitive(agent, value, Hint::Number, gc));
    if (primitive.is_bigint()) return primitive;
    if (primitive.is_boolean()) return bigint::from(agent, std::int64_t{primitive.as_boolean()});
    if (primitive.is_undefined()) return agent.throw_type_error("Invalid primitive 'undefined'");
    if (primitive.is_null()) return agent.throw_type_error("Invalid primitive 'null'");
    if (primitive.is_symbol()) return agent.throw_type_error("Cannot convert Symbol to BigInt");
    if (primitive.is_number()) return agent.throw_type_error("Cannot convert Number to BigInt");
    const String text(primitive);
    if (const auto integer = bigint::from_text(agent, text_of(agent, text))) return *integer;
    return agent.throw_error(ErrorType::SyntaxError, "Cannot convert " + to_utf8(agent, text) + " to a BigInt");
}

String number_string(Agent& agent, Value number) {
    if (number.is_integer()) return make_string(agent, quillmere::NumberText::of(number.as_integer()));
    return make_string(agent, quillmere::NumberText::of(number_of(agent.heap, number)));
}

ThrowOr<String> to_string_slow(Agent& agent, Value value, Gc gc) {
    const Value primitive = TRY(ToPrimitive(agent, value, Hint::String, gc));
    if (primitive.is_string()) return String(primitive);
    if (primitive.is_number()) return number_string(agent, primitive);
    if (primitive.is_undefined()) return builtin("undefined");
    if (primitive.is_null()) return builtin("null");
    if (primitive.is_boolean()) return primitive.as_boolean() ? builtin("true") : builtin("false");
    if (primitive.is_bigint()) return make_string(agent, bigint::to_text(agent, primitive));
    return agent.throw_type_error("Cannot turn Symbol into string");
}

ThrowOr<Object> ToObject(Agent& agent, Value value) {
    if (value.is_object()) return Object(value);
    if (value.is_nullish()) return agent.throw_type_error("Argument cannot be converted into an object");
    PrimitiveObjectHeapData record;
    record.primitive = value;
    return keep_realm(agent, Object(agent.heap.make(record).word()));
}

PropertyKey primitive_key(Heap& heap, Value value) {
    if (value.is_integer() || value.is_symbol()) return PropertyKey(value);
    if (value.is_string()) return to_key(heap, String(value));
    if (value.is_number()) return to_key(heap, quillmere::NumberText::of(number_of(heap, value)));
    if (value.is_undefined()) return "undefined";
    if (value.is_null()) return "null";
    if (value.is_boolean()) return value.as_boolean() ? PropertyKey("true") : PropertyKey("false");
    return {};
}

ThrowOr<PropertyKey> ToPropertyKey(Agent& agent, Value value, Gc gc) {
    if (const PropertyKey key = primitive_key(agent.heap, value)) return key;
    const Value primitive = TRY(ToPrimitive(agent, value, Hint::String, gc));
    if (const PropertyKey key = primitive_key(agent.heap, primitive)) return key;
    return to_key(agent.heap, bigint::to_text(agent, primitive));
}

ThrowOr<double> ToLength(Agent& agent, Value value, Gc gc) {
    if (value.is_integer()) return static_cast<double>(std::max<std::int64_t>(value.as_integer(), 0));
    return std::clamp(TRY(ToIntegerOrInfinity(agent, value, gc)), 0.0, static_cast<double>(Value::max_integer));
}

ThrowOr<double> ToIndex(Agent& agent, Value value, Gc gc) {
    const double index = TRY(ToIntegerOrInfinity(agent, value, gc));
    if (index < 0 || index > static_cast<double>(Value::max_integer))
        return agent.throw_range_error("Index is out of range");
    return index;
}

}
