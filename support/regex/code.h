#pragma once

#include <array>

#include "support/regex/byte_finder.h"
#include "support/regex/characters.h"
#include "support/regex/lead.h"
#include "support/regex/regex.h"
#include "support/regex/tree.h"

namespace quillmere::regex {

// Names: "here" is the current position, "next" the instruction behind, "target" the one that `operand` names. The
// instructions that end in Before serve look-behinds, which run from right to left.
enum class Op : std::uint8_t {
    Match,
    Byte,        // the byte `count`
    Text,        // the first `count` bytes of `text`
    FoldedText,  // the same after setting the bits of the mask `operand`: ASCII letters in either case
    TextBefore,  // the same, ending here
    Set,         // one character of the set `operand`
    SetBefore,   // the same, ending here
    Exactly,     // `max` characters of the set
    Take,        // at least `count` (0 or 1), then as many characters of the set as there are
    Greedy,      // the same, but gives back one at a time
    Lazy,        // the same, but takes as few as possible
    TakeUpTo,    // as these, but none to `max` characters
    GreedyUpTo,
    LazyUpTo,
    Choose,        // go on with next, later with target
    ChooseTarget,  // go on with target, later with next
    Jump,
    Save,           // register `operand` = here
    Reset,          // registers from `operand` to `max` = none
    Progress,       // fails when register `operand` = here: a loop's turn took nothing
    ResetCounter,   // register `operand` = 0
    Count,          // of a loop with `min` to `max` turns and the counter `count`: go on with next or leave to target
    Increment,      // register `operand`
    CountProgress,  // Progress of such a loop; required turns may take nothing
    BackReference,  // to reference `operand`
    BackReferenceBefore,
    TextStart,
    TextEnd,
    LineStart,
    LineEnd,
    WordBoundary,
    Peek,        // a character of the set stands behind here
    PeekBefore,  // or in front of here
    Look,        // begins a look-around that ends at target; register `operand` remembers the stack
    LookEnd,
};

struct Instruction {
    Op op;
    std::uint8_t count = 0;  // WordBoundary, Peek, Look: 1 means "not"
    std::uint16_t table = 0;
    std::uint32_t operand = 0;
    union {
        std::uint64_t text = 0;
        struct {
            std::uint32_t min, max;
        };
    };
};
static_assert(sizeof(Instruction) == 16);

/// What an instruction does about the byte that stands here; 256 is the end of the text.
using Table = std::array<std::uint8_t, 257>;
enum TableBits : std::uint8_t {
    member = 1,        // sets: belongs to a character of the set; go to the next byte
    some_members = 2,  // sets: the whole character decides
    can_follow = 4,    // sets: what follows the loop can start here
    can_continue = 1,  // choices: next can match here
    can_jump = 2,      // choices: target can match here
};

/// Where the matcher remembers that it came to an instruction: one slot more than there are loops around whose turns
/// may take nothing. Their starts are in registers side by side.
struct Place {
    std::uint32_t slot = ~0u;  // ~0: nowhere
    std::uint32_t loop_register = 0, loops = 0;
};

struct Code {
    bool points;  // characters are code points, not UTF-16 units
    std::vector<Instruction> instructions;
    std::vector<Place> places;  // of each instruction
    std::vector<Table> tables;  // table 0 allows everything
    std::vector<std::uint64_t> masks;
    std::vector<std::vector<Range>> sets;  // the members outside ASCII; set 0 has none
    std::vector<std::vector<std::uint32_t>> references;
    std::vector<GroupName> names;
    std::uint32_t captures = 1;
    std::uint32_t registers = 0;  // the first ones are the captures' starts and ends
    std::uint32_t slots = 0;

    // Where a match can start.
    enum class Start { Anywhere, AtText, AtLine } start = Start::Anywhere;
    ByteFinder start_bytes;
    // The bytes that can stand at the first places of a match; empty when only one is known.
    std::vector<ByteFinder> start_row;
    bool starts_at_end = true;  // an empty match at the end of the text is possible
    std::string prefix;         // every match starts with it
    std::string needle;         // every match holds it; looked for when there is no prefix
    const Instruction* first_loop() const { return first_loop_at ? &instructions[first_loop_at - 1] : nullptr; }
    std::uint32_t first_loop_at = 0;  // 1 + the position of a loop over one set that each match starts with
};

/// Translates a parsed pattern; nothing when it is too large.
std::shared_ptr<const Code> generate(Tree tree, Flags flags);

}
