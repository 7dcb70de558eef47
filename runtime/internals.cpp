// `__quor__`, for those who debug the engine.

#include "engine/execution/script.h"
#include "engine/objects/buffer.h"
#include "engine/objects/operations.h"
#include "runtime/install.h"

namespace quillmere {

namespace {

ThrowOr<> detach_array_buffer(Agent& agent, Value, Arguments arguments, Gc) {
    if (arguments[0].tag() != quor::Tag::ArrayBuffer)
        return agent.throw_error("Cannot detach non ArrayBuffer argument");
    quor::DetachArrayBuffer(agent, quor::Index<quor::BufferHeapData>(arguments[0]));
    return quor::undefined;
}

ThrowOr<> create_realm(Agent& agent, Value, Arguments, Gc) {
    const quor::Index<quor::RealmRecord> realm = quor::create_realm(agent);
    return agent.run_in_realm(realm, [&](Gc gc) -> ThrowOr<> {
        install_extensions(agent);  // as in the first realm, so nothing is refused
        install_internals(agent, gc);
        return agent.realm().global_object;
    });
}

constexpr Op internals[] = {{"detachArrayBuffer", detach_array_buffer, 1}, {"createRealm", create_realm, 1}};

}

void install_internals(Agent& agent, Gc gc) {
    const quor::Object object = quor::create_object(agent);
    for (const Op& op : internals) add_op(agent, object, op, quor::HiddenAttributes);
    const quor::PropertyKey key = quor::to_key(agent.heap, "__quor__");
    MUST(quor::DefinePropertyOrThrow(agent, agent.realm().global_object, key,
                                     quor::PropertyDescriptor::data(object, quor::HiddenAttributes), gc));
}

}
