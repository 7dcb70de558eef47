// Characters and parts of strings by their position

#include "engine/builtins/string/methods.h"

namespace quor::string_builtins {

namespace {

bool contains(const Agent& agent, const Place& place) {
    return static_cast<std::uint64_t>(place.position) < utf16_length(agent, place.text);
}
char16_t unit(const Agent& agent, const Place& place) {
    return unit_at(agent, place.text, static_cast<std::uint32_t>(place.position));
}

/// Counted from the end when it is negative, within [0, length].
std::int64_t from_either_end(std::int64_t position, std::int64_t length) {
    return position < 0 ? std::max(length + position, std::int64_t{0}) : std::min(position, length);
}
Value cut(Agent& agent, const String& text, std::int64_t from, std::int64_t to) {
    return quor::substring(agent, text, static_cast<std::size_t>(from), static_cast<std::size_t>(to));
}

}

ThrowOr<std::int64_t> read_position(Agent& agent, Value value, Gc gc) {
    constexpr auto farthest = static_cast<double>(the_end);
    return static_cast<std::int64_t>(std::clamp(TRY(ToIntegerOrInfinity(agent, value, gc)), -farthest, farthest));
}

ThrowOr<Place> Place::read(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const std::int64_t position = TRY(read_position(agent, arguments[0], gc));
    return Place{*text, position};
}

ThrowOr<Part> Part::read(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const std::int64_t start = TRY(read_position(agent, arguments[0], gc));
    const std::int64_t end = arguments[1].is_undefined() ? the_end : TRY(read_position(agent, arguments[1], gc));
    return Part{*text, start, end};
}

/// 22.1.3.1 String.prototype.at ( index )
Value at(Agent& agent, Place place) {
    if (place.position < 0) place.position += utf16_length(agent, place.text);
    return contains(agent, place) ? Value(unit_string(unit(agent, place))) : undefined;
}

/// 22.1.3.2 String.prototype.charAt ( pos )
Value char_at(Agent& agent, Place place) { return contains(agent, place) ? unit_string(unit(agent, place)) : String(); }

/// 22.1.3.3 String.prototype.charCodeAt ( pos )
Value char_code_at(Agent& agent, Place place) {
    return contains(agent, place) ? Value::integer(unit(agent, place)) : Value::inline_number(std::nan(""));
}

/// 22.1.3.4 String.prototype.codePointAt ( pos )
Value code_point_at(Agent& agent, Place place) {
    if (!contains(agent, place)) return undefined;
    const char16_t first = unit(agent, place);
    const Place next{place.text, place.position + 1};
    if (!quillmere::utf::is_lead_surrogate(first) || !contains(agent, next)) return Value::integer(first);
    const char16_t second = unit(agent, next);
    if (!quillmere::utf::is_trail_surrogate(second)) return Value::integer(first);
    return Value::integer(quillmere::utf::join_surrogates(first, second));
}

/// 22.1.3.22 String.prototype.slice ( start, end )
Value slice(Agent& agent, const Part& part) {
    const std::int64_t length = utf16_length(agent, part.text);
    return cut(agent, part.text, from_either_end(part.start, length), from_either_end(part.end, length));
}

/// 22.1.3.25 String.prototype.substring ( start, end )
Value substring(Agent& agent, const Part& part) {
    const std::int64_t length = utf16_length(agent, part.text);
    const auto [from, to] =
        std::minmax({std::clamp(part.start, std::int64_t{0}, length), std::clamp(part.end, std::int64_t{0}, length)});
    return cut(agent, part.text, from, to);
}

/// B.2.2.1 String.prototype.substr ( start, length )
Value substr(Agent& agent, const Part& part) {
    const std::int64_t length = utf16_length(agent, part.text);
    const std::int64_t from = from_either_end(part.start, length);
    return cut(agent, part.text, from, std::min(from + std::clamp(part.end, std::int64_t{0}, length), length));
}

}
