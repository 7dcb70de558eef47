#pragma once

// Running code. One loop runs a script function with all script functions that it calls; builtins that call script
// start a loop of their own, those that do it again and again one for all calls. interpreter.cpp has the loop,
// frames.cpp the rest.

#include "engine/bytecode/repeated_calls.h"

namespace quor {

/// Puts a frame over the closure at `base`, its `this` and `count` arguments; keeps surplus ones if the code wants
/// them, and refuses class constructors without `new`. Null: threw.
Frame* push_function(Agent& agent, Value* base, std::uint32_t count, std::uint32_t entry, Value new_target);
/// The same, and runs it.
ThrowOr<> run_function(Agent& agent, Value* base, std::uint32_t count, Gc gc);

/// Runs the frame on top until it returns. With `calls`, whose first call it is, goes on until all of them are made.
/// `result`: what the result register begins with.
ThrowOr<> run(Agent& agent, Value result, RepeatedCalls* calls, Gc gc);
inline ThrowOr<> run(Agent& agent, Value result, Gc gc) { return run(agent, result, nullptr, gc); }
/// Its loop, and the copy that serves the trace (see trace.h). `threw`: it begins with the handler of a throw.
ThrowOr<> run_plainly(Agent& agent, Value result, RepeatedCalls* calls, bool threw, Gc gc);
ThrowOr<> run_traced(Agent& agent, Value result, RepeatedCalls* calls, bool threw, Gc gc);

/// Finds the handler of the throw that is on its way and sets its frame up. Null: the throw leaves the loop.
Frame* unwind(Agent& agent);

/// Whether a function is just (a, b) => a - b, which sorts numbers up, or b - a. Two numbers need no call of it.
enum class Difference : std::uint8_t { Ascending, Descending };
std::optional<Difference> difference_of(Agent& agent, Value function);

/// Runs a program: a script, eval code, or a module's body.
ThrowOr<> run_program(Agent& agent, Index<FunctionCode> program, Slots environment, Value this_value, Gc gc);

inline Index<FunctionCode> code_of(const Heap& heap, Value function) {
    return function.tag() == Tag::ECMAScriptFunction ? heap[Index<ECMAScriptFunctionHeapData>(function)].code
                                                     : Index<FunctionCode>(function);
}

}
