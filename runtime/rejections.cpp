#include "runtime/rejections.h"

#include <algorithm>

#include "engine/objects/promise.h"

namespace quillmere {

namespace {

bool is_handled(const quor::Agent& agent, quor::Value promise) {
    return agent.heap[quor::Index<quor::PromiseHeapData>(promise)].handled;
}

}

void Rejections::track(const quor::Agent& agent, quor::Object promise, quor::HostHooks::Rejection operation) {
    if (operation == quor::HostHooks::Rejection::Reject) {
        promises_.push_back(promise);
    } else if (++handled_ * 2 > promises_.size()) {
        // Not one by one, which would take quadratic time.
        std::erase_if(promises_, [&](quor::Value each) { return is_handled(agent, each); });
        handled_ = 0;
    }
}

quor::Value Rejections::take_unhandled(const quor::Agent& agent) {
    const auto first = std::ranges::find_if_not(promises_, [&](quor::Value each) { return is_handled(agent, each); });
    const quor::Value promise = first == promises_.end() ? quor::Value() : *first;
    promises_.clear(), handled_ = 0;
    return promise;
}

}
