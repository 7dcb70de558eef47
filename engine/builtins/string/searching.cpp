// Searching for a text. Texts are compared as they are stored, so that a lone surrogate is found only where it stands
// alone.

#include "engine/builtins/regexp/regexp.h"
#include "engine/builtins/string/methods.h"

namespace quor::string_builtins {

namespace {

// Turns a position in UTF-16 units into a byte offset. The test for zero and below must come
// first: a negative position converted to size_t would be huge and end up at the end of the text
// instead of its start. Positions past the end are cut to the length, so 99 in "abc" becomes 3.
std::size_t offset_of(const Agent& agent, const Search& search) {
    if (search.position <= 0) return 0;
    return quor::offset_of(agent, search.text,
                           std::min<std::size_t>(search.position, utf16_length(agent, search.text)));
}

/// Where the text begins that is looked for; npos when it doesn't occur.
std::size_t find(const Agent& agent, const Search& search) {
    return find_text(text_of(agent, search.text), text_of(agent, search.wanted), offset_of(agent, search));
}

// Matches are found as byte offsets, but scripts count UTF-16 units. In "é=" the equals sign is at
// byte 2 and unit 1, so 1 is returned.
Value unit_index(const Agent& agent, const String& text, std::size_t offset) {
    if (offset == std::string_view::npos) return Value::integer(-1);
    return Value::integer(static_cast<std::int64_t>(unit_of(agent, text, offset)));
}

}

// Converts the operands in the order a script can observe: this value, RegExp test, wanted text,
// position. The two texts are kept in a Scoped because the later steps may run script code.
ThrowOr<Search> read_search(Agent& agent, Value this_value, Arguments arguments, std::int64_t otherwise,
                            RegExps regexps, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    // This has to precede ToString, after which a RegExp is just text. With RegExps::Convert the
    // test is skipped altogether, so the argument's Symbol.match isn't read either.
    if (regexps == RegExps::Refuse && TRY(IsRegExp(agent, arguments[0], gc)))
        return agent.throw_type_error("searchString is RegExp");
    const Scoped wanted(agent, TRY(ToString(agent, arguments[0], gc)));
    // Undefined is caught before conversion because it would convert to 0. For endsWith that would
    // mean an empty prefix instead of the whole text.
    const std::int64_t position = arguments[1].is_undefined() ? otherwise : TRY(read_position(agent, arguments[1], gc));
    return Search{*text, *wanted, position};
}

/// 22.1.3.7 String.prototype.endsWith ( searchString [ , endPosition ] )
Value ends_with(Agent& agent, const Search& search) {
    // The position marks the end here, so the text is cut there first: for "abcd", "bc" and 3, the
    // prefix "abc" is tested and the answer is true.
    return boolean(
        text_of(agent, search.text).substr(0, offset_of(agent, search)).ends_with(text_of(agent, search.wanted)));
}

/// 22.1.3.8 String.prototype.includes ( searchString [ , position ] )
Value includes(Agent& agent, const Search& search) { return boolean(find(agent, search) != std::string_view::npos); }

/// 22.1.3.9 String.prototype.indexOf ( searchString [ , position ] )
Value index_of(Agent& agent, const Search& search) { return unit_index(agent, search.text, find(agent, search)); }

/// 22.1.3.11 String.prototype.lastIndexOf ( searchString [ , position ] )
ThrowOr<> last_index_of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped text(agent, TRY(this_text(agent, this_value, gc)));
    const Scoped wanted(agent, TRY(ToString(agent, arguments[0], gc)));
    const double number = TRY(ToNumber(agent, arguments[1], gc));
    const double length = utf16_length(agent, *text);
    // An undefined position converts to NaN and means the whole text, unlike in the other
    // searches, where NaN counts as 0. Otherwise 4.7 gives 4, -5 gives 0 and Infinity gives the
    // length. Clamping as a double keeps the cast to size_t within range.
    const double start = std::isnan(number) ? length : std::clamp(std::trunc(number), 0.0, length);
    const std::size_t offset = quor::offset_of(agent, *text, static_cast<std::size_t>(start));
    // The views are taken after the last conversion, so none is held while script code may run.
    const std::string_view searched = text_of(agent, *text), what = text_of(agent, *wanted);
    return unit_index(agent, *text, find_last_text(searched, what, offset));
}

/// 22.1.3.24 String.prototype.startsWith ( searchString [ , position ] )
Value starts_with(Agent& agent, const Search& search) {
    // A position at or past the end leaves an empty rest, which starts with nothing but the empty
    // text.
    return boolean(
        text_of(agent, search.text).substr(offset_of(agent, search)).starts_with(text_of(agent, search.wanted)));
}

}
