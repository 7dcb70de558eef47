// 22.2.1 Patterns, with the extensions of B.1.2.

#include "support/regex/parser.h"

#include <algorithm>

#include "support/regex/folding.h"

namespace quillmere::regex {

namespace {

const Byte* bytes(std::string_view text) { return reinterpret_cast<const Byte*>(text.data()); }

/// Whether two groups can take part in one match: they do not stand in different alternatives of one disjunction.
bool can_meet(const auto& alternatives, const auto& others) {
    const auto [one, other] = std::ranges::mismatch(alternatives, others);
    return one == alternatives.end() || other == others.end() || one->first != other->first;
}

}

Parser::Parser(std::string_view pattern, Flags flags, bool contents)
    : start_(bytes(pattern)),
      end_(start_ + pattern.size()),
      at_(start_),
      flags_(flags),
      points_(flags & (unicode | unicode_sets)),
      contents_(contents) {}

void Parser::fail(std::string message, const Byte* where) {
    if (!error_) error_ = Error{std::move(message), static_cast<std::size_t>(where - start_)};
    at_ = end_;
}

std::expected<Tree, Error> Parser::parse() {
    count_groups();
    tree_.root = parse_disjunction();
    if (at_ != end_) fail("Unmatched ')'");
    for (const auto& [name, where, reference] : named_references_) {
        const auto found = places_of_names_.find(name);
        if (found == places_of_names_.end()) {
            fail("Invalid named capture referenced", where);
        } else {
            tree_.references[reference] = tree_.names[found->second].groups;
        }
    }
    if (error_) return std::unexpected(std::move(*error_));
    return std::move(tree_);
}

/// Counts the groups, and finds out whether one has a name: escapes before them depend on both.
void Parser::count_groups() {
    bool in_class = false;
    for (const Byte* at = at_; at != end_; ++at) {
        if (*at == '\\') {
            if (++at == end_) break;
        } else if (*at == '[') {
            in_class = true;
        } else if (*at == ']') {
            in_class = false;
        } else if (*at == '(' && !in_class) {
            const std::string_view inside(reinterpret_cast<const char*>(at) + 1,
                                          static_cast<std::size_t>(end_ - at) - 1);
            const bool named = inside.starts_with("?<") && !inside.starts_with("?<=") && !inside.starts_with("?<!");
            has_names_ |= named;
            all_groups_ += named || !inside.starts_with('?');
        }
    }
}

Node Parser::parse_disjunction() {
    if (++depth_ > deepest_nesting) {
        fail("Too many nested groups");
        return {};
    }
    std::vector<Node> alternatives;
    alternatives_.emplace_back(disjunctions_++, 0);
    do {
        Node alternative = parse_alternative();
        if (contents_) alternatives.push_back(std::move(alternative));
        ++alternatives_.back().second;
    } while (take('|'));
    alternatives_.pop_back();
    --depth_;
    return contents_ ? any_of(std::move(alternatives), 0) : Node();
}

Node Parser::parse_alternative() {
    Node sequence;
    while (at_ != end_ && !is('|') && !is(')')) {
        const std::uint32_t first_group = tree_.group_count;
        bool repeatable = true;
        Node term = parse_term(repeatable);
        add(repeatable ? parse_quantifier(std::move(term), first_group) : std::move(term), sequence);
    }
    if (sequence.children.size() == 1) return std::move(sequence.children[0]);
    return sequence;
}

Node Parser::parse_term(bool& repeatable) {
    const Byte* start = at_;
    switch (const char32_t character = next()) {
        case '^': repeatable = false; return simple(has(multiline) ? Node::Kind::LineStart : Node::Kind::TextStart);
        case '$': repeatable = false; return simple(has(multiline) ? Node::Kind::LineEnd : Node::Kind::TextEnd);
        case '(': return parse_group(repeatable);
        case '[': return parse_class();
        case '.': {
            CodePoints points;
            if (!has(dot_all)) points = {{'\n', '\n'}, {'\r', '\r'}, {0x2028, 0x2029}};
            return set(points.complement(last_character()));
        }
        case '\\':
            if (is('b') || is('B')) {
                repeatable = false;
                return simple(Node::Kind::WordBoundary, *at_++ == 'B');
            }
            return parse_atom_escape();
        case '*':
        case '+':
        case '?': fail("Nothing to repeat", start); return {};
        case '{': {
            std::uint32_t min, max;
            at_ = start;
            if (points_ || parse_braces(min, max)) fail("Nothing to repeat", start);
            if (at_ != end_) ++at_;
            return this->character('{');
        }
        case '}':
        case ']':
            if (points_) fail("Lone quantifier brackets", start);
            [[fallthrough]];
        default: return this->character(character);
    }
}

/// What follows "(".
Node Parser::parse_group(bool& repeatable) {
    const Byte* start = at_ - 1;
    const Flags flags = flags_;
    const bool backward = backward_;
    const std::uint32_t first_group = tree_.group_count;
    Node group;
    if (!take('?')) {
        group = {.kind = Node::Kind::Capture, .index = ++tree_.group_count};
    } else if (take('=') || take('!')) {
        group = {.kind = Node::Kind::Look, .negative = at_[-1] == '!'};
        backward_ = false;
        repeatable = !points_;
    } else if (take("<=") || take("<!")) {
        group = {.kind = Node::Kind::Look, .negative = at_[-1] == '!', .backward = true};
        backward_ = true;
        repeatable = false;
    } else if (take('<')) {
        group = {.kind = Node::Kind::Capture, .index = ++tree_.group_count};
        parse_group_name(group.index);
    } else {
        parse_modifiers();
    }
    Node inside = parse_disjunction();
    if (!take(')')) fail("Unterminated group", start);
    flags_ = flags;
    backward_ = backward;
    if (group.kind == Node::Kind::Sequence) return inside;
    add(std::move(inside), group);
    group.first_group = first_group + 1;
    group.last_group = tree_.group_count + 1;
    return group;
}

/// What follows "(?" up to ":", with the letters of `ims` to switch on and, behind "-", off.
void Parser::parse_modifiers() {
    Flags on = 0, off = 0;
    const auto letters = [&](Flags& flags) {
        for (; is('i') || is('m') || is('s'); ++at_) {
            const Flag flag = is('i') ? ignore_case : is('m') ? multiline : dot_all;
            if ((on | off) & flag) return fail("Repeated flag in group");
            flags |= flag;
        }
    };
    letters(on);
    const bool has_off = take('-');
    if (has_off) letters(off);
    if (!take(':') || (has_off && !on && !off)) fail("Invalid group");
    flags_ = (flags_ | on) & ~off;
}

void Parser::parse_group_name(std::uint32_t group) {
    const Byte* where = at_;
    const std::optional<std::string> name = parse_name();
    if (!name) return fail("Invalid capture group name", where);
    const auto& here = alternatives_of_group_[group] = alternatives_;
    const auto [known, added] = places_of_names_.try_emplace(*name, tree_.names.size());
    if (added) {
        tree_.names.push_back({*name, {group}});
        return;
    }
    std::vector<std::uint32_t>& groups = tree_.names[known->second].groups;
    for (const std::uint32_t other : groups) {
        if (can_meet(alternatives_of_group_[other], here)) return fail("Duplicate capture group name", where);
    }
    groups.push_back(group);
}

Node Parser::parse_quantifier(Node atom, std::uint32_t first_group) {
    Node repeat = {.kind = Node::Kind::Repeat, .max = unlimited};
    const Byte* start = at_;
    if (take('?')) {
        repeat.max = 1;
    } else if (take('+')) {
        repeat.min = 1;
    } else if (!take('*')) {
        if (!is('{')) return atom;
        if (!parse_braces(repeat.min, repeat.max)) {
            if (points_) fail("Incomplete quantifier", start);
            return atom;
        }
    }
    repeat.lazy = take('?');
    repeat.first_group = first_group + 1;
    repeat.last_group = tree_.group_count + 1;
    add(std::move(atom), repeat);
    return repeat;
}

/// Takes "{2}", "{2,}" or "{2,3}"; anything else stays where it is.
bool Parser::parse_braces(std::uint32_t& min, std::uint32_t& max) {
    const Byte* start = at_;
    const auto number = [&](std::uint32_t& value) {
        if (!is_digit()) return false;
        std::uint64_t digits = 0;
        for (; is_digit(); ++at_) digits = std::min<std::uint64_t>(digits * 10 + (*at_ - '0'), unlimited - 1);
        value = static_cast<std::uint32_t>(digits);
        return true;
    };
    ++at_;
    if (number(min)) {
        max = min;
        if (take(',') && !number(max)) max = unlimited;
        if (take('}')) {
            if (min > max) fail("Numbers out of order in {} quantifier", start);
            return true;
        }
    }
    at_ = start;
    return false;
}

Node Parser::character(char32_t character) {
    if (has(ignore_case) && contents_) {
        CodePoints equal = close_over({{character, character}}, points_);
        if (equal.ranges() != std::vector<Range>{{character, character}}) return set(std::move(equal));
    }
    return {.kind = Node::Kind::Character, .character = character};
}

Node Parser::set(CodePoints points) {
    if (!contents_) return {};
    const auto known = std::ranges::find(tree_.sets, points);
    const auto index = static_cast<std::uint32_t>(known - tree_.sets.begin());
    if (known == tree_.sets.end()) tree_.sets.push_back(std::move(points));
    return {.kind = Node::Kind::Set, .index = index};
}

CodePoints Parser::points_of(const Node& node) const {
    if (node.kind == Node::Kind::Set) return tree_.sets[node.index];
    return {{node.character, node.character}};
}

Node Parser::simple(Node::Kind kind, bool negative) {
    return {.kind = kind, .negative = negative, .ignore_case = has(ignore_case)};
}

}
