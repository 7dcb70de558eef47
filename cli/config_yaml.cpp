// Configuration files in YAML 1.1: the library's parser delivers events, which are read as the records ask for them.

#include <yaml.h>

#include <algorithm>
#include <memory>

#include "cli/config.h"
#include "cli/yaml_scalars.h"
#include "support/check.h"
#include "support/record_source.h"

namespace quillmere {

namespace {

using namespace yaml;

struct Event {
    enum Kind { Scalar, ListStart, ListEnd, MapStart, MapEnd, Alias, Nothing } kind;
    std::size_t line = 0, column = 0;
    std::string text = {}, tag = {};
    bool plain = false, literal = false;
    std::size_t target = 0;  // of an alias

    /// "int" for !!int and so on; empty for any other tag.
    std::string_view standard_tag() const {
        constexpr std::string_view prefix = "tag:yaml.org,2002:";
        return tag.starts_with(prefix) ? std::string_view(tag).substr(prefix.size()) : "";
    }
    bool is_empty() const { return kind == Nothing || (kind == Scalar && plain && text.empty()); }
};

std::string place_text(std::size_t line, std::size_t column) {
    if (line == 0 && column == 0) return "";
    return " at line " + std::to_string(line + 1) + " column " + std::to_string(column + 1);
}

/// The first document of a text: its events, and the error at which they ended too early.
class Document {
public:
    explicit Document(std::string_view text) {
        QUOR_CHECK(yaml_parser_initialize(&parser_));
        yaml_parser_set_encoding(&parser_, YAML_UTF8_ENCODING);
        yaml_parser_set_input_string(&parser_, reinterpret_cast<const unsigned char*>(text.data()), text.size());
        while (take_event()) {}
        if (events.empty() && error.empty()) events.push_back({.kind = Event::Nothing});
    }
    Document(const Document&) = delete;
    ~Document() { yaml_parser_delete(&parser_); }

    /// Whether another document follows, well-formed or not.
    bool has_another() {
        yaml_event_t event;
        if (stream_ended_ || !yaml_parser_parse(&parser_, &event)) return !stream_ended_;
        const bool another = event.type != YAML_STREAM_END_EVENT;
        yaml_event_delete(&event);
        return another;
    }

    std::vector<Event> events;
    std::string error;

private:
    /// False at the end of the document.
    bool take_event() {
        yaml_event_t event;
        if (!yaml_parser_parse(&parser_, &event)) return describe_error(), false;
        const std::unique_ptr<yaml_event_t, decltype(&yaml_event_delete)> owner(&event, yaml_event_delete);
        const auto text_of = [](const yaml_char_t* text) {
            return text ? std::string(reinterpret_cast<const char*>(text)) : std::string();
        };
        Event next{.kind = Event::Nothing, .line = event.start_mark.line, .column = event.start_mark.column};
        std::string anchor;
        switch (event.type) {
            case YAML_STREAM_END_EVENT: stream_ended_ = true; return false;
            case YAML_DOCUMENT_END_EVENT: return false;
            case YAML_SCALAR_EVENT:
                next.kind = Event::Scalar;
                next.text.assign(reinterpret_cast<const char*>(event.data.scalar.value), event.data.scalar.length);
                next.tag = text_of(event.data.scalar.tag);
                next.plain = event.data.scalar.style == YAML_PLAIN_SCALAR_STYLE;
                next.literal = event.data.scalar.style == YAML_LITERAL_SCALAR_STYLE;
                anchor = text_of(event.data.scalar.anchor);
                break;
            case YAML_SEQUENCE_START_EVENT:
                next.kind = Event::ListStart, anchor = text_of(event.data.sequence_start.anchor);
                break;
            case YAML_MAPPING_START_EVENT:
                next.kind = Event::MapStart, anchor = text_of(event.data.mapping_start.anchor);
                break;
            case YAML_SEQUENCE_END_EVENT: next.kind = Event::ListEnd; break;
            case YAML_MAPPING_END_EVENT: next.kind = Event::MapEnd; break;
            case YAML_ALIAS_EVENT: {
                const auto found = anchors_.find(text_of(event.data.alias.anchor));
                if (found == anchors_.end())
                    return error = "unknown anchor" + place_text(next.line, next.column), false;
                next.kind = Event::Alias;
                next.target = found->second;
                break;
            }
            default: return true;  // the start of the stream and of the document
        }
        // The library takes time for each open bracket at each word.
        depth_ += next.kind == Event::ListStart || next.kind == Event::MapStart;
        depth_ -= next.kind == Event::ListEnd || next.kind == Event::MapEnd;
        if (depth_ > most_depth) return error = "recursion limit exceeded" + place_text(next.line, next.column), false;
        if (!anchor.empty()) anchors_[anchor] = events.size();
        events.push_back(std::move(next));
        return true;
    }

    void describe_error() {
        error = parser_.problem ? parser_.problem : "out of memory";
        const std::string place = place_text(parser_.problem_mark.line, parser_.problem_mark.column);
        error += !place.empty()           ? place
                 : parser_.problem_offset ? " at position " + std::to_string(parser_.problem_offset)
                                          : "";
        if (!parser_.context) return;
        const std::string context = place_text(parser_.context_mark.line, parser_.context_mark.column);
        error += std::string(", ") + parser_.context + (context == place ? "" : context);
    }

    yaml_parser_t parser_;
    std::map<std::string, std::size_t> anchors_;
    std::size_t depth_ = 0;
    static constexpr std::size_t most_depth = 128;
    bool stream_ended_ = false;
};

class YamlSource : public RecordSource {
public:
    explicit YamlSource(std::string_view text) : document_(text) {}

    bool read(bool& flag) override {
        return read_node([&](const Event& event) {
            flag = is_true_word(event.text);
            return (is_value(event, "bool") && (flag || is_false_word(event.text))) || refuse(event, "a boolean");
        });
    }
    bool read(std::uint64_t& number) override {
        return read_node([&](const Event& event) {
            const std::optional<Integer> integer = is_value(event, "int") ? parse_integer(event.text) : std::nullopt;
            if (!integer || !integer->fits_u64() || event.text.starts_with('-')) return refuse(event, "u64");
            number = static_cast<std::uint64_t>(integer->magnitude);
            return true;
        });
    }
    bool read(std::string& text) override { return read_text(text, "a string"); }

    bool read_absent(bool& absent) override {
        if (at_ >= document_.events.size()) return fail_document();
        const Event& here = document_.events[at_];
        const Event& event = here.kind == Event::Alias ? document_.events[here.target] : here;
        const bool null_tag = event.kind == Event::Scalar && event.plain && event.standard_tag() == "null";
        if (null_tag && !is_null_word(event.text)) return fail_record(wrong_value(found_text(event.text), "null"));
        absent = null_tag || event.kind == Event::Nothing ||
                 (event.kind == Event::Scalar && event.plain && event.tag.empty() &&
                  (event.text.empty() || is_null_word(event.text)));
        return !absent || read_node([](const Event&) { return true; });
    }

    bool read_list(const std::function<bool()>& read_item) override {
        return read_node([&](const Event& event) {
            if (event.is_empty()) return true;
            if (event.kind != Event::ListStart) return refuse(event, "a sequence");
            const std::string path = path_;
            for (std::size_t index = 0; !at_end(Event::ListEnd); ++index) {
                path_ = path + "[" + std::to_string(index) + "]";
                if (!read_item()) return false;
            }
            path_ = path;
            return take_end();
        });
    }
    bool read_map(const std::function<bool(const std::string&)>& read_entry) override {
        return read_node([&](const Event& event) {
            if (event.is_empty()) return true;
            if (event.kind != Event::MapStart) return refuse(event, "a map");
            return read_entries("a string", read_entry);
        });
    }
    bool read_record(std::string_view description, std::span<const std::string_view> fields,
                     const std::function<bool(std::size_t)>& read_field) override {
        return read_node([&](const Event& event) {
            if (event.is_empty()) return true;
            if (event.kind != Event::MapStart) return refuse(event, description);
            const Record record{path_, event.line, event.column};
            std::vector<bool> seen(fields.size());
            return read_entries("field identifier", [&](const std::string& key) {
                const auto field = static_cast<std::size_t>(std::ranges::find(fields, key) - fields.begin());
                if (field == fields.size()) return skip_node();
                record_ = record;
                if (seen[field]) return fail_record(duplicate_field(key));
                seen[field] = true;
                return read_field(field);
            });
        });
    }

    bool at_end_of_text() {
        if (!document_.error.empty()) return fail_document();
        return !document_.has_another() ||
               (error = "deserializing from YAML containing more than one document is not supported", false);
    }

    std::string error;

private:
    struct Record {
        std::string path;
        std::size_t line = 0, column = 0;
    };

    /// Takes the next node, or the one that an alias stands for.
    bool read_node(auto&& read) {
        const auto& events = document_.events;
        if (at_ >= events.size()) return fail_document();
        if (events[at_].kind != Event::Alias) return read(events[at_++]);
        if (++jumps_ > 100 * events.size()) return error = "repetition limit exceeded", false;
        const std::size_t behind = at_ + 1;
        at_ = events[at_].target;
        if (!read(events[at_++])) return false;
        at_ = behind;
        return true;
    }

    bool read_text(std::string& text, std::string_view expected) {
        return read_node([&](const Event& event) {
            text = event.text;
            return event.kind == Event::Scalar || refuse(event, expected);
        });
    }

    bool read_entries(std::string_view expected_key, const std::function<bool(const std::string&)>& read_entry) {
        const std::string path = path_;
        while (!at_end(Event::MapEnd)) {
            const bool alias = document_.events[at_].kind == Event::Alias;
            std::string key;
            if (!read_text(key, expected_key)) return false;
            path_ = (path.empty() ? "" : path + ".") + (alias ? "?" : key);
            if (!read_entry(key)) return false;
            path_ = path;
        }
        return take_end();
    }
    bool at_end(Event::Kind end) const { return at_ >= document_.events.size() || document_.events[at_].kind == end; }
    bool take_end() { return at_++ < document_.events.size() || fail_document(); }

    bool skip_node() {
        std::size_t depth = 0;
        do {
            if (at_ >= document_.events.size()) return fail_document();
            const Event::Kind kind = document_.events[at_++].kind;
            depth += kind == Event::ListStart || kind == Event::MapStart;
            depth -= kind == Event::ListEnd || kind == Event::MapEnd;
        } while (depth > 0);
        return true;
    }

    /// Flags and numbers are plain, or literal blocks with their own tag.
    static bool is_value(const Event& event, const char* type) {
        return event.kind == Event::Scalar && (event.plain || (event.literal && event.standard_tag() == type));
    }

    bool refuse(const Event& event, std::string_view expected) {
        const auto say = [&](const std::string& message) { return fail({path_, event.line, event.column}, message); };
        if (event.kind == Event::ListStart) return say(wrong_type("sequence", expected));
        if (event.kind == Event::MapStart) return say(wrong_type("map", expected));
        const std::string_view text = event.text;
        const std::string_view type = event.standard_tag();
        const bool resolved =
            event.kind == Event::Nothing || (event.plain && (event.tag.empty() || event.tag.starts_with('!')));
        const auto is = [&](const char* wanted) { return resolved || type == wanted; };
        if (is("null") && (is_null_word(text) || (resolved && text.empty())))
            return say(wrong_type("unit value", expected));
        if (is("bool") && (is_true_word(text) || is_false_word(text)))
            return say(wrong_type(found_flag(is_true_word(text)), expected));
        if (is("int")) {
            if (const auto integer = parse_integer(text)) return say(wrong_type(integer->phrase(), expected));
        }
        if (is("float")) {
            if (const auto number = parse_float(text)) return say(wrong_type(found_float(*number), expected));
        }
        constexpr std::pair<std::string_view, std::string_view> wanted[] = {
            {"null", "null"}, {"bool", "a boolean"}, {"int", "an integer"}, {"float", "a float"}};
        for (const auto& [tag, phrase] : wanted) {
            if (type == tag) return say(wrong_value(found_text(text), phrase));
        }
        return say(wrong_type(found_text(text), expected));
    }

    bool fail(const Record& place, const std::string& message) {
        error = (place.path.empty() ? "" : place.path + ": ") + message + place_text(place.line, place.column);
        return false;
    }
    bool fail_record(const std::string& message) { return fail(record_, message); }
    bool fail_document() { return error = document_.error, false; }

    Document document_;
    std::size_t at_ = 0, jumps_ = 0;
    std::string path_;  // of the node being read; empty: the whole document
    Record record_;     // the one whose field is being read
};

/// Writes the events of a config; the library chooses the layout.
class YamlWriter {
public:
    YamlWriter() {
        QUOR_CHECK(yaml_emitter_initialize(&emitter_));
        yaml_emitter_set_unicode(&emitter_, 1);
        yaml_emitter_set_indent(&emitter_, 2);
        yaml_emitter_set_width(&emitter_, -1);
        yaml_emitter_set_output(
            &emitter_,
            [](void* target, unsigned char* bytes, std::size_t size) {
                static_cast<std::string*>(target)->append(reinterpret_cast<const char*>(bytes), size);
                return 1;
            },
            &text_);
    }
    YamlWriter(const YamlWriter&) = delete;
    ~YamlWriter() { yaml_emitter_delete(&emitter_); }

    std::string write_document(const QuillmereConfig& config) {
        emit(yaml_stream_start_event_initialize, YAML_UTF8_ENCODING);
        emit(yaml_document_start_event_initialize, nullptr, nullptr, nullptr, 1);
        write(config);
        emit(yaml_document_end_event_initialize, 1);
        emit(yaml_stream_end_event_initialize);
        return std::move(text_);
    }

private:
    void emit(auto initialize, auto... arguments) {
        yaml_event_t event;
        QUOR_CHECK(initialize(&event, arguments...) && yaml_emitter_emit(&emitter_, &event));
    }
    void write_scalar(std::string_view text, yaml_scalar_style_t style) {
        const auto* bytes = reinterpret_cast<const yaml_char_t*>(text.data());
        emit(yaml_scalar_event_initialize, nullptr, nullptr, bytes, static_cast<int>(text.size()), 1, 1, style);
    }

    void write(bool value) { write_scalar(value ? "true" : "false", YAML_PLAIN_SCALAR_STYLE); }
    void write(std::uint64_t value) { write_scalar(std::to_string(value), YAML_PLAIN_SCALAR_STYLE); }
    void write(const std::string& text) {
        const bool reads_as_other = text.empty() || is_null_word(text) || is_true_word(text) || is_false_word(text) ||
                                    is_zero_run(text) || parse_integer(text) || parse_float(text);
        write_scalar(text, text.contains('\n') ? YAML_LITERAL_SCALAR_STYLE
                           : reads_as_other    ? YAML_SINGLE_QUOTED_SCALAR_STYLE
                                               : YAML_ANY_SCALAR_STYLE);
    }
    template <class T>
    void write(const std::optional<T>& value) {
        value ? write(*value) : write_scalar("null", YAML_PLAIN_SCALAR_STYLE);
    }
    void write(const std::vector<std::string>& list) {
        emit(yaml_sequence_start_event_initialize, nullptr, nullptr, 1, YAML_ANY_SEQUENCE_STYLE);
        for (const std::string& item : list) write(item);
        emit(yaml_sequence_end_event_initialize);
    }
    template <class T>
    void write(const std::map<std::string, T>& map) {
        write_map([&] {
            for (const auto& [key, value] : map) write(key), write(value);
        });
    }
    template <class Record>
    requires requires { Record::description; }
    void write(const Record& record) {
        write_map([&] {
            Record::for_each_field(record, [&](std::string_view name, const auto& field) {
                if constexpr (requires { field.empty(); }) {
                    if (field.empty() && is_written_only_when_filled(name)) return;
                }
                write(std::string(name));
                write(field);
            });
        });
    }
    void write_map(auto&& write_entries) {
        emit(yaml_mapping_start_event_initialize, nullptr, nullptr, 1, YAML_ANY_MAPPING_STYLE);
        write_entries();
        emit(yaml_mapping_end_event_initialize);
    }

    yaml_emitter_t emitter_;
    std::string text_;
};

}

std::expected<QuillmereConfig, std::string> config_from_yaml(std::string_view text) {
    YamlSource source(text);
    QuillmereConfig config;
    if (read_value(source, config) && source.at_end_of_text()) return config;
    return std::unexpected(source.error);
}

std::string config_to_yaml(const QuillmereConfig& config) { return YamlWriter().write_document(config); }

}
