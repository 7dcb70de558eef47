#pragma once

#include <map>
#include <unordered_map>

#include "support/regex/characters.h"
#include "support/regex/tree.h"

namespace quillmere::regex {

/// Reads a pattern. After an error the position is the end of the pattern, so that every loop ends; the first error
/// counts.
class Parser {
public:
    static constexpr int deepest_nesting = 1000;  // the parser and the compiler recurse

    /// Without `contents` the parser only finds the early errors: there is no tree.
    Parser(std::string_view pattern, Flags flags, bool contents);

    std::expected<Tree, Error> parse();

private:
    /// What a class holds. With the flags v and i all characters are folded.
    struct Contents {
        CodePoints points;
        std::vector<std::u32string> strings;  // sorted; none has exactly one character
        bool may_have_strings = false;        // by its form, whatever it holds in the end
        std::optional<char32_t> character;    // it is this one, which can bound a range

        void add(Contents other);
        void keep(const Contents& other);
        void remove(const Contents& other);
    };

    // parser.cpp
    void count_groups();
    Node parse_disjunction();
    Node parse_alternative();
    Node parse_term(bool& repeatable);
    Node parse_group(bool& repeatable);
    void parse_modifiers();
    void parse_group_name(std::uint32_t group);
    Node parse_quantifier(Node atom, std::uint32_t first_group);
    bool parse_braces(std::uint32_t& min, std::uint32_t& max);
    void add(Node child, Node& parent) {
        if (contents_) parent.children.push_back(std::move(child));
    }
    Node character(char32_t character);
    Node set(CodePoints points);
    CodePoints points_of(const Node& node) const;
    Node simple(Node::Kind kind, bool negative = false);

    // alternatives.cpp
    Node any_of(std::vector<Node> alternatives, int depth);
    std::vector<Node> share_beginnings(std::vector<Node> alternatives, int depth);
    Node join(std::vector<std::vector<Node>> group, int depth);
    bool can_be_shared(const Node& part) const;

    // escapes.cpp
    Node parse_atom_escape();
    Node back_reference(std::uint32_t reference);
    char32_t parse_character_escape(bool in_class);
    char32_t parse_unicode_escape();
    std::optional<char32_t> parse_hex(int digits);
    std::optional<Contents> parse_class_escape();
    Contents parse_property();
    std::optional<std::string> parse_name();
    std::optional<char32_t> parse_name_character(bool first);

    // classes.cpp
    Node parse_class();
    Contents parse_class_ranges();
    Contents parse_class_atom();
    Contents parse_class_set();
    void parse_class_range(Contents& first);
    Contents parse_class_operand();
    Contents parse_class_set_character();
    Contents parse_class_strings();
    Contents single(char32_t character);
    Contents of_points(CodePoints points);
    CodePoints complement(const CodePoints& points);
    Node matching(Contents contents, bool inverted = false);
    Node one_of(CodePoints points);
    Node any_of(const std::vector<std::u32string_view>& strings, int depth);

    bool is(char character) const { return at_ != end_ && *at_ == static_cast<Byte>(character); }
    bool is(std::string_view text) const { return rest().starts_with(text); }
    bool is_digit() const { return at_ != end_ && *at_ >= '0' && *at_ <= '9'; }
    bool take(char character) { return is(character) ? ++at_, true : false; }
    bool take(std::string_view text) { return is(text) ? at_ += text.size(), true : false; }
    char32_t next() { return next_character(at_, points_); }
    std::string_view rest() const { return {reinterpret_cast<const char*>(at_), static_cast<std::size_t>(end_ - at_)}; }
    void fail(std::string message) { fail(std::move(message), at_); }
    void fail(std::string message, const Byte* where);
    bool has(Flag flag) const { return flags_ & flag; }
    bool folds() const { return has(unicode_sets) && has(ignore_case) && contents_; }
    char32_t last_character() const { return points_ ? 0x10FFFF : 0xFFFF; }

    const Byte *start_, *end_, *at_;
    Flags flags_;        // as the modifiers around have it
    const bool points_;  // the flag u or v is set
    const bool contents_;
    bool backward_ = false;  // inside a look-behind
    int depth_ = 0;
    std::optional<Error> error_;
    Tree tree_;

    std::uint32_t all_groups_ = 0;  // of the whole pattern, known before it is parsed
    bool has_names_ = false;
    std::uint32_t disjunctions_ = 0;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> alternatives_;       // around: disjunction, its alternative
    std::map<std::uint32_t, decltype(alternatives_)> alternatives_of_group_;  // of groups with names
    std::unordered_map<std::string, std::size_t> places_of_names_;            // in tree_.names
    struct NamedReference {
        std::string name;
        const Byte* where;
        std::uint32_t reference;
    };
    std::vector<NamedReference> named_references_;
};

}
