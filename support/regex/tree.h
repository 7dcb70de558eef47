#pragma once

#include <cstdint>
#include <vector>

#include "support/regex/code_points.h"
#include "support/regex/lead.h"
#include "support/regex/regex.h"

namespace quillmere::regex {

/// A part of a pattern. Flags and modifiers are resolved: a letter that ignores case is a set of letters, "." a set of
/// all its characters.
struct Node {
    enum class Kind : std::uint8_t {
        Sequence,
        Alternatives,
        Character,      // `character`
        Set,            // one character of the tree's set `index`
        Capture,        // the group `index` around the child
        Repeat,         // the child, `min` to `max` times
        Look,           // look-ahead or, `backward`, look-behind at the child
        BackReference,  // to the group that took part among `references[index]`
        TextStart,
        TextEnd,
        LineStart,
        LineEnd,
        WordBoundary,
    };

    Kind kind = Kind::Sequence;
    bool lazy = false;
    bool negative = false;
    bool backward = false;
    bool ignore_case = false;  // BackReference, WordBoundary
    char32_t character = 0;
    std::uint32_t index = 0;
    std::uint32_t min = 0, max = 0;                 // max: `unlimited` too
    std::uint32_t first_group = 0, last_group = 0;  // Repeat, Look: the groups inside, the last not included
    std::vector<Node> children;

    // Found by the compiler's first pass.
    Lead lead;
    std::uint32_t size = 0;  // about the number of instructions
    bool has_groups = false;
    bool sets_all_groups = false;  // each way through the node sets all groups in it
};

constexpr std::uint32_t unlimited = ~0u;

struct Tree {
    Node root;
    std::vector<CodePoints> sets;
    std::vector<std::vector<std::uint32_t>> references;
    std::vector<GroupName> names;
    std::uint32_t group_count = 0;  // the whole match not included
};

}
