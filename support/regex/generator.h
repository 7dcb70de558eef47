#pragma once

#include <map>
#include <span>

#include "support/regex/code.h"

namespace quillmere::regex {

/// Turns a tree into instructions.
class Generator {
public:
    Generator(Tree tree, Flags flags);

    /// Nothing when the code grows too large.
    std::shared_ptr<const Code> generate();

private:
    // lead.cpp: what nodes can start with
    void prepare(Node& node, std::uint32_t loops_around);
    void flatten(Node& sequence) const;
    Lead lead_of(const Node& node) const;
    std::uint32_t size_of(const Node& node) const;
    Table table_of(const CodePoints& points) const;
    Next bytes_of(const CodePoints& points) const;
    bool is_one_character(const Node& node) const;
    CodePoints characters_of(const Node& node) const;
    void find_start();
    /// The bytes that can stand at the first places of a match.
    struct Row {
        std::vector<Next> places;
        bool is_whole = true;  // what follows stands right behind them
    };
    Row row_of(const Node& node) const;
    void find_needle(const Node& node);

    // Each emits a node; `following` is what can stand where it ends.
    void emit(const Node& node, const Next& following);
    void emit_sequence(const Node& node, const Next& following);
    std::size_t emit_text(std::span<const Node> nodes);
    void emit_alternatives(const Node& node, const Next& following);
    void emit_look(const Node& node);

    // loops.cpp
    void emit_repeat(const Node& loop, const Next& following);
    void emit_set_loop(const Node& loop, const Next& following);
    void emit_counted_loop(const Node& loop);
    struct Turn {
        bool required, first;
    };
    void emit_turn(const Node& loop, const Next& following, Turn turn);

    std::uint32_t here() const { return static_cast<std::uint32_t>(code_->instructions.size()); }
    std::uint32_t add(Instruction instruction);
    std::uint32_t add_choice(bool target_first, const Next& next, const Next& target, std::uint32_t to = 0);
    void aim(std::uint32_t instruction) { code_->instructions[instruction].operand = here(); }
    /// `instruction` with the set of the node.
    void add_set(Instruction instruction, const Node& node, const Next& following = {});
    void add_bytes(std::string_view bytes, std::string_view mask);
    std::uint16_t table(const Table& table);
    std::uint32_t add_register() { return code_->registers++; }

    Tree tree_;
    std::shared_ptr<Code> code_;
    std::map<Table, std::uint16_t> tables_;
    std::map<std::vector<Range>, std::uint32_t> sets_;
    bool too_large_ = false;
    bool backward_ = false;  // inside a look-behind
    bool marks_ = true;      // the matcher may remember where it was
    std::uint32_t deepest_loop_ = 0;
    std::uint32_t loop_registers_ = 0;  // one for each depth
    std::uint32_t loops_ = 0;           // loops around whose turns may take nothing
    std::uint32_t outside_ = 0;         // those of them outside of the look-around
};

/// How many instructions a loop over a group may take when each of its turns has its own.
constexpr std::uint64_t longest_unrolled = 400;

/// The copies of its body that an unrolled loop has.
inline std::uint64_t copies_of(const Node& loop) {
    return loop.max == unlimited ? std::uint64_t{loop.min} + 1 : loop.max;
}

inline bool is_unrolled(const Node& loop) { return copies_of(loop) * loop.children[0].size <= longest_unrolled; }

}
