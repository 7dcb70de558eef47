#include "engine/bytecode/operations.h"
#include "engine/bytecode/trace.h"
#include "engine/execution/promise.h"
#include "engine/execution/script.h"
#include "engine/objects/array.h"
#include "engine/objects/exotic.h"
#include "engine/objects/proxy.h"

namespace quor {

using syntax::FunctionKind;

namespace {

/// Whether `new` may call the function.
bool constructs(const syntax::Function& node) {
    switch (node.kind) {
        case FunctionKind::Declaration:
        case FunctionKind::Expression: return !node.async && !node.generator;
        case FunctionKind::Constructor:
        case FunctionKind::DerivedConstructor: return true;
        default: return false;
    }
}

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
        ++frame->ip;  // the error is the callee's
        (void)agent.throw_type_error("class constructors must be invoked with 'new'");
        --agent.frame;
        return nullptr;
    }
    return frame;
}

Frame* unwind(Agent& agent) {
    const bool may_catch = !agent.heap.is_stopped();
    for (;;) {
        Frame* frame = agent.frame;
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
    }
}

ThrowOr<> run(Agent& agent, Value result, Gc gc) {
    const bool outer = std::exchange(agent.heap.may_refuse, true);
    for (bool threw = false;;) {
        try {
            const ThrowOr<> answer =
                agent.trace ? run_traced(agent, result, threw, gc) : run_plainly(agent, result, threw, gc);
            agent.heap.may_refuse = outer;
            return answer;
        } catch (const std::bad_alloc&) {  // from the heap or a library, wherever memory was asked for
            (void)agent.throw_out_of_memory();
            threw = true;
        }
    }
}

// --- Calls of every kind of function

namespace {

/// Claims the stack up to `top` for a C++ scope.
class ClaimStack {
public:
    ClaimStack(Agent& agent, Value* top) : agent_(agent), before_(std::exchange(agent.stack_top, top)) {}
    ~ClaimStack() { agent_.stack_top = before_; }

private:
    Agent& agent_;
    Value* before_;
};
/// Puts a builtin's frame on for a C++ scope.
class EnterFrame {
public:
    EnterFrame(Agent& agent, Frame* frame) : agent_(agent), before_(std::exchange(agent.frame, frame)) {}
    ~EnterFrame() { agent_.frame = before_; }

private:
    Agent& agent_;
    Frame* before_;
};

/// Puts a bound function's target and arguments in place. False: threw.
bool unbind(Agent& agent, Value* base, std::uint32_t& count, bool keep_this) {
    const BoundFunctionHeapData& bound = agent.heap[Index<BoundFunctionHeapData>(*base)];
    const std::uint32_t more = bound.argument_count;
    Value* top = base + 2 + count + more;
    if (top > agent.stack_limit && !extend_stacks(agent, agent.frame + 1, top)) return false;
    std::copy_backward(base + 2, base + 2 + count, top);
    if (more) std::copy_n(agent.heap.slots[bound.arguments], more, base + 2);
    count += more;
    if (!keep_this) base[1] = bound.this_value;
    base[0] = bound.target;
    return true;
}

ThrowOr<> revoke_proxy(Agent& agent, Value revoker) {
    const Object proxy = std::exchange(agent.heap.edit(Index<ProxyRevokerHeapData>(revoker)).proxy, {});
    if (proxy) {
        ProxyHeapData& record = agent.heap.edit(Index<ProxyHeapData>(proxy));
        record.target = record.handler = {};
    }
    return undefined;
}

}

ThrowOr<> call_builtin(Agent& agent, Value* base, std::uint32_t count, Value new_target, Gc gc) {
    TRY(agent.check_stack());
    Frame* frame = agent.frame + 1;
    Value* top = base + 2 + count;
    if (frame > agent.last_frame || top > agent.stack_limit) {
        if (!extend_stacks(agent, frame, top)) return Threw{};
    }
    const BuiltinFunctionHeapData& function = agent.heap[Index<BuiltinFunctionHeapData>(*base)];
    frame->ip = nullptr;
    frame->registers = base + 1;
    frame->code = nullptr;
    frame->environment = {};
    frame->entry = new_target ? std::uint32_t(Frame::New) : 0;
    frame->new_target = new_target;
    frame->realm = &agent.heap.edit(function.realm);
    const ClaimStack claimed(agent, top);
    const EnterFrame entered(agent, frame);
    const Arguments arguments(base + 2, count);
    return function.constructor ? function.construct(agent, base[1], arguments, new_target, gc)
                                : function.function(agent, base[1], arguments, gc);
}

namespace {

/// Shows what was to be called without its arguments: they may be many lines.
Threw throw_not_callable(Agent& agent) {
    (void)agent.throw_type_error("Not a callable object");
    const Frame& frame = *agent.frame;
    const Agent::Place call = agent.place();
    if (!frame.code || agent.heap[code_of(agent.heap, frame.registers[-1])].source != call.source) return Threw{};
    // Of all that begins where the call does, the callee is the longest.
    std::uint32_t end = call.start;
    for (const auto& [instruction, span] : frame.code->positions) {
        if (span.start == call.start && span.end < call.end) end = std::max(end, span.end);
    }
    if (end > call.start) agent.blame({call.source, call.start, end});
    return Threw{};
}

/// Starts a loop for a closure.
ThrowOr<> run_function(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    TRY(agent.check_stack());
    const ECMAScriptFunctionHeapData& function = agent.heap[Index<ECMAScriptFunctionHeapData>(*base)];
    const Code* code = agent.heap[function.code].code.get();
    const Frame* frame = code && code->calls_plainly
                             ? push_frame(agent, code, function.environment, base, count, Frame::FromNative)
                             : push_function(agent, base, count, Frame::FromNative, {});
    return frame ? run(agent, undefined, gc) : Threw{};
}

}

ThrowOr<> call_on_stack(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    switch (base->tag()) {
        case Tag::ECMAScriptFunction: return run_function(agent, base, count, gc);
        case Tag::BuiltinFunction:
        case Tag::BuiltinConstructorFunction: return call_builtin(agent, base, count, {}, gc);
        case Tag::BoundFunction: {
            while (base->tag() == Tag::BoundFunction) {
                if (!unbind(agent, base, count, false)) return Threw{};
            }
            const ClaimStack claimed(agent, base + 2 + count);
            return call_on_stack(agent, base, count, gc);
        }
        case Tag::BuiltinPromiseResolvingFunction:
            return call_resolving_function(agent, *base, Arguments(base + 2, count)[0], gc);
        case Tag::BuiltinPromiseFinallyFunction:
            return call_finally_function(agent, *base, Arguments(base + 2, count)[0], gc);
        case Tag::BuiltinProxyRevokerFunction: return revoke_proxy(agent, *base);
        case Tag::Proxy:
            if (is_callable(agent, *base))
                return proxy_call(agent, Object(*base), base[1], Arguments(base + 2, count), gc);
            [[fallthrough]];
        default: return throw_not_callable(agent);
    }
}

namespace {

/// The same with `new`. base[1] is free.
ThrowOr<> construct_on_stack(Agent& agent, Value* base, std::uint32_t count, Object new_target, Gc gc) {
    while (base->tag() == Tag::BoundFunction) {
        const bool own = new_target == *base;
        if (!unbind(agent, base, count, true)) return Threw{};
        if (own) new_target = Object(*base);
    }
    const ClaimStack claimed(agent, base + 2 + count);
    switch (base->tag()) {
        case Tag::ECMAScriptFunction:
            TRY(agent.check_stack());
            {
                const Scoped kept(agent, new_target);
                TRY(make_this(agent, base, new_target, gc));
                if (!push_function(agent, base, count, Frame::New | Frame::FromNative, *kept)) return Threw{};
            }
            return run(agent, undefined, gc);
        case Tag::Proxy: return TRY(proxy_construct(agent, Object(*base), Arguments(base + 2, count), new_target, gc));
        default: base[1] = undefined; return call_builtin(agent, base, count, new_target, gc);
    }
}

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

ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::span<const Value> arguments, Gc gc) {
    Value* base = push_call(agent, function, this_value, arguments);
    if (!base) return Threw{};
    const ClaimStack claimed(agent, base + 2 + arguments.size());
    const auto count = static_cast<std::uint32_t>(arguments.size());
    if (base->tag() == Tag::ECMAScriptFunction) [[likely]]
        return run_function(agent, base, count, gc);
    return call_on_stack(agent, base, count, gc);
}
ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::initializer_list<Value> arguments, Gc gc) {
    return Call(agent, function, this_value, std::span<const Value>(arguments.begin(), arguments.size()), gc);
}
ThrowOr<Object> Construct(Agent& agent, Object constructor, std::span<const Value> arguments, Object new_target,
                          Gc gc) {
    Value* base = push_call(agent, constructor, undefined, arguments);
    if (!base) return Threw{};
    const ClaimStack claimed(agent, base + 2 + arguments.size());
    const Value made = TRY(construct_on_stack(agent, base, static_cast<std::uint32_t>(arguments.size()),
                                              new_target ? new_target : constructor, gc));
    return Object(made);
}

// --- Callable, constructor

bool is_callable(const Agent& agent, Value value) {
    if (value.is_function_kind()) return true;
    return value.tag() == Tag::Proxy && agent.heap[Index<ProxyHeapData>(value)].callable;
}

bool is_constructor(const Agent& agent, Value value) {
    switch (value.tag()) {
        case Tag::ECMAScriptFunction: return constructs(*agent.heap[code_of(agent.heap, value)].node);
        case Tag::BuiltinConstructorFunction: return true;
        case Tag::BoundFunction: return agent.heap[Index<BoundFunctionHeapData>(value)].constructor;
        case Tag::Proxy: return agent.heap[Index<ProxyHeapData>(value)].constructor;
        default: return false;
    }
}

// --- new and super

ThrowOr<Object> create_this(Agent& agent, Object new_target, Gc gc) {
    if (new_target.tag() != Tag::ECMAScriptFunction)
        return create_object_with_prototype(
            agent, TRY(GetPrototypeFromConstructor(agent, new_target, Intrinsic::ObjectPrototype, gc)));
    const Index<ECMAScriptFunctionHeapData> index(new_target);
    Index<ObjectShape> shape = agent.heap[index].construct_shape;
    if (!shape) {
        const Scoped kept(agent, new_target);
        const Object prototype = TRY(GetPrototypeFromConstructor(agent, new_target, Intrinsic::ObjectPrototype, gc));
        shape = root_shape(agent, prototype);
        ECMAScriptFunctionHeapData& function = agent.heap.edit(Index<ECMAScriptFunctionHeapData>(*kept));
        if (function.prototype == prototype) function.construct_shape = shape;
    }
    return Object(make_object(agent, shape).word());
}

ThrowOr<void> make_this(Agent& agent, Value* base, Object new_target, Gc gc) {
    const syntax::Function& node = *agent.heap[code_of(agent.heap, *base)].node;
    if (!constructs(node)) return agent.throw_type_error("'" + message_text(agent, *base) + "' is not a constructor.");
    base[1] = node.kind == FunctionKind::DerivedConstructor ? Value() : TRY(create_this(agent, new_target, gc));
    return {};
}

ThrowOr<> construct_value(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    if (!is_constructor(agent, *base))
        return agent.throw_type_error("'" + message_text(agent, *base) + "' is not a constructor.");
    return construct_on_stack(agent, base, count, Object(*base), gc);
}

ThrowOr<> call_spread(Agent& agent, Value* base, Spread how, Gc gc) {
    const std::span<Value> values = plain_slots(agent, Object(base[2]));
    // More arguments than the stack holds are refused like too deep a recursion.
    Value* top = base + 2 + values.size();
    if (top > agent.stack_limit && !extend_stacks(agent, agent.frame + 1, top)) return Threw{};
    std::ranges::copy(values, base + 2);
    const ClaimStack claimed(agent, std::max(top, agent.stack_top));
    const auto count = static_cast<std::uint32_t>(values.size());
    switch (how) {
        case Spread::Call: return call_on_stack(agent, base, count, gc);
        case Spread::New: return construct_value(agent, base, count, gc);
        case Spread::Super: return super_call(agent, base, count, gc);
    }
    std::unreachable();
}

Value plain_parent(const Agent& agent, Value constructor) {
    const Value parent = ordinary_prototype(agent, Object(constructor));
    if (!parent || parent.tag() != Tag::ECMAScriptFunction) return {};
    const Code* code = agent.heap[code_of(agent.heap, parent)].code.get();
    return code && code->news_plainly ? parent : Value();
}

ThrowOr<> super_call(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    const Value parent = TRY(get_prototype_of(agent, Object(base[0]), gc));
    base[0] = parent;
    if (!is_constructor(agent, parent))
        return agent.throw_type_error("'" + message_text(agent, parent) + "' is not a constructor.");
    return construct_on_stack(agent, base, count, Object(base[1]), gc);
}

ThrowOr<> super_call_forward(Agent& agent, Gc gc) {
    const Frame& frame = *agent.frame;
    const Value parent = TRY(get_prototype_of(agent, Object(frame.registers[-1]), gc));
    if (!is_constructor(agent, parent)) return agent.throw_type_error("Expected callable function");
    return TRY(Construct(agent, Object(parent), {frame.arguments, frame.argument_count}, Object(frame.new_target), gc));
}

void throw_super_called_twice(Agent& agent) {
    (void)agent.throw_error(ErrorType::ReferenceError, "[[ThisBindingStatus]] is INITIALIZED");
}

ThrowOr<> derived_result(Agent& agent, Value result, Value this_value) {
    if (result.is_undefined() && this_value) return this_value;
    const std::string text = result.is_undefined() ? "" : message_text(agent, result);
    // The constructor has ended: the error is one of its caller's realm.
    const Agent::Place place = agent.place();
    --agent.frame;
    if (result.is_undefined()) {
        (void)agent.throw_error(ErrorType::ReferenceError, "Uninitialized this binding");
    } else {
        (void)agent.throw_type_error("derived class constructor returned invalid value " + text);
    }
    ++agent.frame;
    agent.blame(place);
    return Threw{};
}

// --- `this` and the arguments

Value coerce_this(Agent& agent, Value this_value) {
    if (this_value.is_nullish()) return agent.realm().global_object;
    return MUST(ToObject(agent, this_value));
}

Value create_rest_array(Agent& agent, std::uint32_t first) {
    const Frame& frame = *agent.frame;
    if (frame.argument_count <= first) return create_array(agent);
    return create_array(agent, {frame.arguments + first, frame.argument_count - first});
}

namespace {

Index<ObjectShape> arguments_shape(Agent& agent, RealmRecord& realm, std::uint32_t count) {
    const bool kept = count < realm.arguments_shapes.size();
    if (kept && realm.arguments_shapes[count]) return realm.arguments_shapes[count];
    Index<ObjectShape> shape = child_shape(agent, realm.object_shape, "length", HiddenAttributes);
    shape = child_shape(agent, shape, "callee", IsAccessor);
    shape = child_shape(agent, shape, WellKnownSymbol::Iterator, HiddenAttributes);
    for (std::uint32_t i = 0; i < count && i < dictionary_keys - 3; ++i)
        shape = child_shape(agent, shape, PropertyKey::integer(i), AllAttributes);
    if (kept) realm.arguments_shapes[count] = shape;
    return shape;
}

}

Value create_arguments(Agent& agent) {
    const Frame& frame = *agent.frame;
    RealmRecord& realm = *frame.code->realm;
    const std::uint32_t count = frame.argument_count;
    const Index<ObjectRecord> object = make_object(agent, arguments_shape(agent, realm, count));
    const Value thrower = realm[Intrinsic::ThrowTypeError];
    const Value accessor(agent.heap.make(AccessorHeapData{thrower, thrower}).word());
    Value* slots = agent.heap.slots[agent.heap[object].slots];
    slots[0] = Value::integer(count);
    slots[1] = accessor;
    slots[2] = realm[Intrinsic::ArrayPrototypeValues];
    for (std::uint32_t i = 0; i < count; ++i) {
        if (i < dictionary_keys - 3) {
            slots[3 + i] = frame.arguments[i];
        } else {
            add_property(agent, object, PropertyKey::integer(i), frame.arguments[i], AllAttributes);
        }
    }
    return Value(Tag::Arguments, object.number());
}

Object create_builtin_function(Agent& agent, NativeFunction code, std::uint8_t length, Value name, Value data) {
    BuiltinFunctionHeapData function;
    function.function = code, function.length = length, function.name = name, function.data = data;
    function.realm = realm_index(agent);
    return keep_realm(agent, Object(agent.heap.make(function).word()));
}

Object create_closure(Agent& agent, Index<FunctionCode> code, Slots environment) {
    ECMAScriptFunctionHeapData function;
    function.code = code;
    function.environment = environment;
    const Object closure(agent.heap.make(function).word());
    const syntax::Function& node = *agent.heap[code].node;
    if (node.async || node.generator) {
        adopt_prototype(agent, closure,
                        agent.realm()[!node.generator ? Intrinsic::AsyncFunctionPrototype
                                      : node.async    ? Intrinsic::AsyncGeneratorFunctionPrototype
                                                      : Intrinsic::GeneratorFunctionPrototype]);
    }
    return keep_realm(agent, closure);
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
