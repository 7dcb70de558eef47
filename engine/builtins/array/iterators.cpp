// 23.1.5 Array Iterator Objects, and the methods that make them.

#include "engine/builtins/array/array.h"
#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"
#include "engine/objects/typed_array.h"

namespace quor {

Object CreateArrayIterator(Agent& agent, Object object, CollectionIteratorHeapData::Kind kind) {
    CollectionIteratorHeapData iterator;
    iterator.kind = kind, iterator.target = object;
    return Object(Tag::ArrayIterator, agent.heap.make(iterator).number());
}

namespace {

ThrowOr<> iterate(Agent& agent, Value this_value, CollectionIteratorHeapData::Kind kind) {
    if (!this_value.is_object()) return agent.throw_type_error("Expected this to be an object");
    return CreateArrayIterator(agent, Object(this_value), kind);
}

constexpr BuiltinProperty properties[] = {{"next", 0, array_iterator_next}, tag("Array Iterator")};

}

ThrowOr<> step_array_iterator(Agent& agent, Object iterator_, Gc gc) {
    const Scoped iterator(agent, Index<CollectionIteratorHeapData>(iterator_));
    const Object target = agent.heap[*iterator].target;
    if (!target) return finished;

    const Scoped object(agent, target);
    std::int64_t length = 0;
    if (target.is_typed_array()) {
        const View elements = view(agent, target);
        if (!elements.in_bounds) return agent.throw_type_error("TypedArray out of bounds");
        length = static_cast<std::int64_t>(elements.length());
    } else {
        length = TRY(length_of(agent, target, gc));
    }
    CollectionIteratorHeapData& record = agent.heap.edit(*iterator);
    const auto index = static_cast<std::int64_t>(record.next);
    if (index >= length) {
        record.target = {};
        return finished;
    }
    ++record.next;
    if (record.kind == CollectionIteratorHeapData::Keys) return Value::integer(index);
    const Value element =
        target.is_typed_array() ? typed_element(agent, *object, index) : TRY(read_element(agent, *object, index, gc));
    if (agent.heap[*iterator].kind == CollectionIteratorHeapData::Values) return element;
    const Value entry[] = {Value::integer(index), element};
    return create_array(agent, entry);
}

/// 23.1.5.2.1 %ArrayIteratorPrototype%.next ( )
ThrowOr<> array_iterator_next(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (this_value.tag() != Tag::ArrayIterator) return agent.throw_type_error("ArrayIterator expected");
    return result_of_step(agent, TRY(step_array_iterator(agent, Object(this_value), gc)));
}

namespace array_builtins {

/// 23.1.3.5 Array.prototype.entries ( )
ThrowOr<> entries(Agent& agent, Value this_value, Arguments, Gc) {
    return iterate(agent, this_value, CollectionIteratorHeapData::Entries);
}
/// 23.1.3.19 Array.prototype.keys ( )
ThrowOr<> keys(Agent& agent, Value this_value, Arguments, Gc) {
    return iterate(agent, this_value, CollectionIteratorHeapData::Keys);
}
/// 23.1.3.38 Array.prototype.values ( )
ThrowOr<> values(Agent& agent, Value this_value, Arguments, Gc) {
    return iterate(agent, this_value, CollectionIteratorHeapData::Values);
}

}

const BuiltinObject builtins::array_iterator_prototype{Intrinsic::ArrayIteratorPrototype, properties,
                                                       Intrinsic::IteratorPrototype};

}
