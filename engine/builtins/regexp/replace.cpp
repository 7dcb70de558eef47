// Replacing with regular expressions, and the templates of replacements

#include "engine/builtins/regexp/regexp.h"
#include "engine/objects/operations.h"

namespace quor {

// Builds the result of replacing matches in a string. replace_regexp converts its arguments and
// then takes one of two ways: replace_directly runs the matcher and appends each replacement at
// once, while the other way first collects all match objects from RegExpExec and then hands them
// in order to a Replacer. Both ways share parse_template, which cuts a template into pieces;
// add_replacement fills these from the matcher's captures, add_substitution from Strings. The
// pieces are views into the template, so its text must outlive them.
std::vector<TemplatePiece> parse_template(std::string_view text, std::size_t captures, bool names) {
    std::vector<TemplatePiece> pieces;
    // Gives -1 both behind the end and for anything but a digit, so callers need no bounds check
    // of their own.
    const auto digit_at = [&](std::size_t place) {
        const int digit = place < text.size() ? text[place] - '0' : -1;
        return digit >= 0 && digit <= 9 ? digit : -1;
    };
    std::size_t plain = 0;  // where the text that stays begins
    // Flushes the plain text before the dollar sign, then adds the piece and moves `plain` behind
    // what was consumed. A sequence that never gets here stays part of the plain text.
    const auto add = [&](std::size_t dollar, std::size_t end, TemplatePiece piece) {
        if (plain < dollar) pieces.push_back({TemplatePiece::Text, text.substr(plain, dollar - plain)});
        pieces.push_back(piece);
        plain = end;
    };
    for (std::size_t at = 0; (at = text.find('$', at)) != text.npos;) {
        // A dollar sign at the very end sees '\0', which fits none of the branches, and so stays
        // in the text.
        const char next = at + 1 < text.size() ? text[at + 1] : '\0';
        if (next == '$') {
            add(at, at + 2, {TemplatePiece::Text, "$"});
        } else if (next == '&') {
            add(at, at + 2, {TemplatePiece::Matched});
        } else if (next == '`') {
            add(at, at + 2, {TemplatePiece::Before});
        } else if (next == '\'') {
            add(at, at + 2, {TemplatePiece::After});
        } else if (next == '<' && names) {
            // Without a closing `>` nothing is added and `$<` stays text. For `$<year>` at 0 the
            // `>` is at 6, so the name is the 4 characters from 2 on.
            if (const std::size_t end = text.find('>', at); end != text.npos)
                add(at, end + 1, {TemplatePiece::Name, text.substr(at + 2, end - at - 2)});
        } else if (const int first = digit_at(at + 1); first >= 0) {
            const int second = digit_at(at + 2);
            // Two digits win only if such a group exists. With 1 capture, `$10` is group 1
            // followed by the text "0"; with 10 captures it is group 10. `$01` is group 1.
            const bool two = second >= 0 && std::size_t(first * 10 + second) <= captures;
            const std::size_t capture = two ? first * 10 + second : first;
            // Group 0 and groups beyond the last are no references, so `$0`, `$00` and, with 2
            // captures, `$3` stay as they were written.
            if (capture >= 1 && capture <= captures)
                add(at, at + (two ? 3 : 2), {TemplatePiece::Capture, {}, static_cast<std::uint32_t>(capture)});
        }
        // Goes on behind a consumed piece, or one character further if nothing was consumed. In
        // `$$&` the search resumes at the `&`, so the second dollar sign can't start a reference.
        at = std::max(at + 1, plain);
    }
    if (plain < text.size()) pieces.push_back({TemplatePiece::Text, text.substr(plain)});
    return pieces;
}

// Capture and Name fall into the default and add nothing; callers must handle these kinds before
// they come here.
void add_piece(TextBuilder& result, const TemplatePiece& piece, std::string_view text, std::size_t from,
               std::size_t to) {
    switch (piece.kind) {
        case TemplatePiece::Text: return result.add(piece.text);
        case TemplatePiece::Matched: return result.add_part(text, from, to);
        case TemplatePiece::Before: return result.add_part(text, 0, from);
        case TemplatePiece::After: return result.add_part(text, to, text.size());
        default: break;
    }
}

namespace {

/// The replacement of the last match by a template, from the captures in the matcher.
void add_replacement(Agent& agent, TextBuilder& result, std::span<const TemplatePiece> pieces, std::string_view text,
                     const std::vector<regex::GroupName>& names) {
    // A view of the matcher's own storage. It holds to the end of this function because nothing
    // here runs the matcher again.
    const auto places = captures(agent);
    const auto add_group = [&](std::size_t group) {
        // Each group has two entries, its start and its end; `none` marks a group that took no
        // part in the match, which adds nothing.
        if (places[group * 2] != regex::Matcher::none) result.add_part(text, places[group * 2], places[group * 2 + 1]);
    };
    for (const TemplatePiece& piece : pieces) {
        if (piece.kind == TemplatePiece::Capture) {
            add_group(piece.capture);
        } else if (piece.kind == TemplatePiece::Name) {
            // One name can belong to several groups in different alternatives. All of them are
            // tried, and those that took no part add nothing. An unknown name adds nothing either.
            const auto found = std::ranges::find(names, piece.text, &regex::GroupName::name);
            if (found != names.end()) std::ranges::for_each(found->groups, add_group);
        } else {
            add_piece(result, piece, text, places[0], places[1]);
        }
    }
}

/// For a RegExp that matches_plainly(). ECMA-262 finds all matches before it calls the first function. Nothing that a
/// function does can change them, so they are found one by one.
ThrowOr<> replace_directly(Agent& agent, const Scoped<Object>& regexp, const Scoped<String>& string,
                           const Scoped<Value>& replacement, bool functional, Gc gc) {
    const auto pattern = [&] { return agent.heap[Index<RegExpHeapData>(*regexp)].pattern; };
    const regex::Flags flags = agent.heap[pattern()].flags;
    const bool global = flags & regex::global, points = flags & (regex::unicode | regex::unicode_sets);
    // A global replacement starts at the beginning and keeps its place in `position`, so lastIndex
    // is reset once and not moved by the loop.
    if (global) agent.heap.edit(Index<RegExpHeapData>(*regexp)).last_index = Value::integer(0);

    std::vector<TemplatePiece> pieces;
    // The caller has already turned a replacement that can't be called into a String.
    const String template_text = functional ? String() : String(*replacement);
    TextBuilder result;
    std::vector<Value> arguments;
    std::size_t done = 0, position = 0;
    bool any = false;
    do {
        // Without the global flag there is one round, and find_next does it because it respects
        // and moves lastIndex. With it, the matcher runs directly from `position`.
        if (!TRY(global ? run_pattern(agent, pattern(), *string, position, flags & regex::sticky)
                        : find_next(agent, regexp, string, gc)))
            break;
        const std::string_view text = text_of(agent, *string);
        const auto places = captures(agent);
        // Copied out before anything else happens: the function called below may run a regular
        // expression itself and overwrite the captures.
        const std::size_t from = places[0], to = places[1];
        // After an empty match the next search must start one character further, or it would find
        // the same place forever. For "ab" and an empty pattern the positions are 0, 1, 2 and then
        // 3, which ends the loop; with "-" the result is "-a-b-".
        position = from == to ? next_position(text, to, points) : to;
        // Reserved at the first match only, so a text without matches costs no buffer.
        if (!any) result.reserve(text.size() + text.size() / 8);
        result.add_part(text, done, from);
        done = to;
        const std::vector<regex::GroupName>& names = agent.heap[pattern()].program->names();
        if (functional) {
            arguments.clear();
            // Group 0 is the whole match, so the arguments begin with it and the captures follow.
            for (std::size_t group = 0; group < places.size() / 2; ++group)
                arguments.push_back(captured_text(agent, *string, group));
            // Offsets here count bytes of the stored text, while scripts count UTF-16 units, so
            // the position is converted.
            arguments.push_back(Value::integer(static_cast<std::int64_t>(unit_of(agent, *string, from))));
            arguments.push_back(*string);
            if (!names.empty()) arguments.push_back(create_groups(agent, pattern(), *string));
            const Value answer = TRY(Call(agent, *replacement, undefined, arguments, gc));
            const String replaced = TRY(ToString(agent, answer, gc));
            result.add(text_of(agent, replaced));
        } else {
            // The template is parsed once, at the first match, when the number of captures is
            // known. The whole match is not a capture, hence the minus one.
            if (!any) pieces = parse_template(text_of(agent, template_text), places.size() / 2 - 1, !names.empty());
            add_replacement(agent, result, pieces, text, names);
        }
        any = true;
    } while (global && position <= text_of(agent, *string).size() && !result.too_long());
    if (!any) return *string;
    // The view is taken anew because functions may have run since the last one was made.
    const std::string_view text = text_of(agent, *string);
    result.add_part(text, done, text.size());
    return result.finish(agent);
}

/// 22.1.3.19.1 GetSubstitution. The captures are Strings or undefined.
ThrowOr<void> add_substitution(Agent& agent, TextBuilder& result, const Scoped<String>& string, double position,
                               const Scoped<String>& matched, const ScopedList<>& captures, const Scoped<Value>& groups,
                               const Scoped<Value>& replacement, Gc gc) {
    const String template_string(*replacement);
    const std::string template_text(text_of(agent, template_string));  // names may run script
    // An `exec` of the script's own may report a match longer than what is left of the text, so
    // the end is held at the length of the string.
    const double end = std::min<double>(position + utf16_length(agent, *matched), utf16_length(agent, *string));
    const std::size_t from = offset_of(agent, *string, static_cast<std::size_t>(position));
    const std::size_t to = offset_of(agent, *string, static_cast<std::size_t>(end));
    // A Name piece can only appear when `groups` is not undefined, so the Get below has an object
    // to read from.
    for (const TemplatePiece& piece : parse_template(template_text, captures.size(), !groups->is_undefined())) {
        Value part;
        if (piece.kind == TemplatePiece::Matched) {
            // Taken from the match object and not cut out of the string, since the two need not
            // agree.
            part = *matched;
        } else if (piece.kind == TemplatePiece::Capture) {
            // Captures count from 1 and the list from 0. parse_template lets no number through
            // that is beyond the list.
            part = captures[piece.capture - 1];
        } else if (piece.kind == TemplatePiece::Name) {
            part = TRY(Get(agent, Object(*groups), to_key(agent.heap, piece.text), gc));
            if (!part.is_undefined()) part = TRY(ToString(agent, part, gc));
        } else {
            add_piece(result, piece, text_of(agent, *string), from, to);
            continue;
        }
        if (part.is_undefined()) continue;
        const String text(part);
        result.add(text_of(agent, text));
    }
    return {};
}

/// Puts one match of an own `exec` in its place.
class Replacer {
public:
    Replacer(Agent& agent, const Scoped<String>& string, const Scoped<Value>& replacement, bool functional)
        : agent_(agent), string_(string), replacement_(replacement), functional_(functional) {}

    // Reads the match in a fixed order, which getters can observe: length, element 0, `index`, the
    // captures, then `groups`. Only then is the replacement made and put in place.
    ThrowOr<void> add(const Scoped<Object>& match, Gc gc) {
        const auto get = [&](PropertyKey key) { return Get(agent_, *match, key, gc); };
        const double length = utf16_length(agent_, *string_);
        // The length counts the whole match too. An object with length 0 would give -1 and is
        // taken as having no captures.
        const double groups = std::max(TRY(LengthOfArrayLike(agent_, *match, gc)) - 1, 0.0);
        const Scoped matched(agent_, TRY(ToString(agent_, TRY(get(PropertyKey::integer(0))), gc)));
        // Whatever `index` holds, the position ends up between 0 and the length of the string, so
        // it can be turned into an offset.
        const double position = std::clamp(TRY(ToIntegerOrInfinity(agent_, TRY(get("index")), gc)), 0.0, length);
        ScopedList<> captures(agent_);
        for (double group = 1; group <= groups; ++group) {
            Value capture = TRY(get(PropertyKey::integer(static_cast<std::int64_t>(group))));
            if (!capture.is_undefined()) capture = TRY(ToString(agent_, capture, gc));
            captures.push_back(capture);
        }
        Scoped named(agent_, TRY(get("groups")));
        TextBuilder replaced;
        if (functional_) {
            // Completes the argument list in the order the function expects: the match, the
            // captures, the position, the string and, if there are any, the groups.
            captures.items().insert(captures.items().begin(), *matched);
            captures.push_back(make_number(agent_.heap, position));
            captures.push_back(*string_);
            if (!named->is_undefined()) captures.push_back(*named);
            const Value answer = TRY(Call(agent_, *replacement_, undefined, captures.span(), gc));
            const String text = TRY(ToString(agent_, answer, gc));
            replaced.add(text_of(agent_, text));
        } else {
            if (!named->is_undefined()) named = TRY(ToObject(agent_, *named));
            TRY(add_substitution(agent_, replaced, string_, position, matched, captures, named, replacement_, gc));
        }
        // A match that starts before the end of the last replacement is dropped: with `done_` at
        // 5, one at 3 adds nothing. This comes after the function was called, so its effects still
        // take place.
        if (position < done_) return {};
        add_text(position);
        result_.add(replaced.text());
        // This may lie beyond the end of the string if the matched text was longer than the rest;
        // add_text then adds nothing.
        done_ = position + utf16_length(agent_, *matched);
        return {};
    }

    ThrowOr<> finish() {
        add_text(utf16_length(agent_, *string_));
        return result_.finish(agent_);
    }

private:
    void add_text(double end) {
        if (done_ >= end) return;
        result_.add_part(text_of(agent_, *string_), offset_of(agent_, *string_, static_cast<std::size_t>(done_)),
                         offset_of(agent_, *string_, static_cast<std::size_t>(end)));
    }

    Agent& agent_;
    // Held by reference, like the replacement, so both Scoped values must outlive the Replacer.
    const Scoped<String>& string_;
    const Scoped<Value>& replacement_;
    bool functional_;
    TextBuilder result_;
    double done_ = 0;  // up to here the text has its place in the result
};

}

ThrowOr<> replace_regexp(Agent& agent, Object object, Value value, Value replacement_value, Gc gc) {
    const Scoped regexp(agent, object);
    Scoped replacement(agent, replacement_value);
    const Scoped string(agent, TRY(ToString(agent, value, gc)));
    const bool functional = is_callable(agent, *replacement);
    if (!functional) replacement = TRY(ToString(agent, *replacement, gc));
    // Asked only after both conversions, because each can run script that changes the RegExp.
    if (matches_plainly(agent, *regexp)) return replace_directly(agent, regexp, string, replacement, functional, gc);

    const String flags = TRY(ToString(agent, TRY(Get(agent, *regexp, "flags", gc)), gc));
    const std::string_view letters = text_of(agent, flags);
    const bool global = letters.contains('g'), unicode = letters.contains('u') || letters.contains('v');
    if (global) TRY(Set(agent, *regexp, "lastIndex", Value::integer(0), OnRefusal::Throw, gc));
    // All matches are collected before the first replacement is made, so what a replacement
    // function does can't influence the search.
    ScopedList<Object> matches(agent);
    do {
        const Value match = TRY(RegExpExec(agent, regexp, string, gc));
        if (match.is_null()) break;
        matches.push_back(Object(match));
        if (!global) break;
        const Value matched = TRY(Get(agent, Object(match), PropertyKey::integer(0), gc));
        const String matched_text = TRY(ToString(agent, matched, gc));
        // An own `exec` gets lastIndex moved for it after an empty match; otherwise a global
        // search could stay at one place forever.
        if (utf16_length(agent, matched_text) == 0) TRY(advance_last_index(agent, regexp, string, unicode, gc));
    } while (true);

    Replacer replacer(agent, string, replacement, functional);
    for (std::size_t i = 0; i < matches.size(); ++i) {
        const Scoped match(agent, matches[i]);
        TRY(replacer.add(match, gc));
    }
    return replacer.finish();
}

}
