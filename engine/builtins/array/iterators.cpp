// 23.1.5 Array Iterator Objects, and the methods that make them.

#include "engine/builtins/array/array.h"
#include "engine/execution/builtin_table.h"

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

/// 23.1.5.2.1 %ArrayIteratorPrototype%.next ( )
ThrowOr<> next(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (this_value.tag() != Tag::ArrayIterator) return agent.throw_type_error("ArrayIterator expected");
    const Scoped iterator(agent, Index<CollectionIteratorHeapData>(this_value));
    const Object target = agent.heap[*iterator].target;
    if (!target) return create_iterator_result(agent, undefined, true);

    const Scoped object(agent, target);
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    CollectionIteratorHeapData& record = agent.heap.edit(*iterator);
    const auto index = static_cast<std::int64_t>(record.next);
    if (index >= length) {
        record.target = {};
        return create_iterator_result(agent, undefined, true);
    }
    ++record.next;
    if (record.kind == CollectionIteratorHeapData::Keys)
        return create_iterator_result(agent, Value::integer(index), false);
    const Value element = TRY(read_element(agent, *object, index, gc));
    if (agent.heap[*iterator].kind == CollectionIteratorHeapData::Values)
        return create_iterator_result(agent, element, false);
    const Value entry[] = {Value::integer(index), element};
    return create_iterator_result(agent, create_array(agent, entry), false);
}

constexpr BuiltinProperty properties[] = {{"next", 0, next}, tag("Array Iterator")};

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
