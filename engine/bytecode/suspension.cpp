#include "engine/bytecode/suspension.h"

#include "engine/bytecode/trace.h"
#include "engine/execution/generator.h"
#include "engine/execution/promise.h"
#include "engine/objects/primitive_object.h"

namespace quor {

namespace {

// --- Where a `yield*` stands
//
// `yield* inner` is one instruction, YieldDelegate, which runs again and again until `inner` is done: once for each
// next(), throw() and return() that the generator around it, the outer one, is told, and in async code once more behind
// each `await`. Where it stands lies in the register behind its iterator record, as two numbers: what the outer
// generator was told last, and the phase, which says what the value is that the instruction begins with.
enum Phase : std::int64_t {
    Told,         // the argument of that next(), throw() or return(): `inner` is to be told the same
    ReturnValue,  // async: the same argument of a return(), which was awaited first
    InnerResult,  // what `inner` answered: an iterator result
    Closed,       // async: `inner` has no such method. The argument of return(), or what closing `inner` answered
};
constexpr Value state_of(Resume how, Phase phase) { return Value::integer(std::int64_t(how) | phase << 2); }
constexpr Resume told(Value state) { return static_cast<Resume>(state.as_integer() & 3); }
constexpr Phase phase_of(Value state) { return static_cast<Phase>(state.as_integer() >> 2); }

/// The frame goes on at a YieldDelegate. Answers whether the instruction runs again; else the throw goes through it.
bool resume_delegate(Value& state, Resume how) {
    if (phase_of(state) == Told) {  // it had yielded
        state = state_of(how, Told);
        return true;
    }
    if (how == Resume::Next) return true;  // what it waited for has arrived
    if (phase_of(state) != ReturnValue) return false;
    state = state_of(Resume::Throw, Told);  // the argument of return() was a promise that is rejected
    return true;
}

}

// --- Frames

Index<Suspended> suspend(Agent& agent) {
    const Frame& frame = *agent.frame;
    Index<Suspended> index = frame.entry & Frame::Resumed ? frame.suspension : Index<Suspended>();
    if (!index) {
        Suspended made;
        made.function_code = code_of(agent.heap, frame.registers[-1]);
        if (agent.heap[agent.heap[made.function_code].source].embedded) made.caller = agent.place();
        index = agent.heap.make(std::move(made));
    }
    Suspended& record = agent.heap.edit(index);
    record.code = frame.code, record.ip = frame.ip;
    record.environment = frame.environment;
    const std::size_t before = record.registers.capacity();
    record.registers.assign(frame.registers - 1, frame.registers + frame.code->registers);
    agent.heap.charge((record.registers.capacity() - before) * sizeof(Value));
    --agent.frame;
    return index;
}

namespace {

/// Puts a suspended frame back on. Its record holds nothing meanwhile: what the function lets go may be collected. Null:
/// threw.
Frame* put_back(Agent& agent, Index<Suspended> index, std::uint32_t entry) {
    Suspended& record = agent.heap.edit(index);
    Value* base = top_of_stack(agent);
    Value* top = base + record.registers.size();
    Frame* frame = agent.frame + 1;
    if ((frame > agent.last_frame || top > agent.stack_limit) && !extend_stacks(agent, frame, top)) return nullptr;
    std::ranges::copy(record.registers, base);
    frame->ip = record.ip;
    frame->registers = base + 1;
    frame->code = record.code;
    frame->environment = record.environment;
    record.registers.clear(), record.environment = {};
    frame->entry = entry | Frame::Resumed;
    frame->suspension = index;
    agent.frame = frame;
    return frame;
}

}

ThrowOr<> resume(Agent& agent, Index<Suspended> index, Resume how, Value value, Gc gc) {
    TRY(agent.check_stack());
    Frame* frame = put_back(agent, index, Frame::FromNative);
    if (!frame) return Threw{};

    if (agent.trace) trace_resumption(how);
    const Instruction& stopped = frame->ip[-1];
    if (static_cast<Op>(stopped.opcode) == Op::YieldDelegate) {
        if (resume_delegate(frame->registers[stopped.b + 3], how)) {
            --frame->ip;
            return run(agent, value, gc);
        }
    } else if (static_cast<Op>(stopped.opcode) == Op::Yield && how == Resume::Next) {
        frame->ip += stopped.distance();
    }
    if (how == Resume::Throw) {
        if (value) {
            (void)agent.throw_value(value);
            // What no script made, such as the error of a file that is missing, is shown where it was awaited.
            if (value.tag() == Tag::Error && !agent.heap[Index<ErrorHeapData>(value)].place.source)
                agent.blame(agent.place());
        }
        if (!unwind(agent)) return Threw{};
        value = std::exchange(agent.thrown, {});
    }
    return run(agent, value, gc);
}

// --- Generators

/// 10.2.1.3 EvaluateGeneratorBody, EvaluateAsyncGeneratorBody
ThrowOr<> suspend_generator(Agent& agent, Value* place, Gc gc) {
    const Frame& frame = *agent.frame;
    const bool async = agent.heap[code_of(agent.heap, frame.registers[-1])].node->async;
    const Object prototype = TRY(
        GetPrototypeFromConstructor(agent, Object(frame.registers[-1]),
                                    async ? Intrinsic::AsyncGeneratorPrototype : Intrinsic::GeneratorPrototype, gc));
    const Object generator(async ? agent.heap.make(AsyncGeneratorHeapData{}).word()
                                 : agent.heap.make(GeneratorHeapData{}).word());
    adopt_prototype(agent, generator, prototype);
    *place = generator;
    const Index<Suspended> suspended = suspend(agent);
    if (async) {
        agent.heap.edit(Index<AsyncGeneratorHeapData>(generator)).suspended = suspended;
    } else {
        agent.heap.edit(Index<GeneratorHeapData>(generator)).suspended = suspended;
    }
    return generator;
}

namespace {

bool has_ended(const Agent& agent, Object generator) {
    return agent.heap[Index<GeneratorHeapData>(generator)].state == GeneratorHeapData::Completed;
}

GeneratorHeapData& generator_of(Agent& agent, Value generator) {
    return agent.heap.edit(Index<GeneratorHeapData>(generator));
}

/// A generator's code has ended, by itself or by a throw.
void complete(GeneratorHeapData& generator) {
    generator.state = GeneratorHeapData::Completed;
    generator.suspended = {};
}

ThrowOr<> run_innermost(Agent& agent, const Scoped<Object>& outer, Value value, Gc gc);

/// Whether an iterator's result plainly says that more follows: then each `yield*` around hands it on as it is, and
/// nobody can tell whether it has looked.
bool is_plain_step(const Agent& agent, Value result) {
    if (result.tag() != Tag::Object) return false;
    const ObjectRecord& object = agent.heap[Index<ObjectRecord>(result)];
    return object.shape == agent.realm().iterator_result_shape && agent.heap.slots[object.slots][1] == boolean(false);
}

/// Runs a generator on. Afterwards its state tells whether it has yielded (the value is what it gave out) or ended.
ThrowOr<> run_generator(Agent& agent, const Scoped<Object>& object, Resume how, Value value, Gc gc) {
    GeneratorHeapData& generator = generator_of(agent, *object);
    if (generator.state == GeneratorHeapData::Executing)
        return agent.throw_type_error("The generator is currently running");
    if (generator.state == GeneratorHeapData::SuspendedStart && how != Resume::Next)
        generator.state = GeneratorHeapData::Completed;
    if (generator.state == GeneratorHeapData::Completed) {
        generator.suspended = {};
        if (how == Resume::Throw) return agent.throw_value(value);
        return how == Resume::Return ? value : undefined;
    }
    generator.delegates = false;
    if (generator.inner && how == Resume::Next) return run_innermost(agent, object, value, gc);
    generator.state = GeneratorHeapData::Executing;
    generator.inner = {};
    const ThrowOr<> result = resume(agent, generator.suspended, how, value, gc);
    GeneratorHeapData& after = generator_of(agent, *object);
    if (after.state == GeneratorHeapData::Executing) complete(after);
    return result;
}

/// next() of a generator that waits in a `yield*` for another one, which may wait for a third, and so on:
///
///     outer --inner--> ... --inner--> parent --inner--> innermost
///
/// Each would call next() of the one behind it and hand on what that yields. A value from deep inside a tree of
/// generators would so pass through all of them. Therefore only the innermost runs; the frames of the others sleep on.
///
/// 1. The others are marked as executing, as they would be: whoever resumes one of them meanwhile gets the TypeError.
/// 2. The innermost runs. A value that it yields is the answer.
/// 3. When it ends or throws, its parent wakes up, and the `yield*` there goes on as if it had called next() itself. The
///    parent is the innermost now: back to 1. The same happens with the result object of a foreign iterator, unless
///    nobody can tell whether the parent has read it (is_plain_step).
ThrowOr<> run_innermost(Agent& agent, const Scoped<Object>& outer, Value value, Gc gc) {
    for (Resume how = Resume::Next;;) {
        // Awake, each would have two frames, its own and that of next(): recursion ends where it would end then.
        std::int64_t room = (agent.last_frame - agent.frame) / 2;
        Value last = *outer;
        for (GeneratorHeapData* each = &generator_of(agent, last);
             each->inner && each->state != GeneratorHeapData::Executing && room > 0; --room) {
            each->state = GeneratorHeapData::Executing;
            last = each->inner, each = &generator_of(agent, last);
        }
        const Scoped innermost(agent, Object(last));

        const ThrowOr<> answer =
            room > 0 ? run_generator(agent, innermost, how, value, gc) : ThrowOr<>(agent.throw_stack_overflow());
        if (*innermost == *outer) return answer;
        Value parent = *outer;
        for (Value each = parent; each != *innermost; each = generator_of(agent, each).inner)
            generator_of(agent, each).state = GeneratorHeapData::SuspendedYield, parent = each;
        const bool ended = has_ended(agent, *innermost);
        if (!answer.threw() && !ended) {
            const bool delegates = generator_of(agent, *innermost).delegates;
            if (!delegates || is_plain_step(agent, answer.take())) {
                generator_of(agent, *outer).delegates = delegates;
                return answer;
            }
        }

        GeneratorHeapData& waiting = generator_of(agent, parent);
        waiting.inner = {};
        Suspended& frame = agent.heap.edit(waiting.suspended);
        frame.registers[1 + frame.ip[-1].b + 3] = state_of(Resume::Next, InnerResult);
        how = answer.threw() ? Resume::Throw : Resume::Next;
        value = answer.threw() ? Value() : ended ? create_iterator_result(agent, answer.take(), true) : answer.take();
    }
}

}

ThrowOr<> resume_generator(Agent& agent, Value generator, Resume how, Value value, Gc gc) {
    if (generator.tag() != Tag::Generator) return agent.throw_type_error("Generator expected");
    const Scoped object(agent, Object(generator));
    const Value result = TRY(run_generator(agent, object, how, value, gc));
    const bool done = has_ended(agent, *object);
    if (!done && agent.heap[Index<GeneratorHeapData>(*object)].delegates) return result;
    return create_iterator_result(agent, result, done);
}

ThrowOr<> step_generator(Agent& agent, Object generator, Gc gc) {
    const Scoped object(agent, generator);
    const Value result = TRY(run_generator(agent, object, Resume::Next, undefined, gc));
    if (has_ended(agent, *object)) return finished;
    return agent.heap[Index<GeneratorHeapData>(*object)].delegates ? read_result(agent, result, gc) : result;
}

Frame* enter_generator(Agent& agent, Value* record) {
    GeneratorHeapData& generator = generator_of(agent, record[0]);
    if (generator.state > GeneratorHeapData::SuspendedYield || generator.inner || agent.trace) return nullptr;
    const Suspended& suspended = agent.heap[generator.suspended];
    const Instruction& stopped = suspended.ip[-1];
    if (Op(stopped.opcode) == Op::YieldDelegate || agent.frame == agent.last_frame ||
        top_of_stack(agent) + suspended.registers.size() > agent.stack_limit)
        return nullptr;
    Frame* frame = put_back(agent, generator.suspended, Frame::Stepped);
    if (Op(stopped.opcode) == Op::Yield) frame->ip += stopped.distance();
    generator.state = GeneratorHeapData::Executing;
    generator.delegates = false;
    record[2] = null;  // spent, unless a value arrives
    return frame;
}

ThrowOr<> leave_generator(Agent& agent, Value* record, Value value, Gc gc) {
    if (generator_of(agent, record[0]).delegates) value = TRY(read_result(agent, value, gc));
    if (value != finished) record[2] = undefined;
    return value;
}

void end_generator(Agent& agent, Value generator) { complete(generator_of(agent, generator)); }

// --- Async functions

ThrowOr<> await(Agent& agent, Value* place, Value value, Gc gc) {
    const FunctionCode& function = agent.heap[code_of(agent.heap, agent.frame->registers[-1])];
    const bool embedded = agent.heap[function.source].embedded;
    const Object promise = TRY(embedded ? promise_of(agent, value, gc) : PromiseResolve(agent, value, gc));
    const bool first = !(agent.frame->entry & Frame::Resumed);
    const Value answer = first ? *place : undefined;
    if (agent.trace) trace_line("Awaiting value in function\n\n");
    PromiseReactionRecord reaction;
    reaction.handler = PromiseReactionRecord::Await;
    // Made first: once the function is put aside, nobody could be told that there is no memory for it.
    const Index<PromiseReactionRecord> made = agent.heap.make(reaction);
    agent.heap.edit(made).on_fulfilled = Value(suspend(agent).word());
    perform_then(agent, promise, made);
    return answer;
}

ThrowOr<void> continue_after_await(Agent& agent, Index<Suspended> suspended, Value value, bool rejected, Gc gc) {
    (void)TRY(resume(agent, suspended, rejected ? Resume::Throw : Resume::Next, value, gc));
    return {};
}

ThrowOr<> end_async(Agent& agent, Value* place, Value result, bool rejects, Gc gc) {
    const bool first = !(agent.frame->entry & Frame::Resumed);
    if (place->tag() == Tag::AsyncGenerator) {
        end_async_generator(agent, *place, result, rejects, gc);
    } else if (rejects) {
        reject_promise(agent, capability_of(Object(*place)), result);
    } else {
        resolve_promise(agent, capability_of(Object(*place)), result, gc);
    }
    --agent.frame;
    return first ? *place : undefined;
}

// --- yield

ThrowOr<> yield(Agent& agent, Value* place, Value value, Gc gc) {
    if (agent.trace) trace_yield(agent, value);
    if (place->tag() == Tag::AsyncGenerator) {
        Frame* frame = agent.frame;
        Resume how = Resume::Next;
        const Value told = TRY(async_yield(agent, *place, value, how, gc));
        if (agent.frame != frame) return told;
        if (how == Resume::Throw) return agent.throw_value(told);
        if (how == Resume::Next) frame->ip += frame->ip[-1].distance();
        return told;
    }
    const Index<Suspended> suspended = suspend(agent);
    GeneratorHeapData& generator = agent.heap.edit(Index<GeneratorHeapData>(*place));
    generator.state = GeneratorHeapData::SuspendedYield;
    generator.suspended = suspended;
    return value;
}

/// 15.5.5 yield*: one run of the instruction, see Phase.
ThrowOr<> yield_delegate(Agent& agent, Value* place, Value* record, Value value, Gc gc) {
    Frame* frame = agent.frame;
    const bool async = place->tag() == Tag::AsyncGenerator;
    Value& state = record[3];
    const Resume how = told(state);
    const Phase phase = phase_of(state);
    const auto await_for = [&](Phase next, Value awaited) {
        state = state_of(how, next);
        return await(agent, place, awaited, gc);
    };
    const auto throw_closed = [&] { return agent.throw_type_error("iterator does not have a throw method"); };
    if (phase == Closed) {
        if (how == Resume::Return) return value;
        if (value.is_object()) return throw_closed();
        return agent.throw_type_error("iterator.return() returned a non-object value");
    }

    if (phase == Told && how == Resume::Return && async) return await_for(ReturnValue, value);
    if (phase != InnerResult) {
        const Scoped argument(agent, value);
        const Value answer = TRY(call_iterator(agent, record, how, value, gc));
        if (answer == finished && how == Resume::Return) return async ? await_for(Closed, *argument) : *argument;
        if (answer == finished && async) {
            const Value closing = TRY(call_iterator(agent, record, Resume::Return, Value(), gc));
            return closing == finished ? throw_closed() : await_for(Closed, closing);
        }
        if (answer == finished) {
            TRY(end_iteration(agent, record, gc));
            return throw_closed();
        }
        if (async) return await_for(InnerResult, answer);
        value = answer;
    }

    if (!value.is_object()) return agent.throw_type_error("Iterator returned a non-object result");
    const Scoped result(agent, Object(value));
    if (ToBoolean(agent, TRY(Get(agent, *result, "done", gc)))) {
        if (how != Resume::Return) ++frame->ip;
        return Get(agent, *result, "value", gc);
    }
    state = state_of(Resume::Next, Told);
    if (!async) {
        GeneratorHeapData& generator = generator_of(agent, *place);
        generator.delegates = true;
        const bool is_usual =
            record[0].tag() == Tag::Generator && record[1] == agent.realm()[Intrinsic::GeneratorPrototypeNext];
        if (is_usual && !agent.trace) generator.inner = record[0];  // a trace shows them all
        return yield(agent, place, *result, gc);
    }
    const Value inner = TRY(Get(agent, *result, "value", gc));
    if (agent.trace) trace_yield(agent, inner);
    Resume next = Resume::Next;
    const Value told_now = TRY(async_yield(agent, *place, inner, next, gc));
    if (agent.frame == frame) {  // the next request waits already
        state = state_of(next, Told);
        --frame->ip;
    }
    return told_now;
}

}
