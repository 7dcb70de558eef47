#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "engine/execution/module.h"
#include "runtime/event_loop.h"
#include "runtime/extension.h"
#include "runtime/modules/import_map.h"
#include "runtime/modules/modules.h"
#include "support/error.h"

namespace quillmere {

struct Worker;

/// What a runtime is made with, as far as extensions ask for it.
struct ProfileOptions {
    std::vector<std::string> arguments;   // of the script
    bool reload = false;                  // download remote modules again
    std::shared_ptr<Worker> worker = {};  // which one this is, see extensions/workers/
};

/// The promise of an op that ends later, by a number that other threads may keep.
using OpId = std::uint32_t;
/// What such an op comes to: a value for its promise, or the text that rejects it.
template <class T = std::monostate>
using Outcome = std::expected<T, std::string>;

/// All that one runtime consists of besides the engine: its event loop, its modules, and what its extensions keep. The
/// engine reaches it as its host, ops through storage<State>(agent).
class HostData final : public quor::HostHooks {
public:
    HostData(std::span<const Extension> extensions, ProfileOptions profile);
    ~HostData() override;

    Agent* agent = nullptr;  // set once, right after the agent was made
    quor::Index<quor::RealmRecord> realm;
    const std::span<const Extension> extensions;
    const ProfileOptions profile;
    EventLoop loop;
    std::optional<ImportMap> import_map;
    std::string jsx_import_source = "react";

    // --- The states of extensions, one object per type

    /// Makes the state unless it is there already: a further realm shares it.
    template <class State>
    void make_state(auto&&... arguments) {
        auto& place = state_place<State>();
        if (!place) place = std::make_shared<State>(std::forward<decltype(arguments)>(arguments)...);
    }
    template <class State>
    State& state() {
        QUOR_CHECK(state_place<State>());
        return *static_cast<State*>(state_place<State>().get());
    }

    /// Lets go of everything that refers to the engine, which ends next.
    void release() {
        loop.timers.entries().clear();
        states_.clear();
        loop.channel->close();
    }

    // --- Ops that end later. They keep the program alive meanwhile.

    /// A new promise, to be settled by end_op().
    OpId begin_op();
    Value promise_of(OpId op) const { return op_promises_[op]; }
    /// Settles the promise, in a turn of its own. On the engine's thread only.
    template <class T>
    void end_op(OpId op, Outcome<T> outcome) {
        settle_op(op, [&](Agent& agent) -> ThrowOr<> {
            if (!outcome) return agent.throw_value(quor::make_string_from_utf8(agent, outcome.error()));
            if constexpr (std::is_same_v<T, std::monostate>) {
                return quor::undefined;
            } else {
                return to_value(agent, *std::move(outcome));
            }
        });
    }

    // --- Errors that end nothing

    /// Where they go: to standard error, unless somebody else wants them.
    std::function<void(CoreError)> on_error;
    /// Calls a function from outside of all scripts, in the runtime's realm. What it throws is reported.
    void call_back(Value function, std::span<const Value> arguments, Gc gc);
    /// The first of the rejected promises that nobody handles, or word 0. It and all others are forgotten.
    Value take_unhandled_rejection();

    // --- What the engine asks for
    void enqueue_job(Agent&, quor::Job job) override { loop.jobs.push(job); }
    TimeKey enqueue_timeout_job(Agent&, quor::Job job, double milliseconds) override;
    void cancel_timeout_job(TimeKey key) override { loop.timeout_jobs.remove(key); }
    void promise_rejection_tracker(Agent&, quor::Object promise, Rejection operation) override;
    ThrowOr<quor::ModuleIndex> load_imported_module(Agent&, quor::ModuleIndex referrer,
                                                    const quor::ModuleRequest& request) override;
    void get_import_meta_properties(Agent&, quor::ModuleIndex module, quor::Object meta) override;
    void post_from_any_thread(std::move_only_function<void(Agent&)> work) override;
    void for_each_handle(quor::HandleVisitor& visitor) override;

    /// Modules are known by their resolved name, one map for each realm.
    quor::ModuleIndex find_module(const std::string& name);
    void register_module(const std::string& name, quor::ModuleIndex module);
    /// The one module of an embedded source that has a specifier.
    quor::ModuleIndex embedded_module(const ScriptSource& source);
    /// The exports of an embedded module, which runs when nobody has imported it yet.
    ThrowOr<quor::Object> load_exports(const std::string& specifier, Gc gc);
    /// Embedded modules that failed, or never ran since another failed, are made anew when they are asked for next.
    void forget_failed_modules();

private:
    template <class State>
    std::shared_ptr<void>& state_place() {
        static const std::size_t number = next_state_number();
        if (states_.size() <= number) states_.resize(number + 1);
        return states_[number];
    }
    static std::size_t next_state_number();
    void settle_op(OpId op, const std::function<ThrowOr<>(Agent&)>& outcome);
    /// The module that an extension has under this name; 0: none has, or not for this importer.
    quor::ModuleIndex load_builtin_module(const std::string& specifier, quor::ModuleIndex importer);

    std::vector<std::shared_ptr<void>> states_;
    std::vector<Value> rejections_;  // promises that nobody handled when they were rejected
    std::size_t handled_rejections_ = 0;
    std::vector<Value> op_promises_;  // word 0: free
    std::vector<OpId> free_ops_;
    /// What the modules of a realm share.
    struct RealmModules {
        std::unordered_map<std::string, quor::ModuleIndex> by_name;
        Value native;  // import.meta.native; word 0: not made yet
    };
    RealmModules& realm_modules();
    Value native_functions();
    std::vector<std::pair<const quor::RealmRecord*, RealmModules>> modules_;
    ModuleLoader loader_;
};

inline HostData& host_data(Agent& agent) { return static_cast<HostData&>(agent.host); }

template <class State>
State& storage(Agent& agent) {
    return host_data(agent).state<State>();
}

/// The error that is on its way, as reports show it.
CoreError take_thrown(Agent& agent, ErrorKind kind, Gc gc);
/// The same for a value that a promise was rejected with.
CoreError describe_rejection(Agent& agent, Value reason, ErrorKind kind, Gc gc);

}
