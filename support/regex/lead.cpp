// What a pattern and its parts can start with.

#include <algorithm>

#include "support/regex/generator.h"
#include "support/utf.h"

namespace quillmere::regex {

namespace {

constexpr std::size_t longest_row = 8;

/// Whether a match of the node must begin with a node of that kind.
bool starts_with(const Node& node, Node::Kind kind) {
    switch (node.kind) {
        case Node::Kind::Sequence: return !node.children.empty() && starts_with(node.children[0], kind);
        case Node::Kind::Capture: return starts_with(node.children[0], kind);
        case Node::Kind::Alternatives:
            return std::ranges::all_of(node.children, [&](const Node& child) { return starts_with(child, kind); });
        default: return node.kind == kind;
    }
}

}

/// Finds what the generator needs to know of the node and all nodes in it.
void Generator::prepare(Node& node, std::uint32_t loops_around) {
    deepest_loop_ = std::max(deepest_loop_, loops_around);
    for (Node& child : node.children) prepare(child, loops_around + (node.kind == Node::Kind::Repeat));
    if (node.kind == Node::Kind::Sequence) flatten(node);
    node.lead = lead_of(node);
    node.size = size_of(node);
    node.has_groups = node.kind == Node::Kind::Capture || std::ranges::any_of(node.children, &Node::has_groups);
    const bool may_pass_groups =
        node.kind == Node::Kind::Alternatives || (node.kind == Node::Kind::Repeat && !node.min);
    node.sets_all_groups =
        !(node.has_groups && may_pass_groups) && std::ranges::all_of(node.children, &Node::sets_all_groups);
}

/// Takes the children of inner sequences, and joins surrogates to the character of four bytes that texts have.
void Generator::flatten(Node& sequence) const {
    const auto joins = [&](const Node& lead, const Node& trail) {
        return !code_->points && lead.kind == Node::Kind::Character && trail.kind == Node::Kind::Character &&
               utf::is_lead_surrogate(lead.character) && utf::is_trail_surrogate(trail.character);
    };
    std::vector<Node> children;
    const auto append = [&](Node& child) {
        if (!children.empty() && joins(children.back(), child)) {
            children.back().character = utf::join_surrogates(children.back().character, child.character);
            children.back().lead = lead_of(children.back());
        } else {
            children.push_back(std::move(child));
        }
    };
    for (Node& child : sequence.children) {
        if (child.kind != Node::Kind::Sequence)
            append(child);
        else
            std::ranges::for_each(child.children, append);
    }
    sequence.children = std::move(children);
}

Lead Generator::lead_of(const Node& node) const {
    Lead lead = {.passed = everything};
    switch (node.kind) {
        case Node::Kind::Character:
            if (node.character < 0x80) return {.consumed = Next().set(node.character)};
            [[fallthrough]];
        case Node::Kind::Set: return {.consumed = bytes_of(characters_of(node))};
        case Node::Kind::Sequence:
            for (const Node& child : node.children) {
                lead.consumed |= lead.passed & child.lead.consumed;
                lead.passed &= child.lead.passed;
            }
            return lead;
        case Node::Kind::Alternatives:
            lead = {};
            for (const Node& child : node.children) {
                lead.consumed |= child.lead.consumed;
                lead.passed |= child.lead.passed;
            }
            return lead;
        case Node::Kind::Capture: return node.children[0].lead;
        case Node::Kind::Repeat: {
            if (node.max == 0) return lead;
            lead = node.children[0].lead;
            if (node.min == 0) lead.passed = everything;
            return lead;
        }
        case Node::Kind::Look:
            if (!node.backward && !node.negative) lead.passed = node.children[0].lead.before(everything);
            return lead;
        case Node::Kind::BackReference: return {everything, everything};
        case Node::Kind::TextEnd:
            lead.passed = Next();
            lead.passed.set(text_end);
            return lead;
        case Node::Kind::LineEnd:
            lead.passed = bytes_of({{'\n', '\n'}, {'\r', '\r'}, {0x2028, 0x2029}});
            lead.passed.set(text_end);
            return lead;
        case Node::Kind::TextStart:
        case Node::Kind::LineStart:
        case Node::Kind::WordBoundary: return lead;
    }
    return lead;
}

/// About the number of instructions.
std::uint32_t Generator::size_of(const Node& node) const {
    std::uint64_t size = 1;
    for (const Node& child : node.children) size += child.size + (node.kind == Node::Kind::Alternatives ? 2 : 0);
    if (node.kind == Node::Kind::Repeat) {
        size = is_one_character(node.children[0]) ? 2
               : is_unrolled(node)                ? copies_of(node) * (node.children[0].size + 2)
                                                  : size + 6;
    }
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(size, 1'000'000'000));
}

/// How the matcher goes over text with characters of the set: byte by byte where whole characters are members.
Table Generator::table_of(const CodePoints& points) const {
    Table table = {};
    for (const auto [first, last] : points.ranges()) {
        if (first >= 0x80) break;
        std::fill(table.begin() + first, table.begin() + std::min<char32_t>(last, 0x7F) + 1, member);
    }
    if (!code_->points && !points.contains_any(0x80, 0x10FFFF)) return table;
    // Between the halves of a pair stands a continuation byte: there the second half is the character.
    const bool bytewise = code_->points || points.contains_all(0xDC00, 0xDFFF);
    const auto describe = [&](unsigned byte, char32_t first, char32_t last) {
        table[byte] = bytewise && points.contains_all(first, last) ? member
                      : points.contains_any(first, last)           ? some_members
                                                                   : 0;
    };
    describe(0x80, 0xDC00, 0xDFFF);
    std::fill(table.begin() + 0x81, table.begin() + 0xC0, table[0x80]);
    for (unsigned byte = 0xC2; byte < 0xE0; ++byte) describe(byte, (byte & 31) << 6, (byte & 31) << 6 | 63);
    describe(0xE0, 0x800, 0xFFF);
    for (unsigned byte = 0xE1; byte < 0xF0; ++byte) describe(byte, (byte & 15) << 12, (byte & 15) << 12 | 0xFFF);
    for (unsigned byte = 0xF0; byte < 0xF5; ++byte) {
        const char32_t first = std::max((byte & 7) << 18, 0x10000u),
                       last = std::min((byte & 7) << 18 | 0x3FFFF, 0x10FFFFu);
        code_->points ? describe(byte, first, last) : describe(byte, 0xD800, 0xDBFF);
    }
    if (code_->points) std::fill(table.begin() + 0x80, table.begin() + 0xC0, member);
    return table;
}

Next Generator::bytes_of(const CodePoints& points) const {
    const Table table = table_of(points);
    Next bytes;
    for (unsigned byte = 0; byte < 256; ++byte) {
        bytes[byte] = table[byte] && !(code_->points && is_continuation(static_cast<Byte>(byte)));
    }
    return bytes;
}

bool Generator::is_one_character(const Node& node) const {
    return node.kind == Node::Kind::Set ||
           (node.kind == Node::Kind::Character && (code_->points || node.character <= 0xFFFF));
}

CodePoints Generator::characters_of(const Node& node) const {
    if (node.kind == Node::Kind::Set) return tree_.sets[node.index];
    if (!is_one_character(node)) return {{0xD800, 0xDBFF}};  // a pair, of which the first half is wanted
    return {{node.character, node.character}};
}

/// Finds the longest row of characters that each match of the node holds.
void Generator::find_needle(const Node& node) {
    std::string text;
    for (const Node& part : node.children) {
        if (part.kind == Node::Kind::Sequence || part.kind == Node::Kind::Capture) find_needle(part);
        const bool is_text =
            part.kind == Node::Kind::Character && (code_->points || !utf::is_surrogate(part.character));
        is_text ? utf::append(text, part.character) : text.clear();
        if (text.size() > code_->needle.size()) code_->needle = text;
    }
}

Generator::Row Generator::row_of(const Node& node) const {
    Row row;
    switch (node.kind) {
        case Node::Kind::Character:
        case Node::Kind::Set: return {{node.lead.consumed}, (node.lead.consumed >> 0x80).none()};
        case Node::Kind::Sequence:
            for (const Node& child : node.children) {
                if (!row.is_whole || row.places.size() >= longest_row) break;
                const Row next = row_of(child);
                row.places.insert(row.places.end(), next.places.begin(), next.places.end());
                row.is_whole = next.is_whole;
            }
            return row;
        case Node::Kind::Alternatives:
            row = row_of(node.children[0]);
            for (const Node& child : std::span(node.children).subspan(1)) {
                const Row other = row_of(child);
                row.is_whole &= other.is_whole && other.places.size() == row.places.size();
                row.places.resize(std::min(row.places.size(), other.places.size()));
                for (std::size_t i = 0; i < row.places.size(); ++i) row.places[i] |= other.places[i];
            }
            return row;
        case Node::Kind::Capture: return row_of(node.children[0]);
        case Node::Kind::Repeat:
        case Node::Kind::BackReference: row.is_whole = false; return row;
        default: return row;  // takes nothing
    }
}

void Generator::find_start() {
    const Node& root = tree_.root;
    Next start = root.lead.before(everything);
    if (code_->points) {
        for (unsigned byte = 0x80; byte < 0xC0; ++byte) start.reset(byte);
    }
    code_->start_bytes = ByteFinder(start);
    code_->starts_at_end = start[text_end];
    if (starts_with(root, Node::Kind::TextStart)) code_->start = Code::Start::AtText;
    if (starts_with(root, Node::Kind::LineStart)) code_->start = Code::Start::AtLine;

    std::uint32_t at = 0;
    const std::vector<Instruction>& instructions = code_->instructions;
    while (instructions[at].op == Op::Save) ++at;
    const Op op = instructions[at].op;
    if (tree_.references.empty() && (op == Op::Take || op == Op::Greedy || op == Op::Lazy))
        code_->first_loop_at = at + 1;
    for (; instructions[at].op == Op::Byte || instructions[at].op == Op::Text; ++at) {
        if (instructions[at].op == Op::Byte)
            code_->prefix += static_cast<char>(instructions[at].count);
        else
            code_->prefix.append(reinterpret_cast<const char*>(&instructions[at].text), instructions[at].count);
    }
    if (code_->start == Code::Start::Anywhere && code_->prefix.size() <= 1) {
        const Row row = row_of(root);
        if (row.places.size() > 1) code_->start_row = {row.places.begin(), row.places.end()};
    }
    const bool is_row = root.kind == Node::Kind::Sequence || root.kind == Node::Kind::Capture;
    if (is_row && code_->prefix.empty() && code_->start != Code::Start::AtText) find_needle(root);
}

}
