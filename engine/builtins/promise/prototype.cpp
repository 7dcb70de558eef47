// 27.2.5 Properties of the Promise Prototype Object

#include "engine/execution/builtin_table.h"
#include "engine/execution/promise.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

/// 27.2.5.4 Promise.prototype.then ( onFulfilled, onRejected )
ThrowOr<> then(Agent& agent, Value this_value, Arguments arguments, Gc) {
    // Needs a real promise, because perform_then works on its record; an object that merely has a
    // `then` method is refused.
    if (this_value.tag() != Tag::Promise) return agent.throw_type_error("'this' is not a promise");
    const Object result = create_promise(agent);
    // A handler that is not callable is left at its default, so the outcome passes unchanged to
    // `result`.
    PromiseReactionRecord reaction;
    reaction.capability = capability_of(result);
    if (is_callable(agent, arguments[0])) reaction.on_fulfilled = arguments[0];
    if (is_callable(agent, arguments[1])) reaction.on_rejected = arguments[1];
    perform_then(agent, Object(this_value), reaction);
    return result;
}

/// 27.2.5.1 Promise.prototype.catch ( onRejected )
ThrowOr<> catch_(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // Looks `then` up on the this value, so a replaced `then` is honoured and the this value need
    // not be a promise.
    return Invoke(agent, this_value, "then", {undefined, arguments[0]}, gc);
}

// The meaning of `value` depends on the kind: for Then and Catch it is the callback of the script,
// for Value_ and Thrower the outcome to give back. Only the first two use the constructor.
Object create_finally_function(Agent& agent, PromiseFinallyFunctionHeapData::Kind kind, Value value,
                               Value constructor) {
    PromiseFinallyFunctionHeapData function;
    function.kind = kind, function.on_finally = value, function.constructor = constructor;
    return Object(agent.heap.make(function).word());
}

/// PromiseResolve for any constructor.
ThrowOr<> resolve_with(Agent& agent, Object constructor, Value value, Gc gc) {
    // For %Promise% itself the `resolve` property is not looked up, so replacing Promise.resolve
    // does not change what finally does.
    if (constructor == agent.realm()[Intrinsic::Promise]) return TRY(PromiseResolve(agent, value, gc));
    return Invoke(agent, constructor, "resolve", {value}, gc);
}

/// 27.2.5.3 Promise.prototype.finally ( onFinally )
ThrowOr<> finally(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("'this' is not an Object");
    const Scoped promise(agent, Object(this_value));
    const Object constructor = TRY(SpeciesConstructor(agent, *promise, Intrinsic::Promise, gc));
    // If the argument is not callable, it goes to `then` unchanged in both places, and `then`
    // decides what to do with it.
    Value on_fulfilled = arguments[0], on_rejected = arguments[0];
    if (is_callable(agent, arguments[0])) {
        using enum PromiseFinallyFunctionHeapData::Kind;
        on_fulfilled = create_finally_function(agent, Then, arguments[0], constructor);
        on_rejected = create_finally_function(agent, Catch, arguments[0], constructor);
    }
    return Invoke(agent, *promise, "then", {on_fulfilled, on_rejected}, gc);
}

constexpr BuiltinProperty properties[] = {
    {"catch", 1, catch_}, link("constructor", Intrinsic::Promise), {"finally", 1, finally}, {"then", 2, then},
    tag("Promise"),
};

}

/// 27.2.5.3.1 Then Finally Functions, 27.2.5.3.2 Catch Finally Functions, and what they hand to `then`
ThrowOr<> call_finally_function(Agent& agent, Value function, Value argument, Gc gc) {
    using enum PromiseFinallyFunctionHeapData::Kind;
    const PromiseFinallyFunctionHeapData& record = agent.heap[Index<PromiseFinallyFunctionHeapData>(function)];
    // The last step of finally: the argument, which is what the callback's promise gave, is
    // ignored, and the stored outcome is returned, or thrown below.
    if (record.kind == Value_) return record.on_finally;
    if (record.kind == Thrower) return agent.throw_value(record.on_finally);
    // Taken out of the record before the callback runs, like the outcome and the constructor,
    // because they are needed after calls that can run scripts.
    const bool fulfilled = record.kind == Then;
    const Scoped outcome(agent, argument), constructor(agent, record.constructor);
    // The callback gets no arguments. If it throws, TRY leaves here and its error replaces the
    // original outcome.
    const Value result = TRY(Call(agent, record.on_finally, undefined, {}, gc));
    const Value promise = TRY(resolve_with(agent, Object(*constructor), result, gc));
    // Puts the original outcome back once the callback's promise is fulfilled. For
    // Promise.resolve(1).finally(() => 2), `outcome` is 1 and `result` is 2, and the Value_
    // function answers 1.
    const Object next = create_finally_function(agent, fulfilled ? Value_ : Thrower, *outcome, undefined);
    // Only a fulfilment handler is passed, so a rejection of the callback's promise goes through
    // and replaces the outcome.
    return Invoke(agent, promise, "then", {next}, gc);
}

const BuiltinObject builtins::promise_prototype{Intrinsic::PromisePrototype, properties};

}
