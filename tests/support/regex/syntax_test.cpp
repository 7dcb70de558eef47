#include <gtest/gtest.h>

#include <algorithm>

#include "support/regex/regex.h"

using namespace quillmere;

namespace {

/// "" for a good pattern, else the message and its offset.
std::string fault(std::string_view pattern, std::string_view flags) {
    const auto error = regex::check(pattern, regex::parse_flags(flags).value());
    return error ? error->message + " " + std::to_string(error->offset) : "";
}

}

TEST(RegexSyntax, flags) {
    EXPECT_EQ(regex::parse_flags("dgimsuy"), regex::Flags(~regex::unicode_sets));
    EXPECT_EQ(regex::parse_flags(""), regex::Flags(0));
    for (const char* wrong : {"gg", "uv", "x", "G"}) EXPECT_FALSE(regex::parse_flags(wrong)) << wrong;
}

TEST(RegexSyntax, annex_b_needs_the_absence_of_u) {
    constexpr const char* patterns[] = {
        "]",    "{",      "}",        "x{1",     "x{,2}",       "\\a",    "\\c",     "\\8",
        "\\07", "[\\c]",  "[\\c0]",   "[\\w-a]", "[a-\\d]",     "\\u{1}", "\\xg",    "\\u12",
        "\\k",  "(?=a)*", "(?!a){2}", "\\1",     "(?=a)\\k<a>", "\\-",    "\\p{Lu}", "\\ca{",
    };
    for (const char* pattern : patterns) EXPECT_EQ(fault(pattern, ""), "") << pattern;
    constexpr std::string_view good_with_u[] = {"\\u{1}", "\\p{Lu}"};
    for (const char* pattern : patterns) {
        if (std::ranges::count(good_with_u, pattern)) continue;
        EXPECT_NE(fault(pattern, "u"), "") << pattern;
        EXPECT_NE(fault(pattern, "v"), "") << pattern;
    }
}

TEST(RegexSyntax, early_errors) {
    struct Case {
        const char *pattern, *flags, *fault;
    } cases[] = {
        {"a**", "", "Nothing to repeat 2"},
        {"^*", "", "Nothing to repeat 1"},
        {"{1}", "", "Nothing to repeat 0"},
        {"(?<=a)?", "", "Nothing to repeat 6"},
        {"a{2,1}", "", "Numbers out of order in {} quantifier 1"},
        {"a{99999999999999999999}", "", ""},
        {"(a", "", "Unterminated group 0"},
        {"a)b", "", "Unmatched ')' 1"},
        {"(?a)", "", "Invalid group 2"},
        {"[b-a]", "", "Range out of order in character class 1"},
        {"[a", "", "Unterminated character class 1"},
        {"a\\", "", "\\ at end of pattern 1"},
        {"\\u{110000}", "u", "Invalid Unicode escape 0"},
        {"[\\d-z]", "u", "Invalid character class 1"},
        // Names
        {"(?<a>.)(?<a>.)", "", "Duplicate capture group name 10"},
        {"(?<a>.)|(?<a>.)", "", ""},
        {"(?:(?<a>.)|b)(?<a>.)", "", "Duplicate capture group name 16"},
        {"(?:(?<a>.)|(?:(?<b>.)|(?<a>.)))", "", ""},
        {"(?<1>.)", "", "Invalid capture group name 3"},
        {"(?<\\u{1d49c}\\ud835\\udc9c\u200D>.)", "", ""},
        {"(?<a>.)\\k<b>", "", "Invalid named capture referenced 7"},
        {"(?<a>.)\\k", "", "Invalid named reference 7"},
        {"\\k<a>(?<a>.)[\\k]", "", "Invalid escape 13"},
        // Modifiers
        {"(?ims-:a)(?-i:a)(?m-s:a)", "", ""},
        {"(?i-i:a)", "", "Repeated flag in group 4"},
        {"(?-:a)", "", "Invalid group 4"},
        {"(?u:a)", "", "Invalid group 2"},
        // Properties, spelt exactly
        {"\\p{Script=Greek}\\p{sc=Grek}\\P{Lowercase_Letter}\\p{L}\\p{AHex}\\p{Any}\\p{scx=Zzzz}", "u", ""},
        {"\\p{lowercase_letter}", "u", "Invalid property name 0"},
        {"\\p{Script}", "u", "Invalid property name 0"},
        {"\\p{Block=Basic_Latin}", "u", "Invalid property name 0"},
        {"\\p{Other_Alphabetic}", "u", "Invalid property name 0"},
        {"\\p{RGI_Emoji}", "u", "Invalid property name 0"},
        {"\\p{RGI_Emoji}", "v", ""},
        {"\\P{RGI_Emoji}", "v", "Invalid property name 0"},
        // Set notation
        {"[[a-z]&&[aeiou]--x]", "v", "Invalid set operation in character class 15"},
        {"[\\p{L}--[a-z]--\\q{abc|d}][a&b][\\&\\-]", "v", ""},
        {"[a-z&&b]", "v", "Invalid set operation in character class 4"},
        {"[&&a]", "v", "Invalid set operation in character class 1"},
        {"[a&&&b]", "v", "Invalid set operation in character class 4"},
        {"[(]", "v", "Invalid character in character class 1"},
        {"[a-]", "v", "Invalid character in character class 3"},
        {"[^\\q{ab}]", "v", "Negated character class may contain strings 2"},
        {"[^\\q{ab}&&a]", "v", ""},
    };
    for (const auto& [pattern, flags, expected] : cases) EXPECT_EQ(fault(pattern, flags), expected) << pattern;
}

TEST(RegexSyntax, nesting_has_a_limit) {
    EXPECT_EQ(fault(std::string(900, '(') + std::string(900, ')'), ""), "");
    EXPECT_EQ(fault(std::string(1'000'000, '('), ""), "Too many nested groups 1000");
    EXPECT_EQ(fault(std::string(1'000'000, '['), "v"), "Too many nested classes 1000");
}
