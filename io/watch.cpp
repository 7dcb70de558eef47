#include "io/watch.h"

#include <sys/epoll.h>

#include <asio/io_context.hpp>
#include <asio/posix/stream_descriptor.hpp>
#include <asio/post.hpp>
#include <asio/signal_set.hpp>

#include "io/descriptor.h"

namespace quillmere {

namespace {

struct DescriptorState {
    DescriptorState(IoChannel& channel, std::move_only_function<void()> ready)
        : waiter(channel.context()), ready(std::move(ready)) {}
    ~DescriptorState() { release(); }
    void release() {
        if (waiter.is_open()) waiter.release();
    }

    Descriptor poll;  // see Watch::Watch
    asio::posix::stream_descriptor waiter;
    std::move_only_function<void()> ready;
};

struct SignalState : std::enable_shared_from_this<SignalState> {
    SignalState(IoChannel& channel, int signal, std::move_only_function<void()> arrived)
        : signals(channel.context(), signal), arrived(std::move(arrived)) {}

    void wait() {
        signals.async_wait([weak = weak_from_this()](std::error_code error, int) {
            const auto alive = weak.lock();
            if (!alive || error) return;
            alive->wait();
            alive->arrived();
        });
    }

    asio::signal_set signals;
    std::move_only_function<void()> arrived;
};

}

Io<> prepare_to_wait(IoChannel& channel) {
    try {
        const asio::posix::stream_descriptor descriptor(channel.context());
        const asio::signal_set signals(channel.context());
        return {};
    } catch (const std::system_error& error) { return std::unexpected(system_error(error.code().value())); }
}

Watch::Watch(IoChannel& channel, int descriptor, Shared shared, std::move_only_function<void()> ready) {
    const auto state = std::make_shared<DescriptorState>(channel, std::move(ready));
    state_ = state;
    const auto fire = [weak = std::weak_ptr(state)](std::error_code = {}) {
        const auto alive = weak.lock();
        if (!alive) return;
        alive->release();  // the next watch takes its place
        std::exchange(alive->ready, nullptr)();
    };
    std::error_code refused;
    if (shared == Shared::No) state->waiter.assign(descriptor, refused);
    if (shared == Shared::Yes || refused) {
        // asio makes what it waits for non-blocking, for all processes that share it, and takes each descriptor once.
        // So it gets an epoll around it.
        state->poll = Descriptor(epoll_create1(EPOLL_CLOEXEC));
        epoll_event event{.events = EPOLLIN | EPOLLRDHUP, .data = {}};
        if (epoll_ctl(state->poll.number(), EPOLL_CTL_ADD, descriptor, &event) == 0)
            state->waiter.assign(state->poll.number(), refused);
        if (!state->waiter.is_open()) {  // it is a file
            asio::post(channel.context(), fire);
            return;
        }
    }
    state->waiter.async_wait(asio::posix::stream_descriptor::wait_read, fire);
}

SignalWatch::SignalWatch(IoChannel& channel, int signal, std::move_only_function<void()> arrived) {
    const auto state = std::make_shared<SignalState>(channel, signal, std::move(arrived));
    state_ = state;
    state->wait();
}

}
