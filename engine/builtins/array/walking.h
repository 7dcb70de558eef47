#pragma once

// The walks that call a function for each element, for Arrays and typed arrays alike. `Elements` says how an element is
// read: `find` answers it or `absent`, `next` the first one from index `k` on, and sets `k` to its index.

#include "engine/builtins/array/array.h"
#include "engine/bytecode/repeated_calls.h"

namespace quor {

/// Any object, as the methods of Arrays see it.
struct PresentElements {
    static ThrowOr<> find(Agent& agent, Object object, std::int64_t k, Gc gc) {
        return find_element(agent, object, k, gc);
    }
    static ThrowOr<> next(Agent& agent, const Scoped<Object>& object, std::int64_t& k, std::int64_t length, Gc gc) {
        return next_element(agent, object, k, length, gc);
    }
};

/// Calls arguments[0] for each element; then `step(result, index, element)`, whose answer false stops the walk.
template <class Elements>
ThrowOr<void> walk(Agent& agent, const Scoped<Object>& object, std::int64_t length, Arguments arguments, auto&& step,
                   Gc gc) {
    Scoped<Value> element(agent, undefined);
    std::int64_t k = -1;
    const auto next = [&](Value answer, Value* call) -> ThrowOr<bool> {
        if (answer && !TRY(step(answer, k, element))) return false;
        if (++k >= length) return false;
        const Value found = TRY(Elements::next(agent, object, k, length, gc));
        if (found == absent) return false;
        element = found;
        set_call(call, arguments[0], arguments[1], found, Value::integer(k), *object);
        return true;
    };
    return call_repeatedly<3>(agent, next, gc);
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
    std::int64_t step = -1;
    const auto next = [&](Value answer, Value* call) -> ThrowOr<bool> {
        if (answer) accumulator = answer;
        while (++step < length) {
            const Value element = TRY(ascending ? Elements::next(agent, object, step, length, gc)
                                                : Elements::find(agent, *object, length - 1 - step, gc));
            if (element == absent) continue;
            if (*accumulator == absent) {
                accumulator = element;
                continue;
            }
            const Value k = Value::integer(ascending ? step : length - 1 - step);
            set_call(call, arguments[0], undefined, *accumulator, element, k, *object);
            return true;
        }
        return false;
    };
    TRY(call_repeatedly<4>(agent, next, gc));
    if (*accumulator == absent) return agent.throw_type_error("Array length is 0 and no initial value provided");
    return *accumulator;
}

}
