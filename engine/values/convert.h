#pragma once

// ECMA-262's type conversions. Primitives are answered without running script; only objects need `gc`.

#include "engine/execution/agent.h"
#include "engine/values/number.h"
#include "engine/values/string.h"

namespace quor {

/// 7.1.1 ToPrimitive
enum class Hint : std::uint8_t { Default, Number, String };
ThrowOr<> ToPrimitive(Agent& agent, Value value, Hint hint, Gc gc);

/// 7.1.1.1 OrdinaryToPrimitive
ThrowOr<> OrdinaryToPrimitive(Agent& agent, Object object, Hint hint, Gc gc);

/// 7.1.2 ToBoolean
bool to_boolean_slow(const Heap& heap, Value value);
inline bool ToBoolean(const Heap& heap, Value value) {
    if (value.is_boolean()) return value.as_boolean();
    if (value.is_object()) return true;
    if (value.is_nullish()) return false;
    if (value.is_integer()) return value.as_integer() != 0;
    return to_boolean_slow(heap, value);
}
inline bool ToBoolean(const Agent& agent, Value value) { return ToBoolean(agent.heap, value); }

/// 7.1.3 ToNumeric: a Number or a BigInt
ThrowOr<> to_numeric_slow(Agent& agent, Value value, Gc gc);
inline ThrowOr<> ToNumeric(Agent& agent, Value value, Gc gc) {
    return value.is_numeric() ? ThrowOr<>(value) : to_numeric_slow(agent, value, gc);
}
/// 7.1.4 ToNumber, as a double
ThrowOr<double> to_number_slow(Agent& agent, Value value, Gc gc);
inline ThrowOr<double> ToNumber(Agent& agent, Value value, Gc gc) {
    if (value.is_number()) return number_of(agent.heap, value);
    return to_number_slow(agent, value, gc);
}
/// 7.1.5 ToIntegerOrInfinity: never -0 nor NaN
inline ThrowOr<double> ToIntegerOrInfinity(Agent& agent, Value value, Gc gc) {
    if (value.is_integer()) [[likely]]
        return static_cast<double>(value.as_integer());
    const double number = TRY(ToNumber(agent, value, gc));
    return number == number ? std::trunc(number) + 0.0 : 0.0;
}
inline ThrowOr<std::int32_t> ToInt32(Agent& agent, Value value, Gc gc) {
    if (value.is_integer()) [[likely]]
        return static_cast<std::int32_t>(value.as_integer());
    return static_cast<std::int32_t>(wrap(TRY(ToNumber(agent, value, gc))));
}
inline ThrowOr<std::uint32_t> ToUint32(Agent& agent, Value value, Gc gc) {
    return static_cast<std::uint32_t>(TRY(ToInt32(agent, value, gc)));
}
/// 7.1.13 ToBigInt
ThrowOr<> ToBigInt(Agent& agent, Value value, Gc gc);
/// 7.1.17 ToString
ThrowOr<String> to_string_slow(Agent& agent, Value value, Gc gc);
inline ThrowOr<String> ToString(Agent& agent, Value value, Gc gc) {
    return value.is_string() ? ThrowOr<String>(String(value)) : to_string_slow(agent, value, gc);
}
/// The text of a Number.
String number_string(Agent& agent, Value number);
/// 7.1.18 ToObject
ThrowOr<Object> ToObject(Agent& agent, Value value);
/// 7.1.19 ToPropertyKey
ThrowOr<PropertyKey> ToPropertyKey(Agent& agent, Value value, Gc gc);
/// The key of a primitive that needs no script, or word 0 for the others.
PropertyKey primitive_key(Heap& heap, Value value);
/// 7.1.20 ToLength
ThrowOr<double> ToLength(Agent& agent, Value value, Gc gc);
/// 7.1.22 ToIndex
ThrowOr<double> ToIndex(Agent& agent, Value value, Gc gc);

/// The radix of a toString: undefined is 10; RangeError outside 2 to 36.
ThrowOr<int> read_radix(Agent& agent, Value radix, Gc gc);

/// A relative index as `slice` and its kin take it: from the end when negative, within [0, length].
constexpr double clamp_index(double relative, double length) {
    return relative < 0 ? std::max(length + relative, 0.0) : std::min(relative, length);
}

}
