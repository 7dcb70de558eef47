#include "io/thread_pool.h"

#include <chrono>
#include <exception>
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

bool ThreadPool::start_serving() {
    if (!start(&ThreadPool::serve)) return false;
    ++threads_, called_ = true;
    return true;
}

void ThreadPool::run(std::move_only_function<void()> work) {
    std::unique_lock lock(mutex_);
    if (threads_ == 0 && !start_serving()) {
        lock.unlock();
        return work();  // here, or it would never be done
    }
    waiting_.push_back(std::move(work));
    call_next(std::move(lock));
}

/// Gets one more thread to take work, if some waits. That one calls the next: often a few have done all by then.
void ThreadPool::call_next(std::unique_lock<std::mutex> lock) {
    constexpr std::size_t few = 8;
    if (waiting_.empty() || called_) return;
    if (idle_ > 0) {
        called_ = true;
        lock.unlock();  // else the thread that wakes would wait for it
        arrived_.notify_one();
    } else if (threads_ < few) {
        start_serving();
    } else if (!watched_ && threads_ < most_threads) {
        watched_ = start(&ThreadPool::watch);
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
        if (taken_ == taken && !waiting_.empty()) start_serving();
    }
    watched_ = false;
}

void ThreadPool::serve() {
    std::unique_lock lock(mutex_);
    for (;;) {
        called_ = false;  // now that somebody looks for work
        while (!waiting_.empty()) {
            std::move_only_function<void()> work = std::move(waiting_.front());
            waiting_.pop_front();
            ++taken_;
            call_next(std::move(lock));
            work();
            work = nullptr;
            lock = std::unique_lock(mutex_);
        }
        ++idle_;
        const bool called = arrived_.wait_for(lock, std::chrono::seconds(10), [&] { return called_; });
        --idle_;
        if (!called) return (void)--threads_;
    }
}

}
