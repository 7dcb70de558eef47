// Other programs as children. Options and results pass as JSON texts, failures as texts that begin with "Error: ".

#include "extensions/profile.h"
#include "io/spawn.h"
#include "runtime/async_op.h"
#include "support/json.h"
#include "support/utf.h"

namespace quillmere {

namespace {

/// A program that a script wants to start.
struct Command : ProgramCall {
    std::array<bool, 3> told{};  // the output streams whose text the script gets
};

/// A text; or a number, which programs know as a text only.
std::optional<std::string> text_of(const JsonValue& value) {
    if (const auto* text = value.as<std::string>()) return *text;
    return value.as<double>() ? std::optional(to_json(value)) : std::nullopt;
}

/// What has another type than it should is left out.
Command read_command(std::string program, std::string_view options_text) {
    Command command;
    command.program = std::move(program);
    const JsonValue options = parse_json(options_text).value_or(JsonValue());
    if (const JsonValue* const list = options.find("args"); list && list->as<JsonValue::Array>()) {
        for (const JsonValue& argument : *list->as<JsonValue::Array>()) {
            if (auto text = text_of(argument)) command.arguments.push_back(*std::move(text));
        }
    }
    if (const JsonValue* const folder = options.find("cwd")) command.folder = text_of(*folder).value_or("");
    if (const JsonValue* const variables = options.find("env"); variables && variables->as<JsonValue::Object>()) {
        for (const auto& [name, value] : *variables->as<JsonValue::Object>()) {
            if (auto text = text_of(value)) command.variables.emplace_back(name, *std::move(text));
        }
    }
    const JsonValue* const clear = options.find("clearEnv");
    command.clear_environment = clear && clear->as<bool>() && *clear->as<bool>();

    constexpr std::string_view names[] = {"stdin", "stdout", "stderr"};
    for (std::size_t stream = 0; stream < 3; ++stream) {
        const JsonValue* const given = options.find(names[stream]);
        const std::string mode = given && given->as<std::string>() ? *given->as<std::string>()
                                 : stream == 0                     ? "null"
                                                                   : "piped";
        command.streams[stream] = mode == "null"      ? ChildStream::Null
                                  : mode == "inherit" ? ChildStream::Inherit
                                                      : ChildStream::Pipe;
        command.told[stream] = mode == "piped";
    }
    // A user that can't be read must not leave the child with the rights of this process.
    const auto read_id = [&](std::string_view name) -> std::optional<std::uint32_t> {
        const JsonValue* const id = options.find(name);
        if (!id || id->as<std::nullptr_t>()) return std::nullopt;
        return read_integer<std::uint32_t>(text_of(*id).value_or("")).value_or(-1);
    };
    command.user = read_id("uid");
    command.group = read_id("gid");
    return command;
}

// --- Texts for scripts

std::string end_text(const ExitStatus& end) {
    return std::string("{\"success\":") + (end.code == 0 ? "true" : "false") + ",\"code\":" + std::to_string(end.code) +
           ",\"signal\":" + (end.signal.empty() ? "null" : '"' + end.signal + '"');
}
std::string output_text(const ExitStatus& end, std::string_view output, std::string_view errors) {
    std::string json = end_text(end);
    json.reserve(json.size() + output.size() + errors.size() + (output.size() >> 4) + 64);  // it may be much
    for (const auto& [key, text] : {std::pair(",\"stdout\":", output), std::pair(",\"stderr\":", errors)}) {
        json += key;
        utf::is_valid_utf8(text) ? append_json_string(json, text) : append_json_string(json, utf::to_valid_utf8(text));
    }
    json += "}";
    return json;
}
std::string start_failure(const Command& command, std::string_view operation, const IoError& error) {
    return "Error: " +
           make_error(ErrorKind::CommandError, {command.program, operation, error.text, std::nullopt}).message;
}
std::string kill_failure(std::string_view message) {
    return "Error: " + make_error(ErrorKind::ProcessError, {"kill", std::nullopt, "linux", message}).message;
}

// --- Programs that run to their end

/// Reads all output and waits for the end.
Async<std::string> collect_output(IoChannel& channel, std::shared_ptr<Child> child, std::array<bool, 3> told) {
    constexpr std::size_t most = quor::max_string_bytes;  // the rest could not be handed to a script
    child->pipes[0].close();
    Async<std::string> output = read_pipe(channel, std::move(child->pipes[1]), told[1] ? most : 0);
    Async<std::string> errors = read_pipe(channel, std::move(child->pipes[2]), told[2] ? most : 0);
    Async<ExitStatus> end = wait_for_end(channel, child);
    const std::string output_read = co_await std::move(output), errors_read = co_await std::move(errors);
    const ExitStatus status = co_await std::move(end);
    co_return output_text(status, output_read, errors_read);
}

Async<Outcome<std::string>> run_program(IoChannel& channel, Command command) {
    Io<Child> child = start_program(command);
    if (!child) co_return std::unexpected(start_failure(command, "output", child.error()));
    Async<std::string> output = collect_output(channel, std::make_shared<Child>(*std::move(child)), command.told);
    co_return co_await std::move(output);
}

Async<Outcome<std::string>> internal_command_output(Agent& agent, Text program, Text options) {
    return run_program(*host_data(agent).loop.channel, read_command(std::move(program), options));
}

Async<> store(Async<Outcome<std::string>> work, std::optional<std::string>& text) {
    Outcome<std::string> outcome = co_await std::move(work);
    text = outcome ? *std::move(outcome) : std::move(outcome.error());
}
/// The same, while everything else stands still.
std::string internal_command_output_sync(Text program, Text options) {
    const auto channel = std::make_shared<IoChannel>();
    std::optional<std::string> text;
    const Async<> work = store(run_program(*channel, read_command(std::move(program), options)), text);
    while (!text) channel->wait_until(IoChannel::Time::max());
    return *std::move(text);
}

// --- Programs that run beside the script

struct Children {
    struct Entry {
        std::shared_ptr<Child> child;
        bool awaited = false;  // only one wait is told the end
    };
    std::unordered_map<std::uint32_t, Entry> running;
    std::uint32_t next_id = 1;
};

std::string internal_command_spawn(Children& children, Text program, Text options) {
    const Command command = read_command(std::move(program), options);
    Io<Child> child = start_program(command);
    if (!child) return start_failure(command, "spawn", child.error());
    const std::uint32_t id = children.next_id++;
    const std::string record = "{\"rid\":" + std::to_string(id) + ",\"pid\":" + std::to_string(child->id) + "}";
    children.running.insert_or_assign(id, Children::Entry{std::make_shared<Child>(*std::move(child))});
    return record;
}

std::string no_child(std::uint32_t id) { return "No child process found with ID " + std::to_string(id); }

ThrowOr<> internal_command_kill(Agent& agent, Children& children, Text id_text, Text signal) {
    const auto id = read_integer<std::uint32_t>(id_text);
    if (!id) return to_value(agent, kill_failure("Invalid process ID: " + id_text));
    const auto found = children.running.find(*id);
    if (found == children.running.end()) return to_value(agent, kill_failure(no_child(*id)));
    const Io<> sent = found->second.child->send_signal(signal_number(signal));
    return sent ? ThrowOr<>(quor::undefined) : to_value(agent, kill_failure(sent.error().text));
}

/// The child with this number, for the one who waits for it.
std::expected<std::shared_ptr<Child>, std::string> claim_child(Children& children, std::uint32_t id) {
    const auto found = children.running.find(id);
    if (found == children.running.end() || std::exchange(found->second.awaited, true))
        return std::unexpected("Error: " + no_child(id));
    return found->second.child;
}

Async<Outcome<std::string>> wait_for_child(Agent& agent, std::string id_text, bool with_output) {
    IoChannel& channel = *host_data(agent).loop.channel;
    const auto id = read_integer<std::uint32_t>(id_text);
    if (!id) co_return std::unexpected("Error: Invalid process ID");
    const auto child = claim_child(storage<Children>(agent), *id);
    if (!child) co_return std::unexpected(child.error());
    std::string record;
    if (with_output) {
        Async<std::string> output = collect_output(channel, *child, {false, true, true});
        record = co_await std::move(output);
    } else {
        // The child may write more than a pipe holds, and its own children may do so even later.
        for (const int stream : {1, 2}) read_pipe(channel, std::move((*child)->pipes[stream]), 0).detach();
        (*child)->pipes[0].close();
        Async<ExitStatus> end = wait_for_end(channel, *child);
        const ExitStatus status = co_await std::move(end);
        record = end_text(status) + "}";
    }
    storage<Children>(agent).running.erase(*id);
    co_return record;
}
Async<Outcome<std::string>> internal_command_wait(Agent& agent, Text id) {
    return wait_for_child(agent, std::move(id), false);
}
Async<Outcome<std::string>> internal_command_child_output(Agent& agent, Text id) {
    return wait_for_child(agent, std::move(id), true);
}

constexpr Op ops[] = {
    {"internal_command_output_sync", op<internal_command_output_sync>, 2},
    {"internal_command_output", op<internal_command_output>, 2},
    {"internal_command_spawn", op<internal_command_spawn>, 2},
    {"internal_command_kill", op<internal_command_kill>, 2},
    {"internal_command_wait", op<internal_command_wait>, 1},
    {"internal_command_child_output", op<internal_command_child_output>, 1},
};

}

extern const ScriptSource command_modules[];

constinit const Extension command_extension{
    .name = "quillmere:command",
    .ops = ops,
    .native_ops = ops,
    .modules = command_modules,
    .init = [](HostData& host) { host.make_state<Children>(); },
};

}
