#pragma once

#include <memory>

#include "runtime/host_data.h"

namespace quillmere {

struct RuntimeOptions {
    std::span<const Extension> extensions;  // in the order of their installation, see order_extensions()
    ProfileOptions profile;
    std::optional<ImportMap> import_map;
    std::optional<std::string> jsx_import_source;
    bool print_internals = false;
    std::shared_ptr<IoChannel> channel = {};  // one that others post to before the runtime is there
};

/// The engine with its host: what runs a program, a REPL or a worker.
class Runtime {
public:
    /// A runtime with one realm, in which the extensions are installed.
    static std::expected<std::unique_ptr<Runtime>, CoreError> create(RuntimeOptions options);
    ~Runtime() { host.release(); }

    HostData host;
    Agent agent;

    /// Runs `work(gc)` in the realm.
    decltype(auto) enter(auto&& work) { return agent.run_in_realm(host.realm, work); }

    /// Evaluates a file's text as a module. What it still awaits goes on in run().
    std::expected<void, CoreError> run_file(const std::string& path, std::string text);
    /// The event loop: until nothing is left to do, or an error ends the program.
    std::expected<void, CoreError> run();

    /// Runs all jobs, then tells what a rejected entry module or an unhandled rejection has to say.
    std::expected<void, CoreError> run_jobs();

private:
    Runtime(RuntimeOptions options);
    /// What is to be said when nothing is left to do.
    std::expected<void, CoreError> end() const;

    std::vector<quor::Global<quor::Object>> entry_promises_;
};

}
