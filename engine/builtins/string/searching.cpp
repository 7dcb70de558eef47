// Searching for a text. Texts are compared as they are stored, so that a lone surrogate is found only where it stands
// alone.

#include "engine/builtins/regexp/regexp.h"
#include "engine/builtins/string/methods.h"

namespace quor::string_builtins {

namespace {

struct Search {
    String text, wanted;
    double position;  // a UTF-16 index within the text
};

enum class RegExps : std::uint8_t { Convert, Refuse };

/// The operands in the order that ECMA-262 converts them. `otherwise`: the position when none is given.
ThrowOr<Search> read_search(Agent& agent, Value this_value, Arguments arguments, RegExps regexps, double otherwise,
                            Gc gc) {
    const Value position = arguments[1];
    if (this_value.is_string() && arguments[0].is_string() && (position.is_integer() || position.is_undefined())) {
        const Search search{String(this_value), String(arguments[0]),
                            position.is_integer() ? static_cast<double>(position.as_integer()) : otherwise};
        if (search.position == 0) return search;
        return Search{search.text, search.wanted,
                      std::clamp<double>(search.position, 0, utf16_length(agent, search.text))};
    }
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    if (regexps == RegExps::Refuse && TRY(IsRegExp(agent, arguments[0], gc)))
        return agent.throw_type_error("searchString is RegExp");
    const Scoped wanted(agent, TRY(ToString(agent, arguments[0], gc)));
    double start = otherwise;
    if (!arguments[1].is_undefined()) start = TRY(ToIntegerOrInfinity(agent, arguments[1], gc));
    return Search{*text, *wanted, std::clamp<double>(start, 0, utf16_length(agent, *text))};
}

std::size_t offset_of(const Agent& agent, const Search& search) {
    return search.position == 0 ? 0 : offset_of(agent, search.text, static_cast<std::size_t>(search.position));
}

Value unit_index(const Agent& agent, const String& text, std::size_t offset) {
    if (offset == std::string_view::npos) return Value::integer(-1);
    return Value::integer(static_cast<std::int64_t>(unit_of(agent, text, offset)));
}

}

/// 22.1.3.7 String.prototype.endsWith ( searchString [ , endPosition ] )
ThrowOr<> ends_with(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Search search = TRY(read_search(agent, this_value, arguments, RegExps::Refuse, HUGE_VAL, gc));
    const std::string_view text = text_of(agent, search.text).substr(0, offset_of(agent, search));
    return boolean(text.ends_with(text_of(agent, search.wanted)));
}

/// 22.1.3.8 String.prototype.includes ( searchString [ , position ] )
ThrowOr<> includes(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Search search = TRY(read_search(agent, this_value, arguments, RegExps::Refuse, 0, gc));
    const std::string_view text = text_of(agent, search.text);
    return boolean(find_text(text, text_of(agent, search.wanted), offset_of(agent, search)) != text.npos);
}

/// 22.1.3.9 String.prototype.indexOf ( searchString [ , position ] )
ThrowOr<> index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Search search = TRY(read_search(agent, this_value, arguments, RegExps::Convert, 0, gc));
    const std::string_view text = text_of(agent, search.text);
    return unit_index(agent, search.text, find_text(text, text_of(agent, search.wanted), offset_of(agent, search)));
}

/// 22.1.3.11 String.prototype.lastIndexOf ( searchString [ , position ] )
ThrowOr<> last_index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const Scoped wanted(agent, TRY(ToString(agent, arguments[0], gc)));
    const double number = TRY(ToNumber(agent, arguments[1], gc));
    const double length = utf16_length(agent, *text);
    const double start = std::isnan(number) ? length : std::clamp(std::trunc(number), 0.0, length);
    const std::size_t offset = offset_of(agent, *text, static_cast<std::size_t>(start));
    const std::string_view searched = text_of(agent, *text), what = text_of(agent, *wanted);
    return unit_index(agent, *text, find_last_text(searched, what, offset));
}

/// 22.1.3.24 String.prototype.startsWith ( searchString [ , position ] )
ThrowOr<> starts_with(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Search search = TRY(read_search(agent, this_value, arguments, RegExps::Refuse, 0, gc));
    return boolean(
        text_of(agent, search.text).substr(offset_of(agent, search)).starts_with(text_of(agent, search.wanted)));
}

}
