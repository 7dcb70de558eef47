// Array.prototype.reduce, reduceRight, flat and flatMap.

#include "engine/builtins/array/walking.h"

namespace quor {

namespace {

template <Direction direction>
ThrowOr<> reduce_from(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Callback function is not a function");
    return fold<PresentElements, direction>(agent, *object, length, arguments, gc);
}

/// 23.1.3.13.1 FlattenIntoArray ( target, source, sourceLen, start, depth [ , mapperFunction, thisArg ] ). Arguments:
/// mapper and thisArg, or none. Answers the next index of the target.
ThrowOr<std::int64_t> FlattenIntoArray(Agent& agent, const Scoped<Object>& target, Object source_, std::int64_t length,
                                       std::int64_t next, double depth, Arguments mapper, Gc gc) {
    TRY(agent.check_stack());
    const Scoped source(agent, source_);
    for (std::int64_t k = 0; k < length; ++k) {
        Value element = TRY(find_element(agent, *source, k, gc));
        if (element == absent) {
            k = skip_holes(agent, *source, k, length);
            continue;
        }
        if (mapper.size()) element = TRY(Call(agent, mapper[0], mapper[1], {element, Value::integer(k), *source}, gc));
        if (depth > 0 && TRY(IsArray(agent, element))) {
            const Scoped inner(agent, Object(element));
            const std::int64_t inner_length = TRY(length_of(agent, *inner, gc));
            next = TRY(FlattenIntoArray(agent, target, *inner, inner_length, next, depth - 1, {}, gc));
        } else {
            if (next >= Value::max_integer) return agent.throw_type_error("Target index overflowed");
            TRY(create_element(agent, *target, next++, element, gc));
        }
    }
    return next;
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
    TRY(FlattenIntoArray(agent, made, *object, length, 0, depth, {}, gc));
    return *made;
}

/// 23.1.3.14 Array.prototype.flatMap ( mapperFunction [ , thisArg ] )
ThrowOr<> flat_map(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Mapper function is not callable");
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *object, 0, gc)));
    TRY(FlattenIntoArray(agent, made, *object, length, 0, 1, arguments, gc));
    return *made;
}

}

}
