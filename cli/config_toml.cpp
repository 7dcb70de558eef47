// Configuration files in TOML: the library parses the whole text first; this reads the records from its tree, the keys
// of each table in byte order.

#include <algorithm>
#include <string_view>

namespace quillmere {
namespace {

/// What the library asserts of the next character (`*cp`) it then checks once more, to report it. No text is known that
/// breaks another assertion; it would be refused.
struct BrokenAssertion {};
bool settle_assertion(std::string_view condition) {
    if (!condition.contains("*cp")) throw BrokenAssertion();
    return true;
}

}
}

#define TOML_ASSERT(condition) ((condition) || ::quillmere::settle_assertion(#condition))
#define TOML_EXCEPTIONS 0
#define TOML_ENABLE_UNRELEASED_FEATURES 1  // TOML 1.1
#define TOML_MAX_NESTED_VALUES 80
#include <toml++/toml.h>

#include "cli/config.h"
#include "support/record_source.h"
#include "support/utf.h"

namespace quillmere {

namespace {

class TomlSource : public RecordSource {
public:
    explicit TomlSource(const toml::node& root) : node_(&root) {}

    bool read(bool& flag) override { return take(flag, "a boolean"); }
    bool read(std::string& text) override { return take(text, "a string"); }
    bool read(std::uint64_t& number) override {
        std::int64_t value = 0;
        if (!take(value, "u64")) return false;
        number = static_cast<std::uint64_t>(value);
        return value >= 0 || fail(wrong_value(found(), "u64"));
    }
    bool read_absent(bool& absent) override { return absent = false, true; }

    bool read_list(const std::function<bool()>& read_item) override {
        const toml::array* array = node_->as_array();
        if (!array) return refuse("a sequence");
        return std::ranges::all_of(*array, [&](const toml::node& item) { return node_ = &item, read_item(); });
    }
    bool read_map(const std::function<bool(const std::string&)>& read_entry) override {
        if (is_date()) {  // to a reader of tables, a date is one entry with the date's text
            std::ostringstream text;
            node_->visit([&](const auto& value) {
                if constexpr (toml::is_value<decltype(value)>) text << *value;
            });
            const toml::value<std::string> entry(text.str());
            place = node_->source();  // the entry has none
            return node_ = &entry, read_entry("$__toml_private_datetime");
        }
        const toml::table* table = node_->as_table();
        if (!table) return refuse("a map");
        return std::ranges::all_of(*table, [&](const auto& entry) {
            return node_ = &entry.second, read_entry(std::string(entry.first.str()));
        });
    }
    /// An array holds the fields' values in their order; what stands behind the last is ignored.
    bool read_record(std::string_view description, std::span<const std::string_view> fields,
                     const std::function<bool(std::size_t)>& read_field) override {
        if (const toml::array* array = node_->as_array()) {
            for (std::size_t field = 0; field < std::min(array->size(), fields.size()); ++field) {
                node_ = array->get(field);
                if (!read_field(field)) return false;
            }
            return true;
        }
        if (is_date()) return true;
        const toml::table* table = node_->as_table();
        if (!table) return refuse(description);
        return std::ranges::all_of(*table, [&](const auto& entry) {
            const auto field = std::ranges::find(fields, entry.first.str()) - fields.begin();
            node_ = &entry.second;
            return field == std::ssize(fields) || read_field(static_cast<std::size_t>(field));
        });
    }

    std::string message;
    toml::source_region place;

private:
    template <class T>
    bool take(T& target, std::string_view expected) {
        const toml::value<T>* value = node_->as<T>();
        if (!value) return refuse(expected);
        target = value->get();
        return true;
    }
    bool is_date() const { return node_->is_date() || node_->is_time() || node_->is_date_time(); }
    bool refuse(std::string_view expected) { return fail(wrong_type(found(), expected)); }
    bool fail(std::string text) {
        message = std::move(text);
        if (node_->source().begin) place = node_->source();
        return false;
    }
    std::string found() const {
        if (const auto* flag = node_->as_boolean()) return found_flag(**flag);
        if (const auto* integer = node_->as_integer()) return found_integer(std::to_string(**integer));
        if (const auto* number = node_->as_floating_point()) return found_float(**number);
        if (const auto* text = node_->as_string()) return found_text(**text);
        return node_->is_array() ? "sequence" : "map";
    }

    const toml::node* node_;
};

/// The message below the marked line.
std::string framed(std::string_view text, const toml::source_region& place, std::string_view message) {
    for (toml::source_index line = 1; line < place.begin.line; ++line)
        text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
    text = text.substr(0, text.find('\n'));
    const auto byte_at = [&](toml::source_index column) {  // columns count characters
        std::size_t at = 0;
        while (--column > 0 && at < text.size()) utf::next(text, at);
        return at;
    };
    const std::size_t start = byte_at(place.begin.column);
    const std::size_t end =
        place.end.line > place.begin.line ? text.size() : byte_at(std::max(place.end.column, place.begin.column));
    std::size_t shown = end;  // a long line is cut behind the mark
    while (shown < std::min(text.size(), end + 80)) utf::next(text, shown);
    text = text.substr(0, shown);
    const std::string line = std::to_string(place.begin.line), column = std::to_string(place.begin.column);
    const std::string gutter(line.size() + 1, ' ');
    return "TOML parse error at line " + line + ", column " + column + "\n" + gutter + "|\n" + line + " | " +
           std::string(text) + "\n" + gutter + "|" + std::string(place.begin.column, ' ') +
           std::string(std::max<std::size_t>(end - start, 1), '^') + "\n" + std::string(message) + "\n";
}

toml::source_position position_of(std::string_view text, std::size_t at) {
    toml::source_position position{.line = 1, .column = 1};
    for (std::size_t next = 0; next < at;) {
        const bool ends_line = utf::next(text, next) == '\n';
        position = ends_line ? toml::source_position{position.line + 1, 1}
                             : toml::source_position{position.line, position.column + 1};
    }
    return position;
}

/// The place behind the string that begins here.
std::size_t end_of_string(std::string_view text, std::size_t at) {
    const char quote = text[at];
    const bool is_long = text.substr(at).starts_with(std::string(3, quote));
    const std::string delimiter(is_long ? 3 : 1, quote);
    for (at += delimiter.size(); at < text.size(); ++at) {
        if (quote == '"' && text[at] == '\\') {
            ++at;
        } else if (text.substr(at).starts_with(delimiter)) {
            at += delimiter.size();
            while (is_long && at < text.size() && text[at] == quote) ++at;  // quotes at the end of the text itself
            return at;
        }
    }
    return text.size();
}

/// Where a key has more parts than tables may be nested. The library would call itself for each of them.
std::optional<toml::source_position> find_endless_key(std::string_view text) {
    std::size_t parts = 1;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (const char c = text[at]; c == '.') {
            if (++parts > TOML_MAX_NESTED_VALUES) return position_of(text, at);
        } else if (c == '#') {
            at = std::min(text.find('\n', at), text.size()) - 1;
        } else if (c == '"' || c == '\'') {
            at = end_of_string(text, at) - 1;
        } else if (std::string_view("\n=[]{},").contains(c)) {
            parts = 1;
        }
    }
    return std::nullopt;
}

// The writer.

/// The text with what may not stand between double quotes escaped; line feeds and single quotes stay in long strings.
std::string escaped(std::string_view text, bool is_long) {
    std::string result;
    int quotes = 0;  // in a row, for long strings
    for (const char c : text) {
        constexpr std::string_view special = "\b\t\f\r\\", letters = "btfr\\";
        quotes = c == '"' ? quotes + 1 : 0;
        if (const std::size_t index = special.find(c); index != special.npos) {
            result += {'\\', letters[index]};
        } else if (c == '"' && (!is_long || quotes % 3 == 0)) {
            result += "\\\"";
        } else if (c == '\n' && !is_long) {
            result += "\\n";
        } else if ((static_cast<unsigned char>(c) < 0x20 && c != '\n') || c == 0x7F) {
            char hex[8];
            std::snprintf(hex, sizeof hex, "\\u%04X", static_cast<unsigned>(c));
            result += hex;
        } else {
            result += c;
        }
    }
    return result;
}

bool has_control(std::string_view text, std::string_view but_for) {
    return std::ranges::any_of(
        text, [&](char c) { return (static_cast<unsigned char>(c) < 0x20 || c == 0x7F) && !but_for.contains(c); });
}

std::string key_text(std::string_view key) {
    const bool bare = !key.empty() && std::ranges::all_of(key, [](char c) {
        return std::isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_';
    });
    if (bare) return std::string(key);
    if (!has_control(key, "\t") && key.find_first_of("\\\"") != key.npos && !key.contains('\''))
        return "'" + std::string(key) + "'";
    return "\"" + escaped(key, false) + "\"";
}

std::string value_text(bool value) { return value ? "true" : "false"; }
std::string value_text(std::uint64_t value) { return std::to_string(value); }

/// The first form that needs no escapes, else one with them.
std::string value_text(const std::string& text) {
    const bool control = has_control(text, "\t\n"), lines = text.contains('\n'), backslash = text.contains('\\');
    const std::string start = lines ? "\n" : "";
    if (!control && !lines && !backslash && !text.contains('"')) return "\"" + escaped(text, false) + "\"";
    if (!control && !lines && !text.contains('\'')) return "'" + text + "'";
    if (!control && !backslash && !text.contains("\"\"\"")) return "\"\"\"" + start + escaped(text, true) + "\"\"\"";
    if (!control && !text.contains("'''")) return "'''" + start + text + "'''";
    return lines ? "\"\"\"\n" + escaped(text, true) + "\"\"\"" : "\"" + escaped(text, false) + "\"";
}

std::string value_text(const std::vector<std::string>& list) {
    if (list.size() < 2) return list.empty() ? "[]" : "[" + value_text(list[0]) + "]";
    std::string text = "[\n";
    for (const std::string& item : list) text += "    " + value_text(item) + ",\n";
    return text + "]";
}

/// Lines of the root stand in front of all tables, which follow in the order in which they were written.
class TomlWriter {
public:
    std::string text() && { return root_.empty() || tables_.empty() ? root_ + tables_ : root_ + "\n" + tables_; }

    void write(std::string& lines, std::string_view name, const auto& value) {
        lines += key_text(name) + " = " + value_text(value) + "\n";
    }
    template <class T>
    void write(std::string& lines, std::string_view name, const std::optional<T>& value) {
        if (value) write(lines, name, *value);
    }
    void write(std::string&, std::string_view name, const TextMap& map) { add_table(key_text(name), map); }
    void write(std::string&, std::string_view name, const std::map<std::string, TextMap>& scopes) {
        for (const auto& [scope, map] : scopes) add_table(key_text(name) + "." + key_text(scope), map);
    }
    void write(std::string&, std::string_view name, const RuntimeConfig& runtime) {
        std::string lines;
        write_fields(lines, runtime);
        add_table(key_text(name), lines);
    }
    void write_fields(std::string& lines, const auto& record) {
        record.for_each_field(record, [&](std::string_view name, const auto& field) {
            if constexpr (requires { field.empty(); }) {
                if (field.empty() && is_written_only_when_filled(name)) return;
            }
            write(lines, name, field);
        });
    }
    void write_root(const QuillmereConfig& config) { write_fields(root_, config); }

private:
    void add_table(const std::string& path, const TextMap& map) {
        std::string lines;
        for (const auto& [key, value] : map) write(lines, key, value);
        add_table(path, lines);
    }
    void add_table(const std::string& path, const std::string& lines) {
        if (!tables_.empty()) tables_ += '\n';
        tables_ += "[" + path + "]\n" + lines;
    }
    std::string root_, tables_;
};

}

std::expected<QuillmereConfig, std::string> config_from_toml(std::string_view text) {
    if (text.starts_with("\uFEFF")) text.remove_prefix(3);
    if (const auto place = find_endless_key(text)) {
        return std::unexpected(framed(
            text, {*place, *place, nullptr},
            "Error while parsing key: exceeded maximum depth of " + std::to_string(TOML_MAX_NESTED_VALUES) + " parts"));
    }
    try {
        const toml::parse_result document = toml::parse(text);
        if (!document) return std::unexpected(framed(text, document.error().source(), document.error().description()));
        TomlSource source(document.table());
        QuillmereConfig config;
        if (read_value(source, config)) return config;
        return std::unexpected(framed(text, source.place, source.message));
    } catch (const BrokenAssertion&) { return std::unexpected("the text is no TOML"); }
}

std::string config_to_toml(const QuillmereConfig& config) {
    TomlWriter writer;
    writer.write_root(config);
    return std::move(writer).text();
}

}
