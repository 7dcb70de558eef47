#include "io/thread_pool.h"

#include <chrono>
#include <system_error>
#include <thread>

namespace quillmere {

ThreadPool& ThreadPool::shared() {
    static ThreadPool& pool = *new ThreadPool;
    return pool;
}

void ThreadPool::run(std::move_only_function<void()> work) {
    std::unique_lock lock(mutex_);
    waiting_.push_back(std::move(work));
    if (idle_ >= waiting_.size()) return arrived_.notify_one();
    if (threads_ == most_threads) return;
    try {
        std::thread([this] { serve(); }).detach();
        ++threads_;
    } catch (const std::system_error&) {
        if (threads_) return;
        // Not even one: the work is done here, or it would never be.
        work = std::move(waiting_.back());
        waiting_.pop_back();
        lock.unlock();
        work();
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
        if (!more) return (void)--threads_;
    }
}

}
