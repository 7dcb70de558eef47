#pragma once

// Functions that wait (coroutines), on the thread that runs the channel's handlers:
//
//     Async<Io<>> greet(std::shared_ptr<Stream> stream) {
//         const Io<std::string> name = co_await stream->read(100);
//         if (!name) co_return std::unexpected(name.error());
//         std::string greeting = "Hello, " + *name;
//         co_return co_await stream->write(std::move(greeting));
//     }
//
// Such a function runs at once, up to its first wait. Its parameters are values: after a wait, references may be gone,
// and so may everything else that the function doesn't hold. One that can fail has failed with ENOMEM where memory is
// missing; any other exception that leaves it ends the process.
//
// g++ 12 frees some temporaries of a statement with `co_await` twice. So whatever the call is given that owns memory
// has a name: no braces with members, no lambda with captures. And no `co_await` stands within a lambda's capture list.

#include <coroutine>
#include <exception>
#include <list>
#include <memory>
#include <new>
#include <optional>
#include <utility>

#include "io/channel.h"
#include "io/io_error.h"
#include "io/thread_pool.h"

namespace quillmere {

class Resume;

/// The state of such a function while it runs, whatever its result.
struct Running {
    std::coroutine_handle<> frame;
    Running* caller = nullptr;  // waits for this one
    Resume* resume = nullptr;   // what this one waits for
    bool detached = false;      // nobody holds its Async

    Running() = default;
    Running(const Running&) = delete;
    inline ~Running();

    std::suspend_never initial_suspend() { return {}; }
    auto final_suspend() noexcept {
        struct Return {
            bool await_ready() noexcept { return false; }
            std::coroutine_handle<> await_suspend(std::coroutine_handle<>) noexcept {
                const std::coroutine_handle<> next = running.caller ? running.caller->frame : std::noop_coroutine();
                if (running.detached) running.frame.destroy();
                return next;
            }
            void await_resume() noexcept {}
            Running& running;
        };
        return Return{*this};
    }
};

/// Goes on with a function that waits, once; it is called by a handler. Dropped without a call, as all handlers are
/// when a runtime ends, it takes the function with it, and those that wait for that one. When the function has gone
/// before, a call does nothing.
class Resume {
public:
    explicit Resume(Running& running) : running_(&running) { running.resume = this; }
    Resume(Resume&& other) noexcept : running_(std::exchange(other.running_, nullptr)) {
        if (running_) running_->resume = this;
    }
    ~Resume() {
        if (!running_) return;
        Running* outermost = std::exchange(running_, nullptr);
        outermost->resume = nullptr;
        while (outermost->caller) outermost = outermost->caller;
        if (outermost->detached) outermost->frame.destroy();  // else it goes with its Async
    }
    explicit operator bool() const { return running_; }
    void operator()() {
        if (!running_) return;
        running_->resume = nullptr;
        std::exchange(running_, nullptr)->frame.resume();
    }

private:
    friend Running;
    Running* running_;
};

Running::~Running() {
    if (resume) resume->running_ = nullptr;
}

template <class T>
struct RunningWithResult : Running {
    std::optional<T> result;
    void return_value(T value) { result.emplace(std::move(value)); }
    /// Missing memory is a failure with ENOMEM, if the result can tell of one.
    void unhandled_exception() noexcept {
        try {
            throw;
        } catch (const std::bad_alloc&) {
            if constexpr (std::constructible_from<T, std::unexpected<IoError>>)
                return (void)result.emplace(std::unexpected(system_error(ENOMEM)));
            if constexpr (std::constructible_from<T, std::unexpected<std::string>>)
                return (void)result.emplace(std::unexpected(system_error(ENOMEM).text));
        }
        std::terminate();
    }
    T take() { return *std::move(result); }
};
template <>
struct RunningWithResult<void> : Running {
    void return_void() {}
    [[noreturn]] void unhandled_exception() { std::terminate(); }
    void take() {}
};

/// The result of a function that waits, for `co_await`. Dropping it ends the function where it stands; detach() lets it
/// run on by itself.
template <class T = void>
class [[nodiscard]] Async {
public:
    struct promise_type : RunningWithResult<T> {
        Async get_return_object() {
            this->frame = std::coroutine_handle<promise_type>::from_promise(*this);
            return Async(this);
        }
    };
    Async(Async&& other) noexcept : running_(std::exchange(other.running_, nullptr)) {}
    ~Async() {
        if (running_) running_->frame.destroy();
    }
    void detach() && {
        promise_type* const running = std::exchange(running_, nullptr);
        running->detached = true;
        if (running->frame.done()) running->frame.destroy();
    }

    bool await_ready() const { return running_->frame.done(); }
    template <class Caller>
    void await_suspend(std::coroutine_handle<Caller> caller) {
        running_->caller = &caller.promise();
    }
    T await_resume() { return running_->take(); }

private:
    explicit Async(promise_type* running) : running_(running) {}
    promise_type* running_;
};

/// Waits until somebody calls what `action` is given:
///     co_await suspend([&](Resume resume) { timers.add(time, std::move(resume)); });
template <class Action>
struct suspend {
    Action action;
    bool await_ready() const { return false; }
    template <class Caller>
    void await_suspend(std::coroutine_handle<Caller> caller) {
        action(Resume(caller.promise()));
    }
    void await_resume() const {}
};

/// Runs `work` on a thread of the pool and waits for what it answers. channel.run_kept(*number) ends the wait early:
/// then there is no answer.
template <class Work>
Async<std::optional<std::invoke_result_t<Work&>>> run_on_pool(IoChannel& channel, Work work,
                                                              std::uint64_t* number = nullptr) {
    const auto answer = std::make_shared<std::optional<std::invoke_result_t<Work&>>>();
    co_await suspend([&](Resume resume) {
        const std::uint64_t kept = channel.keep(std::move(resume));
        if (number) *number = kept;
        ThreadPool::shared().run(
            [channel = channel.shared_from_this(), kept, answer, work = std::move(work)]() mutable {
                auto found = work();
                channel->post([&channel = *channel, kept, answer, found = std::move(found)]() mutable {
                    *answer = std::move(found);
                    channel.run_kept(kept);
                });
            });
    });
    co_return std::move(*answer);
}

/// Lets one function through at a time, in the order in which they came:
///     const Gate::Turn turn = co_await gate.enter();
class Gate {
public:
    explicit Gate(IoChannel& channel) : channel_(channel) {}

    struct Leave {
        void operator()(Gate* gate) const { gate->leave(); }
    };
    /// Lets the next one through when it goes.
    using Turn = std::unique_ptr<Gate, Leave>;
    class Entry;

    inline Entry enter();
    bool taken() const { return taken_; }

private:
    struct Waiting {
        Resume resume;
        Entry* entry;
    };
    inline void leave();

    IoChannel& channel_;
    std::list<Waiting> waiting_;
    bool taken_ = false;
};

/// What `co_await gate.enter()` waits for. It is a part of the waiting function: when that is dropped with a turn that
/// it was given meanwhile, the next one gets it.
class Gate::Entry {
public:
    explicit Entry(Gate& gate) : gate_(gate) {}
    Entry(const Entry&) = delete;
    bool await_ready() {
        if (std::exchange(gate_.taken_, true)) return false;
        turn_.reset(&gate_);
        return true;
    }
    template <class Caller>
    void await_suspend(std::coroutine_handle<Caller> caller) {
        gate_.waiting_.push_back({Resume(caller.promise()), this});
    }
    Turn await_resume() { return std::move(turn_); }

private:
    friend Gate;
    Gate& gate_;
    Turn turn_;
};

Gate::Entry Gate::enter() { return Entry(*this); }

void Gate::leave() {
    // At the end of a runtime, all functions that wait are dropped at once. If each let the next one through to be
    // dropped, they could fill the stack. The gate may go with them.
    if (channel_.closed()) return (void)std::exchange(waiting_, {});
    while (!waiting_.empty()) {
        Waiting next = std::move(waiting_.front());
        waiting_.pop_front();
        if (!next.resume) continue;  // its function has gone
        next.entry->turn_.reset(this);
        return channel_.post(std::move(next.resume));
    }
    taken_ = false;
}

}
