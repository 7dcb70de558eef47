// The registry behind navigator.locks: who holds a name, and who waits for it.

#include <algorithm>
#include <deque>
#include <unordered_map>

#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "support/json.h"
#include "support/number_text.h"

namespace quillmere {

namespace {

struct LockRequest {
    std::uint64_t id;
    bool shared;
    bool aborted = false;  // still queued, never to be held
};

struct NamedLock {
    std::vector<LockRequest> held;
    std::deque<LockRequest> pending;

    bool admits(bool shared) const {
        return held.empty() || (shared && std::ranges::all_of(held, &LockRequest::shared));
    }
    /// Hands the lock on, in the order of the queue, to one exclusive request or to a run of shared ones.
    void promote() {
        while (!pending.empty()) {
            const LockRequest request = pending.front();
            if (!request.aborted && !admits(request.shared)) return;
            pending.pop_front();
            if (request.aborted) continue;
            held.push_back(request);
            if (!request.shared) return;
        }
    }
};

struct LockRegistry {
    static constexpr std::size_t most_free_names = 1000;
    std::unordered_map<std::string, NamedLock> names;  // also free ones, up to so many
    std::uint64_t next_id = 1;
};

/// The number that names a request; 0, which none has, for any other text.
std::uint64_t read_id(std::string_view text) { return read_integer<std::uint64_t>(text).value_or(0); }

std::string internal_locks_request(LockRegistry& registry, Text name, Text mode, Flag if_available, Flag steal) {
    if (name.starts_with('-')) return "error:Invalid lock name";
    NamedLock& lock = registry.names[name];
    const bool shared = mode == "shared";
    if (steal) lock = {};
    const bool admitted = lock.admits(shared);
    if (!admitted && if_available) return "not_available";
    const LockRequest request{.id = registry.next_id++, .shared = shared};
    admitted ? lock.held.push_back(request) : lock.pending.push_back(request);
    return std::to_string(request.id);
}

std::string no_locks(const std::string& name) { return "error:No locks found for name '" + name + "'"; }

std::string internal_locks_release(LockRegistry& registry, Text name, Text id_text) {
    const auto lock = registry.names.find(name);
    if (lock == registry.names.end()) return no_locks(name);
    const std::uint64_t id = read_id(id_text);
    if (std::erase_if(lock->second.held, [&](const LockRequest& request) { return request.id == id; }) == 0) {
        return "error:Lock with ID " + std::to_string(id) + " not found";
    }
    lock->second.promote();
    if (lock->second.held.empty() && registry.names.size() > LockRegistry::most_free_names) registry.names.erase(lock);
    return "released";
}

std::string internal_locks_abort(LockRegistry& registry, Text name, Text id_text) {
    const auto lock = registry.names.find(name);
    if (lock == registry.names.end()) return no_locks(name);
    const std::uint64_t id = read_id(id_text);
    if (std::ranges::find(lock->second.held, id, &LockRequest::id) != lock->second.held.end()) {
        internal_locks_release(registry, name, id_text);
        return "aborted";
    }
    const auto request = std::ranges::find(lock->second.pending, id, &LockRequest::id);
    if (request == lock->second.pending.end()) {
        return "error:Lock request with ID " + std::to_string(id) + " not found";
    }
    request->aborted = true;
    return "aborted";
}

std::string internal_locks_query(LockRegistry& registry) {
    JsonValue::Array held, pending;
    const auto list = [](JsonValue::Array& records, const std::string& name, const auto& requests) {
        for (const LockRequest& request : requests) {
            records.push_back({JsonValue::Object{{"name", {name}},
                                                 {"mode", {std::string(request.shared ? "shared" : "exclusive")}},
                                                 {"clientId", {"lock_" + std::to_string(request.id)}}}});
        }
    };
    for (const auto& [name, lock] : registry.names) {
        list(held, name, lock.held);
        list(pending, name, lock.pending);
    }
    return to_json({JsonValue::Object{{"held", {std::move(held)}}, {"pending", {std::move(pending)}}}});
}

/// What became of a request: "held", "pending" or "gone".
std::string request_state(LockRegistry& registry, Text name, Text id_text) {
    const NamedLock& lock = registry.names[name];
    const std::uint64_t id = read_id(id_text);
    const auto queued = std::ranges::lower_bound(lock.pending, id, {}, &LockRequest::id);  // ids grow
    if (queued != lock.pending.end() && queued->id == id) return "pending";
    return std::ranges::count(lock.held, id, &LockRequest::id) ? "held" : "gone";
}

constexpr Op ops[] = {
    {"internal_locks_request", op<internal_locks_request>, 4},
    {"internal_locks_release", op<internal_locks_release>, 2},
    {"internal_locks_query", op<internal_locks_query>, 0},
    {"internal_locks_abort", op<internal_locks_abort>, 2},
};
constexpr Op native_ops[] = {{"requestState", op<request_state>, 2}};

}

extern const ScriptSource locks_modules[];

constinit const Extension locks_extension{
    .name = "quillmere:web-locks",
    .ops = ops,
    .native_ops = native_ops,
    .modules = locks_modules,
};

}
