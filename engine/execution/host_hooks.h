#pragma once

#include <chrono>
#include <functional>

#include "engine/execution/job.h"
#include "engine/execution/realm.h"

namespace quor {

struct ModuleRequest;

/// When something is due, and its number among all.
struct TimeKey {
    std::chrono::steady_clock::time_point time;
    std::uint64_t number = 0;
    auto operator<=>(const TimeKey&) const = default;
};

/// What the engine asks of the program around it. The runtime implements it; quor-run has a small one.
class HostHooks {
public:
    virtual ~HostHooks() = default;

    /// HostEnsureCanCompileStrings: throws to forbid eval and Function.
    virtual ThrowOr<void> ensure_can_compile_strings(Agent&) { return {}; }
    /// HostEnqueuePromiseJob and its like: the job runs when the running script has ended, in order.
    virtual void enqueue_job(Agent& agent, Job job) = 0;
    /// A job that runs after `milliseconds`, and keeps the program alive until then. Answers a key to cancel it.
    virtual TimeKey enqueue_timeout_job(Agent& agent, Job job, double milliseconds) = 0;
    virtual void cancel_timeout_job(TimeKey key) = 0;
    enum class Rejection { Reject, Handle };
    /// HostPromiseRejectionTracker
    virtual void promise_rejection_tracker(Agent&, Object, Rejection) {}
    /// HostLoadImportedModule: the module that `referrer` (0: a script) asks for. The same one for the same request.
    virtual ThrowOr<Index<SourceTextModuleRecord>> load_imported_module(Agent& agent,
                                                                        Index<SourceTextModuleRecord> referrer,
                                                                        const ModuleRequest& request) = 0;
    /// HostGetImportMetaProperties: defines them on `meta`.
    virtual void get_import_meta_properties(Agent&, Index<SourceTextModuleRecord>, Object) {}
    /// Runs `work` on the engine's thread; may be called on any thread.
    virtual void post_from_any_thread(std::move_only_function<void(Agent&)> work) = 0;
    /// The handles that the host holds: its queued jobs.
    virtual void for_each_handle(HandleVisitor& visitor) = 0;
};

}
