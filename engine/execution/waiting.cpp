#include "engine/execution/waiting.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "engine/execution/host_hooks.h"
#include "engine/execution/promise.h"
#include "engine/values/string.h"

namespace quor {

namespace {

using Clock = std::chrono::steady_clock;

struct Waiter {
    BlockPointer block;  // so that no other block gets its address
    std::condition_variable wake;
    bool notified = false;
    const Agent* blocked = nullptr;  // the agent whose thread stands here
    std::function<void()> settle;    // of an asynchronous wait: tells the waiting agent's host
};

/// Who waits where, in the order of their coming.
struct Waiters {
    std::mutex mutex;
    std::unordered_map<const std::byte*, std::deque<std::shared_ptr<Waiter>>> lists;

    void remove(const std::byte* element, const std::shared_ptr<Waiter>& waiter) {
        const auto list = lists.find(element);
        if (list == lists.end()) return;
        // Most leave in the order of their coming.
        const auto place = std::ranges::find(list->second, waiter);
        if (place != list->second.end()) list->second.erase(place);
        if (list->second.empty()) lists.erase(list);
    }
};
Waiters& all_waiters() {
    static Waiters* const waiters = new Waiters;  // threads may still wait when the process ends
    return *waiters;
}

bool still_expected(const WaitPlace& place) {
    if (place.size == 4) {
        auto& element = *reinterpret_cast<std::uint32_t*>(const_cast<std::byte*>(place.element));
        return std::atomic_ref(element).load() == static_cast<std::uint32_t>(place.expected);
    }
    return std::atomic_ref(*reinterpret_cast<std::uint64_t*>(const_cast<std::byte*>(place.element))).load() ==
           place.expected;
}

constexpr double for_ever = 0x1p40;  // in milliseconds: far later, and the clock's numbers don't reach

struct AsyncWait {
    Global<Object> promise;
    std::shared_ptr<Waiter> waiter;
    const std::byte* element;
    std::optional<TimeKey> timeout;
};

}

/// The asynchronous waits of an agent. The promises stay here; only their numbers travel.
struct AsyncWaits {
    std::unordered_map<std::uint32_t, AsyncWait> by_number;
    std::uint32_t last_number = 0;
};

String wait_result_text(Agent& agent, WaitResult result) {
    switch (result) {
        case WaitResult::Ok: return String("ok");
        case WaitResult::NotEqual: return make_string(agent, "not-equal");
        case WaitResult::TimedOut: break;
    }
    return make_string(agent, "timed-out");
}

WaitResult wait_at(const Agent& agent, const WaitPlace& place, std::optional<double> milliseconds) {
    Waiters& waiters = all_waiters();
    std::unique_lock lock(waiters.mutex);
    if (!still_expected(place)) return WaitResult::NotEqual;
    const auto waiter = std::make_shared<Waiter>();
    waiter->block = place.block;
    waiter->blocked = &agent;
    waiters.lists[place.element].push_back(waiter);
    const Heap::Time end = !milliseconds || *milliseconds >= for_ever
                               ? Heap::Time::max()
                               : Clock::now() + std::chrono::milliseconds(static_cast<std::int64_t>(*milliseconds));
    while (!waiter->notified) {
        const Heap::Time until = std::min(end, agent.heap.stop_time());  // see stop_agent()
        if (Clock::now() >= until) {
            waiters.remove(place.element, waiter);
            return WaitResult::TimedOut;
        }
        waiter->wake.wait_until(lock, until);
    }
    return WaitResult::Ok;
}

std::variant<WaitResult, Object> wait_async_at(Agent& agent, const WaitPlace& place,
                                               std::optional<double> milliseconds) {
    Waiters& waiters = all_waiters();
    const std::lock_guard lock(waiters.mutex);
    if (!still_expected(place)) return WaitResult::NotEqual;
    if (milliseconds && *milliseconds < 1) return WaitResult::TimedOut;
    if (!agent.async_waits) agent.async_waits = std::make_shared<AsyncWaits>();
    const std::uint32_t number = ++agent.async_waits->last_number;
    const auto waiter = std::make_shared<Waiter>();
    waiter->block = place.block;
    waiter->settle = [&host = agent.host, number] {
        host.post_from_any_thread([number](Agent& agent) {
            agent.host.enqueue_job(agent, Job{.kind = Job::Waiter, .flag = true, .number = number});
        });
    };
    const Object promise = create_promise(agent);
    AsyncWait wait{Global<Object>(agent, promise), waiter, place.element, {}};
    if (milliseconds && *milliseconds < for_ever)
        wait.timeout = agent.host.enqueue_timeout_job(agent, Job{.kind = Job::Waiter, .number = number},
                                                      std::trunc(*milliseconds));
    agent.async_waits->by_number.emplace(number, std::move(wait));
    waiters.lists[place.element].push_back(waiter);
    return promise;
}

std::uint64_t notify_at(const std::byte* element, std::uint64_t count) {
    Waiters& waiters = all_waiters();
    const std::lock_guard lock(waiters.mutex);
    const auto list = waiters.lists.find(element);
    if (list == waiters.lists.end()) return 0;
    std::uint64_t woken = 0;
    for (; woken < count && !list->second.empty(); ++woken) {
        const std::shared_ptr<Waiter> waiter = list->second.front();
        list->second.pop_front();
        waiter->notified = true;
        waiter->wake.notify_one();
        if (waiter->settle) waiter->settle();
    }
    if (list->second.empty()) waiters.lists.erase(list);
    return woken;
}

void settle_wait(Agent& agent, const Job& job, Gc gc) {
    auto& waits = agent.async_waits->by_number;
    const auto found = waits.find(job.number);
    if (found == waits.end()) return;  // the other way was faster
    const AsyncWait wait = std::move(found->second);
    waits.erase(found);
    bool notified = job.flag;
    if (notified) {
        if (wait.timeout) agent.host.cancel_timeout_job(*wait.timeout);
    } else {
        Waiters& waiters = all_waiters();
        const std::lock_guard lock(waiters.mutex);
        notified = wait.waiter->notified;  // whoever notified has counted it
        waiters.remove(wait.element, wait.waiter);
    }
    const String result = wait_result_text(agent, notified ? WaitResult::Ok : WaitResult::TimedOut);
    resolve_promise(agent, capability_of(*wait.promise), result, gc);
}

void forget_waits(Agent& agent) {
    if (!agent.async_waits) return;
    Waiters& waiters = all_waiters();
    const std::lock_guard lock(waiters.mutex);
    for (const auto& [number, wait] : agent.async_waits->by_number) waiters.remove(wait.element, wait.waiter);
    agent.async_waits = nullptr;
}

void stop_agent(Agent& agent, Heap::Time time) {
    agent.heap.stop_at(time);
    Waiters& waiters = all_waiters();
    const std::lock_guard lock(waiters.mutex);
    for (const auto& [element, list] : waiters.lists) {
        const auto place = std::ranges::find(list, &agent, &Waiter::blocked);
        if (place != list.end()) return (*place)->wake.notify_one();  // a thread stands at one place
    }
}

}
