// What a run remembers: what is left to try, and where it has been.
//
// A pattern like (a+)+$ has exponentially many ways to fail. Once a run has taken many more steps than its text has
// bytes, the matcher remembers at which positions it has come to each instruction that chooses: what follows from there
// has failed, or is on the stack already, so coming there again fails at once. That is exact because nothing else
// decides how a match goes on, but for three things:
//  - whether the turns of the loops around have taken something: a part of the key;
//  - back-references and counters: such instructions have no slot;
//  - being inside a look-around: when that succeeds, its marks are taken back.

#include <algorithm>
#include <new>

#include "support/regex/matcher.h"

namespace quillmere::regex {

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

}
