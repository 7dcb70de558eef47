// 28.2 Proxy Objects. What a proxy does is in engine/objects/proxy.cpp.

#include "engine/objects/proxy.h"

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

/// 10.5.14 ProxyCreate ( target, handler )
ThrowOr<Object> ProxyCreate(Agent& agent, Value target, Value handler) {
    if (!target.is_object()) return agent.throw_type_error("Proxy target must be an object");
    if (!handler.is_object()) return agent.throw_type_error("Proxy handler must be an object");
    return Object(agent.heap
                      .make(ProxyHeapData{Object(target), Object(handler), is_callable(agent, target),
                                          is_constructor(agent, target)})
                      .word());
}

/// 28.2.1.1 Proxy ( target, handler )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc) {
    if (!new_target) return agent.throw_type_error("calling a builtin Proxy constructor without new is forbidden");
    return ProxyCreate(agent, arguments[0], arguments[1]);
}

/// 28.2.2.1 Proxy.revocable ( target, handler )
ThrowOr<> revocable(Agent& agent, Value, Arguments arguments, Gc) {
    const Object proxy = TRY(ProxyCreate(agent, arguments[0], arguments[1]));
    const Value revoke(agent.heap.make(ProxyRevokerHeapData{{}, proxy}).word());
    return create_object(agent, {{"proxy", proxy}, {"revoke", revoke}});
}

constexpr BuiltinProperty properties[] = {{"revocable", 2, revocable}};

}

const BuiltinConstructor builtins::proxy{Intrinsic::Proxy, "Proxy", 2, construct, properties};

}
