#pragma once

// What the RegExp builtins share, and what String.prototype needs of them.

#include "engine/objects/regexp.h"
#include "engine/values/convert.h"
#include "support/utf.h"

namespace quor {

namespace regex = quillmere::regex;

// --- patterns.cpp

/// A new RegExp of the running realm.
Object create_regexp(Agent& agent, Index<PatternHeapData> pattern);
/// 22.2.3.1 RegExpCreate ( P, F )
ThrowOr<Object> RegExpCreate(Agent& agent, Value pattern, Value flags, Gc gc);
/// The letters of flags, in their order.
String flags_text(regex::Flags flags);

inline const PatternHeapData& pattern_of(const Agent& agent, Value regexp) {
    return agent.heap[agent.heap[Index<RegExpHeapData>(regexp)].pattern];
}

// --- matching.cpp

/// 7.2.6 IsRegExp ( argument )
ThrowOr<bool> IsRegExp(Agent& agent, Value value, Gc gc);

/// Whether nobody can tell if the methods run the matcher directly: neither the RegExp nor %RegExp.prototype% was
/// changed, and lastIndex is a natural number that may be overwritten.
bool matches_plainly(Agent& agent, Value value);

/// Looks for the pattern from a position on. The captures lie in the agent's matcher until its next run.
ThrowOr<bool> run_pattern(Agent& agent, Index<PatternHeapData> pattern, const String& text, std::size_t from,
                          bool anchored);
inline std::span<const std::uint32_t> captures(const Agent& agent) { return agent.regexps->matcher.captures(); }
/// The text of a capture, or undefined.
Value captured_text(Agent& agent, const String& text, std::size_t group);
/// The object `groups` of the last match, or undefined when the pattern has no named group.
Value create_groups(Agent& agent, Index<PatternHeapData> pattern, const String& text);

/// The first half of 22.2.7.2 RegExpBuiltinExec ( R, S ): looks for a match from lastIndex on, and moves lastIndex.
ThrowOr<bool> find_next(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc);
/// 22.2.7.2 RegExpBuiltinExec ( R, S ): the Array of a match, or null
ThrowOr<> RegExpBuiltinExec(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc);
/// 22.2.7.1 RegExpExec ( R, S ): the same through the method `exec`
ThrowOr<> RegExpExec(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc);
/// The same when it doesn't matter how it matches.
ThrowOr<bool> has_match(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, Gc gc);

/// 22.2.7.3 AdvanceStringIndex ( S, index, unicode )
double AdvanceStringIndex(const Agent& agent, const String& text, double index, bool unicode);
/// The same with a position. The end of the text moves behind it.
std::size_t next_position(std::string_view text, std::size_t position, bool unicode);
/// AdvanceStringIndex on the property lastIndex, after an empty match.
ThrowOr<void> advance_last_index(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& text, bool unicode,
                                 Gc gc);

/// Whether splitting and matchAll make RegExps by %RegExp% itself, as long as the RegExp matches_plainly().
bool has_plain_species(Agent& agent);

// --- symbol_methods.cpp and replace.cpp: what String.prototype and the methods with symbols as names do

/// 22.2.6.8 RegExp.prototype [ %Symbol.match% ] ( string )
ThrowOr<> match_regexp(Agent& agent, Object regexp, Value string, Gc gc);
/// 22.2.6.9 RegExp.prototype [ %Symbol.matchAll% ] ( string )
ThrowOr<> match_all_regexp(Agent& agent, Object regexp, Value string, Gc gc);
/// 22.2.6.11 RegExp.prototype [ %Symbol.replace% ] ( string, replaceValue )
ThrowOr<> replace_regexp(Agent& agent, Object regexp, Value string, Value replacement, Gc gc);
/// 22.2.6.12 RegExp.prototype [ %Symbol.search% ] ( string )
ThrowOr<> search_regexp(Agent& agent, Object regexp, Value string, Gc gc);
/// 22.2.6.14 RegExp.prototype [ %Symbol.split% ] ( string, limit )
ThrowOr<> split_regexp(Agent& agent, Object regexp, Value string, Value limit, Gc gc);

/// A piece of a template as `replace` takes it.
struct TemplatePiece {
    enum Kind : std::uint8_t { Text, Matched, Before, After, Capture, Name } kind;
    std::string_view text{};    // Text, Name: a part of the template
    std::uint32_t capture = 0;  // from 1
};
/// `captures`: how many groups there are. `names`: whether there are named ones.
std::vector<TemplatePiece> parse_template(std::string_view text, std::size_t captures, bool names);
/// Adds a piece that needs no captures; the match lies at [from, to) in the text.
void add_piece(TextBuilder& result, const TemplatePiece& piece, std::string_view text, std::size_t from,
               std::size_t to);

// --- string_iterator.cpp

/// 22.2.9.1 CreateRegExpStringIterator ( R, S, global, fullUnicode )
Value CreateRegExpStringIterator(Agent& agent, Object matcher, const String& text, bool global, bool unicode);

}
