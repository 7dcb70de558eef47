#include "engine/bytecode/operators.h"

#include <cmath>

#include "engine/bytecode/operations.h"
#include "engine/values/bigint.h"

namespace quor {

namespace {

struct Operands {
    Value left, right;
};

/// ToNumeric of both, left first; a Number and a BigInt don't go together.
ThrowOr<Operands> to_numeric_operands(Agent& agent, Value left, Value right, Gc gc) {
    if (!left.is_numeric()) {
        const Scoped kept(agent, right);
        left = TRY(ToNumeric(agent, left, gc));
        right = *kept;
    }
    if (!right.is_numeric()) {
        const Scoped kept(agent, left);
        right = TRY(ToNumeric(agent, right, gc));
        left = *kept;
    }
    if (left.is_bigint() != right.is_bigint())
        return agent.throw_type_error("The left and right-hand sides do not have the same type.");
    return Operands{left, right};
}

ThrowOr<> calculate(Agent& agent, Value left, Value right, Gc gc, auto&& numbers, auto&& bigints) {
    double a, b;
    if (read_numbers(left, right, a, b)) return make_number(agent.heap, numbers(a, b));
    if (left.is_bigint() && right.is_bigint()) return bigints(agent, left, right);
    const Operands operands = TRY(to_numeric_operands(agent, left, right, gc));
    if (operands.left.is_bigint()) return bigints(agent, operands.left, operands.right);
    return make_number(agent.heap,
                       numbers(number_of(agent.heap, operands.left), number_of(agent.heap, operands.right)));
}

std::int32_t to_int32(double number) { return static_cast<std::int32_t>(wrap(number)); }

}

ThrowOr<> AddOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    if (left.is_string() && right.is_string()) return concat(agent, String(left), String(right));
    if (!(left.is_numeric() && right.is_numeric())) {
        if (left.is_object()) {
            const Scoped kept(agent, right);
            left = TRY(ToPrimitive(agent, left, Hint::Default, gc));
            right = *kept;
        }
        if (right.is_object()) {
            const Scoped kept(agent, left);
            right = TRY(ToPrimitive(agent, right, Hint::Default, gc));
            left = *kept;
        }
        if (left.is_string() || right.is_string()) {
            // Primitives: no script runs.
            const String left_text = TRY(ToString(agent, left, gc));
            const String right_text = TRY(ToString(agent, right, gc));
            return concat(agent, left_text, right_text);
        }
    }
    return calculate(agent, left, right, gc, std::plus<double>(), bigint::add);
}
ThrowOr<> SubtractOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(agent, left, right, gc, std::minus<double>(), bigint::subtract);
}
ThrowOr<> MultiplyOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(agent, left, right, gc, std::multiplies<double>(), bigint::multiply);
}
ThrowOr<> DivideOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(agent, left, right, gc, std::divides<double>(), bigint::divide);
}
ThrowOr<> RemainderOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    if (left.is_integer() && right.is_integer() && right.as_integer() != 0) {
        const std::int64_t rest = left.as_integer() % right.as_integer();
        return rest == 0 && left.as_integer() < 0 ? minus_zero : Value::integer(rest);
    }
    const auto remainder = [](double a, double b) { return std::fmod(a, b); };
    return calculate(agent, left, right, gc, remainder, bigint::remainder);
}
ThrowOr<> ExponentiateOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(agent, left, right, gc, exponentiate, bigint::exponentiate);
}
ThrowOr<> ShiftLeftOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    const auto shift = [](double a, double b) {
        return static_cast<std::int32_t>(static_cast<std::uint32_t>(to_int32(a)) << (wrap(b) & 31));
    };
    return calculate(agent, left, right, gc, shift, bigint::shift_left);
}
ThrowOr<> ShiftRightOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    const auto shift = [](double a, double b) { return to_int32(a) >> (wrap(b) & 31); };
    return calculate(agent, left, right, gc, shift, bigint::shift_right);
}
ThrowOr<> ShiftRightZeroFillOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    const auto shift = [](double a, double b) { return static_cast<std::uint32_t>(to_int32(a)) >> (wrap(b) & 31); };
    const auto refuse = [](Agent& on, Value, Value) -> ThrowOr<> {
        return on.throw_type_error("BigInts have no unsigned right shift, use >> instead");
    };
    return calculate(agent, left, right, gc, shift, refuse);
}
ThrowOr<> BitwiseAndOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(
        agent, left, right, gc, [](double a, double b) { return to_int32(a) & to_int32(b); }, bigint::bitwise_and);
}
ThrowOr<> BitwiseOrOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(
        agent, left, right, gc, [](double a, double b) { return to_int32(a) | to_int32(b); }, bigint::bitwise_or);
}
ThrowOr<> BitwiseXorOperator::slow(Agent& agent, Value left, Value right, Gc gc) {
    return calculate(
        agent, left, right, gc, [](double a, double b) { return to_int32(a) ^ to_int32(b); }, bigint::bitwise_xor);
}

ThrowOr<> AddOperator::step(Agent& agent, Value value, Gc gc) {
    value = TRY(ToNumeric(agent, value, gc));
    if (value.is_bigint()) return bigint::add(agent, value, bigint::from(agent, std::int64_t{1}));
    return make_number(agent.heap, number_of(agent.heap, value) + 1);
}
ThrowOr<> SubtractOperator::step(Agent& agent, Value value, Gc gc) {
    value = TRY(ToNumeric(agent, value, gc));
    if (value.is_bigint()) return bigint::subtract(agent, value, bigint::from(agent, std::int64_t{1}));
    return make_number(agent.heap, number_of(agent.heap, value) - 1);
}

ThrowOr<> to_number_value(Agent& agent, Value value, Gc gc) {
    return make_number(agent.heap, TRY(ToNumber(agent, value, gc)));
}
ThrowOr<> unary_minus(Agent& agent, Value value, Gc gc) {
    value = TRY(ToNumeric(agent, value, gc));
    if (value.is_bigint()) return bigint::negate(agent, value);
    return make_number(agent.heap, -number_of(agent.heap, value));
}
ThrowOr<> bitwise_not(Agent& agent, Value value, Gc gc) {
    value = TRY(ToNumeric(agent, value, gc));
    if (value.is_bigint()) return bigint::bitwise_not(agent, value);
    return Value::integer(~to_int32(number_of(agent.heap, value)));
}

ThrowOr<> to_string_value(Agent& agent, Value value, Gc gc) { return TRY(ToString(agent, value, gc)); }

ThrowOr<> concat_all(Agent& agent, Value* first, std::uint32_t count, Gc gc) {
    for (std::uint32_t i = 0; i < count; ++i) {
        if (!first[i].is_string()) first[i] = TRY(ToString(agent, first[i], gc));
    }
    if (count == 1) return first[0];
    if (count == 2) return concat(agent, String(first[0]), String(first[1]));
    const std::span parts(first, count);
    const auto size_of = [&](Value part) { return text_size(agent.heap, String(part)); };
    std::size_t bytes = 0, units = 0;
    for (const Value part : parts) bytes += size_of(part), units += utf16_length(agent, String(part));
    // A text that is longer than all others together grows in place, as with `+`: a loop that adds to it would copy it
    // each time.
    if (bytes > 8192) {
        const auto long_part = std::ranges::find_if(parts, [&](Value part) { return size_of(part) > bytes / 2; });
        if (long_part != parts.end()) {
            const auto before = static_cast<std::uint32_t>(long_part - parts.begin());
            String text(*long_part);
            if (before) text = TRY(concat(agent, String(TRY(concat_all(agent, first, before, gc))), text));
            if (const std::uint32_t behind = count - before - 1)
                text = TRY(concat(agent, text, String(TRY(concat_all(agent, first + before + 1, behind, gc)))));
            return text;
        }
    }
    const auto for_each_text = [&](auto&& visit) {
        for (const Value value : parts) {
            const String part(value);
            visit(text_of(agent, part));
        }
    };
    bool may_join = false;  // surrogates where parts meet
    if (units != bytes) for_each_text([&](std::string_view text) { may_join = may_join || text.starts_with('\xED'); });
    if (may_join || bytes > max_string_bytes) [[unlikely]] {
        TextBuilder builder;
        for_each_text([&](std::string_view text) { builder.add(text); });
        return TRY(builder.finish(agent));
    }
    return make_string_of(agent, bytes, units, [&](char* place) {
        for_each_text([&](std::string_view text) {
            std::memcpy(place, text.data(), text.size());
            place += text.size();
        });
    });
}

// --- Comparisons

namespace {

/// left < right, or its opposite, which is false for NaN as well.
Answer compare(Agent& agent, Value left, Value right, bool left_first, Gc gc, Order wanted) {
    if (left.is_bigint() && right.is_bigint())
        return Answer((bigint::compare(agent.heap, left, right) < 0) == (wanted == Order::Less));
    ThrowOr<Order> order = IsLessThan(agent, left, right, left_first, gc);
    return order.threw() ? Answer::Threw : Answer(order.take() == wanted);
}

}

Answer less_than_slow(Agent& agent, Value left, Value right, Gc gc) {
    return compare(agent, left, right, true, gc, Order::Less);
}
Answer greater_than_slow(Agent& agent, Value left, Value right, Gc gc) {
    return compare(agent, right, left, false, gc, Order::Less);
}
Answer less_equal_slow(Agent& agent, Value left, Value right, Gc gc) {
    return compare(agent, right, left, false, gc, Order::NotLess);
}
Answer greater_equal_slow(Agent& agent, Value left, Value right, Gc gc) {
    return compare(agent, left, right, true, gc, Order::NotLess);
}
ThrowOr<> loosely_equal(Agent& agent, Value left, Value right, Gc gc) {
    return boolean(TRY(IsLooselyEqual(agent, left, right, gc)));
}

// --- Type tests

std::string message_text(Agent& agent, Value value) {
    return value.is_function_kind() ? function_text(agent, value) : display_text(agent, value);
}

std::string function_text(const Agent& agent, Value function) {
    const Heap& heap = agent.heap;
    if (function.tag() == Tag::ECMAScriptFunction) {
        const FunctionCode& code = heap[heap[Index<ECMAScriptFunctionHeapData>(function)].code];
        const syntax::Span span = code.node->span;
        return heap[code.source].parsed->text.substr(span.start, span.end - span.start);
    }
    std::string text = "function ";
    if (function.tag() == Tag::BuiltinFunction || function.tag() == Tag::BuiltinConstructorFunction) {
        const Value name = heap[Index<BuiltinFunctionHeapData>(function)].name;
        if (name && name.is_string()) {
            const String string(name);
            text += text_of(agent, string);
        }
    }
    return text + "() { [ native code ] }";
}

ThrowOr<> instance_of(Agent& agent, Value value, Value target, Gc gc) {
    return boolean(TRY(InstanceofOperator(agent, value, target, gc)));
}

Threw throw_no_object(Agent& agent, Value value) {
    const String type = type_of(agent, value);
    return agent.throw_type_error("right-hand side of 'in' should be an object, got " + to_utf8(agent, type) + ".");
}

ThrowOr<> has_property_operator(Agent& agent, Value key, Value object, Gc gc) {
    if (!object.is_object()) return throw_no_object(agent, object);
    const Scoped target(agent, Object(object));
    const PropertyKey name = TRY(ToPropertyKey(agent, key, gc));
    return boolean(TRY(HasProperty(agent, *target, name, gc)));
}

}
