#include "support/regex/generator.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "support/utf.h"

namespace quillmere::regex {

namespace {

/// Whether the node is a character or an ASCII letter in either case, which text instructions can compare.
bool is_text(const Node& node, const Tree& tree, bool points) {
    if (node.kind == Node::Kind::Character) return points || !utf::is_surrogate(node.character);
    if (node.kind != Node::Kind::Set) return false;
    const std::vector<Range>& ranges = tree.sets[node.index].ranges();
    return ranges.size() == 2 && ranges[0].first >= 'A' && ranges[0].last <= 'Z' && ranges[0].first == ranges[0].last &&
           ranges[1] == Range{ranges[0].first + 32, ranges[0].first + 32};
}

}

std::shared_ptr<const Code> generate(Tree tree, Flags flags) { return Generator(std::move(tree), flags).generate(); }

Generator::Generator(Tree tree, Flags flags) : tree_(std::move(tree)), code_(std::make_shared<Code>()) {
    code_->points = flags & (unicode | unicode_sets);
    code_->captures = tree_.group_count + 1;
    code_->sets.emplace_back();
    sets_[{}] = 0;
    Table all;
    all.fill(can_continue | can_jump);
    table(all);
    marks_ = tree_.references.empty();  // what a back-reference matches depends on the way that led to it
}

std::shared_ptr<const Code> Generator::generate() {
    prepare(tree_.root, 0);
    loop_registers_ = 2 * code_->captures;
    code_->registers = loop_registers_ + deepest_loop_;
    emit(tree_.root, everything);
    add({Op::Match});
    if (too_large_) return nullptr;
    find_start();
    code_->references = std::move(tree_.references);
    code_->names = std::move(tree_.names);
    return std::move(code_);
}

void Generator::emit(const Node& node, const Next& following) {
    switch (node.kind) {
        case Node::Kind::Sequence: return emit_sequence(node, following);
        case Node::Kind::Alternatives: return emit_alternatives(node, following);
        case Node::Kind::Character:
        case Node::Kind::Set: emit_text({&node, 1}); return;
        case Node::Kind::Capture:
            add({.op = Op::Save, .operand = 2 * node.index + backward_});
            emit(node.children[0], following);
            add({.op = Op::Save, .operand = 2 * node.index + !backward_});
            return;
        case Node::Kind::Repeat: return emit_repeat(node, following);
        case Node::Kind::Look: return emit_look(node);
        case Node::Kind::BackReference:
            add({.op = backward_ ? Op::BackReferenceBefore : Op::BackReference,
                 .count = node.ignore_case,
                 .operand = node.index});
            return;
        case Node::Kind::TextStart: add({Op::TextStart}); return;
        case Node::Kind::TextEnd: add({Op::TextEnd}); return;
        case Node::Kind::LineStart: add({Op::LineStart}); return;
        case Node::Kind::LineEnd: add({Op::LineEnd}); return;
        case Node::Kind::WordBoundary:
            add({.op = Op::WordBoundary, .count = node.negative, .operand = node.ignore_case && code_->points});
            return;
    }
}

void Generator::emit_sequence(const Node& node, const Next& following) {
    const std::span<const Node> children = node.children;
    if (backward_) {
        for (std::size_t left = children.size(); left > 0;) {
            if (const std::size_t taken = emit_text(children.first(left)))
                left -= taken;
            else
                emit(children[--left], everything);
        }
        return;
    }
    std::vector<Next> ends(children.size(), following);  // what can stand where each child ends
    for (std::size_t i = children.size(); i-- > 1;) ends[i - 1] = children[i].lead.before(ends[i]);
    for (std::size_t i = 0; i < children.size();) {
        if (const std::size_t taken = emit_text(children.subspan(i)))
            i += taken;
        else
            emit(children[i], ends[i]), ++i;
    }
}

/// Emits the characters that the nodes begin or, in a look-behind, end with. Returns their number.
std::size_t Generator::emit_text(std::span<const Node> nodes) {
    const auto node = [&](std::size_t i) -> const Node& { return backward_ ? nodes[nodes.size() - 1 - i] : nodes[i]; };
    std::size_t length = 0;
    while (length < nodes.size() && is_text(node(length), tree_, code_->points)) ++length;
    if (length <= 1) {
        const Node& first = node(0);
        const bool is_character = first.kind == Node::Kind::Character || first.kind == Node::Kind::Set;
        if (length == 0 && !is_character) return 0;
        if (first.kind == Node::Kind::Set || length == 0)
            return add_set({backward_ ? Op::SetBefore : Op::Set}, first), 1;
    }
    std::string text, mask;
    for (const Node& letter : backward_ ? nodes.last(length) : nodes.first(length)) {
        const bool either_case = letter.kind == Node::Kind::Set;
        utf::append(text, either_case ? tree_.sets[letter.index].ranges()[1].first : letter.character);
        mask.resize(text.size(), either_case ? 32 : 0);
    }
    add_bytes(text, mask);
    return length;
}

void Generator::add_bytes(std::string_view bytes, std::string_view mask) {
    while (!bytes.empty()) {
        const std::size_t count = std::min<std::size_t>(bytes.size(), 8), from = backward_ ? bytes.size() - count : 0;
        Instruction text = {.op = Op::Text, .count = static_cast<std::uint8_t>(count)};
        std::uint64_t bits = 0;
        std::memcpy(&text.text, bytes.data() + from, count);
        std::memcpy(&bits, mask.data() + from, count);
        if (bits || backward_) {
            text.op = backward_ ? Op::TextBefore : Op::FoldedText;
            text.operand = static_cast<std::uint32_t>(code_->masks.size());
            code_->masks.push_back(bits);
        } else if (count == 1) {
            text = {.op = Op::Byte, .count = static_cast<std::uint8_t>(bytes[0])};
        }
        add(text);
        bytes = backward_ ? bytes.substr(0, from) : bytes.substr(count);
        mask = backward_ ? mask.substr(0, from) : mask.substr(count);
    }
}

void Generator::emit_alternatives(const Node& node, const Next& following) {
    std::vector<Next> rest(node.children.size());  // what the alternatives from each on can start with
    for (std::size_t i = rest.size(); i-- > 0;) {
        rest[i] = node.children[i].lead.before(following);
        if (i + 1 < rest.size()) rest[i] |= rest[i + 1];
    }
    std::vector<std::uint32_t> jumps;
    for (std::size_t i = 0; i + 1 < rest.size(); ++i) {
        const std::uint32_t choice = add_choice(false, node.children[i].lead.before(following), rest[i + 1]);
        emit(node.children[i], following);
        jumps.push_back(add({Op::Jump}));
        aim(choice);
    }
    emit(node.children.back(), following);
    for (const std::uint32_t jump : jumps) aim(jump);
}

void Generator::emit_look(const Node& node) {
    const Node& body = node.children[0];
    if (is_one_character(body)) {
        return add_set({.op = node.backward ? Op::PeekBefore : Op::Peek, .count = node.negative}, body);
    }
    const bool backward = std::exchange(backward_, node.backward);
    const std::uint32_t outside = std::exchange(outside_, loops_);
    const std::uint32_t saved = add_register();
    add_register();
    const std::uint32_t look = add({.op = Op::Look, .count = node.negative, .operand = saved});
    emit(body, everything);
    add({.op = Op::LookEnd, .count = node.negative, .operand = saved});
    code_->instructions[look].max = here();
    backward_ = backward;
    outside_ = outside;
}

std::uint32_t Generator::add(Instruction instruction) {
    Place place;
    const bool chooses = instruction.op >= Op::Take && instruction.op <= Op::ChooseTarget;
    if (chooses && marks_) {
        place = {code_->slots, loop_registers_ + outside_, loops_ - outside_};
        code_->slots += place.loops + 1;
    }
    if (code_->instructions.size() >= 1 << 24)
        too_large_ = true;
    else
        code_->places.push_back(place), code_->instructions.push_back(instruction);
    return here() - 1;
}

std::uint32_t Generator::add_choice(bool target_first, const Next& next, const Next& target, std::uint32_t to) {
    Instruction choice = {.op = target_first ? Op::ChooseTarget : Op::Choose, .operand = to};
    constexpr std::size_t enough_tables = 1000;  // without one a choice is only slower
    if (!backward_ && code_->tables.size() < enough_tables) {
        Table allowed;
        for (std::size_t i = 0; i < allowed.size(); ++i) {
            allowed[i] = (next[i] ? can_continue : 0) | (target[i] ? can_jump : 0);
        }
        choice.table = table(allowed);
    }
    return add(choice);
}

void Generator::add_set(Instruction instruction, const Node& node, const Next& following) {
    const CodePoints points = characters_of(node);
    Table allowed = table_of(points);
    for (std::size_t i = 0; i < allowed.size(); ++i) allowed[i] |= following[i] ? can_follow : 0;
    instruction.table = table(allowed);
    const auto [set, is_new] =
        sets_.try_emplace(points.without({{0, 0x7F}}).ranges(), static_cast<std::uint32_t>(code_->sets.size()));
    if (is_new) code_->sets.push_back(set->first);
    instruction.operand = set->second;
    add(instruction);
}

std::uint16_t Generator::table(const Table& table) {
    const auto [known, is_new] = tables_.try_emplace(table, static_cast<std::uint16_t>(code_->tables.size()));
    if (is_new) {
        code_->tables.push_back(table);
        too_large_ |= code_->tables.size() > 0xFFFF;
    }
    return known->second;
}

}
