#pragma once

#include <memory>
#include <string>
#include <vector>

#include "runtime/errors.h"
#include "runtime/event_loop.h"
#include "runtime/modules/module_map.h"
#include "runtime/pending_ops.h"
#include "runtime/rejections.h"
#include "runtime/state_table.h"

namespace quillmere {

struct Worker;

/// What a runtime is made with, as far as extensions ask for it.
struct ProfileOptions {
    std::vector<std::string> arguments;   // of the script
    bool reload = false;                  // download remote modules again
    std::shared_ptr<Worker> worker = {};  // which one this is, see extensions/workers/
};

/// The parts of one runtime besides the engine, which reaches them as its host.
class HostData final : public quor::HostHooks {
public:
    HostData(std::span<const Extension> extensions, ProfileOptions profile);

    Agent* agent = nullptr;  // set once, right after the agent was made
    quor::Index<quor::RealmRecord> realm;
    const std::span<const Extension> extensions;
    const ProfileOptions profile;
    EventLoop loop;
    PendingOps ops{*this};
    ModuleMap modules;
    Rejections rejections;
    StateTable states{*this};
    /// Where errors go that end nothing: to standard error, unless somebody else wants them.
    std::function<void(CoreError)> on_error;

    /// Calls a function from outside of all scripts, in the runtime's realm. What it throws is reported.
    void call_back(Value function, std::span<const Value> arguments, Gc gc);
    /// Lets go of everything that refers to the engine, which ends next.
    void release();

    // --- What the engine asks for
    // A job or a rejection for which there is no memory ends the program: who waits for it could not be told.
    void enqueue_job(Agent&, quor::Job job) noexcept override { loop.jobs.push(job); }
    TimeKey enqueue_timeout_job(Agent&, quor::Job job, double milliseconds) override;
    void cancel_timeout_job(TimeKey key) override { loop.timeout_jobs.remove(key); }
    void promise_rejection_tracker(Agent&, quor::Object promise, Rejection operation) noexcept override;
    ThrowOr<quor::ModuleIndex> load_imported_module(Agent&, quor::ModuleIndex referrer,
                                                    const quor::ModuleRequest& request) override;
    void get_import_meta_properties(Agent&, quor::ModuleIndex module, quor::Object meta) override;
    void post_from_any_thread(std::move_only_function<void(Agent&)> work) override;
    void for_each_handle(quor::HandleVisitor& visitor) override;
};

inline HostData& host_data(Agent& agent) { return static_cast<HostData&>(agent.host); }

template <class State>
State& storage(Agent& agent) {
    return host_data(agent).states.get<State>();
}

}
