// 19.2 Function Properties of the Global Object, but for those that code URIs

#include "engine/execution/builtin_table.h"
#include "engine/execution/script.h"
#include "engine/values/convert.h"
#include "support/number_text.h"

namespace quor {

namespace {

/// 19.2.1 eval ( x )
ThrowOr<> eval(Agent& agent, Value, Arguments arguments, Gc gc) {
    return PerformEval(agent, arguments[0], false, false, gc);
}

/// 19.2.2 isFinite ( number )
ThrowOr<> is_finite(Agent& agent, Value, Arguments arguments, Gc gc) {
    return boolean(std::isfinite(TRY(ToNumber(agent, arguments[0], gc))));
}

/// 19.2.3 isNaN ( number )
ThrowOr<> is_nan(Agent& agent, Value, Arguments arguments, Gc gc) {
    return boolean(std::isnan(TRY(ToNumber(agent, arguments[0], gc))));
}

/// 19.2.4 parseFloat ( string )
ThrowOr<> parse_float(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_integer()) return arguments[0];
    const String text = TRY(ToString(agent, arguments[0], gc));
    return make_number(agent.heap, quillmere::parse_float(text_of(agent, text)));
}

/// 19.2.5 parseInt ( string, radix )
ThrowOr<> parse_int(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Value radix = arguments[1];
    if (arguments[0].is_integer() && (radix.is_undefined() || radix == Value::integer(10))) return arguments[0];
    const Scoped text(agent, TRY(ToString(agent, arguments[0], gc)));
    const std::int32_t base = TRY(ToInt32(agent, arguments[1], gc));
    return make_number(agent.heap, quillmere::parse_int(text_of(agent, *text), base));
}

constexpr BuiltinProperty functions[] = {
    {"eval", 1, eval, Intrinsic::eval},
    {"isFinite", 1, is_finite, Intrinsic::isFinite},
    {"isNaN", 1, is_nan, Intrinsic::isNaN},
    {"parseFloat", 1, parse_float, Intrinsic::parseFloat},
    {"parseInt", 2, parse_int, Intrinsic::parseInt},
};

}

const BuiltinObject builtins::global_functions{Intrinsic::None, functions};

}
