// The methods that call a function for each element. They take the length once; elements that vanish meanwhile read as
// undefined.

#include "engine/builtins/binary/binary.h"

namespace quor {

namespace {

Value element_or_undefined(Agent& agent, Object array, std::int64_t k) {
    const Value element = typed_element(agent, array, k);
    return element ? element : undefined;
}

ThrowOr<std::int64_t> begin(Agent& agent, Value this_value, Arguments arguments, std::string_view message) {
    const View elements = TRY(ValidateTypedArray(agent, this_value));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error(message);
    return static_cast<std::int64_t>(elements.length());
}

/// Calls the callback for each element, then `step(result, index, element)`, whose answer false stops the walk.
ThrowOr<void> each_element(Agent& agent, const Scoped<Object>& array, std::int64_t length, Arguments arguments,
                           auto&& step, Gc gc) {
    Scoped<Value> element(agent, undefined);
    for (std::int64_t k = 0; k < length; ++k) {
        element = element_or_undefined(agent, *array, k);
        const Value result = TRY(Call(agent, arguments[0], arguments[1], {*element, Value::integer(k), *array}, gc));
        if (!TRY(step(result, k, element))) return {};
    }
    return {};
}

ThrowOr<Found> find_in(Agent& agent, Value this_value, Arguments arguments, Direction direction, Gc gc) {
    const View elements = TRY(ValidateTypedArray(agent, this_value));
    const auto length = static_cast<std::int64_t>(elements.length());
    return FindViaPredicate(agent, Object(this_value), length, direction, arguments, gc);
}

ThrowOr<> fold(Agent& agent, Value this_value, Arguments arguments, Direction direction, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    const Scoped array(agent, Object(this_value));
    const bool given = arguments.size() > 1;
    if (length == 0 && !given) return agent.throw_type_error("Array length is 0 and no initial value provided");
    const auto index = [&](std::int64_t step) { return direction == Direction::Ascending ? step : length - 1 - step; };
    Scoped accumulator(agent, given ? arguments[1] : element_or_undefined(agent, *array, index(0)));
    for (std::int64_t step = !given; step < length; ++step) {
        const std::int64_t k = index(step);
        const Value element = element_or_undefined(agent, *array, k);
        accumulator = TRY(Call(agent, arguments[0], undefined, {*accumulator, element, Value::integer(k), *array}, gc));
    }
    return *accumulator;
}

}

namespace typed_array_builtins {

/// 23.2.3.8 %TypedArray%.prototype.every ( callback [ , thisArg ] )
ThrowOr<> every(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    const Scoped array(agent, Object(this_value));
    bool all = true;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> { return all = ToBoolean(agent, result); };
    TRY(each_element(agent, array, length, arguments, step, gc));
    return boolean(all);
}

/// 23.2.3.28 %TypedArray%.prototype.some ( callback [ , thisArg ] )
ThrowOr<> some(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Not a callable object"));
    const Scoped array(agent, Object(this_value));
    bool found = false;
    const auto step = [&](Value result, auto&&...) -> ThrowOr<bool> { return !(found = ToBoolean(agent, result)); };
    TRY(each_element(agent, array, length, arguments, step, gc));
    return boolean(found);
}

/// 23.2.3.15 %TypedArray%.prototype.forEach ( callback [ , thisArg ] )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    const Scoped array(agent, Object(this_value));
    TRY(each_element(
        agent, array, length, arguments, [](auto&&...) -> ThrowOr<bool> { return true; }, gc));
    return undefined;
}

/// 23.2.3.22 %TypedArray%.prototype.map ( callback [ , thisArg ] )
ThrowOr<> map(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    const Scoped array(agent, Object(this_value));
    const Scoped made(agent, TRY(TypedArraySpeciesCreate(agent, *array, std::uint64_t(length), gc)));
    const auto step = [&](Value result, std::int64_t k, auto&) -> ThrowOr<bool> {
        TRY(TypedArraySetElement(agent, *made, k, result, gc));
        return true;
    };
    TRY(each_element(agent, array, length, arguments, step, gc));
    return *made;
}

/// 23.2.3.10 %TypedArray%.prototype.filter ( callback [ , thisArg ] )
ThrowOr<> filter(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    const Scoped array(agent, Object(this_value));
    const bool bigints = holds_bigints(element_of(this_value));
    ScopedList kept(agent);
    const auto step = [&](Value result, std::int64_t, const Scoped<Value>& element) -> ThrowOr<bool> {
        if (ToBoolean(agent, result))  // a vanished element counts as zero among BigInts
            kept.push_back(bigints && element->is_undefined() ? bigint::from(agent, std::int64_t{0}) : *element);
        return true;
    };
    TRY(each_element(agent, array, length, arguments, step, gc));
    const Scoped made(agent, TRY(TypedArraySpeciesCreate(agent, *array, kept.size(), gc)));
    for (std::size_t k = 0; k < kept.size(); ++k)
        TRY(TypedArraySetElement(agent, *made, static_cast<std::int64_t>(k), kept[k], gc));
    return *made;
}

/// 23.2.3.11 %TypedArray%.prototype.find ( predicate [ , thisArg ] )
ThrowOr<> find(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return TRY(find_in(agent, this_value, arguments, Direction::Ascending, gc)).value;
}
/// 23.2.3.12 %TypedArray%.prototype.findIndex ( predicate [ , thisArg ] )
ThrowOr<> find_index(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return Value::integer(TRY(find_in(agent, this_value, arguments, Direction::Ascending, gc)).index);
}
/// 23.2.3.13 %TypedArray%.prototype.findLast ( predicate [ , thisArg ] )
ThrowOr<> find_last(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return TRY(find_in(agent, this_value, arguments, Direction::Descending, gc)).value;
}
/// 23.2.3.14 %TypedArray%.prototype.findLastIndex ( predicate [ , thisArg ] )
ThrowOr<> find_last_index(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return Value::integer(TRY(find_in(agent, this_value, arguments, Direction::Descending, gc)).index);
}

/// 23.2.3.23 %TypedArray%.prototype.reduce ( callback [ , initialValue ] )
ThrowOr<> reduce(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return fold(agent, this_value, arguments, Direction::Ascending, gc);
}
/// 23.2.3.24 %TypedArray%.prototype.reduceRight ( callback [ , initialValue ] )
ThrowOr<> reduce_right(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return fold(agent, this_value, arguments, Direction::Descending, gc);
}

}

}
