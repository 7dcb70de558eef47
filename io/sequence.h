#pragma once

#include <functional>
#include <memory>

#include "io/thread_pool.h"

namespace quillmere {

/// Blocking work on one thing: it runs on threads of a pool, one piece after the other, in the order in which it came.
class Sequence {
public:
    explicit Sequence(ThreadPool& threads) : threads_(threads) {}
    void run(std::move_only_function<void()> work);
    /// Waits until all of it is done.
    void wait();

private:
    struct Queue;
    ThreadPool& threads_;
    std::shared_ptr<Queue> queue_;  // null: there has been no work yet
};

}
