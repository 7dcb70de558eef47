// The process itself: arguments, environment, signals, its end.

#include "io/process.h"

#include <csignal>
#include <filesystem>
#include <map>

#include "engine/bytecode/calls.h"
#include "extensions/profile.h"
#include "io/raw_terminal.h"
#include "io/watch.h"
#include "runtime/host_data.h"
#include "support/project.h"
#include "support/utf.h"

namespace quillmere {

namespace {

struct SignalListener {
    quor::Global<Value> callback;
    std::optional<SignalWatch> watch;  // none for a signal that this system doesn't have
};
struct ProcessState {
    std::map<std::string, SignalListener> listeners;  // by the signal's name
};

ThrowOr<> internal_exit(Agent& agent, Value, Arguments arguments, Gc gc) {
    end_process(TRY(quor::ToInt32(agent, arguments[0], gc)));
}

std::vector<std::string> internal_get_args(Agent& agent) { return host_data(agent).profile.arguments; }
std::string internal_get_version() { return std::string(program_version); }

ThrowOr<> internal_get_exec_path(Agent& agent) {
    std::error_code error;
    const auto path = std::filesystem::read_symlink("/proc/self/exe", error);
    if (!error) return to_value(agent, path.native());
    return agent.throw_error("Cannot locate the running executable " + error.message());
}

/// A failure, as most of these operations answer it: a text that begins with "Error: ".
std::string refusal(const CoreError& error) { return "Error: " + error.message; }

ThrowOr<> internal_get_cwd(Agent& agent) {
    std::error_code error;
    const auto path = std::filesystem::current_path(error);
    if (!error) return to_value(agent, path.native());
    const std::string why = "Failed to get current working directory: " + system_error(error.value()).text;
    return to_value(agent, refusal(make_error(ErrorKind::ProcessError, {"get_cwd", "linux", why})));
}

// --- The environment

ThrowOr<> internal_get_env(Agent& agent, Text name) {
    const auto value = environment::get(name);
    if (!value) return quor::undefined;
    if (utf::is_valid_utf8(*value)) return to_value(agent, *value);
    const std::string why = "Environment variable '" + name + "' contains invalid Unicode";
    return to_value(agent, refusal(make_error(ErrorKind::EncodingError, {"UTF-8", why})));
}
ThrowOr<void> internal_set_env(Agent& agent, Text name, Text value) {
    if (environment::set(name, value)) return {};
    return agent.throw_error(system_error(EINVAL).text);
}
void internal_delete_env(Text name) { environment::remove(name); }
std::vector<std::string> internal_get_env_keys() { return environment::names(); }

// --- Signals

void run_listener(HostData& host, const std::string& name) {
    host.agent->run_in_realm(host.realm, [&](Gc gc) {
        const auto& listeners = host.states.get<ProcessState>().listeners;
        const auto listener = listeners.find(name);
        if (listener != listeners.end()) host.call_back(*listener->second.callback, {}, gc);
    });
}

/// The program may end when it has no listeners any more.
void remove_listener(HostData& host, const std::string& name) {
    if (host.states.get<ProcessState>().listeners.erase(name) == 0) return;
    --host.loop.pending;
    guard_terminal();
}

ThrowOr<void> internal_add_signal_listener(Agent& agent, Text name, Value callback) {
    if (!quor::is_callable(agent, callback)) return agent.throw_type_error("Signal listener must be a function");
    // Ctrl+Break belongs to other systems: it is accepted, and never comes.
    if (name != "SIGINT" && name != "SIGBREAK") return agent.throw_type_error("Unsupported signal: " + name);
    HostData& host = host_data(agent);
    if (const Io<> ready = prepare_to_wait(*host.loop.channel); !ready)
        return agent.throw_error("Failed to listen for " + name + ": " + ready.error().text);
    remove_listener(host, name);
    SignalListener listener{quor::Global(agent, callback), std::nullopt};
    if (name == "SIGINT")
        listener.watch.emplace(*host.loop.channel, SIGINT, [&host, name] { run_listener(host, name); });
    host.states.get<ProcessState>().listeners.emplace(name, std::move(listener));
    ++host.loop.pending;
    return {};
}
void internal_remove_signal_listener(Agent& agent, Text name) { remove_listener(host_data(agent), name); }

constexpr Op ops[] = {
    {"internal_exit", internal_exit, 1},
    {"internal_get_args", op<internal_get_args>, 0},
    {"internal_get_version", op<internal_get_version>, 0},
    {"internal_get_exec_path", op<internal_get_exec_path>, 0},
    {"internal_get_cwd", op<internal_get_cwd>, 0},
    {"internal_get_env", op<internal_get_env>, 1},
    {"internal_set_env", op<internal_set_env>, 2},
    {"internal_delete_env", op<internal_delete_env>, 1},
    {"internal_get_env_keys", op<internal_get_env_keys>, 0},
    {"internal_add_signal_listener", op<internal_add_signal_listener>, 2},
    {"internal_remove_signal_listener", op<internal_remove_signal_listener>, 2},
};

}

extern const ScriptSource process_modules[];

constinit const Extension process_extension{
    .name = "quillmere:process",
    .ops = ops,
    .modules = process_modules,
};

}
