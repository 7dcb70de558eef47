#include "runtime/runtime.h"

#include <filesystem>

#include "engine/bytecode/trace.h"
#include "engine/execution/promise.h"
#include "engine/execution/script.h"
#include "runtime/install.h"
#include "runtime/modules/sources.h"
#include "support/utf.h"

namespace quillmere {

Runtime::Runtime(RuntimeOptions options) : host(options.extensions, std::move(options.profile)), agent(host) {
    host.agent = &agent;
    if (options.channel) host.loop.channel = std::move(options.channel);
    host.modules.import_map = std::move(options.import_map);
    if (options.jsx_import_source) host.modules.jsx_import_source = *std::move(options.jsx_import_source);
    if (options.print_internals) quor::set_trace(agent, true);
    host.realm = quor::create_realm(agent);
}

std::expected<std::unique_ptr<Runtime>, CoreError> Runtime::create(RuntimeOptions options) {
    std::unique_ptr<Runtime> runtime(new Runtime(std::move(options)));
    auto installed = runtime->enter([&](Gc) { return install_extensions(runtime->agent); });
    if (!installed) return std::unexpected(std::move(installed).error());
    return runtime;
}

std::expected<void, CoreError> Runtime::run_file(const std::string& path, std::string text) {
    if (utf::trim_start(text).empty()) return {};
    std::error_code error;
    const std::filesystem::path canonical = std::filesystem::canonical(path, error);
    const std::string name = error ? path : canonical.string();
    const auto parsed = parse_user_source(agent, name, std::move(text), host.modules.jsx_import_source);
    if (!parsed->diagnostics.empty())
        return std::unexpected(describe_diagnostics(*parsed, path, ErrorKind::SyntaxError));
    return enter([&](Gc gc) -> std::expected<void, CoreError> {
        const quor::ModuleIndex module = quor::create_module(agent, parsed, name, host.realm);
        host.modules.add(agent, name, module);
        const ThrowOr<> result = quor::load_link_and_evaluate_module(agent, module, gc);
        if (result.threw()) return std::unexpected(take_thrown(agent, ErrorKind::RuntimeError, gc));
        if (result.take().is_object()) entry_promises_.emplace_back(agent, quor::Object(result.take()));
        return {};
    });
}

std::expected<void, CoreError> Runtime::run_jobs() {
    EventLoop& loop = host.loop;
    loop.queue_due_jobs();
    if (!loop.jobs.empty()) loop.announce_task();
    return enter([&](Gc gc) -> std::expected<void, CoreError> {
        agent.kept_alive.clear();  // by the script or task that has just ended
        while (!loop.jobs.empty() && !agent.heap.is_stopped()) {
            const quor::Job job = loop.jobs.take();
            // A job that throws is the clean-up of a registry: its callback's error.
            if (quor::run_job(agent, job, gc).threw()) host.on_error(take_thrown(agent, ErrorKind::ExecutionError, gc));
            agent.kept_alive.clear();
            loop.queue_due_jobs();
        }
        for (const auto& entry : entry_promises_) {
            const quor::PromiseHeapData& promise = agent.heap[quor::Index<quor::PromiseHeapData>(*entry)];
            if (promise.state == quor::PromiseHeapData::Rejected)
                return std::unexpected(describe_thrown(agent, promise.result, ErrorKind::RuntimeError, gc));
        }
        const Value promise = host.rejections.take_unhandled(agent);
        if (!promise) {
            agent.last_thrown = {};  // nobody reports it any more
            return {};
        }
        const Value reason = agent.heap[quor::Index<quor::PromiseHeapData>(promise)].result;
        CoreError error = describe_thrown(agent, reason, ErrorKind::RuntimeError, gc);
        error.causes.insert(error.causes.begin(), std::move(error.message));
        error.kind = ErrorKind::ExecutionError;
        error.message = make_error(error.kind, {"Unhandled promise rejection"}).message;
        return std::unexpected(std::move(error));
    });
}

std::expected<void, CoreError> Runtime::end() const {
    // A module that waits for what never comes ends without a word. But where memory was missing, what it waits for may have
    // got lost with that.
    const bool waits = std::ranges::any_of(entry_promises_, [&](const auto& entry) {
        return agent.heap[quor::Index<quor::PromiseHeapData>(*entry)].state == quor::PromiseHeapData::Pending;
    });
    if (!waits || !agent.has_lacked_memory) return {};
    return std::unexpected(
        make_error(ErrorKind::RuntimeError, {"The program waits for something that got lost when memory was missing"}));
}

std::expected<void, CoreError> Runtime::run() {
    for (;;) {
        if (auto jobs = run_jobs(); !jobs || host.loop.closed || agent.heap.is_stopped()) return jobs;
        if (host.loop.run_task()) continue;
        if (!host.loop.work_left()) return end();
        host.loop.wait();
    }
}

}
