#pragma once

// The calls that a builtin makes of one function again and again, as map() and forEach() do. The interpreter's loop
// starts once for all of them: when one has returned, it asks for the next.

#include "engine/bytecode/value_stack.h"

namespace quor {

class RepeatedCalls {
public:
    /// Takes what the last call answered, word 0 before the first, and puts the next one to `base`. False: that was all.
    virtual ThrowOr<bool> next(Value answer) = 0;

    Value* const base;  // the function, `this` and the arguments
    const std::uint32_t count;

protected:
    RepeatedCalls(Value* base, std::uint32_t count) : base(base), count(count) {}
    ~RepeatedCalls() = default;
};

/// Sets a call up: `values` are its function, `this` and arguments.
inline void set_call(Value* base, std::convertible_to<Value> auto... values) { ((*base++ = values), ...); }

/// Makes the calls. The function is the same in all of them.
ThrowOr<void> call_repeatedly(Agent& agent, RepeatedCalls& calls, Gc gc);

/// The same with a function `next(answer, base)`. `arity`: how many arguments it sets.
template <std::uint32_t arity, class Next>
ThrowOr<void> call_repeatedly(Agent& agent, Next&& next, Gc gc) {
    struct Calls final : RepeatedCalls {
        Calls(Value* base, Next& next) : RepeatedCalls(base, arity), next_(next) {}
        ThrowOr<bool> next(Value answer) override { return next_(answer, base); }
        Next& next_;
    };
    Value* base = push_call(agent, undefined, undefined, std::array<Value, arity>());
    if (!base) return Threw{};
    const ClaimStack claimed(agent, base + 2 + arity);
    Calls calls(base, next);
    return call_repeatedly(agent, calls, gc);
}

}
