#include "io/sequence.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace quillmere {

struct Sequence::Queue {
    std::mutex mutex;
    std::condition_variable ended;
    std::deque<std::move_only_function<void()>> waiting;
    bool runs = false;

    void serve() {
        std::unique_lock lock(mutex);
        while (!waiting.empty()) {
            std::move_only_function<void()> work = std::move(waiting.front());
            waiting.pop_front();
            lock.unlock();
            work();
            work = nullptr;
            lock.lock();
        }
        runs = false;
        ended.notify_all();
    }
};

void Sequence::run(std::move_only_function<void()> work) {
    if (!queue_) queue_ = std::make_shared<Queue>();
    const std::shared_ptr<Queue> queue = queue_;  // the work may destroy this sequence
    {
        const std::lock_guard lock(queue->mutex);
        queue->waiting.push_back(std::move(work));
        if (std::exchange(queue->runs, true)) return;
    }
    try {
        threads_.run([queue] { queue->serve(); });  // here and now, where the system gives no thread
    } catch (const std::bad_alloc&) {
        const std::lock_guard lock(queue->mutex);
        queue->waiting.pop_front();
        queue->runs = false;
        throw;
    }
}

void Sequence::wait() {
    if (!queue_) return;
    std::unique_lock lock(queue_->mutex);
    queue_->ended.wait(lock, [&] { return !queue_->runs; });
}

}
