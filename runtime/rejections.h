#pragma once

#include <deque>

#include "engine/execution/host_hooks.h"

namespace quillmere {

/// The promises that nobody handled when they were rejected.
class Rejections {
public:
    /// HostPromiseRejectionTracker
    void track(const quor::Agent& agent, quor::Object promise, quor::HostHooks::Rejection operation);
    /// The first that nobody has handled since, or word 0. It and all others are forgotten.
    quor::Value take_unhandled(const quor::Agent& agent);

    void for_each_handle(auto& visitor) {
        for (quor::Value& promise : promises_) visitor(promise);
    }

private:
    // Has room for the first ones and then grows little by little: they may be rejected because there is no memory.
    std::deque<quor::Value> promises_;
    std::size_t handled_ = 0;
};

}
