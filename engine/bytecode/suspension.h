#pragma once

// Generators and async functions: taking frames off before they have ended, and putting them back.

#include "engine/bytecode/operations.h"

namespace quor {

/// Copies the running frame into its record and takes it off.
Index<Suspended> suspend(Agent& agent);
/// Puts a suspended frame back on and runs it. To throw word 0 is to go on with what is on its way already.
ThrowOr<> resume(Agent& agent, Index<Suspended> index, Resume how, Value value, Gc gc);

// async_generators.cpp. `generator` is a root.

/// Gives a value out. Goes on at once when the next request waits already; `how` then tells what it asks.
ThrowOr<> async_yield(Agent& agent, const Value& generator, Value value, Resume& how, Gc gc);
/// Its code has ended, by itself or (`rejects`) by a throw.
void end_async_generator(Agent& agent, const Value& generator, Value result, bool rejects, Gc gc);

}
