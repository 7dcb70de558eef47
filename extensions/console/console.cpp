// The ops behind `console`: writing, reading a line, and what it counts.

#include <unistd.h>

#include <unordered_map>

#include "extensions/profile.h"
#include "io/process.h"
#include "io/standard_input.h"
#include "io/terminal.h"
#include "runtime/host_data.h"
#include "support/ascii.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere {

namespace {

struct ConsoleState {
    std::unordered_map<std::string, Clock::time_point> timers;
    std::unordered_map<std::string, std::uint32_t> counters;
    std::uint32_t group_level = 0;
    bool write_failed[3] = {};  // by descriptor: a full disk is reported once
};

void write(Agent& agent, int descriptor, std::string_view text) {
    if (write_all(descriptor, text)) return;
    const int error = errno;
    end_with_closed_pipe(error);
    if (descriptor == STDOUT_FILENO) output_lost = true;
    if (std::exchange(storage<ConsoleState>(agent).write_failed[descriptor], true)) return;
    const std::string stream = descriptor == STDOUT_FILENO ? "stdout" : "stderr";
    host_data(agent).on_error(
        make_error(ErrorKind::ExecutionError, {"Failed to write to " + stream + ": " + system_error_text(error)}));
}

void internal_print(Agent& agent, Text text) { write(agent, STDOUT_FILENO, text); }
void internal_print_err(Agent& agent, Text text) { write(agent, STDERR_FILENO, text); }

/// Blocks until there is a line. Null at the end of the input.
ThrowOr<> internal_read_line(Agent& agent) {
    auto input = read_line();
    if (!input || !*input) return quor::null;
    std::string& line = **input;
    while (line.ends_with('\r')) line.pop_back();
    return quor::make_string_from_utf8(agent, line);
}

/// The text of a label that may be missing.
ThrowOr<std::string> read_label(Agent& agent, Arguments arguments, std::uint32_t at, std::string_view missing, Gc gc) {
    if (arguments.size() <= at) return std::string(missing);
    const quor::String text = TRY(quor::ToString(agent, arguments[at], gc));
    return quor::to_utf8(agent, text);
}

std::string elapsed(const std::string& label, Clock::time_point start) {
    const auto time = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - start);
    return label + ": " + std::to_string(time.count()) + "ms";
}

ThrowOr<> time_start(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string label = TRY(read_label(agent, arguments, 0, "default", gc));
    if (storage<ConsoleState>(agent).timers.emplace(label, Clock::now()).second) return quor::undefined;
    return to_value(agent, "Timer '" + label + "' already exists");
}
ThrowOr<> time_log(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string label = TRY(read_label(agent, arguments, 0, "default", gc));
    const std::string data = TRY(read_label(agent, arguments, 1, "", gc));
    const auto& timers = storage<ConsoleState>(agent).timers;
    const auto timer = timers.find(label);
    if (timer == timers.end()) return to_value(agent, "Timer '" + label + "' does not exist");
    return to_value(agent, elapsed(label, timer->second) + (data.empty() ? "" : " ") + data);
}
ThrowOr<> time_end(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string label = TRY(read_label(agent, arguments, 0, "default", gc));
    const auto timer = storage<ConsoleState>(agent).timers.extract(label);
    if (!timer) return to_value(agent, "Timer '" + label + "' does not exist");
    return to_value(agent, elapsed(label, timer.mapped()));
}
ThrowOr<> count(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string label = TRY(read_label(agent, arguments, 0, "default", gc));
    return to_value(agent, label + ": " + std::to_string(++storage<ConsoleState>(agent).counters[label]));
}
ThrowOr<> count_reset(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string label = TRY(read_label(agent, arguments, 0, "default", gc));
    auto& counters = storage<ConsoleState>(agent).counters;
    const auto counter = counters.find(label);
    if (counter == counters.end()) return to_value(agent, "Count for '" + label + "' does not exist");
    counter->second = 0;
    return to_value(agent, "Count for '" + label + "' reset");
}

ThrowOr<> group_start(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string label = TRY(read_label(agent, arguments, 0, "", gc));
    ++storage<ConsoleState>(agent).group_level;
    return to_value(agent, label);
}
void group_end(ConsoleState& console) { console.group_level -= console.group_level > 0; }
std::uint32_t get_group_indent(ConsoleState& console) { return console.group_level; }

std::string get_stack_trace() {
    return "Error\n    at console.trace (quillmere:console)\n    at Object.<anonymous> (file:///unknown:1:1)";
}

void clear_console(Agent& agent, ConsoleState& console) {
    console.group_level = 0;
    write(agent, STDOUT_FILENO, "\x1b[2J\x1b[H");
}

// --- %c: CSS declarations as escape sequences

/// The parameters of a colour's escape sequence; empty if the value is no colour.
std::string color_code(std::string_view value, bool background) {
    constexpr std::pair<std::string_view, int> names[] = {
        {"black", 30},   {"red", 31},  {"green", 32}, {"yellow", 33}, {"blue", 34},
        {"magenta", 35}, {"cyan", 36}, {"white", 37}, {"gray", 90},   {"grey", 90},
    };
    for (const auto& [name, code] : names) {
        if (value == name) return std::to_string(code + (background ? 10 : 0));
    }
    std::string parts;
    const auto add = [&](std::string_view text, int base) {
        const auto part = read_integer<std::uint8_t>(text, base);
        if (part) parts += ";" + std::to_string(*part);
        return part.has_value();
    };
    bool valid = false;
    if (value.size() == 7 && value.starts_with('#') && !value.contains('+')) {
        valid = add(value.substr(1, 2), 16) && add(value.substr(3, 2), 16) && add(value.substr(5, 2), 16);
    } else if (value.starts_with("rgb(") && value.ends_with(')')) {
        value = value.substr(4, value.size() - 5);
        const std::size_t first = value.find(','), second = value.find(',', first + 1);
        valid = second != value.npos && first != value.npos && add(utf::trim(value.substr(0, first)), 10) &&
                add(utf::trim(value.substr(first + 1, second - first - 1)), 10) &&
                add(utf::trim(value.substr(second + 1)), 10);
    }
    return valid ? (background ? "48;2" : "38;2") + parts : "";
}

ThrowOr<> internal_css_to_ansi(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string css = to_lower(TRY(read_label(agent, arguments, 0, "", gc)));
    std::string answer;
    for (std::string_view rest = css; !rest.empty();) {
        const std::string_view declaration = rest.substr(0, rest.find(';'));
        rest.remove_prefix(std::min(declaration.size() + 1, rest.size()));
        const std::size_t colon = declaration.find(':');
        if (colon == declaration.npos) continue;
        const std::string_view property = utf::trim(declaration.substr(0, colon)),
                               value = utf::trim(declaration.substr(colon + 1));
        std::string code;
        if (property == "color" || property == "background-color") {
            code = color_code(value, property != "color");
        } else if (property == "font-weight") {
            if (value == "bold" || read_integer<std::int32_t>(value).value_or(0) >= 700) code = "1";
        } else if (property == "font-style") {
            if (value == "italic") code = "3";
        } else if (property == "text-decoration") {
            if (value.contains("underline")) code = "4";
        }
        if (!code.empty()) answer += "\x1b[" + code + "m";
    }
    return to_value(agent, answer);
}

constexpr Op ops[] = {
    {"internal_print", op<internal_print>, 1},
    {"internal_print_err", op<internal_print_err>, 1},
    {"internal_read_line", op<internal_read_line>, 0},
    {"time_start", time_start, 1},
    {"time_log", time_log, 2},
    {"time_end", time_end, 1},
    {"count", count, 1},
    {"count_reset", count_reset, 1},
    {"group_start", group_start, 1},
    {"group_end", op<group_end>, 0},
    {"get_group_indent", op<get_group_indent>, 0},
    {"get_stack_trace", op<get_stack_trace>, 0},
    {"clear_console", op<clear_console>, 0},
    {"internal_css_to_ansi", internal_css_to_ansi, 1},
};

}

extern const ScriptSource console_modules[];

constinit const Extension console_extension{
    .name = "quillmere:console",
    .ops = ops,
    .modules = console_modules,
};

}
