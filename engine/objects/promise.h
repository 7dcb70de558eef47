#pragma once

// The records of promises, generators and async functions. engine/builtins/promise/ and generator/ know what they do.

#include "engine/bytecode/frame.h"
#include "engine/objects/object.h"

namespace quor {

/// The right to settle a promise. Only the copy with the promise's current epoch counts: using it spends all others.
struct PromiseCapability {
    Index<PromiseHeapData> promise;  // 0: nobody waits for the result
    std::uint32_t epoch = 0;

    void for_each_handle(auto&& visit) { visit(promise); }
};

struct PromiseHeapData {
    Index<ObjectRecord> backing_object;
    enum State : std::uint8_t { Pending, Fulfilled, Rejected } state = Pending;
    bool handled = false;
    std::uint32_t epoch = 0;
    Value result;
    Index<PromiseReactionRecord> reactions;  // newest first, chained

    void for_each_handle(auto&& visit) { visit(backing_object), visit(result), visit(reactions); }
};

/// What happens when a promise is settled, either way.
struct PromiseReactionRecord {
    enum Handler : std::uint8_t {
        Functions,       // on_fulfilled and on_rejected, each a function or word 0
        Await,           // on_fulfilled: a Suspended that goes on
        AsyncGenerator,  // on_fulfilled: the generator whose queue goes on
        Group,           // on_fulfilled: a PromiseGroup; `number` is the place in it
        Module,          // on_fulfilled: a SourceTextModule
        Import,          // on_fulfilled: the module of an import(); `number` tells the step
        Native,          // on_fulfilled: a builtin function, called with the value, on_rejected likewise
    } handler = Functions;
    std::uint32_t number = 0;
    PromiseCapability capability;
    Value on_fulfilled, on_rejected;
    Index<PromiseReactionRecord> next;

    void for_each_handle(auto&& visit) {
        capability.for_each_handle(visit), visit(on_fulfilled), visit(on_rejected), visit(next);
    }
};
/// Of Promise.all, allSettled and any.
struct PromiseGroupRecord {
    enum Kind : std::uint8_t { All, AllSettled, Any } kind = All;
    std::uint32_t remaining = 0;
    PromiseCapability capability;
    Object results;

    void for_each_handle(auto&& visit) { capability.for_each_handle(visit), visit(results); }
};

/// `resolve` or `reject` as a promise's executor gets them.
struct PromiseResolvingFunctionHeapData {
    Index<ObjectRecord> backing_object;
    bool rejects = false;
    PromiseCapability capability;

    void for_each_handle(auto&& visit) { visit(backing_object), capability.for_each_handle(visit); }
};
/// What `finally` hands to `then`.
struct PromiseFinallyFunctionHeapData {
    Index<ObjectRecord> backing_object;
    enum Kind : std::uint8_t { Then, Catch, Value_, Thrower } kind = Then;
    Value on_finally, constructor;  // Value_, Thrower: on_finally is the value that goes on

    void for_each_handle(auto&& visit) { visit(backing_object), visit(on_finally), visit(constructor); }
};

struct GeneratorHeapData {
    Index<ObjectRecord> backing_object;
    enum State : std::uint8_t { SuspendedStart, SuspendedYield, Executing, Completed } state = SuspendedStart;
    bool delegates = false;  // what it gives out is the result object of an inner iterator
    Index<Suspended> suspended;
    Value inner;  // the generator that its `yield*` waits for, by the usual next()

    void for_each_handle(auto&& visit) { visit(backing_object), visit(suspended), visit(inner); }
};
struct AsyncGeneratorHeapData {
    struct Request {
        Resume how;
        Value value;
        PromiseCapability capability;
    };
    Index<ObjectRecord> backing_object;
    enum State : std::uint8_t {
        SuspendedStart,
        SuspendedYield,
        Executing,
        DrainingQueue,  // the body has ended: what still waits gets its answers, one after the other
        Completed
    } state = SuspendedStart;
    Index<Suspended> suspended;
    std::vector<Request> queue;
    std::size_t answered = 0;  // that many at the front of the queue

    bool has_request() const { return answered < queue.size(); }
    const Request& request() const { return queue[answered]; }
    PromiseCapability take_request() {
        const PromiseCapability capability = queue[answered++].capability;
        if (answered * 2 >= queue.size()) {
            queue.erase(queue.begin(), queue.begin() + static_cast<std::ptrdiff_t>(answered));
            answered = 0;
        }
        return capability;
    }

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit(suspended);
        for (std::size_t i = answered; i < queue.size(); ++i)
            visit(queue[i].value), queue[i].capability.for_each_handle(visit);
    }
};

}
