#pragma once

#include <atomic>
#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <unordered_map>

namespace asio {
class io_context;
}

namespace quillmere {

/// Everything that reaches the engine's thread from outside: I/O that is ready, and work posted by other threads. What
/// it runs is called a handler.
class IoChannel : public std::enable_shared_from_this<IoChannel> {
public:
    using Time = std::chrono::steady_clock::time_point;

    IoChannel();
    ~IoChannel();

    /// Hands work to the engine's thread. May be called on any thread.
    void post(std::move_only_function<void()> work);
    /// The same from the engine's thread, ahead of most that is ready: work of this kind and of the other takes turns.
    void post_soon(std::move_only_function<void()> work);
    /// Keeps a handler here while another thread works for it. That thread gets only the number, and posts a call of
    /// run_kept(): so the handler never leaves the engine's thread.
    std::uint64_t keep(std::move_only_function<void()> handler);
    void run_kept(std::uint64_t number);
    /// Runs one handler if one is ready.
    bool run_ready();
    /// Waits for a handler and runs it, at most until `time`.
    void wait_until(Time time);
    /// Drops all handlers, on the engine's thread: what they hold goes here and now. What is posted later is dropped at
    /// once.
    void close();
    bool closed() const { return closed_; }

    asio::io_context& context();

private:
    bool run_soon();

    struct Context;
    std::unique_ptr<Context> context_;
    std::atomic<bool> closed_ = false;
    std::deque<std::move_only_function<void()>> soon_;
    bool soon_first_ = false;
    std::unordered_map<std::uint64_t, std::move_only_function<void()>> kept_;
    std::uint64_t last_kept_ = 0;
};

}
