#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <mutex>

namespace quillmere {

/// Threads for work that blocks: files, name lookup, waiting for a process. One starts when work comes and none is
/// idle, and ends after some idle seconds. Work may block for ever; it never touches an engine. Most of it is short,
/// and a few threads do it faster than many, so beyond those a thread starts only when all others seem to be blocked.
/// When there are `most_threads`, or the system gives no more, further work waits for one of them.
class ThreadPool {
public:
    /// The process's pool. It is never torn down.
    static ThreadPool& shared();
    /// Another one, for work that waits for other programs, as at a FIFO or a terminal: all else goes on meanwhile.
    static ThreadPool& for_waiting();
    static constexpr std::size_t most_threads = 256;
    void run(std::move_only_function<void()> work);

private:
    void call_next(std::unique_lock<std::mutex> lock);
    void serve();
    void watch();
    bool start_serving();
    bool start(void (ThreadPool::*task)());

    std::mutex mutex_;
    std::condition_variable arrived_;
    std::deque<std::move_only_function<void()>> waiting_;
    std::size_t threads_ = 0, idle_ = 0;
    std::uint64_t taken_ = 0;  // pieces of work
    bool watched_ = false;
    bool called_ = false;  // a thread is on its way to take work
};

}
