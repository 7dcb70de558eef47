// Atomics.wait, waitAsync and notify.

#include "engine/execution/waiting.h"

#include "engine/builtins/binary/atomics.h"

namespace quor {

namespace {

// Makes agents sleep on an element of shared memory and wakes them. `begin_wait` does the checks
// and conversions common to `atomics_wait` and `atomics_wait_async`, and gathers the place, the
// expected value and the timeout in a `Wait`. The first then blocks in `wait_at`; the second
// returns an object with either a promise or an immediate result. `atomics_notify` names the place
// by the address of the element.
struct Wait {
    WaitPlace place;
    std::optional<double> milliseconds;  // nothing: for ever
};

/// The first steps of 25.4.3.14 DoWait
ThrowOr<Wait> begin_wait(Agent& agent, Arguments arguments, Gc gc) {
    const View elements = TRY(ValidateIntegerTypedArray(agent, arguments[0], true));
    if (!elements.shared) return agent.throw_type_error("cannot wait on ArrayBuffer");
    const std::uint64_t index = TRY(ValidateAtomicAccess(agent, elements.length(), arguments[1], gc));
    std::uint64_t expected = 0;
    if (elements.type == Element::BigInt64) {
        expected = bigint::to_uint64(agent, TRY(ToBigInt(agent, arguments[2], gc)));
    } else {
        // The cast through 32 unsigned bits leaves the upper half zero: -1 is expected as
        // 0xFFFFFFFF, not as 64 set bits.
        expected = static_cast<std::uint32_t>(TRY(ToInt32(agent, arguments[2], gc)));
    }
    const double limit = arguments[3].is_undefined() ? HUGE_VAL : TRY(ToNumber(agent, arguments[3], gc));
    const Index<BufferHeapData> buffer = agent.heap[Index<ViewHeapData>(arguments[0])].buffer;
    Wait wait{{agent.heap[buffer].block, elements.from(index).data, size_of(elements.type), expected}, {}};
    // NaN and infinity both fail the comparison and leave the wait without a limit, while -5
    // becomes 0.
    if (limit < HUGE_VAL) wait.milliseconds = std::max(limit, 0.0);  // not for NaN
    return wait;
}

}

/// 25.4.13 Atomics.wait ( typedArray, index, value, timeout )
ThrowOr<> atomics_wait(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Wait wait = TRY(begin_wait(agent, arguments, gc));
    return wait_result_text(agent, wait_at(agent, wait.place, wait.milliseconds));
}

/// 25.4.14 Atomics.waitAsync ( typedArray, index, value, timeout )
ThrowOr<> atomics_wait_async(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Wait wait = TRY(begin_wait(agent, arguments, gc));
    const std::variant<WaitResult, Object> answer = wait_async_at(agent, wait.place, wait.milliseconds);
    // A null pointer means that the outcome was known at once; `async` is then false and `value`
    // holds the text.
    const Object* promise = std::get_if<Object>(&answer);
    Value value;
    if (promise) {
        value = *promise;
    } else {
        value = wait_result_text(agent, std::get<WaitResult>(answer));
    }
    return create_object(agent, {{"async", boolean(promise != nullptr)}, {"value", value}});
}

/// 25.4.15 Atomics.notify ( typedArray, index, count )
ThrowOr<> atomics_notify(Agent& agent, Value, Arguments arguments, Gc gc) {
    const View elements = TRY(ValidateIntegerTypedArray(agent, arguments[0], true));
    const std::uint64_t index = TRY(ValidateAtomicAccess(agent, elements.length(), arguments[1], gc));
    const double count = arguments[2].is_undefined() ? HUGE_VAL : TRY(ToIntegerOrInfinity(agent, arguments[2], gc));
    // Tested after all conversions, so their exceptions still appear. Unshared memory has no
    // waiters, since `begin_wait` refuses it.
    if (count < 1 || !elements.shared) return Value::integer(0);
    // Converting a double too large for the integer type is undefined in C++, so counts from 2^63
    // on, infinity included, become the largest count instead.
    const std::uint64_t woken =
        notify_at(elements.from(index).data, count < 0x1p63 ? static_cast<std::uint64_t>(count) : ~std::uint64_t{0});
    return Value::integer(static_cast<std::int64_t>(woken));
}

}
