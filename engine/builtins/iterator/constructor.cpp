// 27.1.3 The Iterator Constructor

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

/// 27.1.3.1.1 Iterator ( )
ThrowOr<> construct(Agent& agent, Value, Arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("Iterator Constructor requires 'new'");
    if (new_target == agent.running_function())
        return agent.throw_type_error("Iterator constructor can't be used directly");
    return create_object_with_prototype(
        agent, TRY(GetPrototypeFromConstructor(agent, Object(new_target), Intrinsic::IteratorPrototype, gc)));
}

constexpr BuiltinProperty properties[] = {link("prototype", Intrinsic::IteratorPrototype, Attributes(0))};

}

const BuiltinConstructor builtins::iterator{Intrinsic::Iterator, "Iterator", 0, construct, properties};

}
