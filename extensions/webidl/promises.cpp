#include "extensions/webidl/promises.h"

#include "engine/bytecode/calls.h"
#include "engine/execution/promise.h"

namespace quillmere::promises {

namespace {

using quor::Object;

quor::PromiseHeapData& record_of(Agent& agent, Value promise) {
    return agent.heap.edit(quor::Index<quor::PromiseHeapData>(promise));
}

}

ThrowOr<> new_promise(Agent& agent, Value, Arguments arguments, Gc) {
    const Object promise = quor::create_promise(agent);
    record_of(agent, promise).handled = arguments[0] == quor::boolean(true);
    return promise;
}

ThrowOr<> resolve(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments[0].is_object()) {
        quor::resolve_promise(agent, quor::capability_of(Object(arguments[0])), arguments[1], gc);
    }
    return quor::undefined;
}

ThrowOr<> reject(Agent& agent, Value, Arguments arguments, Gc) {
    if (arguments[0].is_object()) quor::reject_promise(agent, quor::capability_of(Object(arguments[0])), arguments[1]);
    return quor::undefined;
}

ThrowOr<> is_settled(Agent& agent, Value, Arguments arguments, Gc) {
    return quor::boolean(record_of(agent, arguments[0]).state != quor::PromiseHeapData::Pending);
}

ThrowOr<> then(Agent& agent, Value, Arguments arguments, Gc) {
    // What a script's own body answers when it is consumed may be anything.
    if (arguments[0].tag() != quor::Tag::Promise) return agent.throw_type_error("Expected a promise");
    const Object derived = quor::create_promise(agent);
    quor::PromiseReactionRecord reaction;
    reaction.capability = quor::capability_of(derived);
    if (arguments[1].is_object()) reaction.on_fulfilled = arguments[1];
    if (arguments[2].is_object()) reaction.on_rejected = arguments[2];
    quor::perform_then(agent, Object(arguments[0]), reaction);
    return derived;
}

ThrowOr<> call(Agent& agent, Value, Arguments arguments, Gc gc) {
    const auto run = [&]() -> ThrowOr<Object> {
        if (arguments[0].is_undefined()) return quor::PromiseResolve(agent, quor::undefined, gc);
        const Value result = TRY(quor::Call(agent, arguments[0], arguments[1], arguments.from(2).span(), gc));
        return quor::promise_of(agent, result, gc);
    };
    const ThrowOr<Object> promise = run();
    if (!promise.threw()) return promise.take();
    const Object failed = quor::create_promise(agent);
    quor::reject_promise(agent, quor::capability_of(failed), std::exchange(agent.thrown, {}));
    return failed;
}

}
