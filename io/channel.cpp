#include "io/channel.h"

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <asio/post.hpp>

namespace quillmere {

struct IoChannel::Context {
    asio::io_context io{1};
    // Without it the context would stop for good the first time that nothing is left to do.
    asio::executor_work_guard<asio::io_context::executor_type> guard{io.get_executor()};
};

IoChannel::IoChannel() : context_(std::make_unique<Context>()) {}
IoChannel::~IoChannel() = default;

void IoChannel::post(std::move_only_function<void()> work) { asio::post(context_->io, std::move(work)); }
bool IoChannel::run_ready() { return context_->io.poll_one() > 0; }
void IoChannel::wait_until(Time time) {
    if (time == Time::max()) {
        context_->io.run_one();
    } else {
        context_->io.run_one_until(time);
    }
}
asio::io_context& IoChannel::context() { return context_->io; }

}
