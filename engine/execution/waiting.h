#pragma once

// Agents that wait at an element of shared memory until another one wakes them: Atomics.wait, waitAsync and notify.

#include <variant>

#include "engine/execution/job.h"
#include "engine/objects/buffer.h"

namespace quor {

enum class WaitResult : std::uint8_t { Ok, NotEqual, TimedOut };
String wait_result_text(Agent& agent, WaitResult result);

/// A place where agents wait: an element, the block that keeps it, and the bits that it must still hold.
struct WaitPlace {
    BlockPointer block;
    const std::byte* element;
    std::uint32_t size;  // 4 or 8 bytes
    std::uint64_t expected;
};

/// Blocks the thread. `milliseconds`: nothing for ever.
WaitResult wait_at(const Agent& agent, const WaitPlace& place, std::optional<double> milliseconds);
/// Waits without blocking: answers the promise of the result, or the result when there is nothing to wait for.
std::variant<WaitResult, Object> wait_async_at(Agent& agent, const WaitPlace& place,
                                               std::optional<double> milliseconds);
/// Wakes up to `count` waiters, those first that came first, and answers how many.
std::uint64_t notify_at(const std::byte* element, std::uint64_t count);

/// Settles the promise of an asynchronous wait. The job's `number` is that of the wait; flag: it was notified.
void settle_wait(Agent& agent, const Job& job, Gc gc);
/// An agent ends: nobody waits for it any more.
void forget_waits(Agent& agent);

/// On any thread: at that time, all script of an agent ends for good, also where it waits. No handler catches that.
void stop_agent(Agent& agent, Heap::Time time);

}
