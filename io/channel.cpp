#include "io/channel.h"

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <mutex>

namespace quillmere {

struct IoChannel::Context : asio::io_context {
    Context() : asio::io_context(1) {}
    /// Destroys all handlers. Sockets that outlive them may still go.
    using asio::io_context::shutdown;

    std::mutex gate;  // whoever has found the channel open has posted before close() drops what waits
    // Without it the context would stop for good the first time that nothing is left to do.
    asio::executor_work_guard<executor_type> guard{get_executor()};
};

IoChannel::IoChannel() : context_(std::make_unique<Context>()) {}
IoChannel::~IoChannel() = default;

void IoChannel::post(std::move_only_function<void()> work) {
    const std::lock_guard lock(context_->gate);
    if (!closed_) asio::post(*context_, std::move(work));
}
void IoChannel::post_soon(std::move_only_function<void()> work) {
    if (!closed_) soon_.push_back(std::move(work));
}
std::uint64_t IoChannel::keep(std::move_only_function<void()> handler) {
    kept_.emplace(++last_kept_, std::move(handler));
    return last_kept_;
}
void IoChannel::run_kept(std::uint64_t number) {
    if (auto node = kept_.extract(number)) node.mapped()();
}
void IoChannel::close() {
    {
        const std::lock_guard lock(context_->gate);
        closed_ = true;
    }
    context_->shutdown();
    std::exchange(kept_, {}).clear();
    std::exchange(soon_, {}).clear();
}
bool IoChannel::run_soon() {
    if (soon_.empty()) return false;
    auto work = std::move(soon_.front());
    soon_.pop_front();
    return work(), true;
}
bool IoChannel::run_ready() {
    soon_first_ = !soon_first_;
    return (soon_first_ && run_soon()) || context_->poll_one() > 0 || run_soon();
}
void IoChannel::wait_until(Time time) {
    if (run_soon()) return;
    if (time == Time::max()) {
        context_->run_one();
    } else {
        context_->run_one_until(time);
    }
}
asio::io_context& IoChannel::context() { return *context_; }

}
