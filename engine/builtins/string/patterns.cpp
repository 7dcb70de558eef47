// match, matchAll, replace, replaceAll, search and split. Objects are offered the method for it that they have under a
// well-known symbol; everything else is a text.

#include "engine/builtins/regexp/regexp.h"
#include "engine/builtins/string/methods.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"

namespace quor::string_builtins {

namespace {

/// What an object's own method answers; nothing when there is none.
ThrowOr<std::optional<Value>> offer(Agent& agent, Value this_value, Arguments arguments, PropertyKey symbol,
                                    std::uint32_t count, Gc gc) {
    TRY(RequireObjectCoercible(agent, this_value));
    if (!arguments[0].is_object()) return std::optional<Value>();
    const Scoped receiver(agent, this_value);
    const Value method = TRY(GetMethod(agent, arguments[0], symbol, gc));
    if (method.is_undefined()) return std::optional<Value>();
    const Value values[] = {*receiver, arguments[1]};
    return std::optional(TRY(Call(agent, method, arguments[0], std::span(values, count), gc)));
}

/// Makes a RegExp of the argument and calls its method.
ThrowOr<> with_new_regexp(Agent& agent, Value this_value, Arguments arguments, PropertyKey symbol, Value flags, Gc gc) {
    const Scoped text(agent, TRY(ToString(agent, this_value, gc)));
    const Object regexp = TRY(RegExpCreate(agent, arguments[0], flags, gc));
    return Invoke(agent, regexp, symbol, {*text}, gc);
}

/// A RegExp among the arguments must be global where all matches are wanted.
ThrowOr<void> require_global(Agent& agent, Value this_value, Value pattern, std::string_view message, Gc gc) {
    TRY(RequireObjectCoercible(agent, this_value));
    const Scoped regexp(agent, pattern);
    if (!TRY(IsRegExp(agent, *regexp, gc))) return {};
    const Value flags = TRY(Get(agent, Object(*regexp), "flags", gc));
    TRY(RequireObjectCoercible(agent, flags));
    const String letters = TRY(ToString(agent, flags, gc));
    if (!text_of(agent, letters).contains('g')) return agent.throw_type_error(message);
    return {};
}

enum class Matches : std::uint8_t { First, All };

/// replace and replaceAll of a text.
ThrowOr<> replace_text(Agent& agent, Value this_value, Arguments arguments, Matches matches, Gc gc) {
    const Scoped string(agent, TRY(ToString(agent, this_value, gc)));
    const Scoped wanted(agent, TRY(ToString(agent, arguments[0], gc)));
    const bool functional = is_callable(agent, arguments[1]);
    const Scoped replacement(agent, functional ? arguments[1] : Value(TRY(ToString(agent, arguments[1], gc))));

    const std::size_t size = text_of(agent, *wanted).size();
    std::size_t found = find_text(text_of(agent, *string), text_of(agent, *wanted), 0);
    if (found == std::string_view::npos) return *string;
    std::vector<TemplatePiece> pieces;
    const String template_text = functional ? String() : String(*replacement);
    if (!functional) pieces = parse_template(text_of(agent, template_text), 0, false);
    TextBuilder result;
    std::size_t done = 0;
    do {
        const std::string_view text = text_of(agent, *string);
        result.add(text.substr(done, found - done));
        if (functional) {
            const Value position = Value::integer(static_cast<std::int64_t>(unit_of(agent, *string, found)));
            const Value answer = TRY(Call(agent, *replacement, undefined, {*wanted, position, *string}, gc));
            const String replaced = TRY(ToString(agent, answer, gc));
            result.add(text_of(agent, replaced));
        } else {
            for (const TemplatePiece& piece : pieces) add_piece(result, piece, text, found, found + size);
        }
        done = found + size;
        const std::string_view now = text_of(agent, *string);
        found = find_text(now, text_of(agent, *wanted), size ? done : next_position(now, done, true));
    } while (matches == Matches::All && found != std::string_view::npos && !result.too_long());
    result.add(text_of(agent, *string).substr(done));
    return result.finish(agent);
}

/// The code points of a text, at most `limit` of them.
Object split_points(Agent& agent, std::string_view text, std::uint32_t limit) {
    const Object parts = create_array(agent);
    for (std::size_t start = 0, end = 0; start < text.size() && limit > 0; start = end, --limit) {
        quillmere::utf::next(text, end);
        push_element(agent, parts, String(text.substr(start, end - start)));
    }
    return parts;
}

}

/// 22.1.3.13 String.prototype.match ( regexp )
ThrowOr<> match(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (this_value.is_string() && matches_plainly(agent, arguments[0]))
        return match_regexp(agent, Object(arguments[0]), this_value, gc);
    const Scoped receiver(agent, this_value);
    if (const auto answer = TRY(offer(agent, this_value, arguments, WellKnownSymbol::Match, 1, gc))) return *answer;
    return with_new_regexp(agent, *receiver, arguments, WellKnownSymbol::Match, undefined, gc);
}

/// 22.1.3.14 String.prototype.matchAll ( regexp )
ThrowOr<> match_all(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped receiver(agent, this_value);
    TRY(require_global(agent, this_value, arguments[0], "matchAll must be called with a global RegExp", gc));
    if (const auto answer = TRY(offer(agent, *receiver, arguments, WellKnownSymbol::MatchAll, 1, gc))) return *answer;
    return with_new_regexp(agent, *receiver, arguments, WellKnownSymbol::MatchAll, String("g"), gc);
}

/// 22.1.3.19 String.prototype.replace ( searchValue, replaceValue )
ThrowOr<> replace(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (this_value.is_string() && matches_plainly(agent, arguments[0]))
        return replace_regexp(agent, Object(arguments[0]), this_value, arguments[1], gc);
    const Scoped receiver(agent, this_value);
    if (const auto answer = TRY(offer(agent, this_value, arguments, WellKnownSymbol::Replace, 2, gc))) return *answer;
    return replace_text(agent, *receiver, arguments, Matches::First, gc);
}

/// 22.1.3.20 String.prototype.replaceAll ( searchValue, replaceValue )
ThrowOr<> replace_all(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped receiver(agent, this_value);
    TRY(require_global(agent, this_value, arguments[0], "replaceAll must be called with a global RegExp", gc));
    if (const auto answer = TRY(offer(agent, *receiver, arguments, WellKnownSymbol::Replace, 2, gc))) return *answer;
    return replace_text(agent, *receiver, arguments, Matches::All, gc);
}

/// 22.1.3.21 String.prototype.search ( regexp )
ThrowOr<> search(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (this_value.is_string() && matches_plainly(agent, arguments[0]))
        return search_regexp(agent, Object(arguments[0]), this_value, gc);
    const Scoped receiver(agent, this_value);
    if (const auto answer = TRY(offer(agent, this_value, arguments, WellKnownSymbol::Search, 1, gc))) return *answer;
    return with_new_regexp(agent, *receiver, arguments, WellKnownSymbol::Search, undefined, gc);
}

/// 22.1.3.23 String.prototype.split ( separator, limit )
ThrowOr<> split(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped receiver(agent, this_value);
    if (const auto answer = TRY(offer(agent, this_value, arguments, WellKnownSymbol::Split, 2, gc))) return *answer;
    const Scoped string(agent, TRY(ToString(agent, *receiver, gc)));
    const std::uint32_t limit = arguments[1].is_undefined() ? ~0u : TRY(ToUint32(agent, arguments[1], gc));
    const String separator = TRY(ToString(agent, arguments[0], gc));
    if (limit == 0) return create_array(agent);
    if (arguments[0].is_undefined()) return create_array(agent, std::array<Value, 1>{*string});

    const std::string_view text = text_of(agent, *string), what = text_of(agent, separator);
    if (what.empty()) return split_points(agent, text, limit);
    const Object parts = create_array(agent);
    std::size_t start = 0;
    for (std::uint32_t count = 0; count < limit; ++count) {
        const std::size_t end = find_text(text, what, start);
        push_element(agent, parts, slice(agent, *string, start, std::min(end, text.size())));
        if (end == text.npos) break;
        start = end + what.size();
    }
    return parts;
}

}
