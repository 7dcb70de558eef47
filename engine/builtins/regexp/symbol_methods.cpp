// match, matchAll, search and split with regular expressions. Each has a direct way for a RegExp that nobody changed,
// which runs the matcher and makes nothing but the answer, and the way of ECMA-262 for all others.

#include "engine/builtins/regexp/regexp.h"
#include "engine/objects/array.h"
#include "engine/objects/operations.h"
#include "engine/values/compare.h"

namespace quor {

namespace {

// Carries out matching, listing, searching and splitting for RegExps. Each entry point first turns
// the string argument into a String and only then asks matches_plainly, since the conversion may
// run script. On the direct way, positions are byte offsets and results come from the captures in
// the matcher; on the other, they are UTF-16 units, and everything goes through properties such as
// `flags`, `exec` and lastIndex, where each read or write can run script or throw. ReadFlags holds
// the outcome of one single read of `flags`.
struct ReadFlags {
    bool global = false, unicode = false, sticky = false;
    String text;
};

// The property is read once and the letters are looked up in its text, so separate `global` or
// `sticky` properties are not consulted here. Either `u` or `v` makes empty matches advance by
// code points.
ThrowOr<ReadFlags> read_flags(Agent& agent, const Scoped<Object>& regexp, Gc gc) {
    const String flags = TRY(ToString(agent, TRY(Get(agent, *regexp, "flags", gc)), gc));
    const std::string_view text = text_of(agent, flags);
    return ReadFlags{text.contains('g'), text.contains('u') || text.contains('v'), text.contains('y'), flags};
}

ThrowOr<String> matched_text(Agent& agent, Value match, Gc gc) {
    return ToString(agent, TRY(Get(agent, Object(match), PropertyKey::integer(0), gc)), gc);
}

Index<PatternHeapData> pattern_index(const Agent& agent, Value regexp) {
    return agent.heap[Index<RegExpHeapData>(regexp)].pattern;
}
bool reads_points(regex::Flags flags) { return flags & (regex::unicode | regex::unicode_sets); }

/// The texts of all matches, or null.
ThrowOr<> match_all_directly(Agent& agent, Object regexp, const String& string) {
    const Index<PatternHeapData> pattern = pattern_index(agent, regexp);
    const regex::Flags flags = agent.heap[pattern].flags;
    // Matching all starts at the beginning whatever lastIndex was, and the loop keeps its place in
    // `position`, so 0 is also what remains afterwards.
    agent.heap.edit(Index<RegExpHeapData>(regexp)).last_index = Value::integer(0);
    const std::string_view text = text_of(agent, string);
    Object matches;
    // The end of the text is a valid position, because an empty match can lie there. next_position
    // then moves behind the end, which stops the loop.
    for (std::size_t position = 0; position <= text.size();) {
        if (!TRY(run_pattern(agent, pattern, string, position, flags & regex::sticky))) break;
        // Made at the first match, so that no match at all can be told from an array and becomes
        // null.
        if (!matches) matches = create_array(agent);
        push_element(agent, matches, captured_text(agent, string, 0));
        const auto places = captures(agent);
        position = places[0] == places[1] ? next_position(text, places[1], reads_points(flags)) : places[1];
    }
    return matches ? Value(matches) : null;
}

/// Searches forward, where ECMA-262 tries to match at each position in turn.
ThrowOr<> split_directly(Agent& agent, Object regexp, const String& string, std::uint32_t limit) {
    const Index<PatternHeapData> pattern = pattern_index(agent, regexp);
    const bool points = reads_points(agent.heap[pattern].flags);
    const std::string_view text = text_of(agent, string);
    const Object parts = create_array(agent);
    // Must come before anything is added: `add` compares the count after raising it and would
    // never meet a limit of 0.
    if (limit == 0) return parts;
    std::size_t start = 0, position = 0;
    std::uint32_t count = 0;
    const auto add = [&](Value part) {
        push_element(agent, parts, part);
        return ++count == limit;
    };
    while (position < text.size()) {
        if (!TRY(run_pattern(agent, pattern, string, position, false))) break;
        const auto places = captures(agent);
        const std::size_t from = places[0], to = places[1];
        // An empty match at the end of the text separates nothing.
        if (from >= text.size()) break;
        // A match that ends where the current part starts is empty and would cut off an empty
        // part, so the search moves on. For "ab" and an empty pattern, 0 is skipped, the match at
        // 1 cuts off "a", 1 is then skipped too, and "b" remains as the rest.
        if (to == start) {
            position = next_position(text, position, points);
            continue;
        }
        if (add(slice(agent, string, start, from))) return parts;
        // The captures of a separator go between the parts and count towards the limit as well; a
        // group that took no part gives undefined.
        for (std::size_t group = 1; group < places.size() / 2; ++group) {
            if (add(captured_text(agent, string, group))) return parts;
        }
        position = start = to;
    }
    // The loop never runs for an empty text. If the pattern matches it, the result is an empty
    // array, otherwise an array with the empty string.
    if (text.empty() && TRY(run_pattern(agent, pattern, string, 0, true))) return parts;
    // The rest is added even when it is empty: "a," split at the comma gives "a" and "".
    add(slice(agent, string, start, text.size()));
    return parts;
}

}

ThrowOr<> match_regexp(Agent& agent, Object object, Value string, Gc gc) {
    const Scoped regexp(agent, object);
    const Scoped text(agent, TRY(ToString(agent, string, gc)));
    if (matches_plainly(agent, *regexp)) {
        if (pattern_of(agent, *regexp).flags & regex::global) return match_all_directly(agent, *regexp, *text);
        return RegExpBuiltinExec(agent, regexp, text, gc);
    }
    const ReadFlags flags = TRY(read_flags(agent, regexp, gc));
    if (!flags.global) return RegExpExec(agent, regexp, text, gc);
    // Only a global match resets lastIndex; the single match above leaves it to RegExpExec.
    TRY(Set(agent, *regexp, "lastIndex", Value::integer(0), OnRefusal::Throw, gc));
    const Scoped matches(agent, create_array(agent));
    for (bool any = false;; any = true) {
        const Value match = TRY(RegExpExec(agent, regexp, text, gc));
        // `any` is still false in the first round, so a search without a match gives null and not
        // an empty array.
        if (match.is_null()) return any ? ThrowOr<>(*matches) : null;
        const String matched = TRY(matched_text(agent, match, gc));
        push_element(agent, *matches, matched);
        if (utf16_length(agent, matched) == 0) TRY(advance_last_index(agent, regexp, text, flags.unicode, gc));
    }
}

ThrowOr<> match_all_regexp(Agent& agent, Object object, Value string, Gc gc) {
    const Scoped regexp(agent, object);
    const Scoped text(agent, TRY(ToString(agent, string, gc)));
    if (matches_plainly(agent, *regexp) && has_plain_species(agent)) {
        const Index<PatternHeapData> pattern = pattern_index(agent, *regexp);
        const regex::Flags flags = agent.heap[pattern].flags;
        // The iterator gets a RegExp of its own with the same pattern, so stepping it doesn't move
        // lastIndex of the original. The place to start is copied once, below.
        const Object matcher = create_regexp(agent, pattern);
        agent.heap.edit(Index<RegExpHeapData>(matcher)).last_index =
            agent.heap[Index<RegExpHeapData>(*regexp)].last_index;
        return CreateRegExpStringIterator(agent, matcher, *text, flags & regex::global, reads_points(flags));
    }
    const Scoped constructor(agent, TRY(SpeciesConstructor(agent, *regexp, Intrinsic::RegExp, gc)));
    const ReadFlags flags = TRY(read_flags(agent, regexp, gc));
    const Value arguments[] = {*regexp, flags.text};
    const Scoped matcher(agent, TRY(Construct(agent, *constructor, arguments, {}, gc)));
    // Read from the original after the new matcher was made, as script can observe this order.
    const double last_index = TRY(ToLength(agent, TRY(Get(agent, *regexp, "lastIndex", gc)), gc));
    TRY(Set(agent, *matcher, "lastIndex", make_number(agent.heap, last_index), OnRefusal::Throw, gc));
    return CreateRegExpStringIterator(agent, *matcher, *text, flags.global, flags.unicode);
}

ThrowOr<> search_regexp(Agent& agent, Object object, Value string, Gc gc) {
    const Scoped regexp(agent, object);
    const Scoped text(agent, TRY(ToString(agent, string, gc)));
    if (matches_plainly(agent, *regexp)) {
        const Index<PatternHeapData> pattern = pattern_index(agent, *regexp);
        // Searching begins at 0 and ignores lastIndex. A sticky pattern may match only there, so
        // it gives 0 or -1.
        const bool found = TRY(run_pattern(agent, pattern, *text, 0, agent.heap[pattern].flags & regex::sticky));
        return Value::integer(found ? static_cast<std::int64_t>(unit_of(agent, *text, captures(agent)[0])) : -1);
    }
    const Scoped previous(agent, TRY(Get(agent, *regexp, "lastIndex", gc)));
    // SameValue tells -0 from 0, so a lastIndex of -0 is also replaced. If it is 0 already, no
    // write takes place that script could notice.
    if (!SameValue(agent.heap, *previous, Value::integer(0)))
        TRY(Set(agent, *regexp, "lastIndex", Value::integer(0), OnRefusal::Throw, gc));
    const Scoped match(agent, TRY(RegExpExec(agent, regexp, text, gc)));
    const Value current = TRY(Get(agent, *regexp, "lastIndex", gc));
    // A search must leave lastIndex as it was, so the saved value is put back if the match has
    // changed it.
    if (!SameValue(agent.heap, current, *previous))
        TRY(Set(agent, *regexp, "lastIndex", *previous, OnRefusal::Throw, gc));
    if (match->is_null()) return Value::integer(-1);
    return Get(agent, Object(*match), "index", gc);
}

ThrowOr<> split_regexp(Agent& agent, Object object, Value string, Value limit, Gc gc) {
    const Scoped regexp(agent, object);
    const Scoped given_limit(agent, limit);
    const Scoped text(agent, TRY(ToString(agent, string, gc)));
    // Converting a limit that is an object could run script and change the RegExp after it was
    // found plain, so such limits take the other way.
    if (!given_limit->is_object() && matches_plainly(agent, *regexp) && has_plain_species(agent)) {
        const std::uint32_t most = given_limit->is_undefined() ? ~0u : TRY(ToUint32(agent, *given_limit, gc));
        return split_directly(agent, *regexp, *text, most);
    }
    const Scoped constructor(agent, TRY(SpeciesConstructor(agent, *regexp, Intrinsic::RegExp, gc)));
    const ReadFlags flags = TRY(read_flags(agent, regexp, gc));
    // The splitter must be sticky, so that it matches exactly at lastIndex and doesn't search
    // ahead. The letter is added only if it is missing, as a repeated flag is a SyntaxError.
    const Value arguments[] = {*regexp, flags.sticky ? flags.text : TRY(concat(agent, flags.text, String("y")))};
    const Scoped splitter(agent, TRY(Construct(agent, *constructor, arguments, {}, gc)));
    // No limit means 4294967295, the largest value that fits. The conversion comes after the
    // splitter was made, in an order script can observe.
    const std::uint32_t most = given_limit->is_undefined() ? ~0u : TRY(ToUint32(agent, *given_limit, gc));
    const Scoped parts(agent, create_array(agent));
    if (most == 0) return *parts;
    const double size = utf16_length(agent, *text);
    if (size == 0) {
        if (TRY(RegExpExec(agent, splitter, text, gc)).is_null()) push_element(agent, *parts, *text);
        return *parts;
    }
    std::uint32_t count = 0;
    const auto add = [&](Value part) {
        push_element(agent, *parts, part);
        return ++count == most;
    };
    const auto part = [&](double from, double to) {
        return substring(agent, *text, static_cast<std::size_t>(from), static_cast<std::size_t>(to));
    };
    double start = 0, position = 0;
    while (position < size) {
        TRY(Set(agent, *splitter, "lastIndex", make_number(agent.heap, position), OnRefusal::Throw, gc));
        const Scoped match(agent, TRY(RegExpExec(agent, splitter, text, gc)));
        double end = start;
        // Without a match `end` stays at `start`, so a miss and an empty match at the start of the
        // part are handled alike. An own `exec` may leave lastIndex beyond the text, hence the
        // upper bound.
        if (!match->is_null())
            end = std::min(TRY(ToLength(agent, TRY(Get(agent, *splitter, "lastIndex", gc)), gc)), size);
        if (end == start) {
            position = AdvanceStringIndex(agent, *text, position, flags.unicode);
            continue;
        }
        // The separator begins at `position`, where the sticky splitter was told to match, and
        // ends at `end`.
        if (add(part(start, position))) return *parts;
        position = start = end;
        const double groups = TRY(LengthOfArrayLike(agent, Object(*match), gc));
        // The length includes the whole match at 0, so a length of 3 means the captures 1 and 2.
        for (double group = 1; group < groups; ++group) {
            const auto key = PropertyKey::integer(static_cast<std::int64_t>(group));
            if (add(TRY(Get(agent, Object(*match), key, gc)))) return *parts;
        }
    }
    add(part(start, size));
    return *parts;
}

}
