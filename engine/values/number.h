#pragma once

#include "engine/heap/heap.h"

namespace quor {

class Agent;

/// A double that has no inline form: tiny, huge, with a low byte that isn't zero.
struct NumberHeapData {
    double value = 0;
    void for_each_handle(auto&&) {}
};

inline double number_of(const Heap& heap, Value number) {
    if (number.tag() == Tag::Number) [[unlikely]]
        return heap[Index<NumberHeapData>(number)].value;
    return number.as_inline_number();
}

/// The one encoding of a double.
inline Value make_number(Heap& heap, double number) {
    const Value value = Value::inline_number(number);
    if (value) [[likely]]
        return value;
    return Value(heap.make(NumberHeapData{number}).word());
}
inline Value make_number(Heap& heap, std::int64_t number) {
    if (Value::holds(number)) return Value::integer(number);
    return make_number(heap, static_cast<double>(number));
}
inline Value make_number(Heap&, std::int32_t number) { return Value::integer(number); }
inline Value make_number(Heap&, std::uint32_t number) { return Value::integer(number); }
inline Value make_number(Heap& heap, std::uint64_t number) {
    if (number <= std::uint64_t(Value::max_integer)) return Value::integer(static_cast<std::int64_t>(number));
    return make_number(heap, static_cast<double>(number));
}

/// 6.1.6.1.3 Number::exponentiate: unlike C, NaN when the exponent is NaN, or infinite with a base of 1 or -1.
inline double exponentiate(double base, double exponent) {
    if (exponent == 2) return base * base;  // pow() takes ten times as long, and rounds worse
    if (exponent != exponent || (std::isinf(exponent) && std::abs(base) == 1)) return std::nan("");
    return std::pow(base, exponent);
}

/// ToInt32 and its kin are the low bits of this: any double modulo 2^64.
inline std::uint64_t wrap(double x) {
    if (std::abs(x) < 0x1p63) return static_cast<std::uint64_t>(static_cast<std::int64_t>(x));
    const auto bits = std::bit_cast<std::uint64_t>(x);
    const int shift = static_cast<int>(bits >> 52 & 0x7FF) - 1075;
    if (shift >= 64) return 0;  // NaN, infinities, multiples of 2^64
    const std::uint64_t magnitude = ((bits & ((std::uint64_t{1} << 52) - 1)) | std::uint64_t{1} << 52) << shift;
    return x < 0 ? -magnitude : magnitude;
}

}
