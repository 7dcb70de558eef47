#pragma once

// What `print-internals` shows on standard error: each body when it is compiled and when it is entered, every
// instruction, jumps, errors and suspensions. While Agent::trace is set, a second copy of the interpreter's loop runs
// (traced_interpreter.cpp); the usual one knows nothing of it.

#include <string_view>

#include "engine/bytecode/code.h"
#include "engine/bytecode/frame.h"

namespace quor {

struct Trace {
    // The instruction before, unless its frame has been left since.
    const Frame* frame = nullptr;
    const Instruction* last = nullptr;
};

void set_trace(Agent& agent, bool on);
/// Before an instruction: the running frame's ip points at it.
void trace_instruction(Agent& agent);
void trace_line(std::string_view line);
/// A throw that is on its way goes on in the running frame.
void trace_catch(Agent& agent, std::uint32_t target);
void trace_yield(Agent& agent, Value value);
void trace_resumption(Resume how);
void trace_compiling(const syntax::Function& function);

}
