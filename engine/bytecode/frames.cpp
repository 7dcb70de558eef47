#include "engine/bytecode/interpreter.h"
#include "engine/bytecode/operations.h"
#include "engine/bytecode/trace.h"

namespace quor {

using syntax::FunctionKind;

namespace {

const Code* compile_now(Agent& agent, Index<FunctionCode> function) {
    if (compile(agent, function).threw()) return nullptr;
    const FunctionCode& record = agent.heap[function];
    Code& code = *record.code;
    const syntax::Function& node = *record.node;
    const bool class_constructor =
        node.kind == FunctionKind::Constructor || node.kind == FunctionKind::DerivedConstructor;
    code.calls_plainly = !class_constructor && !code.keeps_arguments;
    code.derived = node.kind == FunctionKind::DerivedConstructor;
    code.constructs = constructs(node);
    code.news_plainly = code.constructs && !code.keeps_arguments;
    return &code;
}

/// The function's code, compiled now if need be. Null: threw.
const Code* ready_code(Agent& agent, Index<FunctionCode> function) {
    const Code* code = agent.heap[function].code.get();
    return code ? code : compile_now(agent, function);
}

/// Puts a frame for `code` over the function at `base`, its `this` and `count` arguments. Null: threw.
[[gnu::always_inline]] inline Frame* push_frame(Agent& agent, const Code* code, Slots environment, Value* base,
                                                std::uint32_t count, std::uint32_t entry) {
    Frame* frame = agent.frame + 1;
    Value* registers = base + 1;
    if (frame > agent.last_frame || registers + code->registers > agent.stack_limit) [[unlikely]] {
        if (!extend_stacks(agent, frame, registers + code->registers)) return nullptr;
    }
    while (count < code->parameters) registers[++count] = undefined;
    frame->ip = code->instructions.data();
    frame->registers = registers;
    frame->code = code;
    frame->environment = environment;
    frame->entry = entry;
    agent.frame = frame;
    return frame;
}

}

Frame* push_function(Agent& agent, Value* base, std::uint32_t count, std::uint32_t entry, Value new_target) {
    const ECMAScriptFunctionHeapData& function = agent.heap[Index<ECMAScriptFunctionHeapData>(*base)];
    const Code* code = ready_code(agent, function.code);
    if (!code) return nullptr;
    const std::uint32_t given = count;
    Value* arguments = base + 2;
    if (code->keeps_arguments && count > code->parameters) {
        // The frame starts above the arguments, with the function, `this` and the parameters copied up.
        Value* above = arguments + count;
        if (above + 2 + code->parameters > agent.stack_limit &&
            !extend_stacks(agent, agent.frame + 1, above + 2 + code->parameters)) {
            return nullptr;
        }
        std::copy_n(base, 2 + code->parameters, above);
        base = above;
        count = code->parameters;
    }
    Frame* frame = push_frame(agent, code, function.environment, base, count, entry);
    if (!frame) return nullptr;
    frame->new_target = new_target;
    frame->arguments = arguments;
    frame->argument_count = given;
    const FunctionKind kind = agent.heap[function.code].node->kind;
    if (!(entry & Frame::New) && (kind == FunctionKind::Constructor || kind == FunctionKind::DerivedConstructor)) {
        (void)agent.throw_type_error("class constructors must be invoked with 'new'");
        --agent.frame;
        // The error is one of the class's realm, but shown where the call stands.
        if (const SourcePlace call = agent.place(); call.source) agent.blame(call);
        return nullptr;
    }
    return frame;
}

ThrowOr<> run_function(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    TRY(agent.check_stack());
    const ECMAScriptFunctionHeapData& function = agent.heap[Index<ECMAScriptFunctionHeapData>(*base)];
    const Code* code = agent.heap[function.code].code.get();
    const Frame* frame = code && code->calls_plainly
                             ? push_frame(agent, code, function.environment, base, count, Frame::FromNative)
                             : push_function(agent, base, count, Frame::FromNative, {});
    return frame ? run(agent, undefined, gc) : Threw{};
}

ThrowOr<void> call_repeatedly(Agent& agent, RepeatedCalls& calls, Gc gc) {
    TRY(agent.check_stack());
    for (Value answer; TRY(calls.next(answer));) {
        if (calls.base->tag() == Tag::ECMAScriptFunction) {
            if (!push_function(agent, calls.base, calls.count, Frame::FromNative, {})) return Threw{};
            (void)TRY(run(agent, undefined, &calls, gc));
            return {};
        }
        answer = TRY(call_on_stack(agent, calls.base, calls.count, gc));
    }
    return {};
}

std::optional<Difference> difference_of(Agent& agent, Value function) {
    if (function.tag() != Tag::ECMAScriptFunction || agent.trace) return {};
    const Code* code = ready_code(agent, code_of(agent.heap, function));
    if (!code || !code->calls_plainly || code->parameters < 2) return {};
    const Instruction &first = code->instructions[0], &second = code->instructions[1];
    if (Op(first.opcode) != Op::SubtractRR || Op(second.opcode) != Op::Return) return {};
    if (first.a == 1 && first.b == 2) return Difference::Ascending;
    if (first.a == 2 && first.b == 1) return Difference::Descending;
    return {};
}

Frame* unwind(Agent& agent) {
    const bool may_catch = !agent.heap.is_stopped();
    for (;;) {
        Frame* frame = agent.frame;
        frame->result = {};
        const Code& code = *frame->code;
        const auto running = static_cast<std::uint32_t>(frame->ip - code.instructions.data()) - 1;
        for (const Handler& handler : code.handlers) {
            if (!may_catch || running < handler.start || running >= handler.end) continue;
            frame->ip = code.instructions.data() + handler.target;
            if (agent.trace) trace_catch(agent, handler.target);
            return frame;
        }
        --agent.frame;
        if (agent.trace) trace_line("Exiting function with error\n\n");
        if (frame->entry & Frame::FromNative) return nullptr;
        if (frame->entry & Frame::Stepped) end_generator(agent, agent.frame->registers[agent.frame->ip[-1].a]);
    }
}

/// A std::bad_alloc becomes the RangeError of the instruction that ran. The loop then starts again with the handler
/// that catches it, if a frame of this run has one.
ThrowOr<> run(Agent& agent, Value result, RepeatedCalls* calls, Gc gc) {
    const bool outer = std::exchange(agent.heap.may_refuse, true);
    const Frame* const lowest = agent.frame;
    for (bool threw = false; agent.frame >= lowest; threw = true) {
        try {
            const ThrowOr<> answer = agent.trace ? run_traced(agent, result, calls, threw, gc)
                                                 : run_plainly(agent, result, calls, threw, gc);
            agent.heap.may_refuse = outer;
            return answer;
        } catch (const std::bad_alloc&) {  // from the heap or a library, wherever memory was asked for
            (void)agent.throw_out_of_memory();
        }
    }
    agent.heap.may_refuse = outer;  // thrown by the builtin, between two of its calls
    return Threw{};
}

ThrowOr<> run_program(Agent& agent, Index<FunctionCode> program, Slots environment, Value this_value, Gc gc) {
    TRY(agent.check_stack());
    const Scoped kept_this(agent, this_value);
    const Scoped kept(agent, program);
    const Code* code = ready_code(agent, program);
    if (!code) return Threw{};
    Value* base = push_call(agent, Value(kept->word()), *kept_this, {});
    if (!base) return Threw{};
    const ClaimStack claimed(agent, base + 2);
    Frame* frame = push_frame(agent, code, environment, base, 0, Frame::FromNative);
    if (!frame) return Threw{};
    frame->argument_count = 0;
    return run(agent, undefined, gc);
}

}
