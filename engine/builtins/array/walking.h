#pragma once

// The walks that call a function for each element, for Arrays and typed arrays alike. `Elements` says how an element is
// read: `find` answers it or `absent`, `skip` the last index of a run of holes.

#include "engine/builtins/array/array.h"

namespace quor {

/// Any object, as the methods of Arrays see it.
struct PresentElements {
    static ThrowOr<> find(Agent& agent, Object object, std::int64_t k, Gc gc) {
        return find_element(agent, object, k, gc);
    }
    static std::int64_t skip(Agent& agent, Object object, std::int64_t k, std::int64_t length) {
        return skip_holes(agent, object, k, length);
    }
};

/// Calls arguments[0] for each element; then `step(result, index, element)`, whose answer false stops the walk.
template <class Elements>
ThrowOr<void> walk(Agent& agent, const Scoped<Object>& object, std::int64_t length, Arguments arguments, auto&& step,
                   Gc gc) {
    Scoped<Value> element(agent, undefined);
    for (std::int64_t k = 0; k < length; ++k) {
        const Value found = TRY(Elements::find(agent, *object, k, gc));
        if (found == absent) {
            k = Elements::skip(agent, *object, k, length);
            continue;
        }
        element = found;
        const Value result = TRY(Call(agent, arguments[0], arguments[1], {found, Value::integer(k), *object}, gc));
        if (!TRY(step(result, k, element))) return {};
    }
    return {};
}

template <class Elements>
ThrowOr<> every_element(Agent& agent, Object object, std::int64_t length, Arguments arguments, Gc gc) {
    bool all = true;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> { return all = ToBoolean(agent, result); };
    TRY(walk<Elements>(agent, Scoped(agent, object), length, arguments, step, gc));
    return boolean(all);
}

template <class Elements>
ThrowOr<> some_element(Agent& agent, Object object, std::int64_t length, Arguments arguments, Gc gc) {
    bool found = false;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> { return !(found = ToBoolean(agent, result)); };
    TRY(walk<Elements>(agent, Scoped(agent, object), length, arguments, step, gc));
    return boolean(found);
}

template <class Elements>
ThrowOr<> each_element(Agent& agent, Object object, std::int64_t length, Arguments arguments, Gc gc) {
    const auto step = [](auto&&...) -> ThrowOr<bool> { return true; };
    TRY(walk<Elements>(agent, Scoped(agent, object), length, arguments, step, gc));
    return undefined;
}

/// reduce and reduceRight
template <class Elements, Direction direction>
ThrowOr<> fold(Agent& agent, Object object_, std::int64_t length, Arguments arguments, Gc gc) {
    const Scoped object(agent, object_);
    Scoped accumulator(agent, arguments.size() > 1 ? arguments[1] : absent);
    constexpr bool ascending = direction == Direction::Ascending;
    for (std::int64_t step = 0; step < length; ++step) {
        const std::int64_t k = ascending ? step : length - 1 - step;
        const Value element = TRY(Elements::find(agent, *object, k, gc));
        if (element == absent) {
            if (ascending) step = Elements::skip(agent, *object, k, length);
        } else if (*accumulator == absent) {
            accumulator = element;
        } else {
            accumulator =
                TRY(Call(agent, arguments[0], undefined, {*accumulator, element, Value::integer(k), *object}, gc));
        }
    }
    if (*accumulator == absent) return agent.throw_type_error("Array length is 0 and no initial value provided");
    return *accumulator;
}

}
