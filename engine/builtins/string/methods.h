#pragma once

// The methods of String.prototype; prototype.cpp lists them with their names and lengths.

#include <cstring>

#include "engine/values/convert.h"
#include "support/utf.h"

namespace quor::string_builtins {

using Method = ThrowOr<>(Agent& agent, Value this_value, Arguments arguments, Gc gc);

Method at, char_at, char_code_at, code_point_at, slice, substring, substr;  // characters.cpp
Method ends_with, includes, index_of, last_index_of, starts_with;           // searching.cpp
Method concat, repeat, pad_end, pad_start, trim, trim_end, trim_start;      // building.cpp
Method to_lower_case, to_upper_case, locale_compare, normalize;             // unicode.cpp
Method is_well_formed, to_well_formed;                                      // unicode.cpp
Method match, match_all, replace, replace_all, search, split;               // patterns.cpp
Method iterate;                                                             // iterator.cpp

/// 7.2.1 RequireObjectCoercible
inline ThrowOr<void> RequireObjectCoercible(Agent& agent, Value value) {
    if (value.is_nullish()) return agent.throw_type_error("Argument cannot be converted into an object");
    return {};
}

/// The text of a method's this value: RequireObjectCoercible, then ToString.
inline ThrowOr<String> this_text(Agent& agent, Value this_value, Gc gc) {
    if (this_value.is_string()) [[likely]]
        return String(this_value);
    TRY(RequireObjectCoercible(agent, this_value));
    return ToString(agent, this_value, gc);
}

/// Where `what` begins in `text`, from `from` on; npos when it doesn't occur.
inline std::size_t find_text(std::string_view text, std::string_view what, std::size_t from) {
    if (from > text.size()) return text.npos;
    if (what.empty()) return from;
    const char* start = text.data() + from;
    const std::size_t size = text.size() - from;
    const void* found =
        what.size() == 1 ? std::memchr(start, what[0], size) : memmem(start, size, what.data(), what.size());
    return found ? static_cast<const char*>(found) - text.data() : text.npos;
}

/// Where the last `what` begins that doesn't begin behind `from`.
inline std::size_t find_last_text(std::string_view text, std::string_view what, std::size_t from) {
    if (what.size() > text.size()) return text.npos;
    std::size_t end = std::min(from, text.size() - what.size()) + 1;
    if (what.empty()) return end - 1;
    while (const void* found = memrchr(text.data(), what[0], end)) {
        end = static_cast<const char*>(found) - text.data();
        if (text.substr(end).starts_with(what)) return end;
    }
    return text.npos;
}

}
