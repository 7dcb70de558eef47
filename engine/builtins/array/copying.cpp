// Array.prototype.concat, slice, toReversed, toSpliced and with.

#include "engine/builtins/array/array.h"
#include "engine/objects/inline_cache.h"

namespace quor {

namespace {

/// 23.1.3.2.1 IsConcatSpreadable ( O )
ThrowOr<bool> IsConcatSpreadable(Agent& agent, Value value, Gc gc) {
    if (!value.is_object()) return false;
    const Scoped object(agent, value);
    const Value spreadable = TRY(get_element(agent, value, WellKnownSymbol::IsConcatSpreadable, gc));
    return spreadable.is_undefined() ? IsArray(agent, *object) : ThrowOr<bool>(ToBoolean(agent, spreadable));
}

/// An Array of the elements that `read(k)` answers for each index below `length`.
ThrowOr<> make_array(Agent& agent, std::int64_t length, auto&& read, Gc gc) {
    const Scoped made(agent, TRY(ArrayCreate(agent, static_cast<double>(length))));
    agent.heap.demand(static_cast<std::uint64_t>(length) * sizeof(Value));
    for (std::int64_t k = 0; k < length; ++k) {
        const Value element = TRY(read(k));
        TRY(create_element(agent, *made, k, element, gc));
    }
    return *made;
}

}

namespace array_builtins {

/// 23.1.3.2 Array.prototype.concat ( ...items )
ThrowOr<> concat(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Scoped item(agent, TRY(ToObject(agent, this_value)));
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *item, 0, gc)));
    std::int64_t next = 0;
    const auto add = [&](Value value) -> ThrowOr<void> {
        const Scoped kept(agent, value);
        if (!TRY(IsConcatSpreadable(agent, value, gc))) {
            if (next >= Value::max_integer) return agent.throw_type_error("Array overflow");
            return create_element(agent, *made, next++, *kept, gc);
        }
        const Scoped source(agent, Object(*kept));
        const std::int64_t length = TRY(length_of(agent, *source, gc));
        if (next + length > Value::max_integer) return agent.throw_type_error("Array overflow");
        TRY(copy_elements(agent, source, 0, length, made, next, gc));
        next += length;
        return {};
    };
    TRY(add(*item));
    for (std::uint32_t i = 0; i < arguments.size(); ++i) TRY(add(arguments[i]));
    TRY(set_length(agent, *made, next, gc));
    return *made;
}

/// 23.1.3.28 Array.prototype.slice ( start, end )
ThrowOr<> slice(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const std::int64_t start = TRY(relative_index(agent, arguments[0], length, gc));
    const std::int64_t end = std::max(start, TRY(relative_end(agent, arguments[1], length, gc)));
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *object, end - start, gc)));
    TRY(copy_elements(agent, object, start, end, made, 0, gc));
    TRY(set_length(agent, *made, end - start, gc));
    return *made;
}

/// 23.1.3.33 Array.prototype.toReversed ( )
ThrowOr<> to_reversed(Agent& agent, Value this_value, Arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    if (const std::span<Value> elements = plain_slots(agent, *object); !elements.empty()) {
        const Object made = create_array(agent, elements);
        std::ranges::reverse(plain_slots(agent, made));
        return made;
    }
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    return make_array(
        agent, length, [&](std::int64_t k) { return read_element(agent, *object, length - 1 - k, gc); }, gc);
}

/// 23.1.3.35 Array.prototype.toSpliced ( start, skipCount, ...items )
ThrowOr<> to_spliced(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const auto [start, skipped, new_length, items] = TRY(read_splicing(agent, arguments, length, gc));
    const std::int64_t added = items.size();
    const auto read = [&](std::int64_t k) -> ThrowOr<> {
        if (k < start) return read_element(agent, *object, k, gc);
        if (k < start + added) return items[static_cast<std::uint32_t>(k - start)];
        return read_element(agent, *object, k - added + skipped, gc);
    };
    return make_array(agent, new_length, read, gc);
}

/// 23.1.3.39 Array.prototype.with ( index, value )
ThrowOr<> with(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const double relative = TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    const double index = relative >= 0 ? relative : static_cast<double>(length) + relative;
    if (index < 0 || index >= static_cast<double>(length))
        return agent.throw_range_error("invalid or out-of-range index");
    const auto place = static_cast<std::int64_t>(index);
    if (const std::span<Value> elements = plain_slots(agent, *object); std::int64_t(elements.size()) == length) {
        const Object made = create_array(agent, elements);
        plain_slots(agent, made)[std::size_t(place)] = arguments[1];
        return made;
    }
    const auto read = [&](std::int64_t k) -> ThrowOr<> {
        return k == place ? arguments[1] : read_element(agent, *object, k, gc);
    };
    return make_array(agent, length, read, gc);
}

}

}
