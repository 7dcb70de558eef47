#pragma once

#include <expected>

#include "support/record_source.h"

namespace quillmere {

/// Lets `read` take the one value of a JSON text. The answer is the first error; empty: there is none.
std::string read_json(std::string_view text, const std::function<bool(RecordSource&)>& read);

/// The record that the text holds, or its first error.
template <class Record>
std::expected<Record, std::string> record_from_json(std::string_view text) {
    Record record;
    std::string error = read_json(text, [&](RecordSource& source) { return read_value(source, record); });
    if (error.empty()) return record;
    return std::unexpected(std::move(error));
}

}
