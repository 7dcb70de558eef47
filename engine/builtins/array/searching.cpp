// Array.prototype.at, includes, indexOf and lastIndexOf.

#include "engine/builtins/array/array.h"
#include "engine/values/compare.h"

namespace quor {

namespace {

/// Whether a value equals no other word. 0 equals -0, NaN not even itself.
bool equals_only_itself(Value value) {
    return value.is_object() || value.is_symbol() || value.is_boolean() || value.is_nullish() ||
           value.is_inline_fraction() || value.tag() == Tag::SmallString ||
           (value.is_integer() && value.as_integer() != 0);
}

/// The index from `k` on of an element that `equals(wanted, element)` accepts, in an Array that runs no script; -1:
/// none, -2: another kind of object, or holes.
std::int64_t find_plain(Agent& agent, Object object, Value wanted, std::int64_t k, std::int64_t length, auto equals) {
    const std::span<Value> elements = plain_slots(agent, object);
    if (std::int64_t(elements.size()) < length) return -2;
    const auto rest = elements.first(std::size_t(length)).subspan(std::size_t(k));
    const auto found = equals_only_itself(wanted)
                           ? std::ranges::find(rest, wanted)
                           : std::ranges::find_if(rest, [&](Value each) { return equals(agent.heap, wanted, each); });
    return found == rest.end() ? -1 : k + (found - rest.begin());
}

}

namespace array_builtins {

/// 23.1.3.1 Array.prototype.at ( index )
ThrowOr<> at(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const auto length = static_cast<double>(TRY(length_of(agent, *object, gc)));
    const double relative = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    const double k = relative >= 0 ? relative : length + relative;
    if (k < 0 || k >= length) return undefined;
    return read_element(agent, *object, static_cast<std::int64_t>(k), gc);
}

/// 23.1.3.16 Array.prototype.includes ( searchElement [ , fromIndex ] )
ThrowOr<> includes(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length == 0) return boolean(false);
    std::int64_t k = TRY(relative_index(agent, arguments[1], length, gc));
    const std::int64_t found = find_plain(agent, *object, arguments[0], k, length, SameValueZero);
    if (found != -2) return boolean(found >= 0);
    for (; k < length; ++k) {
        const Value element = TRY(read_element(agent, *object, k, gc));
        if (SameValueZero(agent.heap, arguments[0], element)) return boolean(true);
        if (element.is_undefined()) k = skip_holes(agent, *object, k + 1, length) - 1;
    }
    return boolean(false);
}

/// 23.1.3.17 Array.prototype.indexOf ( searchElement [ , fromIndex ] )
ThrowOr<> index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length == 0) return Value::integer(-1);
    std::int64_t k = TRY(relative_index(agent, arguments[1], length, gc));
    const std::int64_t found = find_plain(agent, *object, arguments[0], k, length, IsStrictlyEqual);
    if (found != -2) return Value::integer(found);
    for (;; ++k) {
        const Value element = TRY(next_element(agent, object, k, length, gc));
        if (element == absent) return Value::integer(-1);
        if (IsStrictlyEqual(agent.heap, arguments[0], element)) return Value::integer(k);
    }
}

/// 23.1.3.20 Array.prototype.lastIndexOf ( searchElement [ , fromIndex ] )
ThrowOr<> last_index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length == 0) return Value::integer(-1);
    const auto last = static_cast<double>(length - 1);
    const double from = arguments.size() > 1 ? TRY(ToIntegerOrInfinity(agent, arguments[1], gc)) : last;
    const double start = from >= 0 ? std::min(from, last) : std::max(last + 1 + from, -1.0);
    for (std::int64_t k = end_of_elements(agent, *object, static_cast<std::int64_t>(start) + 1); k-- > 0;) {
        const Value element = TRY(find_element(agent, *object, k, gc));
        if (element != absent && IsStrictlyEqual(agent.heap, arguments[0], element)) return Value::integer(k);
    }
    return Value::integer(-1);
}

}

}
