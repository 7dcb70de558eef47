#pragma once

#include <functional>
#include <memory>

namespace quillmere {

/// Blocking work on one thing: it runs on threads of the pool, one piece after the other, in the order in which it
/// came.
class Sequence {
public:
    void run(std::move_only_function<void()> work);
    /// Waits until all of it is done.
    void wait();

private:
    struct Queue;
    std::shared_ptr<Queue> queue_;  // null: there has been no work yet
};

}
