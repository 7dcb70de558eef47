#pragma once

// Ops that take time answer a promise. Either they block, on another thread, with owned bytes and numbers only:
//
//     Value read_text(Agent& agent, Text path) {
//         return run_blocking(agent, [path]() -> Outcome<std::string> { ... });
//     }
//
// or they wait on the engine's thread (io/async.h). An extension's state may be held meanwhile, a value of the engine
// may not. When the runtime ends, they are dropped where they stand:
//
//     Async<Io<std::string>> read_line(Lines& lines, U32 id) { return lines.get(id)->read(); }

#include <new>

#include "io/async.h"
#include "io/io_error.h"
#include "io/thread_pool.h"
#include "runtime/host_data.h"

namespace quillmere {

/// Runs `work` on a thread of the pool. The promise gets its Outcome. `threads` may be a Sequence instead.
template <class Work, class Threads = ThreadPool>
Value run_blocking(Agent& agent, Work work, Threads& threads = ThreadPool::shared()) {
    HostData& host = host_data(agent);
    return host.ops.begin([&](OpId op) {
        // When the runtime ends first, its channel takes the outcome and nobody looks at it.
        threads.run([channel = host.loop.channel, &host, op, work = std::move(work)]() mutable {
            using Result = std::invoke_result_t<Work&>;
            Result outcome = [&]() -> Result {
                try {
                    return work();
                } catch (const std::bad_alloc&) { return std::unexpected(system_error(ENOMEM).text); }
            }();
            channel->post(
                [&host, op, outcome = std::move(outcome)]() mutable { host.ops.end(op, std::move(outcome)); });
        });
    });
}

template <class T>
Outcome<T> to_outcome(Outcome<T> outcome) {
    return outcome;
}
template <class T>
auto to_outcome(Io<T> result) -> Outcome<std::conditional_t<std::is_void_v<T>, std::monostate, T>> {
    if (!result) return std::unexpected(std::move(result.error().text));
    if constexpr (std::is_void_v<T>) {
        return std::monostate();
    } else {
        return *std::move(result);
    }
}
/// A function that waits but can't fail.
template <class T>
Outcome<std::optional<T>> to_outcome(std::optional<T> result) {
    return result;
}
template <class T>
ThrowOr<> to_value(Agent& agent, std::optional<T> result) {
    return result ? to_value(agent, *std::move(result)) : quor::undefined;
}
/// Settles an op's promise when `work` has ended, always in a later turn: if work that needn't wait settled it at once,
/// a loop of such ops would starve the timers.
template <class Result>
Async<> end_op_after(HostData& host, OpId op, Async<Result> work) {
    const bool waits = !work.await_ready();
    Result result = co_await std::move(work);
    if (waits) co_return host.ops.end(op, to_outcome(std::move(result)));
    host.loop.channel->post(
        [&host, op, result = std::move(result)]() mutable { host.ops.end(op, to_outcome(std::move(result))); });
}

/// An op that answers an Async answers a promise. A failure rejects it with its text.
template <class Result>
ThrowOr<> to_value(Agent& agent, Async<Result> work) {
    HostData& host = host_data(agent);
    return host.ops.begin([&](OpId op) { end_op_after(host, op, std::move(work)).detach(); });
}

}
