#include "runtime/event_loop.h"

namespace quillmere {

bool EventLoop::run_due_timer() {
    if (timers.empty()) return false;
    std::optional<Task> task = timers.take_due(Clock::now());
    if (task) announce_task(), (*task)();
    return task.has_value();
}

bool EventLoop::run_task() {
    window_is_open_ = iteration_hook && iteration_hook();
    timer_first_ = !timer_first_;
    return timer_first_ ? run_due_timer() || channel->run_ready() : channel->run_ready() || run_due_timer();
}

void EventLoop::wait() {
    constexpr std::chrono::milliseconds moment(50);
    Clock::time_point until = std::min(timers.next_time(), timeout_jobs.next_time());
    if (window_is_open_) until = std::min(until, Clock::now() + moment);
    channel->wait_until(until);
}

}
