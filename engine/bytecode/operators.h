#pragma once

// The operators' fast paths: both integers first, then other inline numbers. Word 0 asks for the full operation.

#include "engine/values/compare.h"
#include "engine/values/number.h"

namespace quor {

/// Whether two Values are InlineFractions, in one test.
[[gnu::always_inline]] inline bool are_fractions(Value left, Value right) {
    return Value::from_bits(left.bits() & right.bits()).is_inline_fraction();
}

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

/// The Integer with these bits, when it is one.
[[gnu::always_inline]] inline Value checked_integer(std::int64_t bits) {
    constexpr std::uint64_t limit = std::uint64_t(Value::max_integer) << 8;
    if (static_cast<std::uint64_t>(bits) + limit > 2 * limit + 8) [[unlikely]]
        return {};
    return Value::from_bits(static_cast<std::uint64_t>(bits));
}

constexpr std::int64_t integer_tag = std::int64_t(Tag::Integer);

struct AddOperator {
    [[gnu::always_inline]] static Value integers(Value left, Value right) {
        return checked_integer(static_cast<std::int64_t>(left.bits() + right.bits()) - integer_tag);
    }
    static double numbers(double left, double right) { return left + right; }
    /// value + 1, after ToNumeric
    static ThrowOr<> step(Agent& agent, Value value, Gc gc);
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct SubtractOperator {
    [[gnu::always_inline]] static Value integers(Value left, Value right) {
        return checked_integer(static_cast<std::int64_t>(left.bits() - right.bits()) + integer_tag);
    }
    static double numbers(double left, double right) { return left - right; }
    /// value - 1, after ToNumeric
    static ThrowOr<> step(Agent& agent, Value value, Gc gc);
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct MultiplyOperator {
    [[gnu::always_inline]] static Value integers(Value left, Value right) {
        std::int64_t bits;
        if (__builtin_mul_overflow(static_cast<std::int64_t>(left.bits()) - integer_tag, right.as_integer(), &bits))
            return {};
        if (bits == 0) [[unlikely]]  // -0?
            return (left.bits() | right.bits()) >> 63 ? Value() : Value::integer(0);
        return checked_integer(bits + integer_tag);
    }
    static double numbers(double left, double right) { return left * right; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct DivideOperator {
    [[gnu::always_inline]] static Value integers(Value left, Value right) {
        return Value::inline_number(static_cast<double>(left.as_integer()) / static_cast<double>(right.as_integer()));
    }
    static double numbers(double left, double right) { return left / right; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct RemainderOperator {
    [[gnu::always_inline]] static Value integers(Value left, Value right) {
        const auto a = static_cast<std::uint64_t>(left.as_integer()),
                   b = static_cast<std::uint64_t>(right.as_integer());
        if ((a | b) >> 32 || b == 0) [[unlikely]]
            return {};
        return Value::integer(static_cast<std::uint32_t>(a) % static_cast<std::uint32_t>(b));
    }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct ExponentiateOperator {
    static Value integers(Value, Value) { return {}; }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};

/// The low 32 bits of an Integer.
constexpr std::int32_t low(Value integer) { return static_cast<std::int32_t>(integer.bits() >> 8); }

struct ShiftLeftOperator {
    static Value integers(Value left, Value right) {
        return Value::integer(static_cast<std::int32_t>(static_cast<std::uint32_t>(low(left)) << (low(right) & 31)));
    }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct ShiftRightOperator {
    static Value integers(Value left, Value right) { return Value::integer(low(left) >> (low(right) & 31)); }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct ShiftRightZeroFillOperator {
    static Value integers(Value left, Value right) {
        return Value::integer(static_cast<std::uint32_t>(low(left)) >> (low(right) & 31));
    }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct BitwiseAndOperator {
    static Value integers(Value left, Value right) { return Value::integer(low(left) & low(right)); }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct BitwiseOrOperator {
    static Value integers(Value left, Value right) { return Value::integer(low(left) | low(right)); }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};
struct BitwiseXorOperator {
    static Value integers(Value left, Value right) { return Value::integer(low(left) ^ low(right)); }
    static ThrowOr<> slow(Agent& agent, Value left, Value right, Gc gc);
};

template <class Operator>
[[gnu::always_inline]] inline Value fast(Value left, Value right) {
    if (left.is_integer() && right.is_integer()) [[likely]]
        return Operator::integers(left, right);
    if constexpr (requires { Operator::numbers(0.0, 0.0); }) {
        if (are_fractions(left, right)) [[likely]]
            return Value::inline_number(Operator::numbers(left.as_inline_fraction(), right.as_inline_fraction()));
        double a, b;
        if (read_number(left, a) && read_number(right, b)) return Value::inline_number(Operator::numbers(a, b));
    }
    return {};
}

// --- Comparisons

enum class Answer : std::uint8_t { False, True, Unknown, Threw };

template <class Compare, auto full>
struct Comparison {
    [[gnu::always_inline]] Answer operator()(Value left, Value right) const {
        if (left.is_integer() && right.is_integer()) [[likely]]
            return Answer(Compare()(static_cast<std::int64_t>(left.bits()), static_cast<std::int64_t>(right.bits())));
        if (are_fractions(left, right)) return Answer(Compare()(left.as_inline_fraction(), right.as_inline_fraction()));
        double a, b;
        if (read_number(left, a) && read_number(right, b)) return Answer(Compare()(a, b));
        return Answer::Unknown;
    }
    static Answer slow(Agent& agent, Value left, Value right, Gc gc) { return full(agent, left, right, gc); }
};
Answer less_than_slow(Agent& agent, Value left, Value right, Gc gc);
Answer less_equal_slow(Agent& agent, Value left, Value right, Gc gc);
Answer greater_than_slow(Agent& agent, Value left, Value right, Gc gc);
Answer greater_equal_slow(Agent& agent, Value left, Value right, Gc gc);
Answer strictly_equal_full(Agent& agent, Value left, Value right, Gc gc);

inline constexpr Comparison<std::less<>, less_than_slow> less_than;
inline constexpr Comparison<std::less_equal<>, less_equal_slow> less_equal;
inline constexpr Comparison<std::greater<>, greater_than_slow> greater_than;
inline constexpr Comparison<std::greater_equal<>, greater_equal_slow> greater_equal;

/// Numbers other than SmallF64 and records, short texts, objects, booleans and the like: equal words are equal values.
struct StrictEquality {
    [[gnu::always_inline]] Answer operator()(Value left, Value right) const {
        if (left.bits() == right.bits() && left.tag() != Tag::SmallF64) return Answer::True;
        if (left.is_integer() || left.is_object()) {
            if (right.is_integer() || right.is_object()) return Answer::False;
        }
        return Answer::Unknown;
    }
    static Answer slow(Agent& agent, Value left, Value right, Gc gc) {
        return strictly_equal_full(agent, left, right, gc);
    }
};
inline constexpr StrictEquality strictly_equal;

}
