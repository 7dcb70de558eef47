#pragma once

// Iteration for native code. Scripts iterate through the interpreter's instructions.

#include <concepts>

#include "engine/objects/operations.h"

namespace quor {

/// 7.4.1 Iterator Record
struct IteratorRecord {
    Value iterator, next;
    bool done = false;

    void for_each_handle(auto&& visit) { visit(iterator), visit(next); }
};

/// 7.4.3 GetIterator ( obj, sync )
ThrowOr<IteratorRecord> GetIterator(Agent& agent, Value iterable, Gc gc);
/// 7.4.2 GetIteratorFromMethod
ThrowOr<IteratorRecord> GetIteratorFromMethod(Agent& agent, Value iterable, Value method, Gc gc);
/// 7.4.4 GetIteratorDirect
ThrowOr<IteratorRecord> GetIteratorDirect(Agent& agent, Object iterator, Gc gc);
/// 7.4.9 IteratorStepValue: the next value, or nothing at the end
ThrowOr<std::optional<Value>> IteratorStepValue(Agent& agent, Scoped<IteratorRecord>& record, Gc gc);
/// 7.4.11 IteratorClose after a normal completion
ThrowOr<void> IteratorClose(Agent& agent, const Scoped<IteratorRecord>& record, Gc gc);
/// IteratorClose on the way of a throw, which stays what it is
Threw close_after_throw(Agent& agent, const Scoped<IteratorRecord>& record, Gc gc);

// --- The steps by themselves, for the interpreter

/// What a step answers when an iteration has ended. No value of a script.
inline constexpr Value finished = Value::from_bits(1 << 8);

/// The element at an index, or `finished` behind the end.
ThrowOr<> step_array(Agent& agent, Object array, std::uint64_t index, Gc gc);
/// The methods next() of the engine's own iterators, and what they do, without the result object: the value, or
/// `finished`.
using IteratorMethod = ThrowOr<>(Agent& agent, Value this_value, Arguments arguments, Gc gc);
using IteratorStep = ThrowOr<>(Agent& agent, Object iterator, Gc gc);
IteratorMethod array_iterator_next, map_iterator_next, set_iterator_next, string_iterator_next,
    regexp_string_iterator_next;
IteratorStep step_array_iterator, step_map_iterator, step_set_iterator, step_string_iterator,
    step_regexp_string_iterator;
/// The result object of such a step.
Object result_of_step(Agent& agent, Value stepped);
/// Calls next(): the value, or `finished`.
ThrowOr<> step_iterator(Agent& agent, Value iterator, Value next, Gc gc);
/// The value of an iterator result, or `finished`.
ThrowOr<> read_result(Agent& agent, Value result, Gc gc);
/// The method `return`, or undefined. An Array that is walked by its indexes has that of Array iterators.
ThrowOr<> find_return(Agent& agent, Value iterator, bool is_array, Gc gc);
/// IteratorClose after a normal completion
ThrowOr<void> close_iterator(Agent& agent, Value iterator, bool is_array, Gc gc);

/// Whether an Array may be walked by its indexes, because nobody changed how Arrays iterate.
bool iterates_plainly(Agent& agent, Value value);
/// Whether that is known of all Arrays without properties of their own; closing their iterators does nothing either.
inline bool arrays_iterate_plainly(const Agent& agent, const RealmRecord& realm) {
    return realm.plain_iteration_epoch == agent.prototype_epoch;
}
/// The same, found out if need be.
bool find_whether_arrays_iterate_plainly(Agent& agent);

/// Calls `step(value)` (ThrowOr<bool>; false stops) for everything that `iterable` iterates over, and closes the
/// iterator when the step stops or throws.
ThrowOr<void> for_of(Agent& agent, Value iterable, auto&& step, Gc gc) {
    Scoped record(agent, TRY(GetIterator(agent, iterable, gc)));
    for (;;) {
        const std::optional<Value> value = TRY(IteratorStepValue(agent, record, gc));
        if (!value) return {};
        ThrowOr<bool> more = step(*value);
        if (more.threw()) return close_after_throw(agent, record, gc);
        if (!more.take()) return IteratorClose(agent, record, gc);
    }
}

}
