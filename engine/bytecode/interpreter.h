#pragma once

// Running code. One loop runs a script function with all script functions that it calls; builtins that call script
// start a loop of their own.

#include "engine/bytecode/frame.h"
#include "engine/execution/agent.h"

namespace quor {

/// The first value of the stack that nobody uses: behind the running frame's registers, and behind what native code has
/// put there for a call that it prepares.
inline Value* top_of_stack(const Agent& agent) {
    const Frame& frame = *agent.frame;
    return frame.code ? std::max(frame.registers + frame.code->registers, agent.stack_top) : agent.stack_top;
}

/// Makes room for one more frame and for the stack up to `top`. False: threw the RangeError of too deep recursion.
bool extend_stacks(Agent& agent, const Frame* frame, const Value* top);

/// Puts a frame over the closure at `base`, its `this` and `count` arguments; keeps surplus ones if the code wants
/// them, and refuses class constructors without `new`. Null: threw.
Frame* push_function(Agent& agent, Value* base, std::uint32_t count, std::uint32_t entry, Value new_target);

/// Runs the frame on top until it returns. `result`: the result register at the start.
ThrowOr<> run(Agent& agent, Value result, Gc gc);
/// Its loop, and the one for the trace (see trace.h). They begin with the throw that is on its way, if one is.
ThrowOr<> run_plainly(Agent& agent, Value result, bool threw, Gc gc);
ThrowOr<> run_traced(Agent& agent, Value result, bool threw, Gc gc);

/// Finds the handler of the throw that is on its way and sets its frame up. Null: the throw leaves the loop.
Frame* unwind(Agent& agent);

/// Calls whatever lies at `base`, with `this` and `count` arguments behind it at the top of the stack.
ThrowOr<> call_on_stack(Agent& agent, Value* base, std::uint32_t count, Gc gc);
/// Calls a builtin function. new_target word 0: without `new`.
ThrowOr<> call_builtin(Agent& agent, Value* base, std::uint32_t count, Value new_target, Gc gc);

/// Runs a program: a script, eval code, or a module's body.
ThrowOr<> run_program(Agent& agent, Index<FunctionCode> program, Slots environment, Value this_value, Gc gc);

/// The object that a base constructor fills, with the prototype that new_target tells.
ThrowOr<Object> create_this(Agent& agent, Object new_target, Gc gc);

/// A closure.
Object create_closure(Agent& agent, Index<FunctionCode> code, Slots environment);

inline Index<FunctionCode> code_of(const Heap& heap, Value function) {
    return function.tag() == Tag::ECMAScriptFunction ? heap[Index<ECMAScriptFunctionHeapData>(function)].code
                                                     : Index<FunctionCode>(function);
}

}
