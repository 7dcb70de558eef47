// Array.prototype.reduce, reduceRight, flat and flatMap.

#include "engine/builtins/array/walking.h"

namespace quor {

namespace {

template <Direction direction>
ThrowOr<> reduce_from(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    std::int64_t length = TRY(length_of(agent, *object, gc));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Callback function is not a function");
    if (direction == Direction::Descending) length = end_of_elements(agent, *object, length);
    return fold<PresentElements, direction>(agent, *object, length, arguments, gc);
}

ThrowOr<void> add_flattened(Agent& agent, const Scoped<Object>& target, std::int64_t& next, Value element, double depth,
                            Gc gc);

/// 23.1.3.13.1 FlattenIntoArray ( target, source, sourceLen, start, depth ). `next`: the target's next index.
ThrowOr<void> FlattenIntoArray(Agent& agent, const Scoped<Object>& target, Object source_, std::int64_t length,
                               std::int64_t& next, double depth, Gc gc) {
    TRY(agent.check_stack());
    const Scoped source(agent, source_);
    for (std::int64_t k = 0;; ++k) {
        const Value element = TRY(next_element(agent, source, k, length, gc));
        if (element == absent) return {};
        TRY(add_flattened(agent, target, next, element, depth, gc));
    }
}

/// What it does with each element, and flatMap with each result.
ThrowOr<void> add_flattened(Agent& agent, const Scoped<Object>& target, std::int64_t& next, Value element, double depth,
                            Gc gc) {
    if (depth > 0 && TRY(IsArray(agent, element))) {
        const Scoped inner(agent, Object(element));
        const std::int64_t length = TRY(length_of(agent, *inner, gc));
        return FlattenIntoArray(agent, target, *inner, length, next, depth - 1, gc);
    }
    if (next >= Value::max_integer) return agent.throw_type_error("Target index overflowed");
    return create_element(agent, *target, next++, element, gc);
}

}

namespace array_builtins {

/// 23.1.3.24 Array.prototype.reduce ( callback [ , initialValue ] )
ThrowOr<> reduce(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return reduce_from<Direction::Ascending>(agent, this_value, arguments, gc);
}

/// 23.1.3.25 Array.prototype.reduceRight ( callback [ , initialValue ] )
ThrowOr<> reduce_right(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return reduce_from<Direction::Descending>(agent, this_value, arguments, gc);
}

/// 23.1.3.13 Array.prototype.flat ( [ depth ] )
ThrowOr<> flat(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const double depth = arguments[0].is_undefined() ? 1 : TRY(ToIntegerOrInfinity(agent, arguments[0], gc));
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *object, 0, gc)));
    std::int64_t next = 0;
    TRY(FlattenIntoArray(agent, made, *object, length, next, depth, gc));
    return *made;
}

/// 23.1.3.14 Array.prototype.flatMap ( mapperFunction [ , thisArg ] )
ThrowOr<> flat_map(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Mapper function is not callable");
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *object, 0, gc)));
    std::int64_t next = 0;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> {
        TRY(add_flattened(agent, made, next, result, 1, gc));
        return true;
    };
    TRY(walk<PresentElements>(agent, object, length, arguments, step, gc));
    return *made;
}

}

}
