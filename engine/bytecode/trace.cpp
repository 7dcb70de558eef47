#include "engine/bytecode/trace.h"

#include <algorithm>
#include <cstdio>

#include "engine/bytecode/operands.h"
#include "engine/execution/agent.h"

namespace quor {

namespace {

struct Kind {
    Tag tag;
    const char* name;
};
constexpr Kind kinds[] = {
    {Tag::None, "None"},
    {Tag::Undefined, "Undefined"},
    {Tag::Null, "Null"},
    {Tag::Boolean, "Boolean"},
    {Tag::SmallString, "SmallString"},
    {Tag::Integer, "Integer"},
    {Tag::SmallBigInt, "SmallBigInt"},
#define TAG(number, Name, pool, prototype) {Tag::Name, #Name},
#include "engine/heap/kinds.def"
};

const char* kind_name(Tag tag) {
    const auto* found = std::ranges::find(kinds, tag, &Kind::tag);
    return found == std::end(kinds) ? "SmallF64" : found->name;
}

/// A value as the trace shows it: its kind, and in parentheses what it holds.
std::string form(const Agent& agent, Value value) {
    std::string text = kind_name(value.tag());
    if (!value || value.is_nullish()) return text;
    const bool inside = value.is_string() || value.is_numeric() || value.is_boolean();
    return text + "(" + (inside ? constant_text(agent, value) : std::to_string(value.index())) + ")";
}

std::string frame_form(const Agent& agent, const Frame& frame) {
    std::string text = "Vm { ip: " + std::to_string(frame.ip - frame.code->instructions.data()) + ", stack: [";
    for (std::uint32_t i = 0; i < frame.code->registers; ++i) text += (i ? ", " : "") + form(agent, frame.registers[i]);
    return text + "], result: " + (frame.result ? "Some(" + form(agent, frame.result) + ")" : "None") + " }";
}

const char* jump_text(Op op) {
    const std::string_view name = name_of(op);
    if (!name.starts_with("JumpIf")) return "Jumping to ";
    return name.starts_with("JumpIfNot") ? "Comparison failed, jumping to " : "Comparison succeeded, jumping to ";
}

}

void set_trace(Agent& agent, bool on) { agent.trace = on ? std::make_unique<Trace>() : nullptr; }

void trace_line(std::string_view line) { std::fwrite(line.data(), 1, line.size(), stderr); }

void trace_catch(Agent& agent, std::uint32_t target) {
    agent.trace->frame = nullptr;
    if (Op(agent.frame->ip->opcode) == Op::ThrowAsync) return;
    trace_line("Error: " + form(agent, agent.thrown) + "\nJumping to catch block in " + std::to_string(target) +
               "\n\n");
}

void trace_yield(Agent& agent, Value value) {
    trace_line("Yielding value from function " + form(agent, value) + "\n\n");
}

void trace_resumption(Resume how) {
    constexpr const char* names[] = {"value", "error", "return"};
    trace_line(std::string("Resuming function with ") + names[int(how)] + "\n\n");
}

void trace_compiling(const syntax::Function& function) {
    using enum syntax::FunctionKind;
    const char* what = function.kind == Script   ? "Script"
                       : function.kind == Module ? "Module"
                       : function.kind == Eval   ? "Eval Body"
                                                 : "Function";
    trace_line(std::string("\n=== Compiling ") + what + " ===\n\n");
}

void trace_instruction(Agent& agent) {
    Trace& trace = *agent.trace;
    const Frame& frame = *agent.frame;
    const Instruction* const first = frame.code->instructions.data();
    const Op op = Op(frame.ip->opcode);
    std::string text;
    if (trace.frame == &frame) {
        const Op before = Op(trace.last->opcode);
        if (frame.ip != trace.last + 1 + site_units(before))
            text = jump_text(before) + std::to_string(frame.ip - first) + "\n";
    } else if (frame.ip == first) {
        text = listing(agent, *frame.code);
    }
    text.append("Executing: ").append(name_of(op)).append("\n");
    trace = {&frame, frame.ip};
    switch (op) {
        case Op::Return:
        case Op::ReturnRegister:
        case Op::ReturnUndefined:
        case Op::ReturnDerived:
        case Op::ReturnAsync:
            text += "Exiting function with result\n\n";
            trace.frame = nullptr;
            break;
        case Op::ThrowAsync:
            text += "Exiting function with error\n\n";
            trace.frame = nullptr;
            break;
        case Op::Debugger: text += "Debug: " + frame_form(agent, frame) + "\n"; break;
        default: break;
    }
    trace_line(text);
}

}
