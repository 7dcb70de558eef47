// Lists of words, as keyword and filter patterns have them, would be tried one by one at each position of a text. So
// alternatives that begin alike are joined: "else|end|if|export" becomes "e(?:lse|nd|xport)|if". Those that can match
// at the same position stay in their order.

#include <algorithm>
#include <map>

#include "support/regex/parser.h"
#include "support/utf.h"

namespace quillmere::regex {

namespace {

constexpr int deepest_sharing = 30;  // as "a|aa|aaa|..." has it; the compiler recurses

std::vector<Node> parts_of(Node alternative) {
    if (alternative.kind == Node::Kind::Sequence) return std::move(alternative.children);
    std::vector<Node> parts;
    parts.push_back(std::move(alternative));
    return parts;
}

Node sequence_of(std::vector<Node> parts) {
    if (parts.size() == 1) return std::move(parts[0]);
    return {.children = std::move(parts)};
}

bool is_same(const Node& one, const Node& other) {
    return one.kind == other.kind && one.character == other.character && one.index == other.index;
}

}

/// Whether a part is a character that two alternatives can share. The halves of pairs stay together.
bool Parser::can_be_shared(const Node& part) const {
    return part.kind == Node::Kind::Set ||
           (part.kind == Node::Kind::Character && (points_ || !utf::is_surrogate(part.character)));
}

Node Parser::any_of(std::vector<Node> alternatives, int depth) {
    if (contents_ && !backward_ && alternatives.size() > 1 && depth < deepest_sharing)
        alternatives = share_beginnings(std::move(alternatives), depth);
    Node disjunction = {.kind = Node::Kind::Alternatives};
    std::optional<CodePoints> characters;  // the last alternatives, as long as each is one character
    const auto add_characters = [&] {
        if (characters) disjunction.children.push_back(one_of(std::move(*characters)));
        characters.reset();
    };
    for (Node& alternative : alternatives) {
        if (alternative.kind == Node::Kind::Character || alternative.kind == Node::Kind::Set) {
            if (!characters) characters.emplace();
            characters->add(points_of(alternative));
        } else {
            add_characters();
            disjunction.children.push_back(std::move(alternative));
        }
    }
    add_characters();
    if (disjunction.children.size() > 1) return disjunction;
    return std::move(disjunction.children[0]);
}

std::vector<Node> Parser::share_beginnings(std::vector<Node> alternatives, int depth) {
    std::vector<Node> joined;
    std::vector<std::vector<std::vector<Node>>> groups;  // alternatives with the same first character
    std::map<std::pair<Node::Kind, std::uint32_t>, std::size_t> group_of;
    CodePoints firsts;
    const auto close = [&] {
        for (auto& group : groups) joined.push_back(join(std::move(group), depth));
        groups.clear(), group_of.clear(), firsts = {};
    };
    for (Node& alternative : alternatives) {
        std::vector<Node> parts = parts_of(std::move(alternative));
        if (parts.empty() || !can_be_shared(parts[0])) {  // it may match where any other does
            close();
            joined.push_back(sequence_of(std::move(parts)));
            continue;
        }
        const Node& first = parts[0];
        const std::pair key(first.kind, first.kind == Node::Kind::Set ? first.index : first.character);
        if (!group_of.contains(key)) {
            const CodePoints points = points_of(first);
            const auto is_taken = [&](Range range) { return firsts.contains_any(range.first, range.last); };
            if (std::ranges::any_of(points.ranges(), is_taken)) close();
            firsts.add(points);
            group_of[key] = groups.size();
            groups.emplace_back();
        }
        groups[group_of[key]].push_back(std::move(parts));
    }
    close();
    return joined;
}

/// One alternative in the place of several that begin with the same character.
Node Parser::join(std::vector<std::vector<Node>> group, int depth) {
    std::vector<Node>& first = group[0];
    if (group.size() == 1) return sequence_of(std::move(first));
    std::size_t shared = 1;
    const auto goes_on = [&](const std::vector<Node>& parts) {
        return shared < parts.size() && can_be_shared(parts[shared]) && is_same(parts[shared], first[shared]);
    };
    while (shared < first.size() && std::ranges::all_of(group, goes_on)) ++shared;

    std::vector<Node> rests;
    bool may_end = false;  // to end here once more would change nothing
    for (std::vector<Node>& parts : group) {
        std::vector<Node> rest(std::move_iterator(parts.begin() + shared), std::move_iterator(parts.end()));
        if (!rest.empty() || !std::exchange(may_end, true)) rests.push_back(sequence_of(std::move(rest)));
    }
    first.resize(shared);
    if (rests.size() > 1 || !may_end) first.push_back(any_of(std::move(rests), depth + 1));
    return sequence_of(std::move(first));
}

}
