// 21.3 The Math Object

#include <cmath>
#include <numbers>

#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"
#include "engine/values/convert.h"
#include "support/exact_sum.h"
#include "support/random.h"

namespace quor {

namespace {

/// A function of one number whose special values are those of the C library.
template <double (*compute)(double)>
ThrowOr<> unary(Agent& agent, Value, Arguments arguments, Gc gc) {
    return make_number(agent.heap, compute(TRY(ToNumber(agent, arguments[0], gc))));
}
template <double (*compute)(double)>
Value unary(Agent& agent, Value, Arguments arguments) {
    if (!arguments[0].is_number()) return {};
    return make_number(agent.heap, compute(number_of(agent.heap, arguments[0])));
}
template <double (*compute)(double)>
consteval BuiltinProperty unary(BuiltinKey key) {
    return {key, 1, unary<compute>, unary<compute>};
}

/// The same where an integer is its own result.
template <double (*compute)(double)>
consteval BuiltinProperty rounding(BuiltinKey key) {
    return {key, 1, unary<compute>, [](Agent& agent, Value this_value, Arguments arguments) {
                return arguments[0].is_integer() ? arguments[0] : unary<compute>(agent, this_value, arguments);
            }};
}

double sign(double x) { return x > 0 ? 1 : x < 0 ? -1 : x; }
double fround(double x) { return static_cast<float>(x); }
/// Halves go up. x + 0.5 would lose the last bit of 0.49999999999999994.
double round(double x) {
    const double below = std::floor(x);
    return x - below >= 0.5 ? std::copysign(below + 1, x) : below == 0 ? std::copysign(0.0, x) : below;
}
/// 0 for a number between -1 and 0 keeps its sign in all of these.
double ceil(double x) { return std::ceil(x); }
double floor(double x) { return std::floor(x); }
double trunc(double x) { return std::trunc(x); }
/// The C library answers 3.0000000000000004 for 27, so one of Newton's steps follows.
double cbrt(double x) {
    if (x == 0 || !std::isfinite(x)) return x;
    const long double root = std::cbrt(x), square = root * root;
    return static_cast<double>(root - (square * root - x) / (3 * square));
}

// clang-format off
#define LIBRARY(name) double name(double x) { return std::name(x); }
LIBRARY(acos) LIBRARY(acosh) LIBRARY(asin) LIBRARY(asinh) LIBRARY(atan) LIBRARY(atanh) LIBRARY(cos) LIBRARY(cosh) LIBRARY(exp)
LIBRARY(expm1) LIBRARY(log) LIBRARY(log1p) LIBRARY(log10) LIBRARY(log2) LIBRARY(sin) LIBRARY(sinh) LIBRARY(sqrt) LIBRARY(tan) LIBRARY(tanh)
#undef LIBRARY
// clang-format on

/// 21.3.2.1 Math.abs ( x )
ThrowOr<> abs(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_integer()) return make_number(agent.heap, std::abs(arguments[0].as_integer()));
    return make_number(agent.heap, std::abs(TRY(ToNumber(agent, arguments[0], gc))));
}

/// 21.3.2.8 Math.atan2 ( y, x )
ThrowOr<> atan2(Agent& agent, Value, Arguments arguments, Gc gc) {
    const double y = TRY(ToNumber(agent, arguments[0], gc));
    return make_number(agent.heap, std::atan2(y, TRY(ToNumber(agent, arguments[1], gc))));
}

/// 21.3.2.11 Math.clz32 ( x )
ThrowOr<> clz32(Agent& agent, Value, Arguments arguments, Gc gc) {
    return Value::integer(std::countl_zero(TRY(ToUint32(agent, arguments[0], gc))));
}

/// 21.3.2.18 Math.hypot ( ...args )
ThrowOr<> hypot(Agent& agent, Value, Arguments arguments, Gc gc) {
    double length = 0;
    for (std::uint32_t i = 0; i < arguments.size(); ++i)
        length = std::hypot(length, TRY(ToNumber(agent, arguments[i], gc)));
    return make_number(agent.heap, length);
}

/// 21.3.2.19 Math.imul ( x, y )
ThrowOr<> imul(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::uint32_t x = TRY(ToUint32(agent, arguments[0], gc));
    return Value::integer(static_cast<std::int32_t>(x * TRY(ToUint32(agent, arguments[1], gc))));
}

Value imul(Agent&, Value, Arguments arguments) {
    if (!arguments[0].is_integer() || !arguments[1].is_integer()) return {};
    return Value::integer(static_cast<std::int32_t>(static_cast<std::uint32_t>(arguments[0].as_integer()) *
                                                    static_cast<std::uint32_t>(arguments[1].as_integer())));
}

/// 21.3.2.24 Math.max and 21.3.2.25 Math.min ( ...args )
template <bool greatest>
ThrowOr<> extreme(Agent& agent, Value, Arguments arguments, Gc gc) {
    double result = greatest ? -HUGE_VAL : HUGE_VAL;
    for (std::uint32_t i = 0; i < arguments.size(); ++i) {
        const double x = TRY(ToNumber(agent, arguments[i], gc));
        if (x != x || result != result) {
            result = std::nan("");
        } else if (x == result ? std::signbit(x) != greatest : (x > result) == greatest) {
            result = x;  // -0 is less than 0
        }
    }
    return make_number(agent.heap, result);
}
template <bool greatest>
Value extreme(Agent&, Value, Arguments arguments) {
    if (arguments.size() != 2 || !arguments[0].is_integer() || !arguments[1].is_integer()) return {};
    return (arguments[0].as_integer() > arguments[1].as_integer()) == greatest ? arguments[0] : arguments[1];
}

/// 21.3.2.26 Math.pow ( base, exponent )
ThrowOr<> pow(Agent& agent, Value, Arguments arguments, Gc gc) {
    const double base = TRY(ToNumber(agent, arguments[0], gc));
    return make_number(agent.heap, exponentiate(base, TRY(ToNumber(agent, arguments[1], gc))));
}

/// 21.3.2.27 Math.random ( )
ThrowOr<> random(Agent& agent, Value, Arguments, Gc) {
    return make_number(agent.heap, quillmere::thread_random().next_double());
}

/// Math.sumPrecise ( items )
ThrowOr<> sum_precise(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_nullish()) return agent.throw_type_error("Argument cannot be converted into an object");
    quillmere::ExactSum sum;
    const auto add = [&](Value item) -> ThrowOr<bool> {
        if (!item.is_number()) return agent.throw_type_error("Iterator may only contain numbers");
        sum.add(number_of(agent.heap, item));
        return true;
    };
    TRY(for_of(agent, arguments[0], add, gc));
    return make_number(agent.heap, sum.result());
}

constexpr BuiltinProperty properties[] = {
    constant("E", std::numbers::e),
    constant("LN10", std::numbers::ln10),
    constant("LN2", std::numbers::ln2),
    constant("LOG10E", std::numbers::log10e),
    constant("LOG2E", std::numbers::log2e),
    constant("PI", std::numbers::pi),
    constant("SQRT1_2", 0.7071067811865476),
    constant("SQRT2", std::numbers::sqrt2),
    {"abs", 1, abs},
    unary<acos>("acos"),
    unary<acosh>("acosh"),
    unary<asin>("asin"),
    unary<asinh>("asinh"),
    unary<atan>("atan"),
    unary<atanh>("atanh"),
    {"atan2", 2, atan2},
    unary<cbrt>("cbrt"),
    rounding<ceil>("ceil"),
    {"clz32", 1, clz32},
    unary<cos>("cos"),
    unary<cosh>("cosh"),
    unary<exp>("exp"),
    unary<expm1>("expm1"),
    rounding<floor>("floor"),
    unary<fround>("fround"),
    {"hypot", 2, hypot},
    {"imul", 2, imul, imul},
    unary<log>("log"),
    unary<log1p>("log1p"),
    unary<log10>("log10"),
    unary<log2>("log2"),
    {"max", 2, extreme<true>, extreme<true>},
    {"min", 2, extreme<false>, extreme<false>},
    {"pow", 2, pow},
    {"random", 0, random},
    rounding<round>("round"),
    unary<sign>("sign"),
    unary<sin>("sin"),
    unary<sinh>("sinh"),
    unary<sqrt>("sqrt"),
    unary<tan>("tan"),
    unary<tanh>("tanh"),
    rounding<trunc>("trunc"),
    tag("Math"),
    {"sumPrecise", 1, sum_precise},
};

}

const BuiltinObject builtins::math{Intrinsic::Math, properties};

}
