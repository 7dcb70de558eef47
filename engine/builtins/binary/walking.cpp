// The methods that call a function for each element. They take the length once; elements that vanish meanwhile read as
// undefined.

#include "engine/builtins/array/walking.h"

#include "engine/builtins/binary/binary.h"

namespace quor {

namespace {

struct TypedElements {
    static ThrowOr<> find(Agent& agent, Object array, std::int64_t k, Gc) {
        const Value element = typed_element(agent, array, k);
        return element ? element : undefined;
    }
    static ThrowOr<> next(Agent& agent, const Scoped<Object>& array, std::int64_t& k, std::int64_t, Gc gc) {
        return find(agent, *array, k, gc);
    }
};

ThrowOr<std::int64_t> begin(Agent& agent, Value this_value, Arguments arguments, std::string_view message) {
    const View elements = TRY(ValidateTypedArray(agent, this_value));
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error(message);
    return static_cast<std::int64_t>(elements.length());
}

ThrowOr<Found> find_in(Agent& agent, Value this_value, Arguments arguments, Direction direction, Gc gc) {
    const View elements = TRY(ValidateTypedArray(agent, this_value));
    const auto length = static_cast<std::int64_t>(elements.length());
    return FindViaPredicate(agent, Object(this_value), length, direction, arguments, gc);
}

template <Direction direction>
ThrowOr<> reduce_from(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    return fold<TypedElements, direction>(agent, Object(this_value), length, arguments, gc);
}

}

namespace typed_array_builtins {

/// 23.2.3.8 %TypedArray%.prototype.every ( callback [ , thisArg ] )
ThrowOr<> every(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    return every_element<TypedElements>(agent, Object(this_value), length, arguments, gc);
}

/// 23.2.3.28 %TypedArray%.prototype.some ( callback [ , thisArg ] )
ThrowOr<> some(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Not a callable object"));
    return some_element<TypedElements>(agent, Object(this_value), length, arguments, gc);
}

/// 23.2.3.15 %TypedArray%.prototype.forEach ( callback [ , thisArg ] )
ThrowOr<> for_each(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const std::int64_t length = TRY(begin(agent, this_value, arguments, "Callback is not callable"));
    return each_element<TypedElements>(agent, Object(this_value), length, arguments, gc);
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
    TRY(walk<TypedElements>(agent, array, length, arguments, step, gc));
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
    TRY(walk<TypedElements>(agent, array, length, arguments, step, gc));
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
    return reduce_from<Direction::Ascending>(agent, this_value, arguments, gc);
}
/// 23.2.3.24 %TypedArray%.prototype.reduceRight ( callback [ , initialValue ] )
ThrowOr<> reduce_right(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return reduce_from<Direction::Descending>(agent, this_value, arguments, gc);
}

}

}
