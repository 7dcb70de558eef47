#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere {

/// A text that holds records being read, in one of the formats: a configuration file, or the options that a script
/// hands to native code. Each call takes the value that comes next; false: what is wrong stands in the source's error.
class RecordSource {
public:
    virtual bool read(bool& flag) = 0;
    virtual bool read(std::uint64_t& number) = 0;
    virtual bool read(std::string& text) = 0;
    /// Takes what stands for "no value" in this format, if it comes next.
    virtual bool read_absent(bool& absent) = 0;
    /// Calls `read_item` in front of each item.
    virtual bool read_list(const std::function<bool()>& read_item) = 0;
    virtual bool read_map(const std::function<bool(const std::string& key)>& read_entry) = 0;
    /// Calls `read_field` in front of the value of each known field; skips others, refuses fields that come twice.
    virtual bool read_record(std::string_view description, std::span<const std::string_view> fields,
                             const std::function<bool(std::size_t field)>& read_field) = 0;
    /// Whether a list comes next. Only JSON gives records as lists of their values, too.
    virtual bool at_list() { return false; }
    /// The value that was read last won't do, for this reason. Only JSON has such values.
    virtual bool reject(const std::string&) { return false; }

protected:
    ~RecordSource() = default;
};

inline bool read_value(RecordSource& source, bool& value) { return source.read(value); }
inline bool read_value(RecordSource& source, std::uint64_t& value) { return source.read(value); }
inline bool read_value(RecordSource& source, std::string& value) { return source.read(value); }

template <std::unsigned_integral Number>
bool read_value(RecordSource& source, Number& value);
std::string missing_field(std::string_view name);

template <class T>
bool read_value(RecordSource& source, std::vector<T>& list) {
    return source.read_list([&] { return read_value(source, list.emplace_back()); });
}

template <class T>
bool read_value(RecordSource& source, std::map<std::string, T>& map) {
    return source.read_map([&](const std::string& key) {
        T value;
        if (!read_value(source, value)) return false;
        map.insert_or_assign(key, std::move(value));
        return true;
    });
}

template <class T>
bool read_value(RecordSource& source, std::optional<T>& value) {
    bool absent = false;
    return source.read_absent(absent) && (absent || read_value(source, value.emplace()));
}

constexpr std::size_t never_a_list = -1;

/// A record whose type says `needs_all_fields` has no defaults; one with a `needed_field` has none for that. As a list
/// it has at least `shortest_list` values.
template <class Record>
requires requires { Record::description; }
bool read_value(RecordSource& source, Record& record) {
    std::vector<std::string_view> names;
    Record::for_each_field(record, [&](std::string_view name, auto&) { names.push_back(name); });
    std::vector<bool> seen(names.size());
    [[maybe_unused]] const bool is_list = source.at_list();
    const bool good = source.read_record(Record::description, names, [&](std::size_t wanted) {
        std::size_t index = 0;
        bool read = false;
        Record::for_each_field(record, [&](std::string_view, auto& field) {
            if (index++ == wanted) read = read_value(source, field);
        });
        seen[wanted] = true;
        return read;
    });
    if constexpr (requires { Record::needs_all_fields; }) {
        const auto missing = static_cast<std::size_t>(std::ranges::find(seen, false) - seen.begin());
        if (good && missing < names.size()) return source.reject(missing_field(names[missing]));
    }
    if constexpr (requires { Record::needed_field; }) {
        const auto needed = std::ranges::find(names, Record::needed_field) - names.begin();
        if (good && !seen[static_cast<std::size_t>(needed)]) return source.reject(missing_field(Record::needed_field));
    }
    if constexpr (requires { Record::shortest_list; }) {
        const auto length = static_cast<std::size_t>(std::ranges::count(seen, true));
        if (good && is_list && length < Record::shortest_list)
            return source.reject("invalid length " + std::to_string(length) + ", expected " +
                                 std::string(Record::description));
    }
    return good;
}

// How errors call a value that they met.

inline std::string wrong_type(std::string_view found, std::string_view expected) {
    return "invalid type: " + std::string(found) + ", expected " + std::string(expected);
}
inline std::string wrong_value(std::string_view found, std::string_view expected) {
    return "invalid value: " + std::string(found) + ", expected " + std::string(expected);
}
inline std::string missing_field(std::string_view name) { return "missing field `" + std::string(name) + "`"; }
inline std::string duplicate_field(std::string_view name) { return "duplicate field `" + std::string(name) + "`"; }

inline std::string found_flag(bool value) { return value ? "boolean `true`" : "boolean `false`"; }
inline std::string found_integer(std::string_view digits) { return "integer `" + std::string(digits) + "`"; }
std::string found_float(double value);           // in plain decimal: `1000.0`
std::string found_text(std::string_view value);  // as a quoted literal

/// The smaller numbers.
template <std::unsigned_integral Number>
bool read_value(RecordSource& source, Number& value) {
    std::uint64_t number = 0;
    if (!source.read(number)) return false;
    value = static_cast<Number>(number);
    const std::string type = "u" + std::to_string(8 * sizeof value);
    return value == number || source.reject(wrong_value(found_integer(std::to_string(number)), type));
}

}
