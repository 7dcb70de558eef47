#pragma once

// Calls of every kind of function.

#include "engine/heap/scoped.h"
#include "engine/values/throw_or.h"

namespace quor {

bool is_callable(const Agent& agent, Value value);
bool is_constructor(const Agent& agent, Value value);
/// 7.3.14 Call. The values are copied to the value stack at once; nothing needs a root.
ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::initializer_list<Value> arguments, Gc gc);
ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::span<const Value> arguments, Gc gc);
/// 7.3.15 Construct. new_target word 0: the constructor itself.
ThrowOr<Object> Construct(Agent& agent, Object constructor, std::span<const Value> arguments, Object new_target, Gc gc);

// --- For the interpreter

/// Calls whatever lies at `base`, with `this` and `count` arguments behind it at the top of the stack.
ThrowOr<> call_on_stack(Agent& agent, Value* base, std::uint32_t count, Gc gc);
/// The same with `new`. base[1] is free.
ThrowOr<> construct_on_stack(Agent& agent, Value* base, std::uint32_t count, Object new_target, Gc gc);
/// Calls a builtin function. new_target word 0: without `new`.
ThrowOr<> call_builtin(Agent& agent, Value* base, std::uint32_t count, Value new_target, Gc gc);

/// The object that a base constructor fills, with the prototype that new_target tells.
ThrowOr<Object> create_this(Agent& agent, Object new_target, Gc gc);

}
