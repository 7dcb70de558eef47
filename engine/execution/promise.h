#pragma once

// Settling promises. What scripts see of them is in engine/builtins/promise/.

#include "engine/objects/promise.h"

namespace quor {

/// A pending promise of the running realm.
Object create_promise(Agent& agent);
/// The right to settle a promise that nobody has resolved yet.
inline PromiseCapability capability_of(Object new_promise) { return {Index<PromiseHeapData>(new_promise), 0}; }

/// What a promise's `resolve` function does: adopts a thenable's state. Never throws; reads `then`.
void resolve_promise(Agent& agent, PromiseCapability capability, Value resolution, Gc gc);
void reject_promise(Agent& agent, PromiseCapability capability, Value reason);

/// 27.2.4.7.1 PromiseResolve for %Promise%
ThrowOr<Object> PromiseResolve(Agent& agent, Value value, Gc gc);
/// The same for the program's own code: a promise that is as the engine made it counts itself, whatever scripts have made of
/// `constructor` and `then`. Else loops that read a stream might never see its end.
ThrowOr<Object> promise_of(Agent& agent, Value value, Gc gc);

/// 27.2.5.4.1 PerformPromiseThen
void perform_then(Agent& agent, Object promise, const PromiseReactionRecord& reaction);
/// The same with a reaction that lies in the heap already: this needs no memory there.
void perform_then(Agent& agent, Object promise, Index<PromiseReactionRecord> reaction);

/// Native code looks after the promise: its rejection is no error that nobody handles.
void mark_handled(Agent& agent, Object promise);

/// The functions `resolve` and `reject` of a capability.
Object create_resolving_function(Agent& agent, PromiseCapability capability, bool rejects);
ThrowOr<> call_resolving_function(Agent& agent, Value function, Value argument, Gc gc);

/// What engine/builtins/promise/ does with its own kinds of functions and reactions.
ThrowOr<> call_finally_function(Agent& agent, Value function, Value argument, Gc gc);
ThrowOr<void> settle_group(Agent& agent, const PromiseReactionRecord& reaction, Value value, bool rejected, Gc gc);

}
