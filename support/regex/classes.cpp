// 22.2.1 CharacterClass, with the set notation of the flag v.

#include <algorithm>
#include <iterator>
#include <utility>

#include "support/regex/folding.h"
#include "support/regex/parser.h"

namespace quillmere::regex {

/// What follows "[".
Node Parser::parse_class() {
    const bool inverted = take('^');
    const Byte* start = at_;
    Contents contents = has(unicode_sets) ? parse_class_set() : parse_class_ranges();
    if (inverted && contents.may_have_strings) fail("Negated character class may contain strings", start);
    return matching(std::move(contents), inverted);
}

/// ClassRanges up to "]".
Parser::Contents Parser::parse_class_ranges() {
    const Byte* start = at_;
    Contents contents;
    while (!take(']')) {
        if (at_ == end_) {
            fail("Unterminated character class", start);
            break;
        }
        const Byte* atom = at_;
        const Contents first = parse_class_atom();
        if (!is('-') || is("-]") || rest().size() < 2) {
            contents.points.add(first.points);
            continue;
        }
        ++at_;
        const Contents last = parse_class_atom();
        if (first.character && last.character) {
            if (*first.character > *last.character)
                fail("Range out of order in character class", atom);
            else
                contents.points.add(*first.character, *last.character);
        } else {
            if (points_) fail("Invalid character class", atom);
            contents.points.add('-');
            contents.points.add(first.points);
            contents.points.add(last.points);
        }
    }
    return contents;
}

/// ClassAtom and, with the flag v, ClassSetCharacter or an escape.
Parser::Contents Parser::parse_class_atom() {
    if (!take('\\')) return single(next());
    if (take('b')) return single('\b');
    if (std::optional<Contents> escape = parse_class_escape()) return std::move(*escape);
    return single(parse_character_escape(true));
}

/// ClassSetExpression up to "]": a union with ranges, an intersection or a difference.
Parser::Contents Parser::parse_class_set() {
    const Byte* start = at_;
    if (++depth_ > deepest_nesting) fail("Too many nested classes");
    Contents contents;
    if (is("&&") || is("--")) fail("Invalid set operation in character class");
    if (!is(']') && at_ != end_) {
        contents = parse_class_operand();
        if (take("&&")) {
            do {
                if (is('&')) fail("Invalid set operation in character class");
                contents.keep(parse_class_operand());
            } while (take("&&"));
        } else if (take("--")) {
            do contents.remove(parse_class_operand());
            while (take("--"));
        } else {
            parse_class_range(contents);
            while (!is(']') && at_ != end_) {
                Contents operand = parse_class_operand();
                parse_class_range(operand);
                contents.add(std::move(operand));
            }
        }
    }
    if (at_ == end_)
        fail("Unterminated character class", start);
    else if (!take(']'))
        fail("Invalid set operation in character class");
    --depth_;
    return contents;
}

/// Makes the character in front of "-" the start of a range.
void Parser::parse_class_range(Contents& first) {
    if (!is('-') || is("--")) return;
    const Byte* start = at_++;
    const Contents last = at_ == end_ ? Contents() : parse_class_operand();
    if (!first.character || !last.character) return fail("Invalid character class", start);
    if (*first.character > *last.character) return fail("Range out of order in character class", start);
    first = of_points({{*first.character, *last.character}});
}

Parser::Contents Parser::parse_class_operand() {
    if (take('[')) {
        const Byte* start = at_;
        const bool inverted = take('^');
        Contents contents = parse_class_set();
        if (inverted && contents.may_have_strings) fail("Negated character class may contain strings", start);
        if (inverted) contents.points = complement(contents.points);
        contents.character = std::nullopt;
        return contents;
    }
    if (take("\\q{")) return parse_class_strings();
    return parse_class_set_character();
}

/// ClassSetCharacter, or a backslash and what it stands for.
Parser::Contents Parser::parse_class_set_character() {
    if (is('\\') || at_ == end_) return at_ == end_ ? Contents() : parse_class_atom();
    const char character = static_cast<char>(*at_);
    if (std::string_view("()[]{}/-|").contains(character)) fail("Invalid character in character class");
    if (std::string_view("&!#$%*+,.:;<=>?@^`~").contains(character) && rest().size() > 1 && rest()[1] == character) {
        fail("Invalid set operation in character class");
    }
    return at_ == end_ ? Contents() : single(next());
}

/// ClassStringDisjunctionContents, behind "\q{".
Parser::Contents Parser::parse_class_strings() {
    const Byte* start = at_;
    Contents contents;
    do {
        std::u32string string;
        while (at_ != end_ && !is('|') && !is('}')) {
            const Contents character = parse_class_set_character();
            if (!character.character)
                fail("Invalid escape", start);
            else
                string += folds() ? Canonicalize(*character.character, true) : *character.character;
        }
        if (string.size() == 1) {
            contents.points.add(string[0]);
        } else {
            contents.may_have_strings = true;
            contents.strings.push_back(std::move(string));
        }
    } while (take('|'));
    if (!take('}')) fail("Invalid escape", start);
    std::ranges::sort(contents.strings);
    const auto repeated = std::ranges::unique(contents.strings);
    contents.strings.erase(repeated.begin(), repeated.end());
    return contents;
}

void Parser::Contents::add(Contents other) {
    points.add(other.points);
    std::vector<std::u32string> all;
    std::ranges::set_union(strings, other.strings, std::back_inserter(all));
    strings = std::move(all);
    may_have_strings |= other.may_have_strings;
    character = std::nullopt;
}

void Parser::Contents::keep(const Contents& other) {
    points = points.intersection(other.points);
    std::vector<std::u32string> common;
    std::ranges::set_intersection(strings, other.strings, std::back_inserter(common));
    strings = std::move(common);
    may_have_strings &= other.may_have_strings;
    character = std::nullopt;
}

void Parser::Contents::remove(const Contents& other) {
    points = points.without(other.points);
    std::vector<std::u32string> rest;
    std::ranges::set_difference(strings, other.strings, std::back_inserter(rest));
    strings = std::move(rest);
    character = std::nullopt;
}

Parser::Contents Parser::single(char32_t character) {
    Contents contents = of_points({{character, character}});
    contents.character = character;
    return contents;
}

Parser::Contents Parser::of_points(CodePoints points) {
    return {.points = folds() ? simple_case_folding(points) : std::move(points)};
}

/// 22.2.2.9.5 CharacterComplement ( rer, S )
CodePoints Parser::complement(const CodePoints& points) {
    const CodePoints others = points.complement(last_character());
    return folds() ? others.intersection(folded_points()) : others;
}

/// Matches one member of a class.
Node Parser::matching(Contents contents, bool inverted) {
    CodePoints points = std::move(contents.points);
    if (inverted && has(unicode_sets)) points = complement(points);
    if (has(ignore_case) && contents_) points = close_over(std::move(points), points_);
    if (inverted && !has(unicode_sets)) points = complement(points);
    if (contents.strings.empty()) return one_of(std::move(points));

    // Longer strings come first, the empty one last.
    std::vector<std::u32string_view> strings;
    for (std::u32string& string : contents.strings) {
        if (backward_) std::ranges::reverse(string);
        if (!string.empty()) strings.push_back(string);
    }
    Node alternatives = {.kind = Node::Kind::Alternatives};
    if (!strings.empty()) alternatives.children.push_back(any_of(strings, 0));
    alternatives.children.push_back(one_of(std::move(points)));
    if (strings.size() < contents.strings.size()) alternatives.children.emplace_back();
    return alternatives;
}

Node Parser::one_of(CodePoints points) {
    if (points.ranges().size() == 1 && points.ranges()[0].first == points.ranges()[0].last) {
        return {.kind = Node::Kind::Character, .character = points.ranges()[0].first};
    }
    return set(std::move(points));
}

/// Matches one of the strings, a longer one before its beginnings: the characters that continue alike are one branch.
/// In a look-behind the strings are reversed.
Node Parser::any_of(const std::vector<std::u32string_view>& strings, int depth) {
    Node sequence;
    if (depth > deepest_nesting) {
        fail("Too many strings in character class");
        return sequence;
    }
    if (strings.size() == 1) {
        for (const char32_t member : strings[0]) sequence.children.push_back(character(member));
        if (backward_) std::ranges::reverse(sequence.children);
        return sequence;
    }
    std::map<char32_t, std::vector<std::u32string_view>> endings;
    for (const std::u32string_view string : strings) {
        if (!string.empty()) endings[string[0]].push_back(string.substr(1));
    }
    std::map<std::vector<std::u32string_view>, CodePoints> branches;
    for (auto& [first, rest] : endings) branches[std::move(rest)].add(first);

    Node alternatives = {.kind = Node::Kind::Alternatives};
    for (const auto& [rest, first] : branches) {
        Node branch;
        branch.children.push_back(one_of(has(ignore_case) ? close_over(first, true) : first));
        branch.children.push_back(any_of(rest, depth + 1));
        if (backward_) std::ranges::reverse(branch.children);
        alternatives.children.push_back(std::move(branch));
    }
    if (std::ranges::any_of(strings, &std::u32string_view::empty)) alternatives.children.emplace_back();
    if (alternatives.children.size() > 1) return alternatives;
    return std::move(alternatives.children[0]);
}

}
