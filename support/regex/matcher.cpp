// The matcher backtracks: it goes through the instructions with a stack of what is left to try. It never recurses.
// memory.cpp tells how it ends soon where there is very much to try.

#include "support/regex/matcher.h"

#include <cstring>

#include "support/regex/folding.h"

namespace quillmere::regex {

namespace {

/// `folded`: the two letters outside ASCII that fold to ASCII letters count too.
bool is_word_character(char32_t character, bool folded) {
    if (character < 0x80) return (character | 32) - 'a' < 26 || character - '0' < 10 || character == '_';
    return folded && (character == 0x17F || character == 0x212A);
}

/// The first `count` bytes at `at`, the lowest first; what stands above them is anything.
inline std::uint64_t load(const Byte* at, const Byte* begin, const Byte* end, unsigned count) {
    std::uint64_t word = 0;
    if (end - at >= 8) {
        std::memcpy(&word, at, 8);
    } else if (end - begin >= 8) {
        std::memcpy(&word, end - 8, 8);
        word >>= 8 * (8 - (end - at));
    } else {
        for (unsigned i = 0; i < count; ++i) word |= std::uint64_t{at[i]} << 8 * i;
    }
    return word;
}

}

/// One attempt to match from a position on. Everything here is inlined into match(), so that the members stay in
/// registers. An instruction's function goes on to the next instruction, or returns false when it fails.
struct Matcher::State::Attempt {
    State& state;
    const Instruction* const start = state.code->instructions.data();
    const Byte *const begin = state.begin, *const end = state.end;
    std::uint32_t* const registers = state.registers.data();
    const std::uint64_t budget = state.budget;

    const Byte* at;
    const Instruction* ip = start;
    std::uint64_t steps = state.steps;
    Entry* stack = state.stack.get();
    std::uint32_t top = 0;

    std::uint32_t offset(const Byte* position) const { return static_cast<std::uint32_t>(position - begin); }
    std::uint32_t here() const { return offset(at); }
    const Instruction* target() const { return start + ip->operand; }
    std::uint8_t allowed_here() const { return state.tables[ip->table][at == end ? text_end : *at]; }
    /// Counts a step. In a run that takes long: whether it came to this instruction here before.
    bool came_before() { return ++steps > budget && state.came_before(ip, at); }

    bool go_to(const Instruction* instruction) {
        ip = instruction;
        return true;
    }
    bool next() { return go_to(ip + 1); }
    bool next_if(bool holds) { return holds && next(); }

    /// Does one instruction. False at the end of the pattern, too.
    bool step() {
        switch (ip->op) {
            case Op::Match: return false;
            case Op::Byte: return byte();
            case Op::Text: return text(0);
            case Op::FoldedText: return text(state.code->masks[ip->operand]);
            case Op::TextBefore: return text_before();
            case Op::Set: return take_one() && next();
            case Op::SetBefore: return set_before();
            case Op::BackReference:
            case Op::BackReferenceBefore: return back_reference();

            case Op::Exactly: return exactly();
            case Op::Take: return take();
            case Op::Greedy: return greedy();
            case Op::Lazy: return (!ip->count || take_one()) && end_lazy();
            case Op::TakeUpTo: return take_up_to();
            case Op::GreedyUpTo: return greedy_up_to();
            case Op::LazyUpTo: return lazy_up_to();

            case Op::Choose: return choose(ip + 1, target(), can_continue);
            case Op::ChooseTarget: return choose(target(), ip + 1, can_jump);
            case Op::Jump: return go_to(target());
            case Op::Save: return set_register(ip->operand, here()), next();
            case Op::Reset: return reset();
            case Op::Progress: return next_if(registers[ip->operand] != here());
            case Op::ResetCounter: return set_register(ip->operand, 0), next();
            case Op::Count: return count();
            case Op::Increment: return set_register(ip->operand, registers[ip->operand] + 1), next();
            case Op::CountProgress: return count_progress();

            case Op::TextStart: return next_if(at == begin);
            case Op::TextEnd: return next_if(at == end);
            case Op::LineStart: return line_start();
            case Op::LineEnd: return line_end();
            case Op::WordBoundary: return word_boundary();
            case Op::Peek: return peek(at);
            case Op::PeekBefore: return peek(at == begin ? end : previous_position(at, end, state.points));
            case Op::Look: return look();
            case Op::LookEnd: return look_end();
        }
        return false;
    }

    // --- What is left to try

    void push(Kind kind, std::size_t index, std::uint32_t position, std::uint32_t further = 0) {
        if (top == state.capacity) [[unlikely]] {
            if (!state.grow_stack()) {
                state.out_of_memory = true;
                return;
            }
            stack = state.stack.get();
        }
        stack[top++] = {static_cast<std::uint32_t>(index) << 3 | static_cast<std::uint32_t>(kind), position, further};
    }

    void set_register(std::uint32_t number, std::uint32_t value) {
        if (top) push(Kind::Restore, number, registers[number]);  // nothing left to try: nothing to restore
        registers[number] = value;
    }

    /// After a failure: goes on with what was left to try last. False when nothing is left.
    bool go_back() {
        for (;;) {
            while (top > 0 && stack[top - 1].kind() == Kind::Restore) {
                --top;
                registers[stack[top].index()] = stack[top].position;
            }
            if (top == 0 || state.out_of_memory) return false;
            const Entry& entry = stack[--top];
            ++steps;
            ip = start + entry.index();
            at = begin + entry.position;
            if (go_on(entry.kind(), entry.further)) return true;
        }
    }

    /// Does what an entry of the stack says, from its position on.
    bool go_on(Kind kind, std::uint32_t further) {
        switch (kind) {
            case Kind::Restore:
            case Kind::Resume: return true;
            case Kind::Shrink: {
                const Byte* low = at;
                at = begin + further;
                return give_back(low);
            }
            case Kind::Grow: return further == unlimited ? take_one() && end_lazy() : grow(further);
            case Kind::Look:  // its body cannot match
                if (--state.look_depth == 0) state.marks_in_look.clear();
                return ip->count && go_to(start + ip->max);
        }
        return false;
    }

    // --- Texts and single characters

    bool byte() {
        if (at == end || *at != ip->count) return false;
        ++at;
        return next();
    }

    bool text(std::uint64_t mask) {
        const unsigned count = ip->count;
        if (end - at < count) return false;
        const std::uint64_t word = load(at, begin, end, count) | mask;
        if ((word ^ ip->text) << (64 - 8 * count)) return false;
        at += count;
        return next();
    }

    bool text_before() {
        const unsigned count = ip->count;
        if (at - begin < count) return false;
        const std::uint64_t word = load(at - count, begin, end, count) | state.code->masks[ip->operand];
        if ((word ^ ip->text) << (64 - 8 * count)) return false;
        at -= count;
        return next();
    }

    bool take_one() {
        at = state.take(ip, at);
        return at;
    }

    bool set_before() {
        if (at == begin) return false;
        at = previous_position(at, end, state.points);
        return next_if(state.take(ip, at));
    }

    bool back_reference() {
        at = state.back_reference(ip, at);
        return next_if(at);
    }

    // --- Loops over one set

    bool exactly() {
        for (std::uint32_t left = ip->max; left > 0; --left) {
            if (!take_one()) return false;
        }
        return next();
    }

    bool take() {
        const Byte* from = at;
        if (steps > budget) [[unlikely]] {
            if (ip->count && !take_one()) return false;
            if (!(at = state.take_new(ip, at, true))) return false;
        } else {
            at = state.take_all(ip, at);
            if (ip->count && at == from) return false;
        }
        steps += static_cast<std::uint64_t>(at - from);
        return next();
    }

    bool greedy() {
        if (ip->count && !take_one()) return false;
        const Byte* low = at;
        at = steps > budget ? state.take_new(ip, low, false) : state.take_all(ip, low);
        if (!at) return false;
        steps += static_cast<std::uint64_t>(at - low);
        return end_greedy(low);
    }

    bool greedy_up_to() {
        if (came_before()) return false;
        const Byte* low = at;
        at = state.take_up_to(ip->max, ip, at);
        return end_greedy(low);
    }

    /// Ends a loop here or, where what follows can't start, further back. `low` is the first position where it may end.
    bool end_greedy(const Byte* low) { return allowed_here() & can_follow ? keep_rest(low) : give_back(low); }
    bool give_back(const Byte* low) {
        at = state.give_back(ip, at, low);
        return at && keep_rest(low);
    }
    bool keep_rest(const Byte* low) {
        if (at != low) push(Kind::Shrink, ip - start, offset(low), here());
        return next();
    }

    /// Ends a loop at the first position from here on where what follows can start.
    bool end_lazy() {
        for (;;) {
            if (steps <= budget) at = state.pass(ip, at);
            if (came_before()) return false;
            if (allowed_here() & can_follow) break;
            if (!take_one()) return false;
        }
        push(Kind::Grow, ip - start, here(), unlimited);
        return next();
    }

    bool take_up_to() {
        at = state.take_up_to(ip->max, ip, at);
        return next();
    }

    bool lazy_up_to() {
        if (came_before()) return false;
        push(Kind::Grow, ip - start, here(), ip->max);
        return next();
    }

    /// Goes on with a lazy loop, which may take `left` more characters.
    bool grow(std::uint32_t left) {
        do {
            if (left-- == 0 || !take_one()) return false;
        } while (!(allowed_here() & can_follow));
        if (left > 0) push(Kind::Grow, ip - start, here(), left);
        return next();
    }

    // --- Choices and other loops

    bool choose(const Instruction* first, const Instruction* second, std::uint8_t can_be_first) {
        const std::uint8_t allowed = allowed_here();
        if (came_before()) return false;
        if (!(allowed & can_be_first)) return allowed && go_to(second);
        if (allowed != can_be_first) push(Kind::Resume, second - start, here());
        return go_to(first);
    }

    bool reset() {
        for (std::uint32_t number = ip->operand; number < ip->max; ++number) {
            if (registers[number] != none) set_register(number, none);
        }
        return next();
    }

    bool count() {
        const std::uint32_t turns = registers[ip->table];
        ++steps;
        if (turns < ip->min) return next();
        if (turns >= ip->max) return go_to(target());
        const bool lazy = ip->count;
        push(Kind::Resume, (lazy ? ip + 1 : target()) - start, here());
        return go_to(lazy ? target() : ip + 1);
    }

    bool count_progress() {
        if (registers[ip->operand] == here()) {
            if (registers[ip->table] > ip->min) return false;
            // The next turn may still take something. In a run that takes long, that isn't tried for each of many.
            constexpr std::uint32_t few = 4;
            if (steps > budget && ip->min > few) set_register(ip->table, ip->min);
        }
        return next();
    }

    // --- Assertions

    bool line_start() {
        if (at == begin) return next();
        const Byte* before = previous_position(at, end, state.points);
        return next_if(is_line_terminator(next_character(before, state.points)));
    }

    bool line_end() {
        const Byte* behind = at;
        return next_if(at == end || is_line_terminator(next_character(behind, state.points)));
    }

    bool word_boundary() {
        const Byte* before = at == begin ? at : previous_position(at, end, state.points);
        const Byte* behind = at;
        const bool left = at != begin && is_word_character(next_character(before, state.points), ip->operand);
        const bool right = at != end && is_word_character(next_character(behind, state.points), ip->operand);
        return next_if((left != right) != ip->count);
    }

    bool peek(const Byte* from) { return next_if((state.take(ip, from) != nullptr) != ip->count); }

    bool look() {
        registers[ip->operand] = top;
        registers[ip->operand + 1] = static_cast<std::uint32_t>(state.marks_in_look.size());
        ++state.look_depth;
        push(Kind::Look, ip - start, here());
        return next_if(!state.out_of_memory);
    }

    /// The body matched: what it left to try is dropped, but what it captured may have to be undone.
    bool look_end() {
        std::uint32_t kept = registers[ip->operand];
        at = begin + stack[kept].position;
        state.forget_marks(registers[ip->operand + 1]);
        --state.look_depth;
        if (ip->count) {
            while (--top > kept) {
                if (stack[top].kind() == Kind::Restore) registers[stack[top].index()] = stack[top].position;
            }
            return false;
        }
        for (std::uint32_t i = kept + 1; i < top; ++i) {
            if (stack[i].kind() == Kind::Restore) stack[kept++] = stack[i];
        }
        top = kept;
        return next();
    }
};

/// Tries to match from `at` on.
[[gnu::flatten]] Matcher::Outcome Matcher::State::match(const Byte* at) {
    Attempt attempt = {.state = *this, .at = at};
    do {
        while (attempt.step()) continue;
        if (attempt.ip->op == Op::Match) {
            registers[1] = attempt.here();
            return out_of_memory ? Outcome::OutOfMemory : Outcome::Match;
        }
    } while (attempt.go_back());
    steps = attempt.steps;
    return out_of_memory ? Outcome::OutOfMemory : Outcome::None;
}

/// Where the text of the group that took part ends when it stands at `at` too, else null.
const Byte* Matcher::State::back_reference(const Instruction* instruction, const Byte* at) const {
    const bool backward = instruction->op == Op::BackReferenceBefore, points = code->points;
    for (const std::uint32_t group : code->references[instruction->operand]) {
        const std::uint32_t first = registers[2 * group], last = registers[2 * group + 1];
        if (first == none || last == none) continue;
        const Byte *from = begin + first, *to = begin + last;
        while (from != to) {
            if (at == (backward ? begin : end)) return nullptr;
            if (backward) {
                to = previous_position(to, end, points);
                at = previous_position(at, end, points);
            }
            const Byte *one = backward ? to : from, *other = at;
            const char32_t expected = next_character(one, points), found = next_character(other, points);
            if (expected != found &&
                !(instruction->count && Canonicalize(expected, points) == Canonicalize(found, points))) {
                return nullptr;
            }
            if (!backward) from = one, at = other;
        }
        return at;
    }
    return at;
}

}
