#include "engine/bytecode/interpreter.h"

#include "engine/bytecode/operations.h"
#include "engine/bytecode/operators.h"
#include "engine/execution/promise.h"
#include "engine/objects/array.h"
#include "engine/objects/inline_cache.h"
#include "engine/objects/typed_array.h"

namespace quor {

// The loop keeps six values in the processor's saved registers: ip, registers, constants, result, frame and agent. So
// - nothing takes the address of one of them, not even in a rare handler;
// - whatever doesn't fit a few lines is a function of its own (operations.h);
// - before such a call that may throw, run script or collect, the frame gets the ip (SAVE).
//
// Where memory runs out, the loop catches the std::bad_alloc and saves the ip then: no instruction has to, whatever it asks
// memory for. But what is needed behind a call that may end so takes one of those registers or lies on the stack, however
// rare the call. So handlers read their operands anew there, and functions that take no memory are noexcept.
//
// The handlers stand in handlers/*.inc, by family. They end in one of
//   NEXT(units)  goes on behind the instruction, whose units are its own one and those of its sites
//   SAFE(units)  the same behind whatever may have allocated: here collections start
//   JUMP()       goes on where the instruction's Target says

#define SAVE() frame->ip = ip + 1
#define A registers[ip->a]
#define B registers[ip->b]
#define C registers[ip->c]
#define WIDE ip->wide()
#define KEY PropertyKey(constants[ip->c])
#define NAME PropertyKey(constants[ip->wide()])
#define SITE(number) reinterpret_cast<Site*>(const_cast<Instruction*>(ip + 1 + (number)))

#ifdef QUILLMERE_CHECKED
#define QUOR_STEPS
#endif
#ifdef QUOR_STEPS
#define DISPATCH() goto step
#else
#define DISPATCH() goto* labels[ip->opcode]
#endif
#define NEXT(units)    \
    do {               \
        ip += (units); \
        DISPATCH();    \
    } while (false)
#define CONTINUE_SAFELY()                             \
    do {                                              \
        if (agent.heap.is_interrupted()) [[unlikely]] \
            goto safepoint;                           \
        DISPATCH();                                   \
    } while (false)
#define SAFE(units)        \
    do {                   \
        ip += (units);     \
        CONTINUE_SAFELY(); \
    } while (false)
#define JUMP()                \
    do {                      \
        ip += ip->distance(); \
        NEXT(1);              \
    } while (false)

/// The result becomes what an operation answers, which may throw.
#define RESULT(...)                              \
    do {                                         \
        SAVE();                                  \
        const ThrowOr<> answer_ = (__VA_ARGS__); \
        if (answer_.threw()) [[unlikely]]        \
            goto throwing;                       \
        result = answer_.take();                 \
    } while (false)
/// An operation without a value. The result stays; meanwhile the frame keeps it, and no longer: what the script lets go
/// must not live on there.
#define EFFECT(...)                                  \
    do {                                             \
        SAVE();                                      \
        frame->result = result;                      \
        const ThrowOr<void> answer_ = (__VA_ARGS__); \
        if (answer_.threw()) [[unlikely]]            \
            goto throwing;                           \
        result = std::exchange(frame->result, {});   \
    } while (false)

/// Compares with <, <=, > or >=, and hands the answer to DECIDE, which goes on elsewhere.
#define COMPARE(compare, left_operand, right_operand, DECIDE)                                                 \
    do {                                                                                                      \
        const Value left = left_operand, right = right_operand;                                               \
        if (left.is_integer() && right.is_integer()) [[likely]]                                               \
            DECIDE(compare(static_cast<std::int64_t>(left.bits()), static_cast<std::int64_t>(right.bits()))); \
        double a, b;                                                                                          \
        if (read_numbers(left, right, a, b)) DECIDE(compare(a, b));                                           \
        SAVE();                                                                                               \
        const Answer answer = compare.slow(agent, left, right, gc);                                           \
        if (answer == Answer::Threw) [[unlikely]]                                                             \
            goto throwing;                                                                                    \
        DECIDE(answer == Answer::True);                                                                       \
    } while (false)

#ifndef RUN
#define RUN run_plainly
#endif
ThrowOr<> RUN(Agent& agent, Value result, RepeatedCalls* calls, bool threw, Gc gc) {
    static const void* const labels[] = {
#define OP(name, ...) &&name,
#include "engine/bytecode/opcodes.def"
    };

#ifndef QUOR_STEPS
    // Where a double arrives from the instruction before, see handlers/arithmetic.inc.
#define TAKES(name, end) \
    nullptr, nullptr, nullptr, &&name##RA##end##Number, &&name##AR##end##Number, &&name##AI##end##Number
#define TAKE(end) TAKES(Add, end), TAKES(Subtract, end), TAKES(Multiply, end), TAKES(Divide, end)
    static const void* const number_labels[] = {TAKE(Passing), TAKE()};
#undef TAKE
#undef TAKES
#endif

    Frame* frame = agent.frame;
    Value* registers;
    const Instruction* ip = frame->ip;
    const Value* constants;
    try {
        if (threw) goto throwing;

    enter:
        registers = frame->registers;
        ip = frame->ip;
        constants = frame->code->constants.data();

    safepoint:
        if (agent.heap.is_interrupted()) [[unlikely]] { EFFECT(handle_interrupt(agent)); }
        DISPATCH();

#ifdef QUOR_STEPS
    step:
        if (agent.stress || agent.trace) {
            frame->ip = ip;
            frame->result = result;
            before_step(agent);
            result = std::exchange(frame->result, {});
        }
        goto* labels[ip->opcode];
#endif

    throwing:
        frame = unwind(agent);
        if (!frame) return Threw{};
        result = std::exchange(agent.thrown, {});
        registers = frame->registers;
        ip = frame->ip;
        constants = frame->code->constants.data();
        DISPATCH();  // no collection yet: first RestoreScope lets go what the aborted block held

#include "engine/bytecode/handlers/arithmetic.inc"
#include "engine/bytecode/handlers/calls.inc"
#include "engine/bytecode/handlers/control.inc"
#include "engine/bytecode/handlers/making.inc"
#include "engine/bytecode/handlers/names.inc"
#include "engine/bytecode/handlers/properties.inc"
#include "engine/bytecode/handlers/suspension.inc"
    } catch (const std::bad_alloc&) {
        frame->ip = ip + 1;
        throw;
    }
}

}
