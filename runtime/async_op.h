#pragma once

// Ops that block work on another thread, with owned bytes and numbers only, and settle a promise:
//
//     Value read_text(Agent& agent, Text path) {
//         return run_blocking(agent, [path]() -> Outcome<std::string> { ... });
//     }

#include "io/thread_pool.h"
#include "runtime/host_data.h"

namespace quillmere {

/// Runs `work` on a thread of the pool. The promise gets its Outcome.
template <class Work>
Value run_blocking(Agent& agent, Work work) {
    HostData& host = host_data(agent);
    const OpId op = host.begin_op();
    // When the runtime ends first, its channel takes the outcome and nobody looks at it.
    ThreadPool::shared().run([channel = host.loop.channel, &host, op, work = std::move(work)]() mutable {
        channel->post([&host, op, outcome = work()]() mutable { host.end_op(op, std::move(outcome)); });
    });
    return host.promise_of(op);
}

}
