#pragma once

#include "engine/values/convert.h"

namespace quor {

/// 7.2.10 SameValue and 7.2.11 SameValueZero
bool SameValue(const Heap& heap, Value left, Value right);
bool SameValueZero(const Heap& heap, Value left, Value right);
/// The hash that goes with SameValueZero; objects hash by their number, so tables of them are rebuilt when records
/// moved.
std::uint64_t hash_value(Heap& heap, Value value);

/// 7.2.15 IsStrictlyEqual
bool strictly_equal_slow(const Heap& heap, Value left, Value right);
inline bool IsStrictlyEqual(const Heap& heap, Value left, Value right) {
    if (left.bits() == right.bits())
        return !(left.tag() == Tag::SmallF64 && left.as_inline_number() != left.as_inline_number());
    if (left.is_integer() && right.is_integer()) return false;
    return left.has_twins() && right.has_twins() && strictly_equal_slow(heap, left, right);
}
/// 7.2.14 IsLooselyEqual
ThrowOr<bool> IsLooselyEqual(Agent& agent, Value left, Value right, Gc gc);
/// 7.2.13 IsLessThan; undefined (one side is NaN) is `Unordered`
enum class Order : std::uint8_t { Less, NotLess, Unordered };
ThrowOr<Order> IsLessThan(Agent& agent, Value left, Value right, bool left_first, Gc gc);

/// What `typeof` answers.
String type_of(const Agent& agent, Value value);

}
