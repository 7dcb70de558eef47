// All sockets of a channel share one epoll instance, of which asio learns when any of them is ready. A socket is
// entered there once, for all that may happen: asio itself would tell the system of each wait, a call for each request
// of a server.

#include "io/socket.h"

#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <asio/io_context.hpp>
#include <asio/posix/stream_descriptor.hpp>
#include <asio/post.hpp>
#include <new>
#include <unordered_set>
#include <vector>

namespace quillmere {

namespace {

/// What waits for a socket, and what is known of it.
struct Waits {
    std::vector<Resume> waiting[2];  // by direction
    bool may_read = true, reads_fall_short = false;
};

class SocketService : public asio::execution_context::service {
public:
    static inline asio::execution_context::id id;

    explicit SocketService(asio::execution_context& context)
        : service(context), context_(static_cast<asio::io_context&>(context)), poll_(context_) {
        const int made = epoll_create1(EPOLL_CLOEXEC);
        if (made < 0) throw std::system_error(errno, std::system_category());
        poll_.assign(made);
        listen();
    }

    void add(int descriptor, Waits& waits) {
        epoll_event event{.events = EPOLLIN | EPOLLPRI | EPOLLOUT | EPOLLRDHUP | EPOLLET, .data = {.ptr = &waits}};
        if (epoll_ctl(poll_.native_handle(), EPOLL_CTL_ADD, descriptor, &event))
            throw std::bad_alloc();  // the system has no memory for one more
        all_.insert(&waits);
    }
    void remove(int descriptor, Waits& waits) {
        if (all_.erase(&waits)) epoll_ctl(poll_.native_handle(), EPOLL_CTL_DEL, descriptor, nullptr);
    }
    void go_on(std::vector<Resume>& waiting) {
        for (Resume& resume : std::exchange(waiting, {})) asio::post(context_, std::move(resume));
    }

private:
    void listen() {
        poll_.async_wait(asio::posix::stream_descriptor::wait_read, [this](std::error_code error) {
            if (!error) tell(), listen();
        });
    }
    void tell() {
        epoll_event events[128];
        const int count = epoll_wait(poll_.native_handle(), events, std::size(events), 0);
        for (int i = 0; i < count; ++i) {
            Waits& waits = *static_cast<Waits*>(events[i].data.ptr);
            const std::uint32_t happened = events[i].events;
            // At urgent data, as at the end, a read gets less than has arrived.
            if (happened & (EPOLLPRI | EPOLLRDHUP | EPOLLHUP | EPOLLERR)) waits.reads_fall_short = true;
            if (happened & ~EPOLLOUT) waits.may_read = true, go_on(waits.waiting[0]);
            if (happened & ~(EPOLLIN | EPOLLRDHUP)) go_on(waits.waiting[1]);
        }
    }
    /// The functions that wait go, and their sockets with them.
    void shutdown() override {
        std::vector<Resume> dropped;
        for (Waits* waits : std::exchange(all_, {})) {
            for (auto& waiting : waits->waiting) {
                for (Resume& resume : std::exchange(waiting, {})) dropped.push_back(std::move(resume));
            }
        }
    }

    asio::io_context& context_;
    asio::posix::stream_descriptor poll_;
    std::unordered_set<Waits*> all_;
};

}

Io<Descriptor> open_socket(IoChannel& channel, int family, int type) {
    try {
        asio::use_service<SocketService>(channel.context());  // the first time it needs a descriptor, too
    } catch (const std::system_error& error) { return std::unexpected(system_error(error.code().value())); }
    Descriptor made(::socket(family, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!made) return std::unexpected(system_error());
    return made;
}

struct Socket::State : Waits {
    SocketService& service;
};

Socket::Socket(IoChannel& channel, Descriptor given)
    : descriptor_(std::move(given)), state_(new State{{}, asio::use_service<SocketService>(channel.context())}) {
    state_->service.add(descriptor(), *state_);
}
Socket::~Socket() { state_->service.remove(descriptor(), *state_); }

void Socket::wake() {
    for (auto& waiting : state_->waiting) state_->service.go_on(waiting);
}
void Socket::wait(Direction direction, Resume resume) {
    state_->waiting[direction == Direction::Read ? 0 : 1].push_back(std::move(resume));
}

bool Socket::may_read() const { return state_->may_read; }
void Socket::was_drained() { state_->may_read = state_->reads_fall_short; }

}
