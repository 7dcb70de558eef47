#include "runtime/pending_ops.h"

#include "engine/execution/promise.h"
#include "runtime/host_data.h"

namespace quillmere {

OpId PendingOps::begin() {
    if (free_.empty()) {
        free_.push_back(static_cast<OpId>(promises_.size()));
        promises_.emplace_back();
    }
    const OpId op = free_.back();
    free_.pop_back();
    promises_[op] = quor::create_promise(*host_.agent);
    ++host_.loop.pending;
    return op;
}

void PendingOps::settle(OpId op, const std::function<ThrowOr<>(Agent&)>& outcome) {
    host_.loop.announce_task();
    host_.agent->run_in_realm(host_.realm, [&](Gc gc) {
        Agent& agent = *host_.agent;
        const quor::PromiseCapability capability = quor::capability_of(quor::Object(promises_[op]));
        promises_[op] = {};
        free_.push_back(op);
        --host_.loop.pending;
        const ThrowOr<> value = outcome(agent);
        if (value.threw()) {
            quor::reject_promise(agent, capability, std::exchange(agent.thrown, {}));
        } else {
            quor::resolve_promise(agent, capability, value.take(), gc);
        }
    });
}

}
