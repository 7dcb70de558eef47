// Array.prototype.copyWithin, fill, reverse and splice.

#include "engine/builtins/array/array.h"

namespace quor::array_builtins {

/// 23.1.3.4 Array.prototype.copyWithin ( target, start [ , end ] )
ThrowOr<> copy_within(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const std::int64_t to = TRY(relative_index(agent, arguments[0], length, gc));
    const std::int64_t from = TRY(relative_index(agent, arguments[1], length, gc));
    const std::int64_t end = TRY(relative_end(agent, arguments[2], length, gc));
    const std::int64_t count = std::min(end - from, length - to);
    if (count <= 0) return *object;
    const bool plainly = arguments[0].is_integer() && arguments[1].is_integer() &&
                         (arguments[2].is_integer() || arguments[2].is_undefined());
    if (plainly && move_fast(agent, *object, std::size_t(from), std::size_t(to), std::size_t(count))) return *object;
    const bool backwards = from < to && to < from + count;
    TRY(move_elements(agent, object, from, to, count, backwards ? Direction::Descending : Direction::Ascending, gc));
    return *object;
}

/// 23.1.3.7 Array.prototype.fill ( value [ , start [ , end ] ] )
ThrowOr<> fill(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    std::int64_t k = TRY(relative_index(agent, arguments[1], length, gc));
    const std::int64_t end = TRY(relative_end(agent, arguments[2], length, gc));
    if (k >= end || fill_fast(agent, *object, std::size_t(k), std::size_t(end), arguments[0])) return *object;
    for (; k < end; ++k) TRY(Set(agent, *object, index_key(k), arguments[0], OnRefusal::Throw, gc));
    return *object;
}

/// 23.1.3.26 Array.prototype.reverse ( )
ThrowOr<> reverse(Agent& agent, Value this_value, Arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    if (const std::span<Value> elements = plain_slots(agent, *object); !elements.empty()) {
        std::ranges::reverse(elements);
        return *object;
    }
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const std::int64_t end = end_of_elements(agent, *object, length);
    Scoped<Value> low(agent, undefined), high(agent, undefined);
    for (std::int64_t lower = 0, upper = length - 1; lower < std::min(upper, end); ++lower, --upper) {
        low = TRY(find_element(agent, *object, lower, gc));
        high = TRY(find_element(agent, *object, upper, gc));
        if (*low == absent && *high == absent) continue;
        if (*high == absent) {
            TRY(DeletePropertyOrThrow(agent, *object, index_key(lower), gc));
        } else {
            TRY(Set(agent, *object, index_key(lower), *high, OnRefusal::Throw, gc));
        }
        if (*low == absent) {
            TRY(DeletePropertyOrThrow(agent, *object, index_key(upper), gc));
        } else {
            TRY(Set(agent, *object, index_key(upper), *low, OnRefusal::Throw, gc));
        }
    }
    return *object;
}

/// 23.1.3.31 Array.prototype.splice ( start, deleteCount, ...items )
ThrowOr<> splice(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const auto [start, removed, new_length, items] = TRY(read_splicing(agent, arguments, length, gc));
    const std::int64_t added = items.size();

    const Scoped taken(agent, TRY(ArraySpeciesCreate(agent, *object, removed, gc)));
    TRY(copy_elements(agent, object, start, start + removed, taken, 0, gc));
    TRY(set_length(agent, *taken, removed, gc));
    const bool unchanged = object->tag() == Tag::Array && agent.heap[Index<ArrayHeapData>(*object)].length == length;
    if (unchanged && replace_fast(agent, *object, std::size_t(start), std::size_t(removed), items.span()))
        return *taken;

    if (added != removed) {
        const Direction direction = added < removed ? Direction::Ascending : Direction::Descending;
        const std::int64_t next = start + removed;
        TRY(move_elements(agent, object, next, start + added, length - next, direction, gc));
    }
    for (std::int64_t k = end_of_elements(agent, *object, length); k-- > new_length;)
        TRY(DeletePropertyOrThrow(agent, *object, index_key(k), gc));
    for (std::uint32_t i = 0; i < added; ++i)
        TRY(Set(agent, *object, index_key(start + i), items[i], OnRefusal::Throw, gc));
    TRY(set_length(agent, *object, new_length, gc));
    return *taken;
}

}
