#include "engine/execution/iteration.h"

#include "engine/execution/builtin_table.h"
#include "engine/execution/generator.h"
#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/values/convert.h"

namespace quor {

// While an Array is walked by its indexes, the record's `next` is the next index.

namespace {

/// Whether this is the method @@iterator that Arrays have, and their iterators have the usual next().
bool walks_indexes(Agent& agent, const PropertySlot& method) {
    const RealmRecord& realm = agent.realm();
    if (method.kind != PropertySlot::Data || method.value != realm[Intrinsic::ArrayPrototypeValues]) return false;
    const Value next = lookup_known(agent, realm[Intrinsic::ArrayIteratorPrototype], "next").value;
    return is_builtin(agent.heap, next, array_iterator_next);
}

}

bool find_whether_arrays_iterate_plainly(Agent& agent) {
    RealmRecord& realm = agent.realm();
    if (arrays_iterate_plainly(agent, realm)) return true;
    const Object arrays = realm[Intrinsic::ArrayPrototype], iterators = realm[Intrinsic::ArrayIteratorPrototype];
    // Both are marked as prototypes, so that their changes move the epoch on.
    root_shape(agent, arrays, Tag::Array), root_shape(agent, iterators, Tag::ArrayIterator);
    if (!walks_indexes(agent, lookup_known(agent, arrays, WellKnownSymbol::Iterator)) ||
        lookup_known(agent, iterators, "return").kind != PropertySlot::Absent)
        return false;
    realm.plain_iteration_epoch = agent.prototype_epoch;
    return true;
}

bool iterates_plainly(Agent& agent, Value value) {
    if (value.tag() != Tag::Array) return false;
    if (!agent.heap[Index<ArrayHeapData>(value)].backing_object && find_whether_arrays_iterate_plainly(agent))
        return true;
    return walks_indexes(agent, lookup_known(agent, Object(value), WellKnownSymbol::Iterator));
}

ThrowOr<IteratorRecord> GetIterator(Agent& agent, Value iterable, Gc gc) {
    if (iterates_plainly(agent, iterable)) return IteratorRecord{iterable, Value::integer(0)};
    const Scoped object(agent, iterable);
    const Value method = TRY(GetMethod(agent, iterable, WellKnownSymbol::Iterator, gc));
    if (method.is_undefined()) return agent.throw_type_error("Iterator method cannot be undefined");
    return GetIteratorFromMethod(agent, *object, method, gc);
}

ThrowOr<IteratorRecord> GetIteratorFromMethod(Agent& agent, Value iterable, Value method, Gc gc) {
    const Value iterator = TRY(Call(agent, method, iterable, {}, gc));
    if (!iterator.is_object()) return agent.throw_type_error("Iterator is not an object");
    return GetIteratorDirect(agent, Object(iterator), gc);
}

ThrowOr<IteratorRecord> GetIteratorDirect(Agent& agent, Object iterator, Gc gc) {
    const Scoped kept(agent, iterator);
    const Value next = TRY(Get(agent, iterator, "next", gc));
    // An Integer would be taken for an index; no number can be called either way.
    return IteratorRecord{*kept, next.is_integer() ? undefined : next};
}

ThrowOr<> step_array(Agent& agent, Object array, std::uint64_t index, Gc gc) {
    const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(array)];
    if (index >= record.length) return finished;
    if (index < record.stored && record.elements[index]) return record.elements[index];
    return Get(agent, array, PropertyKey::integer(static_cast<std::int64_t>(index)), gc);
}

namespace {

/// Native code and the interpreter complain of the same faults in different words.
struct Complaints {
    std::string_view result, returned;
};
constexpr Complaints native{"The iterator result was not an object", "Invalid iterator 'return' method return value"};
constexpr Complaints interpreted{"Iterator returned a non-object result",
                                 "iterator.return() returned a non-object value"};

ThrowOr<> read_result(Agent& agent, Value result, const Complaints& complaints, Gc gc) {
    if (!result.is_object()) return agent.throw_type_error(complaints.result);
    if (result.tag() == Tag::Object) {
        const ObjectRecord& object = agent.heap[Index<ObjectRecord>(result)];
        if (object.shape == agent.realm().iterator_result_shape) {
            const Value* slots = agent.heap.slots.small(object.slots);
            return ToBoolean(agent, slots[1]) ? finished : slots[0];
        }
    }
    const Scoped kept(agent, Object(result));
    if (ToBoolean(agent, TRY(Get(agent, *kept, "done", gc)))) return finished;
    return Get(agent, *kept, "value", gc);
}

/// The engine's own iterators step without a result object as long as `next` is their own method.
struct OwnIterator {
    Tag tag;
    IteratorMethod* next;
    IteratorStep* step;
};
constexpr OwnIterator own_iterators[] = {
    {Tag::ArrayIterator, array_iterator_next, step_array_iterator},
    {Tag::MapIterator, map_iterator_next, step_map_iterator},
    {Tag::SetIterator, set_iterator_next, step_set_iterator},
    {Tag::StringIterator, string_iterator_next, step_string_iterator},
    {Tag::RegExpStringIterator, regexp_string_iterator_next, step_regexp_string_iterator},
};

ThrowOr<> step_iterator(Agent& agent, Value iterator, Value next, const Complaints& complaints, Gc gc) {
    if (iterator.tag() == Tag::Generator && next == agent.realm()[Intrinsic::GeneratorPrototypeNext])
        return step_generator(agent, Object(iterator), gc);
    for (const OwnIterator& own : own_iterators) {
        if (iterator.tag() == own.tag && is_builtin(agent.heap, next, own.next))
            return own.step(agent, Object(iterator), gc);
    }
    return read_result(agent, TRY(Call(agent, next, iterator, {}, gc)), complaints, gc);
}

ThrowOr<void> close_iterator(Agent& agent, Value iterator, bool is_array, const Complaints& complaints, Gc gc) {
    const Scoped kept(agent, iterator);
    const Value method = TRY(find_return(agent, iterator, is_array, gc));
    if (method.is_undefined()) return {};
    const Value answer = TRY(Call(agent, method, *kept, {}, gc));
    if (!answer.is_object()) return agent.throw_type_error(complaints.returned);
    return {};
}

}

Object result_of_step(Agent& agent, Value stepped) {
    const bool done = stepped == finished;
    return create_iterator_result(agent, done ? undefined : stepped, done);
}

ThrowOr<> read_result(Agent& agent, Value result, Gc gc) { return read_result(agent, result, interpreted, gc); }
ThrowOr<> step_iterator(Agent& agent, Value iterator, Value next, Gc gc) {
    return step_iterator(agent, iterator, next, interpreted, gc);
}
ThrowOr<void> close_iterator(Agent& agent, Value iterator, bool is_array, Gc gc) {
    return close_iterator(agent, iterator, is_array, interpreted, gc);
}

ThrowOr<std::optional<Value>> IteratorStepValue(Agent& agent, Scoped<IteratorRecord>& record, Gc gc) {
    if (record->done) return std::optional<Value>();
    record.edit().done = true;  // unless a value arrives
    const Value next = record->next;
    const Value value = next.is_integer()
                            ? TRY(step_array(agent, Object(record->iterator), std::uint64_t(next.as_integer()), gc))
                            : TRY(step_iterator(agent, record->iterator, next, native, gc));
    if (value == finished) return std::optional<Value>();
    if (next.is_integer()) record.edit().next = Value::integer(next.as_integer() + 1);
    record.edit().done = false;
    return std::optional(value);
}

ThrowOr<> find_return(Agent& agent, Value iterator, bool is_array, Gc gc) {
    if (!is_array) return GetMethod(agent, iterator, "return", gc);
    return GetMethod(agent, agent.realm()[Intrinsic::ArrayIteratorPrototype], "return", gc);
}

ThrowOr<void> IteratorClose(Agent& agent, const Scoped<IteratorRecord>& record, Gc gc) {
    if (record->done) return {};
    return close_iterator(agent, record->iterator, record->next.is_integer(), native, gc);
}

Threw close_after_throw(Agent& agent, const Scoped<IteratorRecord>& record, Gc gc) {
    const KeepThrown kept(agent);
    (void)IteratorClose(agent, record, gc);
    return {};
}

}
