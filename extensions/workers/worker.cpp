// The thread of a worker, and the ways between it and its parent.

#include "extensions/workers/worker.h"

#include <pthread.h>

#include <thread>

#include "engine/execution/waiting.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "io/files.h"
#include "io/report.h"
#include "support/memory.h"

namespace quillmere {

namespace {

/// Does what must not fail for want of memory: others give some back.
void insist(auto&& work) {
    for (;;) {
        try {
            return work();
        } catch (const std::bad_alloc&) { std::this_thread::sleep_for(std::chrono::milliseconds(1)); }
    }
}

}

void RunningAgent::stop_at(Clock::time_point time) {
    const std::lock_guard lock(mutex_);
    stop_time_ = time;
    if (agent_) quor::stop_agent(*agent_, time);
}
RunningAgent::Run::Run(RunningAgent& place, Agent& agent) : place_(place) {
    const std::lock_guard lock(place_.mutex_);
    place_.agent_ = &agent;
    if (place_.stop_time_ != Clock::time_point::max()) quor::stop_agent(agent, place_.stop_time_);
}
RunningAgent::Run::~Run() {
    const std::lock_guard lock(place_.mutex_);
    place_.agent_ = nullptr;
}

Workers::~Workers() {
    for (const auto& [id, child] : children) {
        child->agent.stop_at(Clock::now());
        insist([&] { child->inbox->post([] {}); });  // it may wait for a message
    }
}

namespace {

/// Calls a global function of worker.js with a worker's number, if one is given, and the event. Answers what it throws.
std::optional<CoreError> dispatch(HostData& host, std::string_view function, std::optional<std::uint32_t> id,
                                  WorkerEvent event) {
    Agent& agent = *host.agent;
    host.loop.announce_task();
    host.states.get<Workers>().arrived = std::move(event.packet);
    return agent.run_in_realm(host.realm, [&](Gc gc) -> std::optional<CoreError> {
        const ThrowOr<> found = quor::Get(agent, agent.realm().global_object, quor::to_key(agent.heap, function), gc);
        if (found.threw()) return take_thrown(agent, ErrorKind::RuntimeError, gc);
        const Value called = found.take();
        if (!called.is_function_kind()) return {};
        std::vector<Value> arguments;
        if (id) arguments.push_back(Value::integer(*id));
        for (const std::string& text : event.texts) arguments.push_back(quor::make_string_from_utf8(agent, text));
        if (!event.shared.empty()) {
            std::vector<Value> buffers;
            for (const auto& [block, growable] : event.shared)
                buffers.push_back(quor::create_buffer(agent, block, growable));
            arguments.push_back(quor::create_array(agent, buffers));
        }
        if (!quor::Call(agent, called, quor::undefined, arguments, gc).threw()) return {};
        return take_thrown(agent, ErrorKind::RuntimeError, gc);
    });
}

constexpr std::string_view parent_function = "__quillmere_dispatch_worker_event";

/// The message of an error that ended the script, or kept it from running.
std::string entry_message(const CoreError& error, const std::string& script) {
    if (error.kind == ErrorKind::FsError) return "Failed to read worker script " + script + ": " + error.causes[0];
    if (error.kind != ErrorKind::SyntaxError) return error.message;
    std::string message = "Parse error in worker module " + script + ":";
    for (const std::string& cause : error.causes) message += " " + cause;
    return message;
}

/// Fires an "error" event at the Worker object.
void send_error(Worker& worker, const CoreError& error, std::string message, std::string file) {
    send_to_parent(worker, {.texts = {"error", std::move(message), std::move(file), "0", "0", render_report(error)}});
}

std::expected<void, CoreError> run_script(Runtime& runtime, const std::string& path) {
    auto text = read_text_file(path);
    if (text) return runtime.run_file(path, *std::move(text));
    return std::unexpected(make_error(ErrorKind::FsError, {"read", path}, {text.error().text}));
}

/// Runs a worker to its end. Answers the error that it ended with.
std::optional<CoreError> run_worker(RuntimeOptions options) {
    Worker& worker = *options.profile.worker;
    const auto made = Runtime::create(std::move(options));
    if (!made) return made.error();
    Runtime& runtime = **made;
    HostData& host = runtime.host;
    worker.host = &host;
    const RunningAgent::Run run(worker.agent, runtime.agent);
    ++host.loop.pending;  // there may always be another message
    host.on_error = [&](const CoreError& error) {
        if (!runtime.agent.heap.is_stopped()) send_error(worker, error, error.message, worker.script);
    };
    if (auto error = dispatch(host, "__quillmere_init_worker_globals", {}, {.texts = {worker.name}})) return error;
    auto done = run_script(runtime, worker.script);
    if (done) done = runtime.run();
    if (done || runtime.agent.heap.is_stopped()) return {};
    return done.error();
}

void run_thread(RuntimeOptions options) {
    const std::shared_ptr<Worker> worker = options.profile.worker;
    std::optional<CoreError> error;
    bool has_room = true;  // each runtime takes a part of the address space, too
    try {
        error = run_worker(std::move(options));
    } catch (const std::bad_alloc&) { has_room = false; }
    give_memory_back();
    insist([&] {
        if (!has_room) error = make_error(ErrorKind::RuntimeError, {"There is not enough memory for another worker"});
        if (error) send_error(*worker, *error, entry_message(*error, worker->script), worker->script);
    });
    insist([&] {
        worker->parent_inbox->post([parent = worker->parent, id = worker->id] {
            parent->loop.pending -= static_cast<std::uint32_t>(parent->states.get<Workers>().children.erase(id));
            dispatch(*parent, parent_function, id, {.texts = {"__cleanup__"}});
        });
    });
}

}

void send_to_worker(Worker& worker, WorkerEvent event) {
    worker.inbox->post([&worker, event = std::move(event)]() mutable {
        const auto error = dispatch(*worker.host, "__quillmere_dispatch_self_event", {}, std::move(event));
        if (error && !worker.host->agent->heap.is_stopped()) send_error(worker, *error, error->message, "");
    });
}
void send_to_parent(Worker& worker, WorkerEvent event) {
    worker.parent_inbox->post([parent = worker.parent, id = worker.id, event = std::move(event)]() mutable {
        if (auto error = dispatch(*parent, parent_function, id, std::move(event))) parent->on_error(*std::move(error));
    });
}

bool start_worker(RuntimeOptions options) {
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0) return false;
    // As large as the main thread's. Memory is only taken for what is used.
    pthread_attr_setstacksize(&attributes, 64 << 20);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    auto given = std::make_unique<RuntimeOptions>(std::move(options));
    const auto body = [](void* given) -> void* {
        const std::unique_ptr<RuntimeOptions> options(static_cast<RuntimeOptions*>(given));
        const std::string name = "worker-" + std::to_string(options->profile.worker->id);
        pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
        run_thread(std::move(*options));
        return nullptr;
    };
    pthread_t thread;
    const bool started = pthread_create(&thread, &attributes, body, given.get()) == 0;
    if (started) given.release();
    pthread_attr_destroy(&attributes);
    return started;
}

}
