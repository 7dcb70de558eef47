#pragma once

// Coroutines behind ops. Files that include this one include asio: keep them in runtime/io/ and behind plain headers.

#include <asio/awaitable.hpp>
#include <asio/co_spawn.hpp>
#include <asio/io_context.hpp>

#include "runtime/host_data.h"

namespace quillmere {

/// Starts a coroutine on the engine's thread. Its Outcome, or the text of an exception, settles the promise that this
/// answers, in a turn of its own. The coroutine itself never touches the engine: its first stretch runs inside the op.
template <class T>
Value settle_with(Agent& agent, asio::awaitable<Outcome<T>> work) {
    HostData& host = host_data(agent);
    const OpId op = host.begin_op();
    const Value promise = host.promise_of(op);
    asio::co_spawn(host.loop.channel->context(), std::move(work),
                   [&host, op](std::exception_ptr failure, Outcome<T> outcome) {
                       try {
                           if (failure) std::rethrow_exception(failure);
                       } catch (const std::exception& exception) { outcome = std::unexpected(exception.what()); }
                       host.end_op(op, std::move(outcome));
                   });
    return promise;
}

}
