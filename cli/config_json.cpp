#include "cli/config.h"
#include "support/json.h"
#include "support/json_source.h"

namespace quillmere {

std::expected<QuillmereConfig, std::string> config_from_json(std::string_view text) {
    return record_from_json<QuillmereConfig>(text);
}
std::expected<ImportMap, std::string> import_map_from_json(std::string_view text) {
    return record_from_json<ImportMap>(text);
}

namespace {

// The writer: one function for each kind of field.

void write(std::string& json, bool value, std::size_t) { json += value ? "true" : "false"; }
void write(std::string& json, std::uint64_t value, std::size_t) { json += std::to_string(value); }
void write(std::string& json, const std::string& text, std::size_t) { append_json_string(json, text); }

template <class T>
void write(std::string& json, const std::optional<T>& value, std::size_t depth) {
    value ? write(json, *value, depth) : void(json += "null");
}

/// Members or items between brackets, each on a line of its own: `write_all` is given what starts such a line.
void write_lines(std::string& json, std::string_view brackets, std::size_t depth, auto&& write_all) {
    bool empty = true;
    json += brackets[0];
    write_all([&] {
        json += std::exchange(empty, false) ? "\n" : ",\n";
        json.append(2 * (depth + 1), ' ');
    });
    if (!empty) json.append("\n").append(2 * depth, ' ');
    json += brackets[1];
}

void write(std::string& json, const std::vector<std::string>& list, std::size_t depth) {
    write_lines(json, "[]", depth, [&](auto&& start_line) {
        for (const std::string& text : list) start_line(), append_json_string(json, text);
    });
}

template <class T>
void write(std::string& json, const std::map<std::string, T>& map, std::size_t depth) {
    write_lines(json, "{}", depth, [&](auto&& start_line) {
        for (const auto& [key, value] : map) {
            start_line();
            append_json_string(json, key);
            json += ": ";
            write(json, value, depth + 1);
        }
    });
}

template <class Record>
requires requires { Record::description; }
void write(std::string& json, const Record& record, std::size_t depth) {
    write_lines(json, "{}", depth, [&](auto&& start_line) {
        Record::for_each_field(record, [&](std::string_view name, const auto& field) {
            if constexpr (requires { field.empty(); }) {
                if (field.empty() && is_written_only_when_filled(name)) return;
            }
            start_line();
            json.append("\"").append(name).append("\": ");
            write(json, field, depth + 1);
        });
    });
}

}

std::string config_to_json(const QuillmereConfig& config) {
    std::string json;
    write(json, config, 0);
    return json;
}

}
