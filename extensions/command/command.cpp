// Other programs as children. Options pass as JSON texts, and so do results, unless command.js asks: then what the program
// has written is not copied through JSON. Failures are texts that begin with "Error: ".

#include "extensions/profile.h"
#include "io/spawn.h"
#include "io/watch.h"
#include "runtime/async_op.h"
#include "support/json.h"
#include "support/utf.h"

namespace quillmere {

/// How a program has ended, and what it has written.
struct ProgramResult {
    ExitStatus end;
    LargeString output, errors;
};
/// For command.js: [code, signal, output, errors]
ThrowOr<> to_value(Agent& agent, const ProgramResult& result) {
    if (std::max(result.output.size(), result.errors.size()) > quor::max_string_bytes)
        return agent.throw_allocation_exception();
    const Value signal = result.end.signal.empty() ? quor::null : quor::make_string(agent, result.end.signal);
    const Value output = quor::make_string_from_utf8(agent, result.output);
    const Value errors = quor::make_string_from_utf8(agent, result.errors);
    return quor::create_array(agent, std::array<Value, 4>{Value::integer(result.end.code), signal, output, errors});
}

namespace {

/// A program that a script wants to start.
struct Command : ProgramCall {
    std::array<bool, 3> told{};  // the output streams whose text the script gets
};

/// A text; or a number, which programs know as a text only.
std::optional<std::string> text_of(const JsonValue& value) {
    if (const auto* text = value.as<std::string>()) return utf::to_well_formed(*text);
    return value.as<double>() ? std::optional(to_json(value)) : std::nullopt;
}

/// Options of a wrong type are ignored.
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

std::string start_failure(const Command& command, std::string_view operation, const IoError& error) {
    return "Error: " + make_error(ErrorKind::CommandError, {command.program, operation, error.text}).message;
}
std::string kill_failure(std::string_view message) {
    return "Error: " + make_error(ErrorKind::ProcessError, {"kill", "linux", message}).message;
}

/// A child that nobody could wait for is not started.
Io<Child> start(IoChannel& channel, const Command& command) {
    const Io<> ready = prepare_to_wait(channel);
    return ready ? start_program(command) : std::unexpected(ready.error());
}

// --- Programs that run to their end

/// Reads all output and waits for the end. It fails where there is no memory for the output.
Async<Io<ProgramResult>> collect_output(IoChannel& channel, std::shared_ptr<Child> child, std::array<bool, 3> told) {
    constexpr std::size_t most = quor::max_string_bytes + 1;  // more than a script can be given
    child->pipes[0].end.close();
    Async<Io<LargeString>> output = read_pipe(channel, std::move(child->pipes[1]), told[1] ? most : 0);
    Async<Io<LargeString>> errors = read_pipe(channel, std::move(child->pipes[2]), told[2] ? most : 0);
    Async<Io<ExitStatus>> ending = wait_for_end(channel, child);
    Io<LargeString> written = co_await std::move(output);
    Io<LargeString> complained = co_await std::move(errors);
    Io<ExitStatus> end = co_await std::move(ending);
    if (!written) co_return std::unexpected(written.error());
    if (!complained) co_return std::unexpected(complained.error());
    if (!end) co_return std::unexpected(end.error());
    co_return ProgramResult(*std::move(end), *std::move(written), *std::move(complained));
}

Async<Outcome<ProgramResult>> run_program(IoChannel& channel, Command command) {
    Io<Child> child = start(channel, command);
    if (!child) co_return std::unexpected(start_failure(command, "output", child.error()));
    Async<Io<ProgramResult>> collecting =
        collect_output(channel, std::make_shared<Child>(*std::move(child)), command.told);
    Io<ProgramResult> result = co_await std::move(collecting);
    if (!result) co_return std::unexpected(start_failure(command, "output", result.error()));
    co_return *std::move(result);
}

Async<Outcome<ProgramResult>> program_output(Agent& agent, Text program, Text options) {
    return run_program(*host_data(agent).loop.channel, read_command(std::move(program), options));
}

Async<> store(Async<Outcome<ProgramResult>> work, std::optional<Outcome<ProgramResult>>& result) {
    result = co_await std::move(work);
}
/// Runs a program to its end while the script waits.
Outcome<ProgramResult> run_alone(Text program, std::string_view options) {
    const auto channel = std::make_shared<IoChannel>();
    std::optional<Outcome<ProgramResult>> result;
    const Async<> work = store(run_program(*channel, read_command(std::move(program), options)), result);
    while (!result) channel->wait_until(IoChannel::Time::max());
    return *std::move(result);
}
ThrowOr<ProgramResult> program_output_sync(Agent& agent, Text program, Text options) {
    Outcome<ProgramResult> result = run_alone(std::move(program), options);
    if (!result) return agent.throw_error(result.error());
    return *std::move(result);
}

// --- Programs that run beside the script

struct Children {
    struct Entry {
        std::shared_ptr<Child> child;
        bool awaited = false;  // a second wait is refused
    };
    std::unordered_map<std::uint32_t, Entry> running;
    std::uint32_t next_id = 1;
};

std::string internal_command_spawn(Agent& agent, Children& children, Text program, Text options) {
    for (const auto& [id, entry] : children.running)
        if (!entry.awaited) entry.child->settle();
    const Command command = read_command(std::move(program), options);
    Io<Child> child = start(*host_data(agent).loop.channel, command);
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

/// The child with this number, for the only wait that it allows.
std::expected<std::shared_ptr<Child>, std::string> claim_child(Children& children, std::uint32_t id) {
    const auto found = children.running.find(id);
    if (found == children.running.end() || std::exchange(found->second.awaited, true))
        return std::unexpected("Error: " + no_child(id));
    return found->second.child;
}

Async<Outcome<ProgramResult>> wait_for_child(Agent& agent, std::string id_text, bool with_output) {
    IoChannel& channel = *host_data(agent).loop.channel;
    const auto id = read_integer<std::uint32_t>(id_text);
    if (!id) co_return std::unexpected("Error: Invalid process ID");
    const auto child = claim_child(storage<Children>(agent), *id);
    if (!child) co_return std::unexpected(child.error());
    Io<ProgramResult> result = ProgramResult();
    if (with_output) {
        Async<Io<ProgramResult>> collecting = collect_output(channel, *child, {false, true, true});
        result = co_await std::move(collecting);
    } else {
        // The child may write more than a pipe holds, and its own children may do so even later.
        for (const int stream : {1, 2}) read_pipe(channel, std::move((*child)->pipes[stream]), 0).detach();
        (*child)->pipes[0].end.close();
        Async<Io<ExitStatus>> ending = wait_for_end(channel, *child);
        Io<ExitStatus> end = co_await std::move(ending);
        if (end) {
            result->end = *std::move(end);
        } else {
            result = std::unexpected(std::move(end.error()));
        }
    }
    storage<Children>(agent).running.erase(*id);
    if (!result) co_return std::unexpected("Error: " + result.error().text);
    co_return *std::move(result);
}
Async<Outcome<ProgramResult>> child_output(Agent& agent, Text id) { return wait_for_child(agent, std::move(id), true); }

// --- For the op object: results as JSON texts

/// Appends the inside of a JSON string. Control characters but three are written as numbers.
void append_text(std::string& json, std::string_view text) {
    for (const char letter : text) {
        constexpr std::string_view special = "\"\\\n\r\t", letters = "\"\\nrt";
        if (const std::size_t at = special.find(letter); at != special.npos) {
            json += {'\\', letters[at]};
        } else if (static_cast<unsigned char>(letter) < ' ' || letter == '\x7F') {
            json += {'\\', 'u', '0', '0', "0123456789abcdef"[letter >> 4], "0123456789abcdef"[letter & 15]};
        } else {
            json += letter;
        }
    }
}
std::string end_members(const ExitStatus& end) {
    return std::string("\"success\":") + (end.code == 0 ? "true" : "false") + ",\"code\":" + std::to_string(end.code) +
           ",\"signal\":" + (end.signal.empty() ? "null" : '"' + end.signal + '"');
}
std::string end_record(const ProgramResult& result) { return "{" + end_members(result.end) + "}"; }
std::string output_record(const ProgramResult& result) {
    std::string json = "{" + end_members(result.end) + ",\"stdout\":\"";
    append_text(json, utf::to_valid_utf8(result.output));
    json += "\",\"stderr\":\"";
    append_text(json, utf::to_valid_utf8(result.errors));
    return json + "\"}";
}
Async<Outcome<std::string>> as_text(Async<Outcome<ProgramResult>> work, std::string (*write)(const ProgramResult&)) {
    const Outcome<ProgramResult> result = co_await std::move(work);
    if (!result) co_return std::unexpected(result.error());
    co_return write(*result);
}

std::string internal_command_output_sync(Text program, Text options) {
    const Outcome<ProgramResult> result = run_alone(std::move(program), options);
    return result ? output_record(*result) : result.error();
}
Async<Outcome<std::string>> internal_command_output(Agent& agent, Text program, Text options) {
    return as_text(program_output(agent, std::move(program), std::move(options)), output_record);
}
Async<Outcome<std::string>> internal_command_wait(Agent& agent, Text id) {
    return as_text(wait_for_child(agent, std::move(id), false), end_record);
}
Async<Outcome<std::string>> internal_command_child_output(Agent& agent, Text id) {
    return as_text(child_output(agent, std::move(id)), output_record);
}

constexpr Op ops[] = {
    {"internal_command_output_sync", op<internal_command_output_sync>, 2},
    {"internal_command_output", op<internal_command_output>, 2},
    {"internal_command_spawn", op<internal_command_spawn>, 2},
    {"internal_command_kill", op<internal_command_kill>, 2},
    {"internal_command_wait", op<internal_command_wait>, 1},
    {"internal_command_child_output", op<internal_command_child_output>, 1},
};
constexpr Op native_ops[] = {
    {"programOutput", op<program_output>, 2},
    {"programOutputSync", op<program_output_sync>, 2},
    {"childOutput", op<child_output>, 1},
};

}

extern const ScriptSource command_modules[];

constinit const Extension command_extension{
    .name = "quillmere:command",
    .ops = ops,
    .native_ops = native_ops,
    .modules = command_modules,
};

}
