#pragma once

#include "engine/bytecode/code.h"

namespace quor {

/// One running function, script or builtin: ECMA-262's execution context. Frames lie side by side; their registers are
/// windows on the agent's one value stack, and a callee's window begins in its caller's, where the arguments were put.
struct Frame {
    const Instruction* ip = nullptr;  // where to go on; stored before any call that may throw, run script or collect
    Value* registers = nullptr;       // [-1] the function, [0] `this`, then parameters, locals and temporaries
    const Code* code = nullptr;       // null: a builtin
    Value* arguments = nullptr;       // all of them, `argument_count`
    std::uint32_t argument_count = 0;
    Slots environment;  // the innermost one
    Value new_target;   // word 0: called without `new`
    RealmRecord* realm = nullptr;
    enum Entry : std::uint32_t {
        FromScript,  // returns into the same loop
        FromNative,  // the loop ends when it returns
        Resumed,     // likewise: a generator or async function that was suspended
    } entry = FromScript;
    Index<Suspended> suspension;  // a resumed frame's own record
};

/// A frame that waits: of a generator, an async function, or a module with a top-level await.
struct Suspended {
    Index<FunctionCode> function_code;
    std::uint32_t ip = 0;  // index of the instruction to go on at
    Slots environment;
    Value new_target;
    std::vector<Value> registers;      // the function, `this` and the rest of the frame's window
    std::uint32_t argument_count = 0;  // kept only until the prologue has run

    void for_each_handle(auto&& visit) {
        visit(function_code), visit(new_target), visit.environment(environment);
        for (Value& value : registers) visit(value);
    }
};

/// How a suspended frame goes on.
enum class Resume : std::uint8_t { Next, Throw, Return };

}
