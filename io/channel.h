#pragma once

#include <chrono>
#include <functional>
#include <memory>

namespace asio {
class io_context;
}

namespace quillmere {

/// Everything that reaches the engine's thread from outside: I/O that is ready, and work posted by other threads. What
/// it runs is called a handler.
class IoChannel {
public:
    using Time = std::chrono::steady_clock::time_point;

    IoChannel();
    ~IoChannel();

    /// Hands work to the engine's thread. May be called on any thread; work that comes after the end is dropped.
    void post(std::move_only_function<void()> work);
    /// Runs one handler if one is ready.
    bool run_ready();
    /// Waits for a handler and runs it, at most until `time`.
    void wait_until(Time time);

    asio::io_context& context();

private:
    struct Context;
    std::unique_ptr<Context> context_;
};

}
