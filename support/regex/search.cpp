// Finds the places where a match can start.

#include "support/find_text.h"
#include "support/regex/matcher.h"

namespace quillmere::regex {

namespace {

constexpr std::uint32_t most_kept = 1 << 20;  // entries of the stack that stay for the next run

}

Matcher::Matcher(unsigned patience) : state_(std::make_unique<State>()) { state_->patience = patience; }
Matcher::~Matcher() = default;

Matcher::Outcome Matcher::run(const Program& program, std::string_view text, std::size_t from, bool anchored) {
    if (text.size() >= none) return Outcome::OutOfMemory;
    return state_->run(*program.code_, text, from, anchored);
}

std::span<const std::uint32_t> Matcher::captures() const {
    return std::span(state_->registers).first(2 * state_->code->captures);
}

Matcher::Outcome Matcher::State::run(const Code& program, std::string_view text, std::size_t from, bool anchored) {
    code = &program;
    tables = program.tables.data();
    points = program.points;
    begin = reinterpret_cast<const Byte*>(text.data());
    end = begin + text.size();
    out_of_memory = false;
    steps = 0;
    budget = patience * (text.size() - from + 600);
    if (registers.size() < program.registers) registers.resize(program.registers);

    const Byte* at = begin + from;
    if (points && at != end && is_continuation(*at)) at -= 2;
    if (!anchored) at = find_start(at);
    const Byte* needle = nullptr;  // where the text that every match holds stands next
    Outcome outcome = Outcome::None;
    while (at) {
        if (!program.needle.empty() && !anchored && (!needle || needle < at)) {
            needle = find_text(at, program.needle);
            if (!needle) break;
        }
        std::fill_n(registers.begin(), 2 * program.captures, none);
        registers[0] = static_cast<std::uint32_t>(at - begin);
        outcome = match(at);
        if (outcome != Outcome::None || anchored) break;
        at = after_failure(at);
    }
    if (marks) {
        marks.reset();
        marks_in_look.clear();
    }
    if (capacity > most_kept) stack.reset(), capacity = 0;
    look_depth = 0;
    return outcome;
}

const Byte* Matcher::State::find_text(const Byte* at, std::string_view text) const {
    const auto as_text = [](const Byte* byte) { return reinterpret_cast<const char*>(byte); };
    return reinterpret_cast<const Byte*>(quillmere::find_text(as_text(at), as_text(end), text));
}

/// The first position from `at` on where a match can start, or null.
const Byte* Matcher::State::find_start(const Byte* at) const {
    if (code->start == Code::Start::AtText) return at == begin ? at : nullptr;
    if (code->start == Code::Start::AtLine) return find_line(at);
    if (code->prefix.size() > 1) return find_text(at, code->prefix);
    if (!code->start_row.empty()) {
        at = ByteFinder::find_row(code->start_row, at, end);
        return at == end ? nullptr : at;
    }
    for (;; ++at) {
        at = code->start_bytes.find(at, end);
        if (at == end) return code->starts_at_end ? at : nullptr;
        // Only the middle one of a pair's continuation bytes is a position.
        if (!is_continuation(*at) || (at - begin >= 2 && at[-2] >= 0xF0)) return at;
    }
}

/// As find_start, for a match that starts a line.
const Byte* Matcher::State::find_line(const Byte* at) const {
    static const ByteFinder terminators = [] {
        Next bytes;
        for (const unsigned byte : {'\n' + 0u, '\r' + 0u, 0xE2u}) bytes.set(byte);
        return ByteFinder(bytes);
    }();
    const auto is_start = [&] {
        if (at == begin) return true;
        const Byte* before = previous_position(at, end, points);
        return is_line_terminator(next_character(before, points));
    };
    while (!is_start() || !(at == end ? code->starts_at_end : code->start_bytes.contains(*at))) {
        at = terminators.find(at, end);
        if (at == end) return nullptr;
        next_character(at, points);
    }
    return at;
}

/// The next start after a match from `at` on has failed, or null.
const Byte* Matcher::State::after_failure(const Byte* at) const {
    if (at == end || code->start == Code::Start::AtText) return nullptr;
    // A match that starts with a loop over a set fails from each later start in the same run of characters: the loop
    // could only end where it already has.
    const Byte* next = code->first_loop() ? take_all(code->first_loop(), at) : at;
    if (next == at) next_character(next, points);
    return find_start(next);
}

}
