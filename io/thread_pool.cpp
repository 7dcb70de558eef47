#include "io/thread_pool.h"

#include <chrono>
#include <thread>

namespace quillmere {

ThreadPool& ThreadPool::shared() {
    static ThreadPool& pool = *new ThreadPool;
    return pool;
}

void ThreadPool::run(std::move_only_function<void()> work) {
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(work));
    if (idle_ >= waiting_.size()) {
        arrived_.notify_one();
    } else {
        std::thread([this] { serve(); }).detach();
    }
}

void ThreadPool::serve() {
    std::unique_lock lock(mutex_);
    for (;;) {
        while (!waiting_.empty()) {
            std::move_only_function<void()> work = std::move(waiting_.front());
            waiting_.pop_front();
            lock.unlock();
            work();
            work = nullptr;
            lock.lock();
        }
        ++idle_;
        const bool more = arrived_.wait_for(lock, std::chrono::seconds(10), [&] { return !waiting_.empty(); });
        --idle_;
        if (!more) return;
    }
}

}
