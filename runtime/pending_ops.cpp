#include "runtime/pending_ops.h"

#include "engine/execution/promise.h"
#include "runtime/host_data.h"

namespace quillmere {

OpId PendingOps::add() {
    if (free_.empty()) {
        promises_.emplace_back();
        free_.push_back(static_cast<OpId>(promises_.size()) - 1);
    }
    const OpId op = free_.back();
    promises_[op] = quor::create_promise(*host_.agent);
    free_.pop_back();
    ++host_.loop.pending;
    return op;
}
void PendingOps::remove(OpId op) {
    promises_[op] = {};
    free_.push_back(op);
    --host_.loop.pending;
}

void PendingOps::settle(OpId op, const std::function<ThrowOr<>(Agent&)>& outcome) {
    host_.loop.announce_task();
    host_.agent->run_in_realm(host_.realm, [&](Gc gc) {
        Agent& agent = *host_.agent;
        const quor::PromiseCapability capability = quor::capability_of(quor::Object(promises_[op]));
        remove(op);
        const ThrowOr<> value = agent.or_out_of_memory([&] { return outcome(agent); });
        if (value.threw()) {
            quor::reject_promise(agent, capability, std::exchange(agent.thrown, {}));
        } else {
            quor::resolve_promise(agent, capability, value.take(), gc);
        }
    });
}

}
