#pragma once

#include "engine/heap/scoped.h"
#include "engine/objects/function.h"

namespace quor {

/// Work that runs after the running script: ECMA-262's Job. 32 bytes, so that a queue of them is cheap.
struct Job {
    enum Kind : std::uint8_t {
        Reaction,         // of a promise: target is the PromiseReaction, argument the value, flag: rejected
        ResolveThenable,  // target: the promise, argument: the thenable, with `function` its `then`
        CleanUp,          // target: a FinalizationRegistry
        Call,             // target: a function, called with `argument`
        Waiter,           // of Atomics.waitAsync: the `number` of the wait; flag: it was notified
    } kind;
    bool flag = false;
    std::uint32_t number = 0;  // ResolveThenable: the promise's epoch
    Value target, argument, function;

    void for_each_handle(auto&& visit) { visit(target), visit(argument), visit(function); }
};

/// Calls a FinalizationRegistry's callback for the values that wait in it.
ThrowOr<void> clean_up_registry(Agent& agent, Object registry, Gc gc);

/// Runs one job in its realm. A throw that nobody catches comes back, with the value in agent.thrown.
ThrowOr<void> run_job(Agent& agent, const Job& job, Gc gc);

}
