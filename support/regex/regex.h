#pragma once

// Regular expressions with the meaning of ECMA-262, 2025 edition, Annex B included.
//
// Patterns and texts are WTF-8. A position is a byte offset; the place between the halves of a surrogate pair is the
// pair's offset + 2. Without the flags u and v a pattern may start, stop and capture there.
//
// From a pattern to a match:
//  1. The parser (parser.h) makes a tree of the pattern (tree.h), in which flags, classes and case are sets of characters.
//  2. The generator (generator.h) makes instructions of the tree (code.h), and finds what a match can start with.
//  3. A Matcher goes through the text for places where one can start (search.cpp), and tries each (matcher.cpp).

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace quillmere::regex {

/// The flags of a RegExp, as bits.
enum Flag : std::uint8_t {
    global = 1,
    ignore_case = 2,
    multiline = 4,
    dot_all = 8,
    unicode = 16,
    sticky = 32,
    has_indices = 64,
    unicode_sets = 128,
};
using Flags = std::uint8_t;

/// The bits of a flag text; nothing when a letter is unknown or repeated, or u and v meet.
std::optional<Flags> parse_flags(std::string_view letters);

struct Error {
    std::string message;
    std::size_t offset;  // in the pattern
};

/// The early errors of a pattern. The flags g, y and d change nothing, here and below.
std::optional<Error> check(std::string_view pattern, Flags flags);

/// A group name and its groups: several when different alternatives use the name. At most one of them takes part in a
/// match.
struct GroupName {
    std::string name;
    std::vector<std::uint32_t> groups;
};

struct Code;

/// A compiled pattern; a copy shares the code.
class Program {
public:
    /// The number of captures: the whole match and each group.
    std::size_t capture_count() const;

    /// The group names in the order of their first groups.
    const std::vector<GroupName>& names() const;

    std::size_t size_in_bytes() const;

private:
    friend std::expected<Program, Error> compile(std::string_view pattern, Flags flags);
    friend class Matcher;
    std::shared_ptr<const Code> code_;
};

std::expected<Program, Error> compile(std::string_view pattern, Flags flags);

/// Runs programs. It keeps its memory from one run to the next, so a run seldom allocates.
class Matcher {
public:
    enum class Outcome { None, Match, OutOfMemory };

    static constexpr std::uint32_t none = ~0u;

    /// After about `patience` steps for each byte of the text a run begins to remember where it has been, so that
    /// patterns like (a+)+$ end soon.
    explicit Matcher(unsigned patience = 16);
    ~Matcher();
    Matcher(const Matcher&) = delete;

    /// Looks for the first match that starts at position `from` or, unless `anchored`, behind it. With the flags u or v
    /// a `from` between the halves of a pair means the pair's start. Texts of 4 GB and more are out of memory.
    Outcome run(const Program& program, std::string_view text, std::size_t from, bool anchored);

    /// Start and end of each capture of the last match, `none` for a group that took no part; good until the next run.
    std::span<const std::uint32_t> captures() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

}
