#pragma once

// Running generators and async functions on after they were suspended. What scripts see of generators is in
// engine/builtins/generator/.

#include "engine/objects/promise.h"

namespace quor {

/// 27.5.3.3 GeneratorResume and 27.5.3.4 GeneratorResumeAbrupt: an iterator result. Throws for what is no generator.
ThrowOr<> resume_generator(Agent& agent, Value generator, Resume how, Value value, Gc gc);
/// next() without the result object: the value, or `finished`.
ThrowOr<> step_generator(Agent& agent, Object generator, Gc gc);

/// 27.6.1.2 to 27.6.1.4 next, return and throw of an async generator: a promise.
ThrowOr<> resume_async_generator(Agent& agent, Value generator, Resume how, Value value, Gc gc);
/// Goes on with a generator's queue when the promise that a return() waited for is settled.
void async_generator_returned(Agent& agent, Object generator, Value value, bool rejected, Gc gc);

/// Goes on behind an Await.
ThrowOr<void> continue_after_await(Agent& agent, Index<Suspended> suspended, Value value, bool rejected, Gc gc);

}
