/*
 * Parses the pattern of a component into a list of parts and writes such a list back as a regular
 * expression or as a canonical pattern. A part is fixed text or one group with its name, prefix,
 * suffix and modifier. Literal text passes the canonicalizer while parsing, so both writers work
 * on canonical text and have just to escape it. The braces and backslashes that to_pattern adds
 * keep neighbouring parts from merging when its text is parsed again.
 */
#include "support/url/pattern_parts.h"

#include <algorithm>
#include <utility>

#include "support/ascii.h"
#include "support/url/pattern_tokens.h"

namespace quillmere {

namespace {

std::string escape(std::string_view text, std::string_view special) {
    std::string escaped;
    // Works on bytes: the special characters are ASCII, so no byte within a longer UTF-8 character
    // can equal one.
    for (const char byte : text) {
        if (special.find(byte) != special.npos) escaped += '\\';
        escaped += byte;
    }
    return escaped;
}

std::string escape_regexp(std::string_view text) { return escape(text, ".+*?^${}()[]|/\\"); }

/// Any text up to the next delimiter.
std::string segment_wildcard(PatternSyntax syntax) { return "[^" + escape_regexp(syntax.delimiter) + "]+?"; }

// Walks the tokens by a bare pointer without a limit, so the list has to end with an End token and
// outlive the parser. Literal text gathers in text_ until a group or the end closes it; the first
// error stops the run.
class PartParser {
public:
    PartParser(const std::vector<PatternToken>& tokens, PatternSyntax syntax, Canonicalize canonicalize)
        : token_(tokens.data()), syntax_(syntax), canonicalize_(canonicalize) {}

    bool run() {
        for (;;) {
            const PatternToken* const character = take(PatternToken::Char);
            const PatternToken* const name = take(PatternToken::Name);
            const PatternToken* const matcher = take_matcher(name);
            if (name != nullptr || matcher != nullptr) {
                // With the syntax prefix "/" the pattern "/a/:id" gives the text "/a" and a group
                // with prefix "/", as the second slash stands right before the name. Another
                // character there, as in "a:id", goes to the text before the group.
                std::string_view prefix = character != nullptr ? character->value : std::string_view();
                if (prefix != syntax_.prefix) text_ += std::exchange(prefix, {});
                if (!finish_text() || !add(prefix, name, matcher, "", take_modifier())) return false;
            } else if (character != nullptr) {
                text_ += character->value;
            } else if (const PatternToken* const escaped = take(PatternToken::EscapedChar)) {
                text_ += escaped->value;
            } else if (take(PatternToken::Open) != nullptr) {
                if (!parse_group()) return false;
            } else {
                // Any other token is an error here, like a modifier behind plain text in "a+".
                return finish_text() && require(PatternToken::End);
            }
        }
    }

    std::vector<PatternPart> parts;
    std::string error;

private:
    const PatternToken* take(PatternToken::Type type) { return token_->type == type ? token_++ : nullptr; }
    const PatternToken* take_matcher(const PatternToken* name) {
        const PatternToken* const regexp = take(PatternToken::Regexp);
        // Behind a name the asterisk is left for take_modifier: ":id*" repeats a segment, a lone
        // "*" is a wildcard.
        return regexp != nullptr || name != nullptr ? regexp : take(PatternToken::Asterisk);
    }
    std::string_view take_modifier() {
        const PatternToken* modifier = take(PatternToken::OtherModifier);
        if (modifier == nullptr) modifier = take(PatternToken::Asterisk);
        return modifier != nullptr ? modifier->value : std::string_view();
    }
    std::string take_text() {
        std::string text;
        while (token_->type == PatternToken::Char || token_->type == PatternToken::EscapedChar) text += token_++->value;
        return text;
    }
    bool require(PatternToken::Type type) {
        if (take(type) != nullptr) return true;
        error.append("parser error: expected token ").append(name_of(type)).append(", found '");
        error.append(token_->value).append("' of type ").append(name_of(token_->type));
        return false;
    }

    bool parse_group() {
        const std::string prefix = take_text();
        const PatternToken* const name = take(PatternToken::Name);
        const PatternToken* const matcher = take_matcher(name);
        const std::string suffix = take_text();
        if (!require(PatternToken::Close)) return false;
        const std::string_view modifier = take_modifier();
        // Braces around mere text have no effect without a modifier: "a{b}c" becomes the one text
        // "abc". The suffix is empty then, as the first take_text has taken the whole text.
        if (name == nullptr && matcher == nullptr && modifier.empty()) return text_ += prefix, true;
        return finish_text() && add(prefix, name, matcher, suffix, modifier);
    }

    bool canonicalize(std::string& result, std::string_view text) {
        if (!text.empty()) error = canonicalize_(result, text);
        return error.empty();
    }

    /// Makes a part of the fixed text that has gathered so far.
    bool finish_text() {
        if (text_.empty()) return true;
        // The exchanged string lives until add returns, which keeps the view of it valid.
        return add(std::exchange(text_, {}), nullptr, nullptr, "", "");
    }

    bool add(std::string_view prefix, const PatternToken* name, const PatternToken* matcher, std::string_view suffix,
             std::string_view modifier) {
        PatternPart part;
        part.modifier = modifier;
        if (name == nullptr && matcher == nullptr) {
            // Braces with nothing inside, as in "{}?", leave no part.
            if (prefix.empty()) return true;
            if (!canonicalize(part.value, prefix)) return false;
            return parts.push_back(std::move(part)), true;
        }
        const std::string segment = segment_wildcard(syntax_);
        const std::string_view regexp = matcher == nullptr                        ? segment
                                        : matcher->type == PatternToken::Asterisk ? ".*"
                                                                                  : matcher->value;
        // A written-out regexp that equals a wildcard becomes that wildcard, so "(.*)" and "*" are
        // the same part.
        if (regexp == segment) {
            part.type = PatternPart::SegmentWildcard;
        } else if (regexp == ".*") {
            part.type = PatternPart::FullWildcard;
        } else {
            part.type = PatternPart::Regexp;
            part.value = regexp;
        }
        part.name = name != nullptr ? std::string(name->value) : std::to_string(next_number_++);
        if (std::ranges::find(parts, part.name, &PatternPart::name) != parts.end()) {
            return error = "parser error:  pattern contains duplicate name " + part.name, false;
        }
        if (!canonicalize(part.prefix, prefix) || !canonicalize(part.suffix, suffix)) return false;
        return parts.push_back(std::move(part)), true;
    }

    const PatternToken* token_;
    PatternSyntax syntax_;
    Canonicalize canonicalize_;
    std::string text_;
    int next_number_ = 0;
};

/// Whether the part must stand in braces, so that it keeps its meaning between its neighbours.
bool needs_braces(const PatternPart& part, const PatternPart* previous, const PatternPart* next, PatternSyntax syntax) {
    // A suffix, or a prefix other than the syntax's own, can only be written in braces.
    if (!part.suffix.empty() || (!part.prefix.empty() && part.prefix != syntax.prefix)) return true;
    // Without braces ":a" would swallow its neighbour: the text "b" would make the name "ab", and
    // "(b)" would become the regexp of a. So these are written "{:a}b" and "{:a}(b)".
    if (!is_digit(part.name[0]) && part.type == PatternPart::SegmentWildcard && part.modifier.empty() &&
        next != nullptr && next->prefix.empty() && next->suffix.empty()) {
        const bool joins = next->type == PatternPart::FixedText ? starts_with_name_character(next->value, false)
                                                                : is_digit(next->name[0]);
        if (joins) return true;
    }
    // A group right behind "/" would take the slash as its prefix, so "/{:a}" keeps its braces.
    // The syntax prefix is tested for being empty because every text ends with an empty one.
    return part.prefix.empty() && previous != nullptr && previous->type == PatternPart::FixedText &&
           !syntax.prefix.empty() && previous->value.ends_with(syntax.prefix);
}

}

std::expected<std::vector<PatternPart>, std::string> parse_pattern(std::string_view pattern, PatternSyntax syntax,
                                                                   Canonicalize canonicalize) {
    const auto tokens = tokenize_pattern(pattern, false);
    if (!tokens) return std::unexpected(tokens.error());
    PartParser parser(*tokens, syntax, canonicalize);
    if (!parser.run()) return std::unexpected(std::move(parser.error));
    return std::move(parser.parts);
}

std::string to_regexp(const std::vector<PatternPart>& parts, PatternSyntax syntax) {
    // The anchors make the program fit whole values, not a piece within one.
    std::string result = "^";
    for (const PatternPart& part : parts) {
        if (part.type == PatternPart::FixedText) {
            const std::string text = escape_regexp(part.value);
            // "{b}?" becomes "(?:b)?", which does not capture and so leaves the group numbers
            // alone.
            result += part.modifier.empty() ? text : "(?:" + text + ")" + part.modifier;
            continue;
        }
        const std::string regexp = part.type == PatternPart::SegmentWildcard ? segment_wildcard(syntax)
                                   : part.type == PatternPart::FullWildcard  ? ".*"
                                                                             : part.value;
        const std::string prefix = escape_regexp(part.prefix), suffix = escape_regexp(part.suffix);
        // For "/:a+" the result is "(?:\/((?:[^\/]+?)(?:\/(?:[^\/]+?))*))", so "/b/c" captures
        // "b/c" as a whole. Without prefix and suffix the repetition stands inside the capture,
        // which would otherwise hold just the last round.
        const bool repeats = part.modifier == "*" || part.modifier == "+";
        if (prefix.empty() && suffix.empty()) {
            result += repeats ? "((?:" + regexp + ")" + part.modifier + ")" : "(" + regexp + ")" + part.modifier;
        } else if (!repeats) {
            result += "(?:" + prefix + "(" + regexp + ")" + suffix + ")" + part.modifier;
        } else {
            // Prefix and suffix stand between the repetitions, but not around the captured text.
            result += "(?:" + prefix + "((?:" + regexp + ")(?:" + suffix + prefix + "(?:" + regexp + "))*)" + suffix +
                      (part.modifier == "*" ? ")?" : ")");
        }
    }
    return result + "$";
}

std::string to_pattern(const std::vector<PatternPart>& parts, PatternSyntax syntax) {
    std::string result;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const PatternPart& part = parts[i];
        if (part.type == PatternPart::FixedText) {
            const std::string text = escape_pattern(part.value);
            result += part.modifier.empty() ? text : "{" + text + "}" + part.modifier;
            continue;
        }
        const PatternPart* const previous = i > 0 ? &parts[i - 1] : nullptr;
        const bool has_name = !is_digit(part.name[0]);
        const bool braces = needs_braces(part, previous, i + 1 < parts.size() ? &parts[i + 1] : nullptr, syntax);
        if (braces) result += '{';
        result += escape_pattern(part.prefix);
        if (has_name) result += ":" + part.name;
        if (part.type == PatternPart::Regexp) {
            result += "(" + part.value + ")";
        } else if (part.type == PatternPart::FullWildcard) {
            // Behind another group an asterisk would be that group's modifier.
            const bool alone = previous == nullptr || previous->type == PatternPart::FixedText ||
                               !previous->modifier.empty() || braces || !part.prefix.empty();
            // So ":a{*}" is written "{:a}(.*)", since "{:a}*" would repeat a.
            result += !has_name && alone ? "*" : "(.*)";
        } else if (!has_name) {
            // An unnamed segment has no short form; add recognizes the written regexp and makes it
            // a segment wildcard again.
            result += "(" + segment_wildcard(syntax) + ")";
        } else if (starts_with_name_character(part.suffix, false)) {
            // The backslash ends the name: without it "{:a\b}" would read back as a group named
            // ab.
            result += '\\';
        }
        result += escape_pattern(part.suffix);
        if (braces) result += '}';
        result += part.modifier;
    }
    return result;
}

std::string escape_pattern(std::string_view text) { return escape(text, "+*?:{}()\\"); }

}
