/*
 * Declares the two checks that Atomics functions make on an array and an index, and the waiting
 * functions, which atomics.cpp lists in its table of properties beside its own.
 */
#pragma once

#include "engine/builtins/binary/binary.h"

namespace quor {

/// 25.4.3.1 ValidateIntegerTypedArray
ThrowOr<View> ValidateIntegerTypedArray(Agent& agent, Value array, bool waitable);
/// 25.4.3.2 ValidateAtomicAccess: the index of an element
ThrowOr<std::uint64_t> ValidateAtomicAccess(Agent& agent, std::uint64_t length, Value index_value, Gc gc);

// waiting.cpp
ThrowOr<> atomics_wait(Agent& agent, Value this_value, Arguments arguments, Gc gc);
ThrowOr<> atomics_wait_async(Agent& agent, Value this_value, Arguments arguments, Gc gc);
ThrowOr<> atomics_notify(Agent& agent, Value this_value, Arguments arguments, Gc gc);

}
