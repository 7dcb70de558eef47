// 27.6.3 Async generators: their requests wait in a queue, and each answers with a promise.

#include "engine/bytecode/suspension.h"
#include "engine/execution/generator.h"
#include "engine/execution/promise.h"

namespace quor {

namespace {

AsyncGeneratorHeapData& record_of(Agent& agent, Value generator) {
    return agent.heap.edit(Index<AsyncGeneratorHeapData>(generator));
}

/// 27.6.3.5 AsyncGeneratorCompleteStep
void complete_step(Agent& agent, const Value& generator, Value value, bool done, bool rejected, Gc gc) {
    if (!record_of(agent, generator).has_request()) return;  // memory ran out while it was answered before
    const PromiseCapability capability = record_of(agent, generator).take_request();
    if (rejected) {
        reject_promise(agent, capability, value);
    } else {
        resolve_promise(agent, capability, create_iterator_result(agent, value, done), gc);
    }
}

/// 27.6.3.10 AsyncGeneratorDrainQueue, with 27.6.3.9 AsyncGeneratorAwaitReturn
void drain_queue(Agent& agent, const Value& generator, Gc gc) {
    record_of(agent, generator).state = AsyncGeneratorHeapData::DrainingQueue;
    while (record_of(agent, generator).has_request()) {
        const AsyncGeneratorHeapData::Request& next = record_of(agent, generator).request();
        if (next.how != Resume::Return) {
            const bool throws = next.how == Resume::Throw;
            complete_step(agent, generator, throws ? next.value : undefined, true, throws, gc);
            continue;
        }
        const ThrowOr<Object> promise = PromiseResolve(agent, next.value, gc);
        if (!promise.threw()) {
            PromiseReactionRecord reaction;
            reaction.handler = PromiseReactionRecord::AsyncGenerator;
            reaction.on_fulfilled = generator;
            return perform_then(agent, promise.take(), reaction);
        }
        complete_step(agent, generator, std::exchange(agent.thrown, {}), true, true, gc);
    }
    record_of(agent, generator).state = AsyncGeneratorHeapData::Completed;
}

void run_async_generator(Agent& agent, const Value& generator, Resume how, Value value, Gc gc) {
    AsyncGeneratorHeapData& record = record_of(agent, generator);
    record.state = AsyncGeneratorHeapData::Executing;
    // Its code has a handler around all; only too deep a recursion gets here.
    if (resume(agent, record.suspended, how, value, gc).threw()) {
        complete_step(agent, generator, std::exchange(agent.thrown, {}), true, true, gc);
        drain_queue(agent, generator, gc);
    }
}

}

ThrowOr<> async_yield(Agent& agent, const Value& generator, Value value, Resume& how, Gc gc) {
    complete_step(agent, generator, value, false, false, gc);
    AsyncGeneratorHeapData& record = record_of(agent, generator);
    if (record.has_request()) {
        how = record.request().how;
        return record.request().value;
    }
    record.state = AsyncGeneratorHeapData::SuspendedYield;
    const Index<Suspended> suspended = suspend(agent);
    record_of(agent, generator).suspended = suspended;
    return undefined;
}

void end_async_generator(Agent& agent, const Value& generator, Value result, bool rejects, Gc gc) {
    complete_step(agent, generator, result, true, rejects, gc);
    record_of(agent, generator).suspended = {};
    drain_queue(agent, generator, gc);
}

ThrowOr<> resume_async_generator(Agent& agent, Value object, Resume how, Value value, Gc gc) {
    const Scoped promise(agent, create_promise(agent));
    const PromiseCapability capability = capability_of(*promise);
    if (object.tag() != Tag::AsyncGenerator) {
        (void)agent.throw_type_error("Not an async generator object");
        reject_promise(agent, capability, std::exchange(agent.thrown, {}));
        return *promise;
    }
    const Scoped generator(agent, object);
    AsyncGeneratorHeapData& record = record_of(agent, object);
    using enum AsyncGeneratorHeapData::State;
    if (record.state == SuspendedStart && how != Resume::Next) record.state = Completed;
    if (record.state == Completed && how == Resume::Next) {
        resolve_promise(agent, capability, create_iterator_result(agent, undefined, true), gc);
        return *promise;
    }
    if (record.state == Completed && how == Resume::Throw) {
        reject_promise(agent, capability, value);
        return *promise;
    }
    record.queue.push_back({how, value, capability});
    if (record.state == Completed) {
        drain_queue(agent, *generator, gc);
    } else if (record.state == SuspendedStart || record.state == SuspendedYield) {
        run_async_generator(agent, *generator, how, value, gc);
    }
    return *promise;
}

void async_generator_returned(Agent& agent, Object object, Value value, bool rejected, Gc gc) {
    const Scoped<Value> generator(agent, object);
    complete_step(agent, *generator, value, true, rejected, gc);
    drain_queue(agent, *generator, gc);
}

}
