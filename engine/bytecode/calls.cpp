#include "engine/bytecode/calls.h"

#include "engine/bytecode/operations.h"
#include "engine/execution/promise.h"
#include "engine/objects/array.h"
#include "engine/objects/exotic.h"
#include "engine/objects/proxy.h"

namespace quor {

namespace {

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

ThrowOr<> call_in_frame(Agent& agent, Value* base, std::uint32_t count, Value new_target, Gc gc) {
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

}

ThrowOr<> call_builtin(Agent& agent, Value* base, std::uint32_t count, Value new_target, Gc gc) {
    if (const QuickFunction quick = agent.heap[Index<BuiltinFunctionHeapData>(*base)].quick) {
        if (const Value answer = quick(agent, base[1], Arguments(base + 2, count))) return answer;
    }
    return call_in_frame(agent, base, count, new_target, gc);
}

namespace {

/// Shows what was to be called without its arguments: they may be many lines.
Threw throw_not_callable(Agent& agent) {
    (void)agent.throw_type_error("Not a callable object");
    const Frame& frame = *agent.frame;
    const SourcePlace call = agent.place();
    if (!frame.code || agent.heap[code_of(agent.heap, frame.registers[-1])].source != call.source) return Threw{};
    // Of all that begins where the call does, the callee is the longest.
    std::uint32_t end = call.start;
    for (const auto& [instruction, span] : frame.code->positions) {
        if (span.start == call.start && span.end < call.end) end = std::max(end, span.end);
    }
    if (end > call.start) agent.blame({call.source, call.start, end});
    return Threw{};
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

ThrowOr<> Call(Agent& agent, Value function, Value this_value, std::span<const Value> arguments, Gc gc) {
    Value* base = push_call(agent, function, this_value, arguments);
    if (!base) return Threw{};
    const auto count = static_cast<std::uint32_t>(arguments.size());
    if (base->tag() == Tag::ECMAScriptFunction) [[likely]]
        return run_function(agent, base, count, gc);
    const ClaimStack claimed(agent, base + 2 + count);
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

Threw throw_not_constructor(Agent& agent, Value value) {
    return agent.throw_type_error("'" + message_text(agent, value) + "' is not a constructor.");
}

ThrowOr<void> make_this(Agent& agent, Value* base, Object new_target, Gc gc) {
    const syntax::Function& node = *agent.heap[code_of(agent.heap, *base)].node;
    if (!constructs(node)) return throw_not_constructor(agent, *base);
    base[1] = node.kind == syntax::FunctionKind::DerivedConstructor ? Value() : TRY(create_this(agent, new_target, gc));
    return {};
}

ThrowOr<> construct_value(Agent& agent, Value* base, std::uint32_t count, Gc gc) {
    if (!is_constructor(agent, *base)) return throw_not_constructor(agent, *base);
    return construct_on_stack(agent, base, count, Object(*base), gc);
}

std::optional<std::uint32_t> pass_on(Agent& agent, Value* base, std::uint32_t count) noexcept {
    const RealmRecord& realm = agent.realm();
    if (*base == realm[Intrinsic::FunctionPrototypeCall]) {
        std::copy(base + 1, base + 2 + count, base);
        if (count) return count - 1;
        base[1] = undefined;
        return 0;
    }
    if (*base != realm[Intrinsic::FunctionPrototypeApply]) return {};
    const auto arguments =
        count > 1 && !base[3].is_nullish() ? listed_arguments(agent, base[3]) : std::span<const Value>();
    if (!arguments || base + 2 + arguments->size() > agent.stack_limit) return {};
    base[0] = base[1];
    base[1] = count ? base[2] : undefined;
    std::ranges::copy(*arguments, base + 2);
    return static_cast<std::uint32_t>(arguments->size());
}

namespace {

/// Puts the elements of the Array in base[2] in their places as arguments. Returns their number; nothing: threw.
std::optional<std::uint32_t> spread(Agent& agent, Value* base) {
    const std::span<const Value> values = plain_slots(agent, Object(base[2]));
    // More arguments than the stack holds are refused like too deep a recursion.
    Value* top = base + 2 + values.size();
    if (top > agent.stack_limit && !extend_stacks(agent, agent.frame + 1, top)) return {};
    std::ranges::copy(values, base + 2);
    return static_cast<std::uint32_t>(values.size());
}

}

Frame* push_spread(Agent& agent, Value* base) {
    const std::optional<std::uint32_t> count = spread(agent, base);
    return count ? push_function(agent, base, *count, 0, {}) : nullptr;
}

ThrowOr<> call_spread(Agent& agent, Value* base, Spread how, Gc gc) {
    const std::optional<std::uint32_t> given = spread(agent, base);
    if (!given) return Threw{};
    const std::uint32_t count = *given;
    const ClaimStack claimed(agent, std::max(base + 2 + count, agent.stack_top));
    switch (how) {
        case Spread::Call: return call_on_stack(agent, base, count, gc);
        case Spread::New: return construct_value(agent, base, count, gc);
        case Spread::Super: return super_call(agent, base, count, gc);
    }
    std::unreachable();
}

}
