// Array.prototype.push, pop, shift and unshift.

#include "engine/builtins/array/array.h"

namespace quor {

namespace {

/// How pop() sets the length. An Array with plain elements whose length is fixed has a message of its own.
ThrowOr<void> set_length_of_popped(Agent& agent, Object object, std::int64_t length, Gc gc) {
    if (object.tag() == Tag::Array) {
        const ArrayHeapData& array = agent.heap[Index<ArrayHeapData>(object)];
        if (!array.length_writable && !array.dictionary && !array.sealed)
            return agent.throw_type_error("Could not set property.");
    }
    return set_length(agent, object, length, gc);
}

}

namespace array_builtins {

/// 23.1.3.23 Array.prototype.push ( ...items )
Value push_quickly(Agent& agent, Value this_value, Arguments arguments) {
    if (!this_value.is_object() || !push_fast(agent, Object(this_value), arguments.span())) return {};
    return Value::integer(agent.heap[Index<ArrayHeapData>(this_value)].length);
}
ThrowOr<> push(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length + arguments.size() > Value::max_integer) return agent.throw_type_error("Array length overflow");
    for (std::uint32_t i = 0; i < arguments.size(); ++i)
        TRY(Set(agent, *object, index_key(length++), arguments[i], OnRefusal::Throw, gc));
    TRY(set_length(agent, *object, length, gc));
    return Value::integer(length);
}

/// 23.1.3.22 Array.prototype.pop ( )
Value pop_quickly(Agent& agent, Value this_value, Arguments) {
    return this_value.is_object() ? pop_fast(agent, Object(this_value)) : Value();
}
ThrowOr<> pop(Agent& agent, Value this_value, Arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length == 0) {
        TRY(set_length_of_popped(agent, *object, 0, gc));
        return undefined;
    }
    const Scoped last(agent, TRY(read_element(agent, *object, length - 1, gc)));
    TRY(DeletePropertyOrThrow(agent, *object, index_key(length - 1), gc));
    TRY(set_length_of_popped(agent, *object, length - 1, gc));
    return *last;
}

/// 23.1.3.27 Array.prototype.shift ( )
Value shift_quickly(Agent& agent, Value this_value, Arguments) {
    return this_value.is_object() ? shift_fast(agent, Object(this_value)) : Value();
}
ThrowOr<> shift(Agent& agent, Value this_value, Arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    if (length == 0) {
        TRY(set_length(agent, *object, 0, gc));
        return undefined;
    }
    const Scoped first(agent, TRY(read_element(agent, *object, 0, gc)));
    TRY(move_elements(agent, object, 1, 0, length - 1, Direction::Ascending, gc));
    TRY(DeletePropertyOrThrow(agent, *object, index_key(length - 1), gc));
    TRY(set_length(agent, *object, length - 1, gc));
    return *first;
}

/// 23.1.3.37 Array.prototype.unshift ( ...items )
ThrowOr<> unshift(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (this_value.is_object() && replace_fast(agent, Object(this_value), 0, 0, arguments.span()))
        return Value::integer(agent.heap[Index<ArrayHeapData>(this_value)].length);
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const std::int64_t count = arguments.size();
    if (count > 0) {
        if (length + count > Value::max_integer) return agent.throw_type_error("Array length overflow");
        TRY(move_elements(agent, object, 0, count, length, Direction::Descending, gc));
        for (std::uint32_t i = 0; i < count; ++i)
            TRY(Set(agent, *object, index_key(i), arguments[i], OnRefusal::Throw, gc));
    }
    TRY(set_length(agent, *object, length + count, gc));
    return Value::integer(length + count);
}

}

}
