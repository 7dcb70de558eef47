#pragma once

// The operators' fast paths: both integers first, then other inline numbers. Where they answer false, the full
// operation is asked.

#include "engine/values/compare.h"
#include "engine/values/number.h"

namespace quor {

enum class Answer : std::uint8_t { False, True, Threw };

/// The number of a Value that is an Integer or an InlineFraction.
[[gnu::always_inline]] inline bool read_number(Value value, double& number) {
    if (value.is_inline_fraction()) {
        number = value.as_inline_fraction();
    } else if (value.is_integer()) {
        number = static_cast<double>(value.as_integer());
    } else {
        return false;
    }
    return true;
}
[[gnu::always_inline]] inline bool read_numbers(Value left, Value right, double& a, double& b) {
    if (left.is_inline_fraction() && right.is_inline_fraction()) [[likely]] {
        a = left.as_inline_fraction(), b = right.as_inline_fraction();
        return true;
    }
    return read_number(left, a) && read_number(right, b);
}

/// Whether the bits, whose tag says Integer, hold one that is in the range of Integers: then the upper three are alike.
[[gnu::always_inline]] inline bool in_range(std::int64_t bits) {
    return static_cast<std::uint32_t>((bits >> 61) + 1) <= 1;
}

constexpr std::uint64_t integer_tag = std::uint64_t(Tag::Integer);

struct AddOperator {
    [[gnu::always_inline]] static bool integers(Value left, Value right, Value& value) {
        value = Value::from_bits(left.bits() + right.bits() - integer_tag);
        return in_range(static_cast<std::int64_t>(value.bits()));
    }
    static double numbers(double left, double right) { return left + right; }
    /// value + 1, after ToNumeric
    static ThrowOr<> step(Agent& agent, Value value, Gc gc);
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct SubtractOperator {
    [[gnu::always_inline]] static bool integers(Value left, Value right, Value& value) {
        value = Value::from_bits(left.bits() - right.bits() + integer_tag);
        return in_range(static_cast<std::int64_t>(value.bits()));
    }
    static double numbers(double left, double right) { return left - right; }
    /// value - 1, after ToNumeric
    static ThrowOr<> step(Agent& agent, Value value, Gc gc);
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct MultiplyOperator {
    [[gnu::always_inline]] static bool integers(Value left, Value right, Value& value) {
        std::int64_t bits;
        if (__builtin_mul_overflow(static_cast<std::int64_t>(left.bits() - integer_tag), right.as_integer(), &bits))
            return false;
        value = Value::from_bits(static_cast<std::uint64_t>(bits) + integer_tag);
        if (bits == 0) [[unlikely]]  // -0?
            return (left.bits() | right.bits()) >> 63 == 0;
        return in_range(bits);
    }
    static double numbers(double left, double right) { return left * right; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct DivideOperator {
    [[gnu::always_inline]] static bool integers(Value left, Value right, Value& value) {
        value = Value::inline_number(static_cast<double>(left.as_integer()) / static_cast<double>(right.as_integer()));
        return bool(value);
    }
    static double numbers(double left, double right) { return left / right; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct RemainderOperator {
    [[gnu::always_inline]] static bool integers(Value left, Value right, Value& value) {
        const auto a = static_cast<std::uint64_t>(left.as_integer()),
                   b = static_cast<std::uint64_t>(right.as_integer());
        if ((a | b) >> 32 || b == 0) [[unlikely]]
            return false;
        value = Value::integer(static_cast<std::uint32_t>(a) % static_cast<std::uint32_t>(b));
        return true;
    }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct ExponentiateOperator {
    static bool integers(Value, Value, Value&) { return false; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};

/// The low 32 bits of an Integer.
constexpr std::int32_t low(Value integer) { return static_cast<std::int32_t>(integer.bits() >> 8); }

// These calculate with the low 32 bits of both.
struct ShiftLeftOperator {
    static std::int32_t bits(std::int32_t a, std::int32_t b) {
        return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) << (b & 31));
    }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct ShiftRightOperator {
    static std::int32_t bits(std::int32_t a, std::int32_t b) { return a >> (b & 31); }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct ShiftRightZeroFillOperator {
    static std::uint32_t bits(std::int32_t a, std::int32_t b) { return static_cast<std::uint32_t>(a) >> (b & 31); }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct BitwiseAndOperator {
    static std::int32_t bits(std::int32_t a, std::int32_t b) { return a & b; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct BitwiseOrOperator {
    static std::int32_t bits(std::int32_t a, std::int32_t b) { return a | b; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct BitwiseXorOperator {
    static std::int32_t bits(std::int32_t a, std::int32_t b) { return a ^ b; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};

/// Calculates with inline numbers.
template <class Operator>
[[gnu::always_inline]] inline bool calculate(Value left, Value right, Value& value) {
    if (left.is_integer() && right.is_integer()) [[likely]] {
        if constexpr (requires { Operator::bits(0, 0); }) {
            value = Value::integer(Operator::bits(low(left), low(right)));
            return true;
        } else {
            if (Operator::integers(left, right, value)) [[likely]]
                return true;
            return false;
        }
    }
    if constexpr (requires { Operator::numbers(0.0, 0.0); }) {
        double a, b;
        if (!read_numbers(left, right, a, b)) return false;
        const double number = Operator::numbers(a, b);
        if (Value::plain_fraction(number, value)) [[likely]]
            return true;
        value = Value::other_number(number);
        return bool(value);
    }
    return false;
}

/// A comparison: of two numbers, and in full.
template <class Compare, Answer (*full)(Agent&, Value, Value, Gc)>
struct Comparison {
    template <class Number>
    bool operator()(Number left, Number right) const {
        return Compare()(left, right);
    }
    static Answer slow(Agent& agent, Value left, Value right, Gc gc) { return full(agent, left, right, gc); }
};
Answer less_than_slow(Agent& agent, Value left, Value right, Gc gc);
Answer less_equal_slow(Agent& agent, Value left, Value right, Gc gc);
Answer greater_than_slow(Agent& agent, Value left, Value right, Gc gc);
Answer greater_equal_slow(Agent& agent, Value left, Value right, Gc gc);

inline constexpr Comparison<std::less<>, less_than_slow> less_than;
inline constexpr Comparison<std::less_equal<>, less_equal_slow> less_equal;
inline constexpr Comparison<std::greater<>, greater_than_slow> greater_than;
inline constexpr Comparison<std::greater_equal<>, greater_equal_slow> greater_equal;

}
