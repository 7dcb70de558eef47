#include "engine/values/compare.h"

#include "engine/bytecode/calls.h"
#include "engine/objects/object.h"
#include "engine/values/bigint.h"
#include "engine/values/hash.h"
#include "support/number_text.h"

namespace quor {

namespace {

double text_to_number(const Agent& agent, Value value) {
    const String text(value);
    return quillmere::string_to_number(text_of(agent, text));
}

Order order_of(double left, double right) {
    if (left < right) return Order::Less;
    return left >= right ? Order::NotLess : Order::Unordered;
}
Order order_of(std::strong_ordering order) { return order < 0 ? Order::Less : Order::NotLess; }

}

bool strictly_equal_slow(const Heap& heap, Value left, Value right) {
    if (left.is_string()) return right.is_string() && same_text(heap, String(left), String(right));
    // Every number has one encoding, so only two records may hold the same one.
    if (left.tag() == Tag::Number) return right.tag() == Tag::Number && number_of(heap, left) == number_of(heap, right);
    if (left.tag() == Tag::BigInt) return right.tag() == Tag::BigInt && bigint::equal(heap, left, right);
    // 0 and -0 are two words.
    return left.is_number() && right.is_number() && left.as_inline_number() == 0 && right.tag() != Tag::Number &&
           right.as_inline_number() == 0;
}

bool SameValue(const Heap& heap, Value left, Value right) {
    if (left.bits() == right.bits()) return true;
    return !(left.is_number() && left.tag() != Tag::Number) && strictly_equal_slow(heap, left, right);
}

bool SameValueZero(const Heap& heap, Value left, Value right) {
    return left.bits() == right.bits() || strictly_equal_slow(heap, left, right);
}

std::uint64_t hash_value(Heap& heap, Value value) {
    if (value.is_string()) return hash_text(heap, String(value));
    if (value.is_symbol()) return heap[Index<SymbolHeapData>(value)].hash * 0x9E3779B97F4A7C15;
    if (value.tag() == Tag::Number) return std::bit_cast<std::uint64_t>(number_of(heap, value)) * 0x9E3779B97F4A7C15;
    if (value.tag() == Tag::BigInt) return bigint::hash(heap, value);
    return hash_word(value);
}

ThrowOr<bool> IsLooselyEqual(Agent& agent, Value left, Value right, Gc gc) {
    for (;;) {
        if (left.is_nullish() || right.is_nullish()) return left.is_nullish() && right.is_nullish();
        const bool same_type = (left.is_number() && right.is_number()) || (left.is_string() && right.is_string()) ||
                               (left.is_bigint() && right.is_bigint()) || (left.is_object() && right.is_object()) ||
                               left.tag() == right.tag();
        if (same_type) return IsStrictlyEqual(agent.heap, left, right);
        if (left.is_boolean()) {
            left = Value::integer(left.as_boolean());
        } else if (right.is_boolean()) {
            right = Value::integer(right.as_boolean());
        } else if (left.is_object()) {
            const Scoped kept(agent, right);
            left = TRY(ToPrimitive(agent, left, Hint::Default, gc));
            right = *kept;
        } else if (right.is_object()) {
            const Scoped kept(agent, left);
            right = TRY(ToPrimitive(agent, right, Hint::Default, gc));
            left = *kept;
        } else {
            break;
        }
    }
    if (left.is_symbol() || right.is_symbol()) return false;
    if (left.is_bigint()) std::swap(left, right);
    if (!right.is_bigint()) {
        const double number = left.is_number() ? number_of(agent.heap, left) : text_to_number(agent, left);
        return number == (right.is_number() ? number_of(agent.heap, right) : text_to_number(agent, right));
    }
    if (left.is_string()) {
        const String text(left);
        const auto integer = bigint::from_text(agent, text_of(agent, text));
        return integer && bigint::equal(agent.heap, *integer, right);
    }
    const double number = number_of(agent.heap, left);
    return number == number && bigint::compare_to_double(agent.heap, right, number) == 0;
}

ThrowOr<Order> IsLessThan(Agent& agent, Value left, Value right, bool left_first, Gc gc) {
    if (left.is_object() || right.is_object()) {
        Scoped first(agent, left_first ? left : right), second(agent, left_first ? right : left);
        first = TRY(ToPrimitive(agent, *first, Hint::Number, gc));
        second = TRY(ToPrimitive(agent, *second, Hint::Number, gc));
        left = left_first ? *first : *second;
        right = left_first ? *second : *first;
    }
    if (left.is_string() && right.is_string()) return order_of(compare_text(agent.heap, String(left), String(right)));
    const auto as_bigint = [&](Value text) {
        const String string(text);
        return bigint::from_text(agent, text_of(agent, string));
    };
    if (left.is_string() && right.is_bigint()) {
        const auto integer = as_bigint(left);
        return integer ? order_of(bigint::compare(agent.heap, *integer, right) <=> 0) : Order::Unordered;
    }
    if (left.is_bigint() && right.is_string()) {
        const auto integer = as_bigint(right);
        return integer ? order_of(bigint::compare(agent.heap, left, *integer) <=> 0) : Order::Unordered;
    }
    left = TRY(ToNumeric(agent, left, gc));  // of primitives: no script runs
    right = TRY(ToNumeric(agent, right, gc));
    if (left.is_bigint() && right.is_bigint()) return order_of(bigint::compare(agent.heap, left, right) <=> 0);
    if (!left.is_bigint() && !right.is_bigint())
        return order_of(number_of(agent.heap, left), number_of(agent.heap, right));
    const double number = number_of(agent.heap, left.is_bigint() ? right : left);
    if (number != number) return Order::Unordered;
    if (left.is_bigint()) return order_of(bigint::compare_to_double(agent.heap, left, number) <=> 0);
    return order_of(0 <=> bigint::compare_to_double(agent.heap, right, number));
}

String type_of(const Agent& agent, Value value) {
    if (value.is_undefined()) return builtin("undefined");
    if (value.is_boolean()) return builtin("boolean");
    if (value.is_string()) return builtin("string");
    if (value.is_number()) return builtin("number");
    if (value.is_bigint()) return builtin("bigint");
    if (value.is_symbol()) return builtin("symbol");
    return is_callable(agent, value) ? builtin("function") : builtin("object");
}

}
