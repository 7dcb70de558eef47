#pragma once

// The one stack of values: registers of frames, and calls that native code prepares.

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

/// Claims the stack up to `top` for a C++ scope.
class ClaimStack {
public:
    ClaimStack(Agent& agent, Value* top) : agent_(agent), before_(std::exchange(agent.stack_top, top)) {}
    ~ClaimStack() { agent_.stack_top = before_; }

private:
    Agent& agent_;
    Value* before_;
};

/// Copies a native call's values to the stack. Null: threw.
[[gnu::always_inline]] inline Value* push_call(Agent& agent, Value function, Value this_value,
                                               std::span<const Value> arguments) {
    Value* base = top_of_stack(agent);
    Value* top = base + 2 + arguments.size();
    if (top > agent.stack_limit && !extend_stacks(agent, agent.frame, top)) return nullptr;
    base[0] = function;
    base[1] = this_value;
    for (Value* place = base + 2; const Value argument : arguments) *place++ = argument;
    return base;
}

}
