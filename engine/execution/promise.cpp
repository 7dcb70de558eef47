#include "engine/execution/promise.h"

#include "engine/execution/generator.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/module.h"
#include "engine/execution/waiting.h"
#include "engine/objects/exotic.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

/// Whether a capability still counts. If so, every other copy of it is spent.
bool claim(Agent& agent, PromiseCapability capability) {
    if (!capability.promise) return false;
    PromiseHeapData& promise = agent.heap.edit(capability.promise);
    if (promise.state != PromiseHeapData::Pending || promise.epoch != capability.epoch) return false;
    ++promise.epoch;
    return true;
}

void enqueue_reaction(Agent& agent, Index<PromiseReactionRecord> reaction, Value value, bool rejected) {
    agent.host.enqueue_job(
        agent, Job{.kind = Job::Reaction, .flag = rejected, .target = Value(reaction.word()), .argument = value});
}

/// 27.2.1.4 FulfillPromise and 27.2.1.7 RejectPromise
void settle(Agent& agent, Index<PromiseHeapData> index, Value value, bool rejected) {
    PromiseHeapData& promise = agent.heap.edit(index);
    promise.state = rejected ? PromiseHeapData::Rejected : PromiseHeapData::Fulfilled;
    promise.result = value;
    promise.handled |= bool(promise.reactions);
    // They are chained with the newest first, and run in the order of their registration.
    Index<PromiseReactionRecord> oldest;
    for (Index<PromiseReactionRecord> at = std::exchange(promise.reactions, {}); at;) {
        const Index<PromiseReactionRecord> next = std::exchange(agent.heap.edit(at).next, oldest);
        oldest = std::exchange(at, next);
    }
    if (rejected && !promise.handled)
        agent.host.promise_rejection_tracker(agent, Object(index.word()), HostHooks::Rejection::Reject);
    while (oldest) {
        const Index<PromiseReactionRecord> reaction = oldest;
        oldest = std::exchange(agent.heap.edit(reaction).next, {});
        enqueue_reaction(agent, reaction, value, rejected);
    }
}

}

Object create_promise(Agent& agent) { return keep_realm(agent, Object(agent.heap.make(PromiseHeapData{}).word())); }

/// 27.2.1.3.2 Promise Resolve Functions
void resolve_promise(Agent& agent, PromiseCapability capability, Value resolution, Gc gc) {
    if (!claim(agent, capability)) return;
    if (!resolution.is_object()) return settle(agent, capability.promise, resolution, false);
    if (resolution == Value(capability.promise.word())) {
        (void)agent.throw_type_error("Tried to resolve a promise with itself.");
        return settle(agent, capability.promise, std::exchange(agent.thrown, {}), true);
    }
    const Scoped promise(agent, capability.promise);
    const Scoped thenable(agent, Object(resolution));
    const ThrowOr<> then = Get(agent, *thenable, "then", gc);
    if (then.threw()) return settle(agent, *promise, std::exchange(agent.thrown, {}), true);
    if (!is_callable(agent, then.take())) return settle(agent, *promise, *thenable, false);
    agent.host.enqueue_job(agent, Job{.kind = Job::ResolveThenable,
                                      .number = agent.heap[*promise].epoch,
                                      .target = Value(promise->word()),
                                      .argument = *thenable,
                                      .function = then.take()});
}

void reject_promise(Agent& agent, PromiseCapability capability, Value reason) {
    if (claim(agent, capability)) settle(agent, capability.promise, reason, true);
}

ThrowOr<Object> PromiseResolve(Agent& agent, Value value, Gc gc) {
    const Scoped kept(agent, value);
    if (value.tag() == Tag::Promise) {
        const Value constructor = TRY(Get(agent, Object(value), "constructor", gc));
        if (constructor == agent.realm()[Intrinsic::Promise]) return Object(*kept);
    }
    const Object promise = create_promise(agent);
    const Scoped result(agent, promise);
    resolve_promise(agent, capability_of(promise), *kept, gc);
    return *result;
}

ThrowOr<Object> promise_of(Agent& agent, Value value, Gc gc) {
    const bool plain = value.tag() == Tag::Promise && !agent.heap[Index<PromiseHeapData>(value)].backing_object;
    return plain ? Object(value) : PromiseResolve(agent, value, gc);
}

void perform_then(Agent& agent, Object object, const PromiseReactionRecord& reaction) {
    perform_then(agent, object, agent.heap.make(reaction));
}

void perform_then(Agent& agent, Object object, Index<PromiseReactionRecord> reaction) {
    PromiseHeapData& promise = agent.heap.edit(Index<PromiseHeapData>(object));
    if (promise.state == PromiseHeapData::Pending) {
        agent.heap.edit(reaction).next = std::exchange(promise.reactions, reaction);
        return;
    }
    const bool rejected = promise.state == PromiseHeapData::Rejected;
    if (rejected && !std::exchange(promise.handled, true))
        agent.host.promise_rejection_tracker(agent, object, HostHooks::Rejection::Handle);
    enqueue_reaction(agent, reaction, promise.result, rejected);
}

void mark_handled(Agent& agent, Object object) {
    PromiseHeapData& promise = agent.heap.edit(Index<PromiseHeapData>(object));
    const bool untold = promise.state == PromiseHeapData::Rejected && !promise.handled;
    promise.handled = true;
    if (untold) agent.host.promise_rejection_tracker(agent, object, HostHooks::Rejection::Handle);
}

Object create_resolving_function(Agent& agent, PromiseCapability capability, bool rejects) {
    PromiseResolvingFunctionHeapData function;
    function.capability = capability, function.rejects = rejects;
    return Object(agent.heap.make(function).word());
}

ThrowOr<> call_resolving_function(Agent& agent, Value function, Value argument, Gc gc) {
    const PromiseResolvingFunctionHeapData& record = agent.heap[Index<PromiseResolvingFunctionHeapData>(function)];
    if (record.rejects) {
        reject_promise(agent, record.capability, argument);
    } else {
        resolve_promise(agent, record.capability, argument, gc);
    }
    return undefined;
}

// --- Jobs

namespace {

/// 27.2.2.1 NewPromiseReactionJob
ThrowOr<void> run_reaction(Agent& agent, const Job& job, Gc gc) {
    const PromiseReactionRecord& record = agent.heap[Index<PromiseReactionRecord>(job.target)];
    const Scoped capability(agent, record.capability);
    switch (record.handler) {
        case PromiseReactionRecord::Await:
            return continue_after_await(agent, Index<Suspended>(record.on_fulfilled), job.argument, job.flag, gc);
        case PromiseReactionRecord::AsyncGenerator:
            async_generator_returned(agent, Object(record.on_fulfilled), job.argument, job.flag, gc);
            return {};
        case PromiseReactionRecord::Group: {
            const Scoped reaction(agent, record);
            return settle_group(agent, *reaction, job.argument, job.flag, gc);
        }
        case PromiseReactionRecord::Module:
            return async_module_settled(agent, Index<SourceTextModuleRecord>(record.on_fulfilled), job.argument,
                                        job.flag, gc);
        case PromiseReactionRecord::Import:
            continue_import(agent, ModuleIndex(record.on_fulfilled), *capability, record.number, job.argument, job.flag,
                            gc);
            return {};
        default: break;
    }
    const Value handler = job.flag ? record.on_rejected : record.on_fulfilled;
    if (!handler) {
        if (job.flag) {
            reject_promise(agent, *capability, job.argument);
        } else {
            resolve_promise(agent, *capability, job.argument, gc);
        }
        return {};
    }
    const ThrowOr<> result = Call(agent, handler, undefined, {job.argument}, gc);
    if (result.threw()) {
        reject_promise(agent, *capability, std::exchange(agent.thrown, {}));
    } else {
        resolve_promise(agent, *capability, result.take(), gc);
    }
    return {};
}

/// 27.2.2.2 NewPromiseResolveThenableJob
void resolve_thenable(Agent& agent, const Job& job, Gc gc) {
    const Scoped capability(agent, PromiseCapability{Index<PromiseHeapData>(job.target), job.number});
    const Scoped thenable(agent, job.argument), then(agent, job.function);
    const Object resolve = create_resolving_function(agent, *capability, false);
    const Object reject = create_resolving_function(agent, *capability, true);
    if (Call(agent, *then, *thenable, {resolve, reject}, gc).threw())
        reject_promise(agent, *capability, std::exchange(agent.thrown, {}));
}

}

ThrowOr<void> run_job(Agent& agent, const Job& job, Gc gc) {
    switch (job.kind) {
        case Job::Reaction: return run_reaction(agent, job, gc);
        case Job::ResolveThenable: resolve_thenable(agent, job, gc); return {};
        case Job::Call: (void)TRY(Call(agent, job.target, undefined, {job.argument}, gc)); return {};
        case Job::Waiter: settle_wait(agent, job, gc); return {};
        case Job::CleanUp: return clean_up_registry(agent, Object(job.target), gc);
    }
    return {};
}

}
