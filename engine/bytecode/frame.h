#pragma once

#include "engine/bytecode/code.h"

namespace quor {

/// One running function, script or builtin: ECMA-262's execution context. Frames lie side by side; their registers are
/// windows on the agent's one value stack, and a callee's window begins in its caller's, where the arguments were put.
struct Frame {
    /// One unit behind the instruction that runs; so behind a call, where the caller goes on. Stored before anything
    /// that may throw, run script or collect.
    const Instruction* ip = nullptr;
    Value* registers = nullptr;  // [-1] the function, [0] `this`, then parameters, locals and temporaries
    const Code* code = nullptr;  // null: a builtin
    Slots environment;           // the innermost one
    /// How the frame was entered. 0: called by the loop that runs it, without `new`.
    enum Entry : std::uint32_t {
        New = 1,         // `new_target` counts; what is no object gives way to `this` as the result
        FromNative = 2,  // the loop ends when the frame does
        Resumed = 4,     // `suspension` counts: a generator or async function that was suspended before
        Super = 8,       // by super(): the result becomes the caller's `this`
        Getter = 16,     // by the caller's GetNamed
        Setter = 32,     // by the caller's PutNamed: the result is dropped
        Stepped = 64,    // a generator, by the caller's IteratorNext
    };
    std::uint32_t entry = 0;
    Value result;                      // the loop's result register while something else runs that must not lose it
    Value new_target;                  // only with Frame::New
    Value* arguments = nullptr;        // all of them: only with Code::keeps_arguments, and for builtins
    std::uint32_t argument_count = 0;  // likewise
    Index<Suspended> suspension;       // the frame's own record, once it was suspended
    RealmRecord* realm = nullptr;      // of a builtin; other code knows its own
};

inline RealmRecord& realm_of(const Frame& frame) { return frame.code ? *frame.code->realm : *frame.realm; }

/// A frame that waits: of a generator, an async function, or a module with a top-level await.
struct Suspended {
    Index<FunctionCode> function_code;
    const Code* code = nullptr;
    const Instruction* ip = nullptr;  // to go on at
    Slots environment;
    std::vector<Value> registers;  // the function, `this` and the rest of the frame's window
    // Where the user's code called it, if it is the program's own: errors that come later are shown there.
    SourcePlace caller;

    void for_each_handle(auto&& visit) {
        visit(function_code), visit.environment(environment), visit(caller.source);
        for (Value& value : registers) visit(value);
    }
    std::size_t owned_bytes() const { return registers.capacity() * sizeof(Value); }
};

/// How a suspended frame goes on.
enum class Resume : std::uint8_t { Next, Throw, Return };

}
