// Workers: further runtimes, each on a thread of its own. Messages travel as packets, or as texts where scripts use the
// op object.

#include "extensions/profile.h"
#include "extensions/workers/worker.h"

namespace quillmere {

namespace {

std::span<const Extension> worker_profile() {
    static const std::vector<Extension> profile = [] {
        std::vector<Extension> all(reference_profile().begin(), reference_profile().end());
        std::erase_if(all, [](const Extension& extension) { return extension.on_main_thread; });
        return all;
    }();
    return profile;
}

ThrowOr<std::uint32_t> op_worker_spawn(Agent& agent, Workers& workers, Text specifier, Text name, Text type) {
    if (type != "module") return agent.throw_type_error("Quillmere only supports module workers (type: \"module\")");
    if (specifier.starts_with("http://") || specifier.starts_with("https://")) {
        return agent.throw_type_error(
            "Quillmere workers do not support HTTP(S) script URLs yet - use a local file path or file:// URL");
    }
    HostData& host = host_data(agent);
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::current_path(error);
    const auto worker = std::make_shared<Worker>(
        workers.next_id++, name, ((error ? "." : folder) / std::string(specifier)).string(), host.loop.channel, &host);
    const auto child = workers.children.emplace(worker->id, worker).first;
    const bool started = start_worker({
        .extensions = worker_profile(),
        .profile = {.arguments = host.profile.arguments, .reload = host.profile.reload, .worker = worker},
        .import_map = host.modules.import_map,
        .jsx_import_source = host.modules.jsx_import_source,
        .channel = worker->inbox,
    });
    if (!started) {
        workers.children.erase(child);
        return agent.throw_type_error("failed to spawn worker thread");
    }
    ++host.loop.pending;
    return worker->id;
}

/// The child that still takes messages; null: there is none of that number.
std::shared_ptr<Worker> find_child(const Workers& workers, std::uint32_t id) {
    const auto found = workers.children.find(id);
    return found == workers.children.end() || found->second->closing ? nullptr : found->second;
}

/// Messages that were posted before are still handled. A worker that isn't done after a second is stopped; nobody waits
/// for its thread, which may hang in a system call.
void op_worker_terminate(Agent& agent, Workers& workers, U32 id) {
    const std::shared_ptr<Worker> child = find_child(workers, id);
    if (!child) return;
    child->inbox->post([worker = child.get()] { worker->host->loop.closed = true; });
    const Clock::time_point end = Clock::now() + std::chrono::seconds(1);
    EventLoop& loop = host_data(agent).loop;
    loop.timers.add(end, [&workers, &loop, id = child->id] {
        loop.pending -= static_cast<std::uint32_t>(workers.children.erase(id));
    });
    child->agent.stop_at(end);
    child->closing = true;
}

/// Messages that wait are still handled, timers aren't.
void op_worker_close_self(Agent& agent) {
    HostData& host = host_data(agent);
    host.loop.timers.entries().clear();
    host.loop.channel->post([&host] { host.loop.closed = true; });
}

// --- Messages as texts

/// The message of a text and the SharedArrayBuffers behind it.
ThrowOr<WorkerEvent> read_message(Agent& agent, Arguments arguments, Gc gc) {
    WorkerEvent event{.texts = {"message", TRY(convert_text(agent, arguments[0], gc))}};
    const Arguments shared = arguments.from(1);
    for (const Value value : shared.span()) {
        if (value.tag() != quor::Tag::SharedArrayBuffer)
            return agent.throw_type_error("worker postMessage shared values must be SharedArrayBuffers");
        const quor::BufferHeapData& buffer = agent.heap[quor::Index<quor::BufferHeapData>(value)];
        event.shared.push_back({buffer.block, buffer.resizable});
    }
    return event;
}
/// op_worker_post_to_worker(id, text, ...shared)
ThrowOr<> op_worker_post_to_worker(Agent& agent, Value, Arguments arguments, Gc gc) {
    const U32 id = TRY(convert_u32(agent, arguments[0], gc));
    WorkerEvent event = TRY(read_message(agent, arguments.from(1), gc));
    if (const auto child = find_child(storage<Workers>(agent), id)) send_to_worker(*child, std::move(event));
    return quor::undefined;
}
/// op_worker_post_to_parent(text, ...shared)
ThrowOr<> op_worker_post_to_parent(Agent& agent, Value, Arguments arguments, Gc gc) {
    WorkerEvent event = TRY(read_message(agent, arguments, gc));
    if (const auto& self = storage<Workers>(agent).self) send_to_parent(*self, std::move(event));
    return quor::undefined;
}
void op_worker_post_messageerror_to_parent(Workers& workers, Text reason) {
    if (workers.self) send_to_parent(*workers.self, {.texts = {"messageerror", reason}});
}

bool op_worker_is_worker(Workers& workers) { return workers.self != nullptr; }
std::string op_worker_get_name(Workers& workers) { return workers.self ? workers.self->name : ""; }

// --- Messages as packets

bool is_transferable(const Agent& agent, Value value) {
    if (value.tag() != quor::Tag::ArrayBuffer) return false;
    const quor::BufferHeapData& buffer = agent.heap[quor::Index<quor::BufferHeapData>(value)];
    return buffer.block && !buffer.resizable;
}

/// sendPacket(id, kind, value, transferred): to a child, or to the parent if the id is undefined. The transferred
/// buffers are detached. Nobody else has the buffers of "records", so none is copied. False: there is more in the value
/// than plain data, or something is wrong with the transferred buffers.
ThrowOr<> send_packet(Agent& agent, Value, Arguments arguments, Gc) {
    const std::span<const Value> transferred = quor::plain_slots(agent, quor::Object(arguments[3]));
    for (std::size_t i = 0; i < transferred.size(); ++i) {
        if (!is_transferable(agent, transferred[i]) || std::ranges::count(transferred.first(i), transferred[i]))
            return quor::boolean(false);
    }
    const quor::String kind(arguments[1]);
    WorkerEvent event{.texts = {std::string(quor::text_of(agent, kind))}};
    const bool is_ours = event.texts[0] == "records";
    event.packet =
        pack(agent, arguments[2], [&](Value buffer) { return is_ours || std::ranges::count(transferred, buffer) > 0; });
    if (!event.packet) return quor::boolean(false);
    for (const Value buffer : transferred) quor::DetachArrayBuffer(agent, quor::Index<quor::BufferHeapData>(buffer));
    const Workers& workers = storage<Workers>(agent);
    if (arguments[0].is_undefined()) {
        if (workers.self) send_to_parent(*workers.self, std::move(event));
    } else if (const auto child = find_child(workers, static_cast<std::uint32_t>(arguments[0].as_integer()))) {
        send_to_worker(*child, std::move(event));
    }
    return quor::boolean(true);
}
/// The value of the packet that is being dispatched.
ThrowOr<> take_packet(Agent& agent, Value, Arguments, Gc) {
    const std::optional<Packet> packet = std::exchange(storage<Workers>(agent).arrived, {});
    return packet ? unpack(agent, *packet) : quor::undefined;
}

// --- Events

/// addConstants(object, members): gives a plain object new members, which nobody can change. Answers it.
ThrowOr<> add_constants(Agent& agent, Value, Arguments arguments, Gc) {
    const quor::Index<quor::ObjectRecord> object(arguments[0]), members(arguments[1]);
    const quor::Index<quor::ObjectShape> shape = agent.heap[members].shape;
    for (std::uint32_t slot = 0; slot < agent.heap[shape].length; ++slot) {
        const quor::PropertyKey key = agent.heap[agent.heap[shape].keys].keys[slot];
        quor::add_property(agent, object, key, agent.heap.slots[agent.heap[members].slots][slot], quor::Enumerable);
    }
    return arguments[0];
}

constexpr Op ops[] = {
    {"op_worker_spawn", op<op_worker_spawn>, 3},
    {"op_worker_post_to_worker", op_worker_post_to_worker, 2},
    {"op_worker_terminate", op<op_worker_terminate>, 1},
    {"op_worker_post_to_parent", op_worker_post_to_parent, 1},
    {"op_worker_post_messageerror_to_parent", op<op_worker_post_messageerror_to_parent>, 1},
    {"op_worker_close_self", op<op_worker_close_self>, 0},
    {"op_worker_is_worker", op<op_worker_is_worker>, 0},
    {"op_worker_get_name", op<op_worker_get_name>, 0},
};
constexpr Op native_ops[] = {
    {"sendPacket", send_packet, 4},
    {"takePacket", take_packet, 0},
    {"addConstants", add_constants, 2},
};
constexpr std::string_view needs[] = {"quillmere:web", "quillmere:url"};

}

extern const ScriptSource workers_modules[];

constinit const Extension workers_extension{
    .name = "quillmere:workers",
    .needs = needs,
    .ops = ops,
    .native_ops = native_ops,
    .modules = workers_modules,
};

}
