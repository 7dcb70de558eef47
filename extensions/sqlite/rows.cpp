#include "extensions/sqlite/rows.h"

#include <cmath>

#include "engine/objects/operations.h"
#include "engine/values/bigint.h"
#include "runtime/bytes.h"
#include "support/json.h"
#include "support/number_text.h"

namespace quillmere {

using quor::String;
using sqlite::Field;

namespace {

template <class... Cases>
struct Overloaded : Cases... {
    using Cases::operator()...;
};

Field number_field(double number) {
    if (number != std::trunc(number) || std::abs(number) > 0x1p63) return number;
    return number < 0x1p63 ? static_cast<std::int64_t>(number) : std::numeric_limits<std::int64_t>::max();
}

/// SQL texts may hold anything.
ThrowOr<> text_value(Agent& agent, std::string_view text) {
    return utf::is_valid_utf8(text) ? to_string(agent, text) : to_string(agent, utf::to_valid_utf8(text));
}

}

// --- Values of scripts

bool is_storable(Value value) { return !value.is_symbol() && (!value.is_object() || holds_bytes(value)); }

sqlite::Result<> bind(const Agent& agent, sqlite::Statement& statement, std::size_t index, Value value) {
    if (value.is_nullish()) return statement.bind(index, {});
    if (value.is_boolean()) return statement.bind(index, std::int64_t{value.as_boolean()});
    if (value.is_integer()) return statement.bind(index, value.as_integer());
    if (value.is_number()) return statement.bind(index, number_field(quor::number_of(agent.heap, value)));
    if (value.is_string()) {
        const String string(value);
        const std::string_view text = quor::text_of(agent, string);
        return utf::is_valid_utf8(text) ? statement.bind(index, text)
                                        : statement.bind(index, utf::to_well_formed(text));
    }
    if (value.is_object()) return statement.bind(index, bytes_of(agent, value));
    const std::string digits = quor::bigint::to_text(agent, value);
    if (const auto number = read_integer<std::int64_t>(digits)) return statement.bind(index, *number);
    return statement.bind(index, digits);
}

// --- Rows as objects

Value RowObjects::integer(Agent& agent, std::int64_t number) const {
    return bigints_ ? quor::bigint::from(agent, number) : quor::make_number(agent.heap, static_cast<double>(number));
}

ThrowOr<> RowObjects::value_of(Agent& agent, const Field& field) const {
    return std::visit(Overloaded{
                          [](std::monostate) -> ThrowOr<> { return quor::null; },
                          [&](std::int64_t number) -> ThrowOr<> { return integer(agent, number); },
                          [&](double number) -> ThrowOr<> { return quor::make_number(agent.heap, number); },
                          [&](std::string_view text) { return text_value(agent, text); },
                          [&](std::span<const std::byte> bytes) -> ThrowOr<> { return quor::from_bytes(agent, bytes); },
                      },
                      field);
}

ThrowOr<> RowObjects::row(Agent& agent, const sqlite::Statement& row) {
    for (std::size_t column = keys_.size(); column < row.column_count(); ++column) {
        const String name = quor::make_string_from_utf8(agent, row.column_name(column));
        keys_.push_back(quor::to_key(agent.heap, name));
    }
    const quor::Object object = quor::create_object(agent);
    for (std::size_t column = 0; column < keys_.size(); ++column) {
        const Value value = TRY(value_of(agent, row[column]));
        quor::put_property(agent, quor::Index<quor::ObjectRecord>(object), keys_[column], value);
    }
    return object;
}

Value RowObjects::changes(Agent& agent, std::int64_t changes, std::int64_t last_insert_rowid) const {
    const quor::Object object = quor::create_object(agent);
    const auto add = [&](std::string_view name, Value value) {
        quor::put_property(agent, quor::Index<quor::ObjectRecord>(object), quor::to_key(agent.heap, name), value);
    };
    add("changes", quor::make_number(agent.heap, static_cast<double>(changes)));
    add("lastInsertRowid", integer(agent, last_insert_rowid));
    return object;
}

// --- Rows as texts

ThrowOr<> RowTexts::row(Agent& agent, const sqlite::Statement& row) {
    if (columns_.empty()) {
        std::unordered_map<std::string_view, std::size_t> last;
        for (std::size_t index = 0; index < row.column_count(); ++index) last[row.column_name(index)] = index;
        for (std::size_t index = 0; index < row.column_count(); ++index) {
            const std::string_view name = row.column_name(index);
            if (last[name] != index) continue;
            append_json_string(columns_.emplace_back("", index).name, utf::to_valid_utf8(name));
        }
    }
    std::string text;
    for (const Column& column : columns_) {
        text.append(text.empty() ? "{" : ", ").append(column.name) += ": ";
        std::visit(Overloaded{
                       [&](std::monostate) { text += "null"; },
                       [&](std::int64_t number) { text += std::to_string(number); },
                       [&](double number) { text += positional(number); },
                       [&](std::string_view value) { append_json_string(text, utf::to_valid_utf8(value)); },
                       [&](std::span<const std::byte> bytes) {
                           text += "\"[Blob: " + std::to_string(bytes.size()) + " bytes]\"";
                       },
                   },
                   row[column.index]);
    }
    return to_string(agent, text + '}');
}

ThrowOr<> RowTexts::changes(Agent& agent, std::int64_t changes, std::int64_t last_insert_rowid) const {
    return to_string(agent, "{\"changes\": " + std::to_string(changes) +
                                ", \"lastInsertRowid\": " + std::to_string(last_insert_rowid) + '}');
}

}
