#include "io/thread_pool.h"

#include <chrono>
#include <system_error>
#include <thread>

namespace quillmere {

ThreadPool& ThreadPool::shared() {
    static ThreadPool& pool = *new ThreadPool;
    return pool;
}
ThreadPool& ThreadPool::for_waiting() {
    static ThreadPool& pool = *new ThreadPool;
    return pool;
}

bool ThreadPool::start(void (ThreadPool::*task)()) {
    try {
        std::thread(task, this).detach();
        return true;
    } catch (const std::exception&) { return false; }  // no thread, or no memory for one
}

void ThreadPool::run(std::move_only_function<void()> work) {
    std::unique_lock lock(mutex_);
    waiting_.push_back(std::move(work));
    call_thread(lock);
    if (lock && threads_ == 0) {
        // Not even one: the work is done here, or it would never be.
        work = std::move(waiting_.back());
        waiting_.pop_back();
        lock.unlock();
        work();
    }
}

/// Gets one more thread to take work, if some waits. That one calls the next: often a few have done all by then.
void ThreadPool::call_thread(std::unique_lock<std::mutex>& lock) {
    constexpr std::size_t few = 8;
    if (waiting_.empty() || called_) return;
    if (idle_ > 0) {
        called_ = true;
        lock.unlock();  // else the thread that wakes would wait for it
        arrived_.notify_one();
    } else if (threads_ >= few) {
        if (!watched_ && threads_ < most_threads) watched_ = start(&ThreadPool::watch);
    } else if (start(&ThreadPool::serve)) {
        ++threads_, called_ = true;
    }
}

/// Starts a thread whenever work waits and nobody has taken any for a moment.
void ThreadPool::watch() {
    std::unique_lock lock(mutex_);
    while (!waiting_.empty() && threads_ < most_threads) {
        const std::uint64_t taken = taken_;
        lock.unlock();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        lock.lock();
        if (taken_ == taken && !waiting_.empty()) threads_ += start(&ThreadPool::serve);
    }
    watched_ = false;
}

void ThreadPool::serve() {
    std::unique_lock lock(mutex_);
    called_ = false;
    for (;;) {
        while (!waiting_.empty()) {
            std::move_only_function<void()> work = std::move(waiting_.front());
            waiting_.pop_front();
            ++taken_;
            call_thread(lock);
            if (lock) lock.unlock();
            work();
            work = nullptr;
            lock.lock();
        }
        ++idle_;
        const bool more = arrived_.wait_for(lock, std::chrono::seconds(10), [&] {
            called_ = false;
            return !waiting_.empty();
        });
        --idle_;
        if (!more) return (void)--threads_;
    }
}

}
