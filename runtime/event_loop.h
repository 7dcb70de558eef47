#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "engine/execution/host_hooks.h"
#include "io/channel.h"

namespace quillmere {

using Clock = std::chrono::steady_clock;

using quor::TimeKey;

/// Entries by the time when they are due; those of the same time in the order in which they came.
template <class Entry>
class TimeQueue {
public:
    TimeKey add(Clock::time_point time, Entry entry) {
        const TimeKey key{time, ++last_number_};
        entries_.emplace(key, std::move(entry));
        return key;
    }
    void remove(TimeKey key) { entries_.erase(key); }
    std::optional<Entry> take_due(Clock::time_point now) {
        const auto first = entries_.begin();
        if (first == entries_.end() || first->first.time > now) return std::nullopt;
        return std::move(entries_.extract(first).mapped());
    }
    Clock::time_point next_time() const {
        return entries_.empty() ? Clock::time_point::max() : entries_.begin()->first.time;
    }
    bool empty() const { return entries_.empty(); }
    std::map<TimeKey, Entry>& entries() { return entries_; }

private:
    std::map<TimeKey, Entry> entries_;
    std::uint64_t last_number_ = 0;
};

/// The engine's jobs, first in, first out.
class JobQueue {
public:
    void push(const quor::Job& job) {
        if (end_ == blocks_.size() * block_size)
            blocks_.push_back(spare_ ? std::move(spare_) : std::make_unique<quor::Job[]>(block_size));
        at(end_++) = job;
    }
    bool empty() const { return next_ == end_; }
    quor::Job take() {
        const quor::Job job = at(next_++);
        if (empty()) {
            next_ = end_ = 0;
        } else if (next_ == block_size) {
            spare_ = std::move(blocks_.front());
            blocks_.pop_front();
            next_ = 0, end_ -= block_size;
        }
        return job;
    }
    void for_each_handle(auto&& visit) {
        for (std::size_t i = next_; i < end_; ++i) at(i).for_each_handle(visit);
    }

private:
    static constexpr std::size_t block_size = 4096;
    quor::Job& at(std::size_t place) { return blocks_[place / block_size][place % block_size]; }

    std::deque<std::unique_ptr<quor::Job[]>> blocks_;  // a long queue is not copied as it grows
    std::unique_ptr<quor::Job[]> spare_;
    std::size_t next_ = 0, end_ = 0;
};

/// What the engine's thread has to do. One turn runs all jobs and then one task: a timer that is due, or a handler of
/// the channel.
class EventLoop {
public:
    using Task = std::move_only_function<void()>;

    JobQueue jobs;
    TimeQueue<quor::Job> timeout_jobs;  // of the engine; each keeps the loop alive
    TimeQueue<Task> timers;             // of scripts; counted in `pending` by those who want to keep the loop alive
    std::shared_ptr<IoChannel> channel = std::make_shared<IoChannel>();
    std::uint32_t pending = 0;  // timers and ops that the program waits for
    bool closed = false;        // nothing is waited for any more

    /// Called once a turn: handles the events of windows. The answer: whether one is open; then no wait is long.
    std::function<bool()> iteration_hook;
    /// Called in front of the next thing that happens, once: whatever it prints must not fall into a line being typed.
    std::function<void()> before_task;
    void announce_task() {
        if (before_task) std::exchange(before_task, nullptr)();
    }

    /// Moves the engine's jobs that are due into the queue.
    void queue_due_jobs() {
        if (timeout_jobs.empty()) return;
        const Clock::time_point now = Clock::now();
        while (const std::optional<quor::Job> job = timeout_jobs.take_due(now)) jobs.push(*job);
    }
    bool work_left() const { return pending > 0 || !timeout_jobs.empty(); }
    /// Runs one task that is ready. Timers and I/O take turns in coming first, so that neither starves the other.
    bool run_task();
    /// Waits until something is to be done.
    void wait();

private:
    bool run_due_timer();

    bool timer_first_ = false, window_is_open_ = false;
};

}
