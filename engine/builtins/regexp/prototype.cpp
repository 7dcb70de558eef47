// 22.2.6 Properties of the RegExp Prototype Object: flags, source, toString, and the table of all

#include "engine/builtins/regexp/regexp.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"

namespace quor {

namespace {

/// 22.2.6.4.1 RegExpHasFlag ( R, codeUnit )
template <regex::Flag flag>
ThrowOr<> has_flag(Agent& agent, Value this_value, Arguments, Gc) {
    // The tag decides first, and the bit comes straight from the pattern record, so a property
    // that a script defines on the RegExp has no say in the answer.
    if (this_value.tag() == Tag::RegExp) return boolean(pattern_of(agent, this_value).flags & flag);
    // The prototype itself has no pattern to ask, yet reading a flag from it must give undefined
    // and not throw. Only the prototype of the running realm is let through here; that of another
    // realm gets the TypeError below.
    if (this_value == agent.realm()[Intrinsic::RegExpPrototype]) return undefined;
    return agent.throw_type_error(this_value.is_object() ? "not a RegExp object" : "not an object");
}

/// 22.2.6.4 get RegExp.prototype.flags
ThrowOr<> flags(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("value is not object");
    // When nothing was changed, reading the eight properties one by one could not be told from
    // reading the record, so the letters are made from the flag bits without a single Get.
    if (matches_plainly(agent, this_value)) return flags_text(pattern_of(agent, this_value).flags);
    struct FlagName {
        PropertyKey name;
        char letter;
    };
    // The order is part of the result: the properties are read in this order, which getters can
    // observe, and the letters come out alphabetically. An object with truthy `sticky` and
    // `global` gives "gy".
    constexpr FlagName names[] = {{"hasIndices", 'd'}, {"global", 'g'},  {"ignoreCase", 'i'},  {"multiline", 'm'},
                                  {"dotAll", 's'},     {"unicode", 'u'}, {"unicodeSets", 'v'}, {"sticky", 'y'}};
    const Scoped object(agent, Object(this_value));
    std::string letters;
    for (const auto& [name, letter] : names) {
        // A getter may run script here, and an exception ends the loop before the later properties
        // are read. Any object will do, not just a RegExp, since only the truth of each property
        // counts.
        if (ToBoolean(agent, TRY(Get(agent, *object, name, gc)))) letters += letter;
    }
    return make_string(agent, letters);
}

/// 22.2.6.13.1 EscapeRegExpPattern ( P, F ): a text that is the same pattern between slashes. Characters that cannot
/// stand there are written as escapes, and a backslash before one of them goes.
std::string EscapeRegExpPattern(std::string_view pattern) {
    constexpr std::pair<std::string_view, std::string_view> replacements[] = {
        {"\b", "\\x08"}, {"\t", "\\t"},         {"\n", "\\n"},        {"\f", "\\f"},
        {"\r", "\\r"},   {"\u2028", "\\u2028"}, {"\u2029", "\\u2029"}};
    std::string escaped;
    bool in_class = false;
    while (!pattern.empty()) {
        // A backslash and the character behind it are taken as one unit. A lone backslash at the
        // very end has nothing to pair with and is copied as it is.
        const bool after_backslash = pattern[0] == '\\' && pattern.size() > 1;
        // `rest` skips the backslash of a pair, so the table is compared with the escaped
        // character itself.
        const std::string_view rest = pattern.substr(after_backslash);
        const auto replaced =
            std::ranges::find_if(replacements, [&](const auto& pair) { return rest.starts_with(pair.first); });
        if (replaced != std::end(replacements)) {
            escaped += replaced->second;
            // Cutting from `rest` drops the backslash as well. For a backslash followed by a real
            // line feed the output is `\n`; had the backslash been kept, `\\n` would mean a
            // backslash and the letter n.
            pattern = rest.substr(replaced->first.size());
            continue;
        }
        // Only unescaped characters open or close a class, so `\[` leaves `in_class` alone. A
        // slash inside a class doesn't end a literal and stays bare: `a/[/]` becomes `a\/[/]`.
        if (!after_backslash) {
            if (pattern[0] == '[') in_class = true;
            if (pattern[0] == ']') in_class = false;
            if (pattern[0] == '/' && !in_class) escaped += '\\';
        }
        // A pair is copied whole, so an already escaped `\/` doesn't get a second backslash. If
        // the escaped character takes several bytes, its first byte goes now and the others follow
        // as plain bytes in the next rounds.
        escaped += pattern.substr(0, after_backslash ? 2 : 1);
        pattern.remove_prefix(after_backslash ? 2 : 1);
    }
    return escaped;
}

// Gives the pattern as it can stand between slashes; both `source` and `toString` use it for real
// RegExps.
String source_text(Agent& agent, Value regexp) {
    const String source = pattern_of(agent, regexp).source;
    const std::string_view text = text_of(agent, source);
    // Two slashes with nothing between them would start a comment, so an empty pattern is shown as
    // an empty group.
    if (text.empty()) return String("(?:)");
    const std::string escaped = EscapeRegExpPattern(text);
    // Most of the work of a new String is saved when nothing had to be escaped: the stored one is
    // returned.
    return escaped == text ? source : make_string(agent, escaped);
}

/// 22.2.6.13 get RegExp.prototype.source
ThrowOr<> source(Agent& agent, Value this_value, Arguments, Gc) {
    if (this_value.tag() == Tag::RegExp) return source_text(agent, this_value);
    if (this_value == agent.realm()[Intrinsic::RegExpPrototype]) return String("(?:)");
    return agent.throw_type_error(
        this_value.is_object() ? "Expected RegExp object or %RegExp.prototype% intrinsic object" : "not an object");
}

/// 22.2.6.17 RegExp.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error(display_text(agent, this_value) + " is not an object");
    // The object and both texts are held in Scoped because the reads below can run script and
    // allocate between their first and last use.
    const Scoped object(agent, Object(this_value));
    Scoped<String> pattern(agent, {}), letters(agent, {});
    if (object->tag() == Tag::RegExp) {
        // The record answers, whatever a script made of the properties.
        pattern = source_text(agent, *object);
        letters = flags_text(pattern_of(agent, *object).flags);
    } else {
        // For other objects the order can be observed: `source` is read and converted to a String
        // before `flags` is touched.
        pattern = TRY(ToString(agent, TRY(Get(agent, *object, "source", gc)), gc));
        letters = TRY(ToString(agent, TRY(Get(agent, *object, "flags", gc)), gc));
    }
    TextBuilder text;
    text.add("/");
    text.add(text_of(agent, *pattern));
    text.add("/");
    text.add(text_of(agent, *letters));
    return text.finish(agent);
}

/// 22.2.6.2 RegExp.prototype.exec ( string )
ThrowOr<> exec(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error(display_text(agent, this_value) + " is not an object");
    // Unlike `test`, this method insists on a real RegExp, because RegExpBuiltinExec works on the
    // record and not on properties.
    if (this_value.tag() != Tag::RegExp) return agent.throw_type_error("Expected this to be RegExp");
    const Scoped regexp(agent, Object(this_value));
    // The conversion can run script, so `regexp` is put in Scoped before it.
    const Scoped text(agent, TRY(ToString(agent, arguments[0], gc)));
    return RegExpBuiltinExec(agent, regexp, text, gc);
}

/// 22.2.6.16 RegExp.prototype.test ( S )
ThrowOr<> test(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("not an object");
    const Scoped regexp(agent, Object(this_value));
    const Scoped text(agent, TRY(ToString(agent, arguments[0], gc)));
    // No result Array is needed for a yes or no, so has_match is asked and not RegExpExec.
    return boolean(TRY(has_match(agent, regexp, text, gc)));
}

// The methods with symbols as names
template <ThrowOr<> (*method)(Agent&, Object, Value, Gc)>
ThrowOr<> with_string(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    // One template serves match, matchAll and search, which take a single argument; only the
    // wording of the error depends on which one it is.
    if (!this_value.is_object())
        return agent.throw_type_error(method == match_all_regexp ? "this is not an object" : "not an object");
    return method(agent, Object(this_value), arguments[0], gc);
}
// Has its own wrapper because replace_regexp takes a second argument, the replacement.
ThrowOr<> replace(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("this is not an object");
    return replace_regexp(agent, Object(this_value), arguments[0], arguments[1], gc);
}
// As with `replace`, a second argument, here the limit, keeps it out of with_string.
ThrowOr<> split(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("not an object");
    return split_regexp(agent, Object(this_value), arguments[0], arguments[1], gc);
}

// The number in a row is the `length` that scripts see on the function.
constexpr BuiltinProperty properties[] = {
    link("constructor", Intrinsic::RegExp),
    {"exec", 1, exec, Intrinsic::RegExpPrototypeExec},
    getter("dotAll", has_flag<regex::dot_all>),
    getter("flags", flags),
    getter("global", has_flag<regex::global>),
    getter("hasIndices", has_flag<regex::has_indices>),
    getter("ignoreCase", has_flag<regex::ignore_case>),
    getter("source", source),
    getter("sticky", has_flag<regex::sticky>),
    {"test", 1, test},
    {"toString", 0, to_string},
    getter("unicode", has_flag<regex::unicode>),
    getter("unicodeSets", has_flag<regex::unicode_sets>),
    {"[Symbol.match]", 1, with_string<match_regexp>},
    {"[Symbol.matchAll]", 1, with_string<match_all_regexp>},
    getter("multiline", has_flag<regex::multiline>),
    {"[Symbol.replace]", 2, replace},
    {"[Symbol.search]", 1, with_string<search_regexp>},
    {"[Symbol.split]", 2, split},
};

}

const BuiltinObject builtins::regexp_prototype{Intrinsic::RegExpPrototype, properties};

}
