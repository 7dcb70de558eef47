#include "support/regex/matcher.h"

#include <algorithm>
#include <cstring>
#include <new>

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

bool Matcher::State::grow_stack() {
    constexpr std::uint32_t most = (512u << 20) / sizeof(Entry);
    if (capacity >= most) return false;
    const std::uint32_t larger = std::clamp(capacity * 2, 256u, most);
    std::unique_ptr<Entry[]> moved(new (std::nothrow) Entry[larger]);
    if (!moved) return false;
    std::copy_n(stack.get(), capacity, moved.get());
    stack = std::move(moved);
    capacity = larger;
    return true;
}

/// Tries to match from `at` on.
Matcher::Outcome Matcher::State::match(const Byte* at) {
    const Instruction* const start = code->instructions.data();
    const Byte* const end = this->end;
    std::uint32_t* const registers = this->registers.data();
    const std::uint64_t budget = this->budget;
    std::uint64_t steps = this->steps;
    Entry* stack = this->stack.get();
    std::uint32_t top = 0;
    const Instruction* ip = start;
    const Byte* low = nullptr;  // the first position where the loop may end that has just run

    const auto offset = [&](const Byte* position) { return static_cast<std::uint32_t>(position - begin); };
    const auto allowed_here = [&] { return tables[ip->table][at == end ? text_end : *at]; };
    const auto push = [&] [[gnu::always_inline]] (Kind kind, std::size_t index, std::uint32_t position,
                                                  std::uint32_t further = 0) {
        if (top == capacity) [[unlikely]] {
            if (!grow_stack()) {
                out_of_memory = true;
                return;
            }
            stack = this->stack.get();
        }
        stack[top++] = {static_cast<std::uint32_t>(index) << 3 | static_cast<std::uint32_t>(kind), position, further};
    };
    const auto set_register = [&] [[gnu::always_inline]] (std::uint32_t number, std::uint32_t value) {
        if (top) push(Kind::Restore, number, registers[number]);  // nothing left to try: nothing to restore
        registers[number] = value;
    };

    for (;;) {
        switch (ip->op) {
            case Op::Match: registers[1] = offset(at); return out_of_memory ? Outcome::OutOfMemory : Outcome::Match;
            case Op::Byte:
                if (at == end || *at != ip->count) goto fail;
                ++at, ++ip;
                continue;
            case Op::Text:
            case Op::FoldedText: {
                const unsigned count = ip->count;
                if (end - at < count) goto fail;
                std::uint64_t word = load(at, begin, end, count);
                if (ip->op == Op::FoldedText) word |= code->masks[ip->operand];
                if ((word ^ ip->text) << (64 - 8 * count)) goto fail;
                at += count, ++ip;
                continue;
            }
            case Op::TextBefore: {
                const unsigned count = ip->count;
                if (at - begin < count) goto fail;
                const std::uint64_t word = load(at - count, begin, end, count) | code->masks[ip->operand];
                if ((word ^ ip->text) << (64 - 8 * count)) goto fail;
                at -= count, ++ip;
                continue;
            }
            case Op::Set:
                if (!(at = take(ip, at))) goto fail;
                ++ip;
                continue;
            case Op::SetBefore:
                if (at == begin) goto fail;
                at = previous_position(at, end, points);
                if (!take(ip, at)) goto fail;
                ++ip;
                continue;
            case Op::Exactly:
                for (std::uint32_t i = ip->max; i > 0; --i) {
                    if (!(at = take(ip, at))) goto fail;
                }
                ++ip;
                continue;
            case Op::Take: {
                const Byte* from = at;
                if (steps > budget) [[unlikely]] {
                    if (ip->count && !(at = take(ip, at))) goto fail;
                    if (!(at = take_new(ip, at, true))) goto fail;
                } else {
                    at = take_all(ip, at);
                    if (ip->count && at == from) goto fail;
                }
                steps += static_cast<std::uint64_t>(at - from);
                ++ip;
                continue;
            }
            case Op::Greedy: {
                if (ip->count && !(at = take(ip, at))) goto fail;
                low = at;
                at = steps > budget ? take_new(ip, low, false) : take_all(ip, low);
                if (!at) goto fail;
                steps += static_cast<std::uint64_t>(at - low);
                goto end_greedy;
            }
            case Op::Lazy:
                if (ip->count && !(at = take(ip, at))) goto fail;
                goto end_lazy;
            case Op::TakeUpTo:
                at = take_up_to(ip->max, ip, at);
                ++ip;
                continue;
            case Op::GreedyUpTo: {
                if (++steps > budget && came_before(ip, at)) goto fail;
                low = at;
                at = take_up_to(ip->max, ip, at);
                goto end_greedy;
            }
            case Op::LazyUpTo:
                if (++steps > budget && came_before(ip, at)) goto fail;
                push(Kind::Grow, ip - start, offset(at), ip->max);
                ++ip;
                continue;
            case Op::Choose:
            case Op::ChooseTarget: {
                const std::uint8_t allowed = allowed_here();
                if (++steps > budget && came_before(ip, at)) goto fail;
                const Instruction* target = start + ip->operand;
                const bool target_first = ip->op == Op::ChooseTarget;
                if (allowed == (can_continue | can_jump)) {
                    push(Kind::Resume, (target_first ? ip + 1 : target) - start, offset(at));
                    ip = target_first ? target : ip + 1;
                } else if (allowed == can_continue) {
                    ++ip;
                } else if (allowed == can_jump) {
                    ip = target;
                } else {
                    goto fail;
                }
                continue;
            }
            case Op::Jump: ip = start + ip->operand; continue;
            case Op::Save:
                set_register(ip->operand, offset(at));
                ++ip;
                continue;
            case Op::Reset:
                for (std::uint32_t number = ip->operand; number < ip->max; ++number) {
                    if (registers[number] != none) set_register(number, none);
                }
                ++ip;
                continue;
            case Op::Progress:
                if (registers[ip->operand] == offset(at)) goto fail;
                ++ip;
                continue;
            case Op::ResetCounter:
                set_register(ip->operand, 0);
                ++ip;
                continue;
            case Op::Count: {
                const std::uint32_t turns = registers[ip->table];
                const Instruction *turn = ip + 1, *target = start + ip->operand;
                ++steps;
                if (turns < ip->min) {
                    ip = turn;
                } else if (turns >= ip->max) {
                    ip = target;
                } else {
                    const bool lazy = ip->count;
                    push(Kind::Resume, (lazy ? turn : target) - start, offset(at));
                    ip = lazy ? target : turn;
                }
                continue;
            }
            case Op::Increment:
                set_register(ip->operand, registers[ip->operand] + 1);
                ++ip;
                continue;
            case Op::CountProgress:
                if (registers[ip->operand] == offset(at)) {
                    if (registers[ip->table] > ip->min) goto fail;
                    set_register(ip->table, ip->min);
                }
                ++ip;
                continue;
            case Op::BackReference:
            case Op::BackReferenceBefore:
                if (!(at = back_reference(ip, at))) goto fail;
                ++ip;
                continue;
            case Op::TextStart:
                if (at != begin) goto fail;
                ++ip;
                continue;
            case Op::TextEnd:
                if (at != end) goto fail;
                ++ip;
                continue;
            case Op::LineStart: {
                const Byte* before = at;
                if (at != begin) {
                    before = previous_position(at, end, points);
                    if (!is_line_terminator(next_character(before, points))) goto fail;
                }
                ++ip;
                continue;
            }
            case Op::LineEnd: {
                const Byte* behind = at;
                if (at != end && !is_line_terminator(next_character(behind, points))) goto fail;
                ++ip;
                continue;
            }
            case Op::WordBoundary:
                if (is_word_boundary(at, ip->operand) == ip->count) goto fail;
                ++ip;
                continue;
            case Op::Peek:
                if ((take(ip, at) != nullptr) == ip->count) goto fail;
                ++ip;
                continue;
            case Op::PeekBefore: {
                const Byte* before = at == begin ? end : previous_position(at, end, points);
                if ((take(ip, before) != nullptr) == ip->count) goto fail;
                ++ip;
                continue;
            }
            case Op::Look:
                registers[ip->operand] = top;
                registers[ip->operand + 1] = static_cast<std::uint32_t>(marks_in_look.size());
                ++look_depth;
                push(Kind::Look, ip - start, offset(at));
                if (out_of_memory) goto fail;
                ++ip;
                continue;
            case Op::LookEnd: {
                // The body matched: what it left to try is dropped, but what it captured may have to be undone.
                std::uint32_t kept = registers[ip->operand];
                at = begin + stack[kept].position;
                forget_marks(registers[ip->operand + 1]);
                --look_depth;
                if (ip->count) {
                    while (--top > kept) {
                        if (stack[top].kind() == Kind::Restore) registers[stack[top].index()] = stack[top].position;
                    }
                    goto fail;
                }
                for (std::uint32_t i = kept + 1; i < top; ++i) {
                    if (stack[i].kind() == Kind::Restore) stack[kept++] = stack[i];
                }
                top = kept;
                ++ip;
                continue;
            }
        }

    end_greedy:  // from `at` back to `low`
        if (!(allowed_here() & can_follow) && !(at = give_back(ip, at, low))) goto fail;
        if (at != low) push(Kind::Shrink, ip - start, offset(low), offset(at));
        ++ip;
        continue;

    end_lazy:  // from `at` on
        for (;;) {
            if (steps <= budget) at = pass(ip, at);
            if (++steps > budget && came_before(ip, at)) goto fail;
            if (allowed_here() & can_follow) break;
            if (!(at = take(ip, at))) goto fail;
        }
        push(Kind::Grow, ip - start, offset(at), unlimited);
        ++ip;
        continue;

    fail:
        while (top > 0 && stack[top - 1].kind() == Kind::Restore) {
            --top;
            registers[stack[top].index()] = stack[top].position;
        }
        if (top == 0 || out_of_memory) {
            this->steps = steps;
            return out_of_memory ? Outcome::OutOfMemory : Outcome::None;
        }
        const Entry entry = stack[--top];
        ++steps;
        ip = start + entry.index();
        at = begin + entry.position;
        switch (entry.kind()) {
            case Kind::Resume: continue;
            case Kind::Shrink:
                low = at;
                if (!(at = give_back(ip, begin + entry.further, low))) goto fail;
                if (at != low) push(Kind::Shrink, ip - start, entry.position, offset(at));
                ++ip;
                continue;
            case Kind::Grow: {
                if (!(at = take(ip, at))) goto fail;
                if (entry.further == unlimited) goto end_lazy;
                std::uint32_t left = entry.further - 1;
                for (; !(allowed_here() & can_follow); --left) {
                    if (left == 0 || !(at = take(ip, at))) goto fail;
                }
                if (left > 0) push(Kind::Grow, ip - start, offset(at), left);
                ++ip;
                continue;
            }
            case Kind::Look:  // its body cannot match
                if (--look_depth == 0) marks_in_look.clear();
                if (!ip->count) goto fail;
                ip = start + ip->max;
                continue;
            case Kind::Restore: continue;
        }
    }
}

bool Matcher::State::came_before(const Instruction* instruction, const Byte* at) {
    const std::size_t size = static_cast<std::size_t>(end - begin) + 1;  // the number of positions
    const Place place = code->places[static_cast<std::size_t>(instruction - code->instructions.data())];
    if (place.slot == none) return false;
    if (!marks) {
        const std::size_t bits = code->slots * size;
        marks.reset(static_cast<std::uint64_t*>(std::calloc(bits / 64 + 1, 8)));
        if (!marks) return out_of_memory = true;
    }
    const auto position = static_cast<std::uint32_t>(at - begin);
    // An inner loop's turn started where the outer one's did, or further on: those that took something come first.
    std::size_t slot = place.slot;
    for (std::uint32_t i = 0; i < place.loops; ++i) slot += registers[place.loop_register + i] != position;
    const std::size_t key = slot * size + position;
    std::uint64_t& word = marks[key / 64];
    const std::uint64_t bit = std::uint64_t{1} << key % 64;
    if (word & bit) return true;
    word |= bit;
    if (look_depth > 0) marks_in_look.push_back(key);
    return false;
}

void Matcher::State::forget_marks(std::size_t since) {
    while (marks_in_look.size() > since) {
        const std::size_t key = marks_in_look.back();
        marks[key / 64] &= ~(std::uint64_t{1} << key % 64);
        marks_in_look.pop_back();
    }
}

/// As take_all, up to a position where the loop has been before: how it ends from there on has been tried. Null when
/// nothing is left to try; for a loop that keeps all, that is so as soon as such a position comes.
const Byte* Matcher::State::take_new(const Instruction* loop, const Byte* at, bool keeps_all) {
    const Byte* last = nullptr;
    while (!came_before(loop, at)) {
        last = at;
        if (!(at = take(loop, at))) return last;
    }
    return keeps_all ? nullptr : last;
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

bool Matcher::State::is_word_boundary(const Byte* at, bool folded) const {
    const Byte* before = at == begin ? at : previous_position(at, end, code->points);
    const bool left = at != begin && is_word_character(next_character(before, code->points), folded);
    return left != (at != end && is_word_character(next_character(at, code->points), folded));
}

}
