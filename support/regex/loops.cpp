// Quantifiers. A loop over one character is a single instruction; one over a small group has each turn's instructions
// in a row as far as `min` and `max` ask for them; only large ones count their turns.

#include <utility>

#include "support/regex/generator.h"

namespace quillmere::regex {

void Generator::emit_repeat(const Node& loop, const Next& following) {
    const Node& body = loop.children[0];
    if (loop.max == 0) return;
    if (!backward_ && is_one_character(body)) return emit_set_loop(loop, following);
    if (!is_unrolled(loop)) return emit_counted_loop(loop);

    const Next after_turn = body.lead.consumed | following, turn = body.lead.before(after_turn);
    for (std::uint32_t i = 0; i < loop.min; ++i) emit_turn(loop, after_turn, {.required = true, .first = i == 0});
    if (loop.max == unlimited) {
        const std::uint32_t entry = add_choice(loop.lazy, turn, following), start = here();
        emit_turn(loop, after_turn, {});
        add_choice(!loop.lazy, following, turn, start);
        return aim(entry);
    }
    std::vector<std::uint32_t> exits;
    for (std::uint32_t i = loop.min; i < loop.max; ++i) {
        exits.push_back(add_choice(loop.lazy, turn, following));
        emit_turn(loop, after_turn, {.first = i == 0});
    }
    for (const std::uint32_t exit : exits) aim(exit);
}

/// One turn: a turn starts without the captures of the one before, and has to take something unless it is required.
void Generator::emit_turn(const Node& loop, const Next& following, Turn turn) {
    const Node& body = loop.children[0];
    if (!turn.first && body.has_groups && !(body.sets_all_groups && tree_.references.empty())) {
        add({.op = Op::Reset, .operand = 2 * loop.first_group, .min = 0, .max = 2 * loop.last_group});
    }
    if (turn.required || !body.lead.may_be_empty()) return emit(body, following);
    const std::uint32_t start = loop_registers_ + loops_;
    add({.op = Op::Save, .operand = start});
    ++loops_;
    emit(body, following);
    --loops_;
    add({.op = Op::Progress, .operand = start});
}

/// A loop over single characters. Where no character of the loop can stand behind it, nothing is ever given back.
void Generator::emit_set_loop(const Node& loop, const Next& following) {
    const Node& body = loop.children[0];
    const bool keeps_all = (body.lead.consumed & following).none();
    std::uint32_t min = loop.min;
    if (min > 1 || (min == 1 && loop.max != unlimited)) {
        add_set({.op = Op::Exactly, .min = 0, .max = min}, body);
        min = 0;
    }
    if (loop.max == unlimited) {
        const Op op = keeps_all ? Op::Take : loop.lazy ? Op::Lazy : Op::Greedy;
        add_set({.op = op, .count = static_cast<std::uint8_t>(min)}, body, following);
    } else if (loop.max > loop.min) {
        const Op op = keeps_all ? Op::TakeUpTo : loop.lazy ? Op::LazyUpTo : Op::GreedyUpTo;
        add_set({.op = op, .min = 0, .max = loop.max - loop.min}, body, following);
    }
}

void Generator::emit_counted_loop(const Node& loop) {
    const bool marks = std::exchange(marks_, false);  // how a match goes on depends on the counter
    const std::uint32_t counter = add_register();
    too_large_ |= counter > 0xFFFF;
    add({.op = Op::ResetCounter, .operand = counter});
    const auto counter_place = static_cast<std::uint16_t>(counter);
    const std::uint32_t count =
        add({.op = Op::Count, .count = loop.lazy, .table = counter_place, .min = loop.min, .max = loop.max});
    add({.op = Op::Increment, .operand = counter});
    const std::uint32_t start = loop_registers_ + loops_;
    if (loop.children[0].lead.may_be_empty()) add({.op = Op::Save, .operand = start});
    ++loops_;
    emit_turn(loop, ~Next(), {.required = true});
    --loops_;
    if (loop.children[0].lead.may_be_empty()) {
        add({.op = Op::CountProgress, .table = counter_place, .operand = start, .min = loop.min, .max = 0});
    }
    add({.op = Op::Jump, .operand = count});
    aim(count);
    marks_ = marks;
}

}
