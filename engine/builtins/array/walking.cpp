// The methods that call a function for each element.

#include "engine/builtins/array/array.h"

namespace quor {

namespace {

/// Calls the callback for each element that is present; then `step(result, index, element)`, whose answer false stops
/// the walk.
ThrowOr<void> each_present(Agent& agent, const Scoped<Object>& object, std::int64_t length, Arguments arguments,
                           auto&& step, Gc gc) {
    Scoped<Value> element(agent, undefined);
    for (std::int64_t k = 0; k < length; ++k) {
        element = TRY(find_element(agent, *object, k, gc));
        if (*element == absent) {
            element = undefined;
            k = skip_holes(agent, *object, k, length);
            continue;
        }
        const Value result = TRY(Call(agent, arguments[0], arguments[1], {*element, Value::integer(k), *object}, gc));
        if (!TRY(step(result, k, element))) return {};
    }
    return {};
}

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
    for (std::int64_t k = ascending ? 0 : length - 1; k != end; k += ascending ? 1 : -1) {
        element = TRY(read_element(agent, *object, k, gc));
        const Value result = TRY(Call(agent, arguments[0], arguments[1], {*element, Value::integer(k), *object}, gc));
        if (ToBoolean(agent, result)) return Found{k, *element};
    }
    return Found();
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
    bool all = true;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> { return all = ToBoolean(agent, result); };
    TRY(each_present(agent, object, length, arguments, step, gc));
    return boolean(all);
}

/// 23.1.3.29 Array.prototype.some ( callback [ , thisArg ] )
ThrowOr<> some(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback function is not callable", gc));
    bool found = false;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> { return !(found = ToBoolean(agent, result)); };
    TRY(each_present(agent, object, length, arguments, step, gc));
    return boolean(found);
}

/// 23.1.3.15 Array.prototype.forEach ( callback [ , thisArg ] )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(begin(agent, *object, arguments, "Callback function is not a function", gc));
    const auto step = [](auto&&...) -> ThrowOr<bool> { return true; };
    TRY(each_present(agent, object, length, arguments, step, gc));
    return undefined;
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
    TRY(each_present(agent, object, length, arguments, step, gc));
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
    TRY(each_present(agent, object, length, arguments, step, gc));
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
