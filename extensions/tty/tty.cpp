// The terminal, and the standard streams.

#include <poll.h>
#include <unistd.h>

#include <deque>

#include "extensions/profile.h"
#include "io/raw_terminal.h"
#include "io/standard_input.h"
#include "io/terminal.h"
#include "io/watch.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "support/utf.h"

namespace quillmere {

namespace {

constexpr std::int64_t usual_read = 4096, most_read = 1 << 20;

ThrowOr<void> tty_set_raw(Agent& agent, Flag raw, Flag interrupts) {
    if (!isatty(STDIN_FILENO)) return agent.throw_error("NotSupported: stdin is not a terminal");
    if (!raw) return leave_raw_mode(), ThrowOr<void>();
    const Io<> entered = enter_raw_mode(interrupts ? Interrupt::Interrupts : Interrupt::IsKey);
    if (!entered) return agent.throw_error(describe(entered.error(), "setRaw"));
    return {};
}

ThrowOr<std::string> tty_console_size(Agent& agent) {
    for (const int stream : {STDOUT_FILENO, STDIN_FILENO, STDERR_FILENO}) {
        if (!isatty(stream)) continue;
        const TerminalSize size = terminal_size(stream);
        return std::to_string(size.columns) + "," + std::to_string(size.rows);
    }
    return agent.throw_error("NotSupported: consoleSize needs a terminal");
}

bool is_stream(Value value, int number) { return value.is_integer() && value.as_integer() == number; }
bool tty_is_terminal(Value stream) {
    for (const int number : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
        if (is_stream(stream, number)) return isatty(number);
    }
    return false;
}

// --- Reading. One watch serves all reads that wait: two would both be called for one key.

struct InputReads {
    struct Waiting {
        OpId op;
        std::size_t most;
    };
    std::deque<Waiting> waiting;
    Watch watch;
};

void end_read(HostData& host, OpId op, Io<std::string> bytes) {
    Outcome<ByteString> outcome = bytes ? Outcome<ByteString>(ByteString{*std::move(bytes)})
                                        : std::unexpected(describe(bytes.error(), "read stdin"));
    host.loop.channel->post(
        [&host, op, outcome = std::move(outcome)]() mutable { host.ops.end(op, std::move(outcome)); });
}

/// Answers the reads for which there is something, and waits for the rest.
void serve_reads(HostData& host) {
    InputReads& reads = host.states.get<InputReads>();
    const auto is_ready = [] {  // another process may have taken what was there
        pollfd input{.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
        return has_read_ahead() || poll(&input, 1, 0) != 0;
    };
    while (!reads.waiting.empty() && is_ready()) {
        const auto [op, most] = reads.waiting.front();
        reads.waiting.pop_front();
        end_read(host, op, read_input(most));
    }
    reads.watch = Watch();
    if (reads.waiting.empty()) return;
    if (const Io<> ready = prepare_to_wait(*host.loop.channel); ready) {
        reads.watch = Watch(*host.loop.channel, STDIN_FILENO, Shared::Yes, [&host] { serve_reads(host); });
    } else {
        for (const auto& each : std::exchange(reads.waiting, {}))
            end_read(host, each.op, std::unexpected(ready.error()));
    }
}

Value tty_stdin_read(Agent& agent, InputReads& reads, Value size) {
    const std::int64_t most =
        size.is_integer() ? std::clamp<std::int64_t>(size.as_integer(), 1, most_read) : usual_read;
    HostData& host = host_data(agent);
    const Value promise = host.ops.begin([&](OpId op) {
        reads.waiting.push_back({op, static_cast<std::size_t>(most)});
    });
    if (reads.waiting.size() == 1) serve_reads(host);
    return promise;
}

/// The reads that wait end with nothing: else the program could not end without a key press.
void tty_stdin_cancel(Agent& agent, InputReads& reads) {
    for (const auto& each : std::exchange(reads.waiting, {})) end_read(host_data(agent), each.op, std::string());
    reads.watch = Watch();
}

ThrowOr<std::string> tty_read_line(Agent& agent) {
    const auto line = read_line();
    const std::string text = line ? line->value_or("") : "";
    const IoError not_text{io_code::invalid_data, "stream did not contain valid UTF-8"};
    if (!line || !utf::is_valid_utf8(text))
        return agent.throw_error(describe(line ? not_text : line.error(), "read line"));
    return text.substr(0, text.find_last_not_of("\r\n") + 1);
}

// --- Writing

ThrowOr<double> tty_write_bytes(Agent& agent, Value stream, Value data) {
    if (!data.is_string() && data.tag() != quor::Tag::Uint8Array)
        return agent.throw_type_error("write expects a string or Uint8Array");
    const std::string text = data.is_string() ? quor::to_utf8(agent, quor::String(data)) : "";
    const std::string_view bytes = data.is_string() ? text : bytes_of(agent, data).text();
    if (!write_all(is_stream(stream, STDERR_FILENO) ? STDERR_FILENO : STDOUT_FILENO, bytes)) {
        const IoError error = system_error();
        end_with_closed_pipe(error.code);
        return agent.throw_error(describe(error, "write"));
    }
    return static_cast<double>(bytes.size());
}

void tty_set_exit_sequence(Text text) { set_exit_sequence(text); }

constexpr Op ops[] = {
    {"tty_set_raw", op<tty_set_raw>, 2},
    {"tty_console_size", op<tty_console_size>, 0},
    {"tty_is_terminal", op<tty_is_terminal>, 1},
    {"tty_stdin_read", op<tty_stdin_read>, 1},
    {"tty_read_line", op<tty_read_line>, 0},
    {"tty_stdin_cancel", op<tty_stdin_cancel>, 0},
    {"tty_set_exit_sequence", op<tty_set_exit_sequence>, 1},
    {"tty_write_bytes", op<tty_write_bytes>, 2},
};

}

extern const ScriptSource tty_modules[];

constinit const Extension tty_extension{
    .name = "quillmere:tty",
    .ops = ops,
    .modules = tty_modules,
};

}
