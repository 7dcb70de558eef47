#pragma once

// What a matcher works with, and how it goes over the characters of a set.

#include <cstdlib>

#include "support/regex/code.h"

namespace quillmere::regex {

struct Matcher::State {
    enum class Kind : std::uint8_t { Resume, Shrink, Grow, Restore, Look };

    /// What is left to try, or to undo on the way there.
    struct Entry {
        std::uint32_t what;      // kind and index: of the instruction, or Restore: of the register
        std::uint32_t position;  // Restore: the old value. Shrink: the first position where the loop may end
        std::uint32_t further;   // Shrink: positions before this one are left. Grow: so many more characters
        Kind kind() const { return static_cast<Kind>(what & 7); }
        std::uint32_t index() const { return what >> 3; }
    };

    std::uint64_t patience = 0;

    // Of the run
    const Code* code = nullptr;
    const Table* tables = nullptr;
    const Byte *begin = nullptr, *end = nullptr;
    bool points = false;
    bool out_of_memory = false;
    std::uint64_t steps = 0, budget = 0;
    std::uint32_t look_depth = 0;

    std::vector<std::uint32_t> registers;
    std::unique_ptr<Entry[]> stack;
    std::uint32_t capacity = 0;

    struct Free {
        void operator()(std::uint64_t* words) const { std::free(words); }
    };
    std::unique_ptr<std::uint64_t[], Free> marks;  // a bit for each slot and position
    std::vector<std::size_t> marks_in_look;

    // search.cpp
    Outcome run(const Code& code, std::string_view text, std::size_t from, bool anchored);
    const Byte* find_text(const Byte* at, std::string_view text) const;
    const Byte* find_start(const Byte* at) const;
    const Byte* find_line(const Byte* at) const;
    const Byte* after_failure(const Byte* at) const;

    // matcher.cpp
    struct Attempt;
    Outcome match(const Byte* at);
    const Byte* back_reference(const Instruction* instruction, const Byte* at) const;

    // memory.cpp
    bool grow_stack();
    bool came_before(const Instruction* instruction, const Byte* at);
    const Byte* take_new(const Instruction* loop, const Byte* at, bool keeps_all);
    void forget_marks(std::size_t since);

    bool contains(const Instruction* instruction, char32_t character) const;
    const Byte* take(const Instruction* loop, const Byte* at) const;
    const Byte* take_up_to(std::uint32_t count, const Instruction* loop, const Byte* at) const;
    const Byte* take_all(const Instruction* loop, const Byte* at) const;
    const Byte* pass(const Instruction* loop, const Byte* at) const;
    const Byte* give_back(const Instruction* loop, const Byte* at, const Byte* low) const;
};

constexpr bool is_line_terminator(char32_t character) {
    return character == '\n' || character == '\r' || character == 0x2028 || character == 0x2029;
}

/// Whether the character belongs to the instruction's set. Only for characters outside ASCII.
inline bool Matcher::State::contains(const Instruction* instruction, char32_t character) const {
    const std::vector<Range>& ranges = code->sets[instruction->operand];
    std::size_t low = 0, high = ranges.size();
    while (low < high) {
        const std::size_t middle = (low + high) / 2;
        if (character > ranges[middle].last)
            low = middle + 1;
        else
            high = middle;
    }
    return low < ranges.size() && character >= ranges[low].first;
}

/// The position behind the character here, or null when that doesn't belong to the instruction's set.
inline const Byte* Matcher::State::take(const Instruction* loop, const Byte* at) const {
    if (at == end) return nullptr;
    if (*at < 0x80) return tables[loop->table][*at] & member ? at + 1 : nullptr;
    return contains(loop, next_character(at, points)) ? at : nullptr;
}

/// Takes as many characters of the set as there are, but no more than `count`.
inline const Byte* Matcher::State::take_up_to(std::uint32_t count, const Instruction* loop, const Byte* at) const {
    const Byte* behind = at;
    for (; count > 0 && (behind = take(loop, at)); --count) at = behind;
    return at;
}

/// Takes as many characters of the set as there are.
inline const Byte* Matcher::State::take_all(const Instruction* loop, const Byte* at) const {
    const Table& table = tables[loop->table];
    const Byte* const end = this->end;
    for (;;) {
        while (at != end && table[*at] & member) ++at;
        const Byte* behind = at != end && table[*at] & some_members ? take(loop, at) : nullptr;
        if (!behind) return at;
        at = behind;
    }
}

/// Goes over ASCII characters of the set where the loop cannot end.
inline const Byte* Matcher::State::pass(const Instruction* loop, const Byte* at) const {
    const Table& table = tables[loop->table];
    const Byte* const end = this->end;
    while (at != end && *at < 0x80 && (table[*at] & (member | can_follow)) == member) ++at;
    return at;
}

/// The last position before `at` and not before `low` where the loop can end, or null.
inline const Byte* Matcher::State::give_back(const Instruction* loop, const Byte* at, const Byte* low) const {
    const Table& table = tables[loop->table];
    while (at != low) {
        at = previous_position(at, end, points);
        if (table[*at] & can_follow) return at;
    }
    return nullptr;
}

}
