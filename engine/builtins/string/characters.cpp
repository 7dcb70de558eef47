// Characters and parts of strings by their position

#include "engine/builtins/string/methods.h"

namespace quor::string_builtins {

namespace {

struct Place {
    String text;
    double position;
};

ThrowOr<Place> read_place(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Value position = arguments[0];
    if (this_value.is_string() && position.is_integer()) [[likely]]
        return Place{String(this_value), static_cast<double>(position.as_integer())};
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const double integer = TRY(ToIntegerOrInfinity(agent, position, gc));
    return Place{*text, integer};
}

bool contains(const Agent& agent, const Place& place) {
    return place.position >= 0 && place.position < utf16_length(agent, place.text);
}
char16_t unit(const Agent& agent, const Place& place) {
    return unit_at(agent, place.text, static_cast<std::uint32_t>(place.position));
}

}

/// 22.1.3.1 String.prototype.at ( index )
ThrowOr<> at(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    Place place = TRY(read_place(agent, this_value, arguments, gc));
    if (place.position < 0) place.position += utf16_length(agent, place.text);
    return contains(agent, place) ? Value(unit_string(unit(agent, place))) : undefined;
}

/// 22.1.3.2 String.prototype.charAt ( pos )
ThrowOr<> char_at(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Place place = TRY(read_place(agent, this_value, arguments, gc));
    return contains(agent, place) ? unit_string(unit(agent, place)) : String();
}

/// 22.1.3.3 String.prototype.charCodeAt ( pos )
ThrowOr<> char_code_at(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Place place = TRY(read_place(agent, this_value, arguments, gc));
    return contains(agent, place) ? Value::integer(unit(agent, place)) : Value::inline_number(std::nan(""));
}

/// 22.1.3.4 String.prototype.codePointAt ( pos )
ThrowOr<> code_point_at(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Place place = TRY(read_place(agent, this_value, arguments, gc));
    if (!contains(agent, place)) return undefined;
    const char16_t first = unit(agent, place);
    const Place next{place.text, place.position + 1};
    if (!quillmere::utf::is_lead_surrogate(first) || !contains(agent, next)) return Value::integer(first);
    const char16_t second = unit(agent, next);
    if (!quillmere::utf::is_trail_surrogate(second)) return Value::integer(first);
    return Value::integer(quillmere::utf::join_surrogates(first, second));
}

/// 22.1.3.22 String.prototype.slice ( start, end )
ThrowOr<> slice(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const double length = utf16_length(agent, *text);
    const double from = clamp_index(TRY(ToIntegerOrInfinity(agent, arguments[0], gc)), length);
    double to = length;
    if (!arguments[1].is_undefined()) to = clamp_index(TRY(ToIntegerOrInfinity(agent, arguments[1], gc)), length);
    return substring(agent, *text, static_cast<std::size_t>(from), static_cast<std::size_t>(to));
}

/// 22.1.3.25 String.prototype.substring ( start, end )
ThrowOr<> substring(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const double length = utf16_length(agent, *text);
    const double from = std::clamp(TRY(ToIntegerOrInfinity(agent, arguments[0], gc)), 0.0, length);
    double to = length;
    if (!arguments[1].is_undefined()) to = std::clamp(TRY(ToIntegerOrInfinity(agent, arguments[1], gc)), 0.0, length);
    return substring(agent, *text, static_cast<std::size_t>(std::min(from, to)),
                     static_cast<std::size_t>(std::max(from, to)));
}

/// B.2.2.1 String.prototype.substr ( start, length )
ThrowOr<> substr(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const double size = utf16_length(agent, *text);
    const double from = clamp_index(TRY(ToIntegerOrInfinity(agent, arguments[0], gc)), size);
    double length = size;
    if (!arguments[1].is_undefined()) length = std::clamp(TRY(ToIntegerOrInfinity(agent, arguments[1], gc)), 0.0, size);
    return substring(agent, *text, static_cast<std::size_t>(from),
                     static_cast<std::size_t>(std::min(from + length, size)));
}

}
