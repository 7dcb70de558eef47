#pragma once

// The methods of String.prototype; prototype.cpp lists them with their names and lengths.

#include <cstring>

#include "engine/values/convert.h"
#include "support/find_text.h"
#include "support/utf.h"

namespace quor::string_builtins {

using Method = ThrowOr<>(Agent& agent, Value this_value, Arguments arguments, Gc gc);

Method last_index_of;                                                   // searching.cpp
Method concat, repeat, pad_end, pad_start, trim, trim_end, trim_start;  // building.cpp
Method to_lower_case, to_upper_case, locale_compare, normalize;         // unicode.cpp
Method is_well_formed, to_well_formed;                                  // unicode.cpp
Method match, match_all, replace, replace_all, search, split;           // patterns.cpp
Method iterate;                                                         // iterator.cpp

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

// --- Methods that run no script once their operands are converted: read() does that, ready() answers those that need no
//     conversion.

/// Positions are as they were given, within the text or not. One that is left out may stand for the end.
inline constexpr std::int64_t the_end = Value::max_integer;
ThrowOr<std::int64_t> read_position(Agent& agent, Value value, Gc gc);

struct Place {
    using Answer = Value(Agent& agent, Place place);
    String text;
    std::int64_t position;

    static ThrowOr<Place> read(Agent& agent, Value this_value, Arguments arguments, Gc gc);
    static std::optional<Place> ready(Value this_value, Arguments arguments) {
        if (!this_value.is_string() || !arguments[0].is_integer()) return {};
        return Place{String(this_value), arguments[0].as_integer()};
    }
};
Place::Answer at, char_at, char_code_at, code_point_at;  // characters.cpp

struct Part {
    using Answer = Value(Agent& agent, const Part& part);
    String text;
    std::int64_t start, end;

    static ThrowOr<Part> read(Agent& agent, Value this_value, Arguments arguments, Gc gc);
    static std::optional<Part> ready(Value this_value, Arguments arguments) {
        const Value end = arguments[1];
        if (!this_value.is_string() || !arguments[0].is_integer()) return {};
        if (end.is_undefined()) return Part{String(this_value), arguments[0].as_integer(), the_end};
        if (!end.is_integer()) return {};
        return Part{String(this_value), arguments[0].as_integer(), end.as_integer()};
    }
};
Part::Answer slice, substring, substr;  // characters.cpp

struct Search {
    using Answer = Value(Agent& agent, const Search& search);
    String text, wanted;
    std::int64_t position;
};
/// `otherwise`: the position when none is given. `regexps`: whether they may be looked for, as texts.
enum class RegExps : std::uint8_t { Convert, Refuse };
ThrowOr<Search> read_search(Agent& agent, Value this_value, Arguments arguments, std::int64_t otherwise,
                            RegExps regexps, Gc gc);
template <std::int64_t otherwise, RegExps regexps = RegExps::Refuse>
struct SearchFrom {
    using Answer = Search::Answer;
    static ThrowOr<Search> read(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
        return read_search(agent, this_value, arguments, otherwise, regexps, gc);
    }
    static std::optional<Search> ready(Value this_value, Arguments arguments) {
        const Value position = arguments[1];
        if (!this_value.is_string() || !arguments[0].is_string()) return {};
        if (position.is_undefined()) return Search{String(this_value), String(arguments[0]), otherwise};
        if (!position.is_integer()) return {};
        return Search{String(this_value), String(arguments[0]), position.as_integer()};
    }
};
Search::Answer ends_with, includes, index_of, starts_with;  // searching.cpp

/// Where `what` begins in `text`, from `from` on; npos when it doesn't occur.
inline std::size_t find_text(std::string_view text, std::string_view what, std::size_t from) {
    if (from > text.size()) return text.npos;
    if (what.empty()) return from;
    const char* found = quillmere::find_text(text.data() + from, text.data() + text.size(), what);
    return found ? static_cast<std::size_t>(found - text.data()) : text.npos;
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
