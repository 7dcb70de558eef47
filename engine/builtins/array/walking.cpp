// The methods that call a function for each element.

#include "engine/builtins/array/walking.h"

namespace quor {

namespace {

/// How these methods begin: the receiver's length, then the callback.
ThrowOr<std::int64_t> begin(Agent& agent, Object object, Arguments arguments, std::string_view message, Gc gc) {
    const std::int64_t length = TRY(length_of(agent, object, gc));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error(message);
    return length;
}

}

ThrowOr<Found> FindViaPredicate(Agent& agent, Object object_, std::int64_t length, Direction direction,
                                Arguments arguments, Gc gc) {
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("Predicate is not a function");
    const Scoped object(agent, object_);
    Scoped<Value> element(agent, undefined);
    const bool ascending = direction == Direction::Ascending;
    const std::int64_t end = ascending ? length : -1;
    std::int64_t k = ascending ? -1 : length;
    Found found;
    const auto next = [&](Value answer, Value* call) -> ThrowOr<bool> {
        if (answer && ToBoolean(agent, answer)) {
            found = {k, *element};
            return false;
        }
        k += ascending ? 1 : -1;
        if (k == end) return false;
        element = TRY(read_element(agent, *object, k, gc));
        set_call(call, arguments[0], arguments[1], *element, Value::integer(k), *object);
        return true;
    };
    TRY(call_repeatedly<3>(agent, next, gc));
    return found;
}

namespace {

ThrowOr<Found> find_in(Agent& agent, Value this_value, Arguments arguments, Direction direction, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    return FindViaPredicate(agent, *object, length, direction, arguments, gc);
}

}

namespace array_builtins {

/// 23.1.3.6 Array.prototype.every ( callback [ , thisArg ] )
ThrowOr<> every(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback is not a function", gc));
    return every_element<PresentElements>(agent, *object, length, arguments, gc);
}

/// 23.1.3.29 Array.prototype.some ( callback [ , thisArg ] )
ThrowOr<> some(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback function is not callable", gc));
    return some_element<PresentElements>(agent, *object, length, arguments, gc);
}

/// 23.1.3.15 Array.prototype.forEach ( callback [ , thisArg ] )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback function is not a function", gc));
    return each_element<PresentElements>(agent, *object, length, arguments, gc);
}

/// 23.1.3.21 Array.prototype.map ( callback [ , thisArg ] )
ThrowOr<> map(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback function is not a function", gc));
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *object, length, gc)));
    const auto step = [&](Value result, std::int64_t k, auto&) -> ThrowOr<bool> {
        TRY(create_element(agent, *made, k, result, gc));
        return true;
    };
    TRY(walk<PresentElements>(agent, object, length, arguments, step, gc));
    return *made;
}

/// 23.1.3.8 Array.prototype.filter ( callback [ , thisArg ] )
ThrowOr<> filter(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback function is not callable", gc));
    const Scoped made(agent, TRY(ArraySpeciesCreate(agent, *object, 0, gc)));
    std::int64_t kept = 0;
    const auto step = [&](Value result, std::int64_t, const Scoped<Value>& element) -> ThrowOr<bool> {
        if (ToBoolean(agent, result)) TRY(create_element(agent, *made, kept++, *element, gc));
        return true;
    };
    TRY(walk<PresentElements>(agent, object, length, arguments, step, gc));
    return *made;
}

/// 23.1.3.9 Array.prototype.find ( predicate [ , thisArg ] )
ThrowOr<> find(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return TRY(find_in(agent, this_value, arguments, Direction::Ascending, gc)).value;
}

/// 23.1.3.10 Array.prototype.findIndex ( predicate [ , thisArg ] )
ThrowOr<> find_index(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return Value::integer(TRY(find_in(agent, this_value, arguments, Direction::Ascending, gc)).index);
}

/// 23.1.3.11 Array.prototype.findLast ( predicate [ , thisArg ] )
ThrowOr<> find_last(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return TRY(find_in(agent, this_value, arguments, Direction::Descending, gc)).value;
}

/// 23.1.3.12 Array.prototype.findLastIndex ( predicate [ , thisArg ] )
ThrowOr<> find_last_index(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return Value::integer(TRY(find_in(agent, this_value, arguments, Direction::Descending, gc)).index);
}

}

}
