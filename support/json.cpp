#include "support/json.h"

#include <algorithm>

#include "support/number_text.h"

namespace quillmere {

std::string describe(const JsonError& error, std::string_view text) {
    const std::size_t position = error.position;
    const std::string_view before = text.substr(0, position);
    const auto line = 1 + std::ranges::count(before, '\n');
    const std::size_t column = position - (before.rfind('\n') + 1) + 1;  // npos + 1 is 0

    const auto continues = [&](std::size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
    std::size_t start = position - std::min<std::size_t>(position, 8), end = std::min(position + 8, text.size());
    while (start > 0 && position - start < 17 && continues(start)) --start;
    while (end < text.size() && end - position < 17 && continues(end)) ++end;

    std::string message(error.description);
    message += " at line " + std::to_string(line) + " column " + std::to_string(column) + "\n\n\t";
    message += utf::to_well_formed(text.substr(start, end - start)) + "\n\t";
    message += std::string(position - start, '.') + '^';
    if (end > position) message.append(end - position - 1, '.');
    return message + '\n';
}

const JsonValue* JsonValue::find(std::string_view name) const {
    const auto* object = as<Object>();
    if (!object) return nullptr;
    const auto found =
        std::find_if(object->rbegin(), object->rend(), [&](const auto& member) { return member.first == name; });
    return found == object->rend() ? nullptr : &found->second;
}

namespace {

/// Makes a document: the values that are still open stand on a stack, so that nothing in them moves.
class DocumentBuilder {
public:
    JsonValue result;

    bool begin_object() { return begin(JsonValue::Object()); }
    bool begin_array() { return begin(JsonValue::Array()); }
    void end_object() { end(); }
    void end_array() { end(); }
    void key(std::string_view name) { std::get<JsonValue::Object>(open_.back().data).emplace_back(name, JsonValue()); }
    void string(std::string_view text) { place({std::string(text)}); }
    void integer(std::int64_t value) { place({static_cast<double>(value)}); }
    void number(double value) { place({value}); }
    void boolean(bool value) { place({value}); }
    void null() { place({nullptr}); }

private:
    bool begin(auto empty) {
        if (open_.size() == 1000) return false;
        open_.push_back({std::move(empty)});
        return true;
    }
    void end() {
        JsonValue done = std::move(open_.back());
        open_.pop_back();
        place(std::move(done));
    }
    void place(JsonValue value) {
        if (open_.empty()) {
            result = std::move(value);
        } else if (auto* array = std::get_if<JsonValue::Array>(&open_.back().data)) {
            array->push_back(std::move(value));
        } else {
            std::get<JsonValue::Object>(open_.back().data).back().second = std::move(value);
        }
    }
    std::vector<JsonValue> open_;
};

class Writer {
public:
    Writer(std::string& json, bool on_many_lines) : json_(json), on_many_lines_(on_many_lines) {}

    void write(const JsonValue& value) {
        std::visit([&](const auto& data) { write_data(data); }, value.data);
    }

private:
    void write_data(std::nullptr_t) { json_ += "null"; }
    void write_data(bool value) { json_ += value ? "true" : "false"; }
    void write_data(double value) {
        std::isfinite(value) ? json_ += std::string_view(NumberText::of(value)) : json_ += "null";
    }
    void write_data(const std::string& text) { append_json_string(json_, text); }
    void write_data(const JsonValue::Array& array) {
        write_list('[', array, ']', [&](const JsonValue& element) { write(element); });
    }
    void write_data(const JsonValue::Object& object) {
        write_list('{', object, '}', [&](const auto& member) {
            append_json_string(json_, member.first);
            json_ += on_many_lines_ ? ": " : ":";
            write(member.second);
        });
    }
    void write_list(char open, const auto& list, char close, auto&& write_one) {
        json_ += open;
        ++depth_;
        bool first = true;
        for (const auto& one : list) {
            if (!std::exchange(first, false)) json_ += ',';
            start_line();
            write_one(one);
        }
        --depth_;
        if (!list.empty()) start_line();
        json_ += close;
    }
    void start_line() {
        if (on_many_lines_) json_ += '\n', json_.append(2 * depth_, ' ');
    }

    std::string& json_;
    bool on_many_lines_;
    std::size_t depth_ = 0;
};

}

std::expected<JsonValue, std::string> parse_json(std::string_view text) {
    DocumentBuilder builder;
    JsonReader reader(text, builder);
    if (reader.read()) return std::move(builder.result);
    JsonError error = reader.error();
    if (error.description.empty()) error.description = "JSON is nested too deeply";
    return std::unexpected(describe(error, text));
}

namespace {

/// The next byte that may not stand in a JSON string as it is, or that begins a surrogate.
std::size_t find_special(std::string_view text, std::size_t position) {
    for (; position + 16 <= text.size(); position += 16) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text.data() + position));
        const auto is = [&](char c) { return _mm_cmpeq_epi8(bytes, _mm_set1_epi8(c)); };
        const __m128i control = _mm_cmpeq_epi8(_mm_min_epu8(bytes, _mm_set1_epi8(0x1F)), bytes);
        const __m128i found = _mm_or_si128(_mm_or_si128(control, is('"')), _mm_or_si128(is('\\'), is('\xED')));
        if (const int mask = _mm_movemask_epi8(found)) return position + std::countr_zero(static_cast<unsigned>(mask));
    }
    for (; position < text.size(); ++position) {
        const auto byte = static_cast<unsigned char>(text[position]);
        if (byte < ' ' || byte == '"' || byte == '\\' || byte == 0xED) break;
    }
    return position;
}

}

void append_json_string(std::string& json, std::string_view text) {
    constexpr std::string_view special = "\"\\\b\f\n\r\t", letters = "\"\\bfnrt", hex = "0123456789abcdef";
    json += '"';
    std::size_t plain = 0;
    const auto escape = [&](std::size_t position, std::size_t length, unsigned unit) {
        json += text.substr(plain, position - plain);
        plain = position + length;
        json += '\\';
        if (const std::size_t index = unit < 0x80 ? special.find(static_cast<char>(unit)) : special.npos;
            index != special.npos) {
            json += letters[index];
        } else {
            json += {'u', hex[unit >> 12], hex[unit >> 8 & 15], hex[unit >> 4 & 15], hex[unit & 15]};
        }
    };
    for (std::size_t position = 0; (position = find_special(text, position)) < text.size(); ++position) {
        const auto byte = static_cast<unsigned char>(text[position]);
        if (byte != 0xED) {
            escape(position, 1, byte);
        } else if (static_cast<unsigned char>(text[position + 1]) >= 0xA0) {  // a lone surrogate
            std::size_t next = position;
            escape(position, 3, utf::next(text, next));
            position += 2;
        }
    }
    json += text.substr(plain);
    json += '"';
}

std::string json_text(std::string_view text) {
    std::string json;
    append_json_string(json, text);
    return json;
}

std::string to_json(const JsonValue& value, bool on_many_lines) {
    std::string json;
    Writer(json, on_many_lines).write(value);
    return json;
}

}
