#pragma once

#include "runtime/op.h"

namespace quillmere::promises {

// Promises as streams use them: settled without resolving functions, whatever scripts have done to Promise.

using NativeOp = ThrowOr<>(Agent&, Value, Arguments, Gc);

/// newPromise(handled): a pending promise. When `handled`, its rejection is never reported.
NativeOp new_promise;
/// resolve(promise, value), reject(promise, reason): nothing happens without a promise, or when it is settled.
NativeOp resolve, reject;
/// isSettled(promise): whether one of these two has been called.
NativeOp is_settled;
/// then(promise, onFulfilled, onRejected): the derived promise.
NativeOp then;
/// call(callback, receiver, ...parameters): a promise of the result; rejected when the callback throws.
NativeOp call;

}
