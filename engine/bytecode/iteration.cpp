// Iteration by script: what the instructions do with their iterator records, which operations.h explains.

#include "engine/execution/iteration.h"

#include <unordered_set>

#include "engine/bytecode/operations.h"
#include "engine/execution/promise.h"
#include "engine/objects/array.h"
#include "engine/objects/exotic.h"
#include "engine/objects/proxy.h"

namespace quor {

namespace {

// What record[2] says of an iterator.
constexpr Value active = undefined, spent = null;
// In `for await`: it is a sync one, whose results are wrapped in promises. And while the result of next() is awaited,
// when closing must not call return().
constexpr Value from_sync = boolean(true), stepping = boolean(false), stepping_from_sync = Value::integer(0);

void begin(Value* record, Value iterator, Value next, Value state) {
    record[0] = iterator;
    record[1] = next;
    record[2] = state;
}

}

ThrowOr<void> begin_iteration(Agent& agent, Value* record, Value iterable, Gc gc) {
    begin(record, undefined, undefined, spent);
    const IteratorRecord made = TRY(GetIterator(agent, iterable, gc));
    if (made.next.is_integer()) {
        begin(record, made.iterator, Value(), made.next);
    } else {
        begin(record, made.iterator, made.next, active);
    }
    return {};
}

namespace {

bool walks_registers(const Value* record) { return record[1].is_integer(); }

/// What is left of the registers that an iteration walks.
std::span<const Value> registers_left(const Agent& agent, const Value* record) {
    const Value* registers = agent.frame->registers;
    return {registers + record[2].as_integer(), registers + record[1].as_integer()};
}

}

ThrowOr<void> begin_iteration_of(Agent& agent, Value* record, std::uint32_t first, std::uint32_t count, Gc gc) {
    if (!find_whether_arrays_iterate_plainly(agent))
        return begin_iteration(agent, record, create_array(agent, {agent.frame->registers + first, count}), gc);
    begin(record, undefined, Value::integer(first + count), Value::integer(first));
    return {};
}

// --- for-in

namespace {

/// What the keys of a prototype are to for-in. Hidden ones, which aren't enumerable, cover others further up.
enum class OwnKeys : std::uint8_t { None, Hidden, Shown, Unknown };

OwnKeys classify_keys(const Agent& agent, Object object) {
    if (object.tag() != Tag::Object && !object.is_function_kind() && object.tag() != Tag::Array)
        return OwnKeys::Unknown;
    if (object.tag() == Tag::Array && agent.heap[Index<ArrayHeapData>(object)].length) return OwnKeys::Shown;
    OwnKeys all = object.tag() == Tag::Object ? OwnKeys::None : OwnKeys::Hidden;  // `length`
    const Index<ObjectRecord> record = existing_backing_object(agent.heap, object);
    if (!record) return all;
    const ObjectShape& shape = agent.heap[agent.heap[record].shape];
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        const KeyList& list = agent.heap[shape.keys];
        if (!list.keys[i] || list.keys[i].is_symbol()) continue;
        if (list.attributes[i] & Enumerable) return OwnKeys::Shown;
        all = OwnKeys::Hidden;
    }
    return all;
}

/// Where for-in goes on above an object: the next prototype with keys; null when none has an enumerable one, as usual.
Value next_with_keys(const Agent& agent, Value prototype) {
    Value next;
    for (Value above = prototype; above; above = ordinary_prototype(agent, Object(above))) {
        const OwnKeys keys = classify_keys(agent, Object(above));
        if (!next && keys != OwnKeys::None) next = above;
        if (keys >= OwnKeys::Shown) return next;
    }
    return null;
}

/// Appends an object's keys to those of the objects before it, except what these have too.
ThrowOr<void> add_keys(Agent& agent, Value* record, Gc gc) {
    const std::vector<PropertyKey> keys = TRY(own_property_keys(agent, Object(record[0]), gc));
    if (record[1].is_undefined()) record[1] = create_array(agent);
    std::unordered_set<std::uint64_t> seen;
    for (const Value key : plain_slots(agent, Object(record[1]))) seen.insert(key.bits());
    for (const PropertyKey key : keys) {
        if (!key.is_symbol() && !seen.contains(key.bits())) push_element(agent, Object(record[1]), key.value());
    }
    return {};
}

ThrowOr<> next_key(Agent& agent, Value* record, Gc gc) {
    for (std::uint32_t proxies = 0;;) {
        const auto index = static_cast<std::size_t>(record[2].as_integer());
        const std::span<Value> keys = plain_slots(agent, Object(record[1]));
        if (index == keys.size()) {
            if (record[0].tag() == Tag::Proxy && ++proxies > most_proxies) return agent.throw_stack_overflow();
            const Value above = TRY(get_prototype_of(agent, Object(record[0]), gc));
            const Value prototype = above.is_null() ? null : next_with_keys(agent, above);
            if (prototype.is_null()) return finished;
            record[0] = prototype;
            TRY(add_keys(agent, record, gc));
            continue;
        }
        record[2] = Value::integer(static_cast<std::int64_t>(index) + 1);
        const PropertyKey key(keys[index]);
        if (record[0].is_ordinary_object()) {  // most keys stand in the shape as they do here
            const ObjectShape& shape = agent.heap[agent.heap[Index<ObjectRecord>(record[0])].shape];
            if (index < shape.length && agent.heap[shape.keys].keys[index] == key &&
                agent.heap[shape.keys].attributes[index] & Enumerable)
                return key_text(agent, key);
        }
        const PropertySlot slot = lookup_own(agent, Object(record[0]), key);
        bool exists = slot.kind != PropertySlot::Absent, enumerable = slot.attributes & Enumerable;
        if (slot.kind == PropertySlot::Exotic) {
            const auto descriptor = TRY(get_own_property(agent, Object(record[0]), key, gc));
            exists = descriptor.has_value(), enumerable = exists && descriptor->enumerable.value_or(false);
        }
        const std::span<Value> now = plain_slots(agent, Object(record[1]));
        if (!exists) now[index] = null;  // deleted: a prototype may still show it
        if (enumerable && exists) return key_text(agent, PropertyKey(now[index]));
    }
}

}

ThrowOr<void> begin_enumeration(Agent& agent, Value* record, Value value, Gc gc) {
    begin(record, undefined, undefined, spent);
    if (value.is_nullish()) return {};
    const Object object = TRY(ToObject(agent, value));
    begin(record, object, undefined, Value::integer(0));
    return add_keys(agent, record, gc);
}

// --- Steps

ThrowOr<> step_iteration(Agent& agent, Value* record, Gc gc) {
    const Value state = std::exchange(record[2], spent);  // unless a value arrives
    if (state == spent) return finished;
    if (state.is_integer()) {
        if (walks_registers(record)) return finished;  // the others took the short way
        if (record[1]) {
            record[2] = state;
            const ThrowOr<> key = next_key(agent, record, gc);
            if (key.threw() || key.take() == finished) record[2] = spent;
            return key;
        }
        const Value element = TRY(step_array(agent, Object(record[0]), std::uint64_t(state.as_integer()), gc));
        if (element != finished) record[2] = Value::integer(state.as_integer() + 1);
        return element;
    }
    const Value value = TRY(step_iterator(agent, record[0], record[1], gc));
    if (value != finished) record[2] = active;
    return value;
}

ThrowOr<> step_for_pattern(Agent& agent, Value* record, Gc gc) {
    const Value value = TRY(step_iteration(agent, record, gc));
    return value == finished ? undefined : value;
}

ThrowOr<> rest_of_iteration(Agent& agent, Value* record, Gc gc) {
    if (is_plain_iteration(record)) {
        const std::span<const Value> elements =
            walks_registers(record) ? registers_left(agent, record) : plain_slots(agent, Object(record[0]));
        const std::size_t passed = walks_registers(record) ? 0 : std::size_t(record[2].as_integer());
        if (passed < elements.size()) {
            record[2] = spent;
            return create_array(agent, elements.subspan(passed));
        }
    }
    const Scoped rest(agent, create_array(agent));
    for (;;) {
        const Value value = TRY(step_iteration(agent, record, gc));
        if (value == finished) return *rest;
        push_element(agent, *rest, value);
    }
}

ThrowOr<void> end_iteration(Agent& agent, Value* record, Gc gc) {
    if (walks_registers(record) && record[2] != spent)  // closing may have come to mean something meanwhile
        begin(record, create_array(agent, registers_left(agent, record)), Value(), Value::integer(0));
    const Value state = std::exchange(record[2], spent);
    const bool is_array = state.is_integer();
    if (state == spent || (is_array && record[1])) return {};
    return close_iterator(agent, record[0], is_array, gc);
}

ThrowOr<void> end_iteration_quietly(Agent& agent, Value* record, Gc gc) {
    const KeepThrown kept(agent);
    (void)end_iteration(agent, record, gc);
    return {};
}

// --- for await

namespace {

Value rejected(Agent& agent) {
    const Object promise = create_promise(agent);
    reject_promise(agent, capability_of(promise), std::exchange(agent.thrown, {}));
    return promise;
}

ThrowOr<> unwrap_value(Agent& agent, Value, Arguments arguments, Gc) {
    const Value done = agent.heap[Index<BuiltinFunctionHeapData>(agent.running_function())].data;
    return create_iterator_result(agent, arguments[0], done.as_boolean());
}
ThrowOr<> close_and_throw(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Value iterator = agent.heap[Index<BuiltinFunctionHeapData>(agent.running_function())].data;
    (void)agent.throw_value(arguments[0]);
    const KeepThrown kept(agent);
    (void)close_iterator(agent, iterator, false, gc);
    return Threw{};
}

/// 27.1.6.4 AsyncFromSyncIteratorContinuation: the promise of an iterator result. `closes`: a rejected value closes the
/// iterator.
Value promise_result(Agent& agent, Value iterator_, Value value_, bool done, bool closes, Gc gc) {
    const Scoped iterator(agent, iterator_);
    const ThrowOr<Object> wrapped = PromiseResolve(agent, value_, gc);
    if (wrapped.threw()) {
        if (!done && closes) {
            const KeepThrown kept(agent);
            (void)close_iterator(agent, *iterator, false, gc);
        }
        return rejected(agent);
    }
    const Object result = create_promise(agent);
    PromiseReactionRecord reaction;
    reaction.capability = capability_of(result);
    reaction.on_fulfilled = create_builtin_function(agent, unwrap_value, 1, String(), boolean(done));
    if (!done && closes) reaction.on_rejected = create_builtin_function(agent, close_and_throw, 1, String(), *iterator);
    perform_then(agent, wrapped.take(), reaction);
    return result;
}

Value continue_from_sync(Agent& agent, Value iterator_, Value answer, bool closes, const char* not_object, Gc gc) {
    const Scoped iterator(agent, iterator_);
    const auto read = [&]() -> ThrowOr<> {
        if (!answer.is_object()) return agent.throw_type_error(not_object);
        const Scoped result(agent, Object(answer));
        const bool done = ToBoolean(agent, TRY(Get(agent, *result, "done", gc)));
        const Value value = TRY(Get(agent, *result, "value", gc));
        return promise_result(agent, *iterator, value, done, closes, gc);
    };
    const ThrowOr<> promise = read();
    return promise.threw() ? rejected(agent) : promise.take();
}

}

ThrowOr<void> begin_async_iteration(Agent& agent, Value* record, Value iterable, Gc gc) {
    begin(record, iterable, undefined, spent);
    const Value method = TRY(GetMethod(agent, iterable, WellKnownSymbol::AsyncIterator, gc));
    if (!method.is_undefined()) {
        const IteratorRecord made = TRY(GetIteratorFromMethod(agent, record[0], method, gc));
        begin(record, made.iterator, made.next, active);
        return {};
    }
    const Value sync = TRY(GetMethod(agent, record[0], WellKnownSymbol::Iterator, gc));
    if (sync.is_undefined()) return agent.throw_type_error("Iterator method cannot be undefined");
    const IteratorRecord made = TRY(GetIteratorFromMethod(agent, record[0], sync, gc));
    begin(record, made.iterator, made.next, from_sync);
    return {};
}

ThrowOr<> call_iterator(Agent& agent, Value* record, Resume how, Value value, Gc gc) {
    const Value state = record[2];
    if (state.is_integer() && !record[1] && how == Resume::Next) {  // an Array
        const Value element = TRY(step_array(agent, Object(record[0]), std::uint64_t(state.as_integer()), gc));
        record[2] = Value::integer(state.as_integer() + 1);
        return result_of_step(agent, element);
    }
    const Scoped argument(agent, value);
    Value method = record[1];
    if (how != Resume::Next) {
        const Value holder = state.is_integer() ? Value(agent.realm()[Intrinsic::ArrayIteratorPrototype]) : record[0];
        const PropertyKey name = how == Resume::Throw ? PropertyKey("throw") : PropertyKey("return");
        const ThrowOr<> found = GetMethod(agent, holder, name, gc);
        if (found.threw()) return state == from_sync ? ThrowOr<>(rejected(agent)) : found;
        method = found.take();
        if (method.is_undefined()) {
            if (how == Resume::Return || state != from_sync) return finished;
            if (!close_iterator(agent, record[0], false, gc).threw())
                (void)agent.throw_type_error("Iterator protocol violation: no throw method found");
            return rejected(agent);
        }
    }
    const ThrowOr<> answer = Call(agent, method, record[0], std::span<const Value>(&*argument, *argument ? 1 : 0), gc);
    if (state != from_sync) return answer;
    if (answer.threw()) return rejected(agent);
    const char* not_object = how == Resume::Next ? "The iterator result was not an object"
                             : how == Resume::Throw
                                 ? "Iterator protocol violation: throw method returned non-object value"
                                 : "Iterator protocol violation: return method returned non-object value";
    return continue_from_sync(agent, record[0], answer.take(), how != Resume::Return, not_object, gc);
}

ThrowOr<> call_async_next(Agent& agent, Value* record, Gc gc) {
    const ThrowOr<> answer = call_iterator(agent, record, Resume::Next, Value(), gc);
    record[2] = record[2] == active ? stepping : stepping_from_sync;
    return answer;
}

ThrowOr<> read_async_result(Agent& agent, Value* record, Value result, Gc gc) {
    const Value value = TRY(read_result(agent, result, gc));
    if (value != finished) record[2] = record[2] == stepping ? active : from_sync;
    return value;
}

ThrowOr<> call_async_return(Agent& agent, Value* record, Gc gc) {
    if (record[2] != active && record[2] != from_sync) return finished;
    const bool from_sync_iterator = record[2] == from_sync;
    const ThrowOr<> answer = call_iterator(agent, record, Resume::Return, Value(), gc);
    record[2] = spent;
    // 27.1.6.2.2: %AsyncFromSyncIteratorPrototype%.return is always there, and its answer is waited for.
    if (from_sync_iterator && !answer.threw() && answer.take() == finished)
        return create_iterator_result(agent, undefined, true);
    return answer;
}

}
