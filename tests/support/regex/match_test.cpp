#include <gtest/gtest.h>

#include "support/regex/regex.h"

using namespace quillmere;

namespace {

/// The captures of the first match as "whole|group|-", "-" for a group that took no part; "none" without a match.
std::string captures(std::string_view pattern, std::string_view flags, std::string_view text, std::size_t from = 0) {
    const regex::Flags bits = regex::parse_flags(flags).value();
    const auto program = regex::compile(pattern, bits);
    if (!program) return program.error().message;
    regex::Matcher matcher;
    if (matcher.run(*program, text, from, bits & regex::sticky) != regex::Matcher::Outcome::Match) return "none";
    const std::span<const std::uint32_t> found = matcher.captures();
    std::string result;
    for (std::size_t i = 0; i < found.size(); i += 2) {
        if (i) result += '|';
        result += found[i] == regex::Matcher::none ? "-" : text.substr(found[i], found[i + 1] - found[i]);
    }
    return result;
}

}

TEST(RegexMatch, captures) {
    struct Case {
        const char *pattern, *flags, *text, *captures;
    } cases[] = {
        // The examples of ECMA-262
        {"a|ab", "", "abc", "a"},
        {"((a)|(ab))((c)|(bc))", "", "abc", "abc|a|a|-|bc|-|bc"},
        {"a[a-z]{2,4}?", "", "abcdefghi", "abc"},
        {"(aa|aabaac|ba|b|c)*", "", "aabaac", "aaba|ba"},
        // Alternatives that begin alike
        {"ab(c)|a(b)|abd|x", "", "abd", "ab|-|b"},
        {"^(?:fo|foobar|foob|f)$", "", "foobar", "foobar"},
        {"fo|foobar|f", "", "foobar", "fo"},
        {"ax|[ab]x(y)|a(x)y", "", "axy", "ax|-|-"},
        {"ay|[ab]x(y)|a(x)y", "", "axy", "axy|y|-"},
        {"(?i:k)x|ky|Kz", "", "Kz", "Kz"},
        {"\\u{1F600}a|\\u{1F601}b", "u", "\U0001F601b", "\U0001F601b"},
        {"\U0001F600a|\U0001F601b", "", "\U0001F601b", "\U0001F601b"},
        {"(?<=ba|ca|b)x", "", "cax", "x"},
        {"^(?:a|a|ab|)*$", "", "aabab", "aabab"},
        {"(z)((a+)?(b+)?(c))*", "", "zaacbbbcac", "zaacbbbcac|z|ac|a|-|c"},
        {"(a*)*", "", "b", "|-"},
        {"(a*)b\\1+", "", "baaaac", "b|"},
        {"(?=(a+))", "", "baaabac", "|aaa"},
        {"(?=(a+))a*b\\1", "", "baaabac", "aba|a"},
        {"(.*?)a(?!(a+)b\\2c)\\2(.*)", "", "baaabaac", "baaabaac|ba|-|abaac"},
        // Texts that each match holds
        {"(^|[^x])(ab\\d)+;", "", "ab1 xab2; ab3ab4;", " ab3ab4;| |ab4"},
        {"\\w+(?:@|,)(lo-)c", "", "lo-c a@lo-x b@lo-c", "b@lo-c|lo-"},
        {"\\w+lo-c", "", "a lo-c alo-d", "none"},
        // Loops whose turns take nothing
        {"(?:a*?)*?b", "", "aab", "aab"},
        {"(?:|a)+", "", "aa", "aa"},
        {"(?:(a)|b){3}", "", "aab", "aab|-"},
        {"(?:(?:a|(b))c?){2,4}d", "", "acbcad", "acbcad|-"},
        {"(?:(x)|(?:a|bc)(?:b|c)){200,}?$", "", "x", "none"},
        {"^(?:^b*?(?:(?:cd|e){30})?){2}$", "", "b", "b"},
        {"(|ab){99}$", "", "ab", "ab|ab"},
        // Look-around and back-references
        {"(?<=([abc])+)def", "", "abcdef", "def|a"},
        {"(?<=\\1(.))x", "", "aax", "x|a"},
        {"(?<!\\$)\\b\\d+", "", "$42 17", "17"},
        {"(?<=^|,)(?:a|b|cd)*(?=,|$)", "", "x,acdb,", "acdb"},
        {"(?<=(\\d{2})(\\d+))$", "", "1053", "|10|53"},
        {"(?!(a))\\1b", "", "b", "b|-"},
        {"(?<a>x)|(?<a>y)\\k<a>", "", "yy", "yy|-|y"},
        // Lines, words, case
        {"^b.$", "m", "a\nbc\r", "bc"},
        {"b.c", "", "b\nc", "none"},
        {"b.c", "s", "b\u2028c", "b\u2028c"},
        {"\\bfoo\\B", "", "foo food", "foo"},
        {"HELLO world9", "i", "x hello WoRlD9", "hello WoRlD9"},
        {"[^x]", "i", "Xy", "y"},
        {"\u017F|\u212A", "i", "sk", "none"},
        {"\u017F\u212A", "iu", "sk", "sk"},
        {"[\\w-]+", "iu", "\u017F-\u212A", "\u017F-\u212A"},
        {"\\b.\\b", "iu", "\u212A", "\u212A"},
        {"\u0390", "i", "\u1FD3", "none"},
        {"\u0390\u03B0\uFB06", "iu", "\u1FD3\u1FE3\uFB05", "\u1FD3\u1FE3\uFB05"},
        {"\\u{10400}", "ui", "\U00010428", "\U00010428"},
        {"(?i:a)b", "", "Ab", "Ab"},
        {"(?-i:a)b", "i", "AB aB", "aB"},
        {"a(?s-m:.^)b|c(?m:$)", "m", "a\nb\nc\n", "c"},
        {"(\u00E9)\\1", "i", "\u00C9\u00E9", "\u00C9\u00E9|\u00C9"},
        // Sets and properties
        {"[\\p{L}--[a-z]]+", "v", "abcD\u00E9", "D\u00E9"},
        {"[[a-z]&&[aeiou]]+", "vi", "xyAEz", "AE"},
        {"[\\q{abc|d|ab}x]+", "v", "abxabcd", "abxabcd"},
        {"(?<=[\\q{abc|c|bc}])$", "v", "abc", ""},
        {"^\\p{RGI_Emoji}$", "v", "\U0001F468\u200D\U0001F469\u200D\U0001F467",
         "\U0001F468\u200D\U0001F469\u200D\U0001F467"},
        {"\\p{Script=Greek}+", "u", "a\u03B1\u03B2", "\u03B1\u03B2"},
        {"[^\\P{Lu}]", "vi", "a", "a"},
        // Characters outside the basic plane
        {"^.$", "", "\U0001F600", "none"},
        {"^.$", "u", "\U0001F600", "\U0001F600"},
        {"\U0001F600+", "", "\U0001F600\U0001F600", "\U0001F600"},
        {"[\\ud800-\\udbff][\\udc00-\\udfff]", "", "a\U0001F600", "\U0001F600"},
        {"\\ud83d", "u", "\U0001F600", "none"},
        {"\\ud83d$", "u", "\xED\xA0\xBD", "\xED\xA0\xBD"},
        // Annex B
        {"\\x4", "", "x4", "x4"},
        {"\\c!\\101{,2}", "", "\\c!A{,2}", "\\c!A{,2}"},
        {"(?=a)*b", "", "b", "b"},
        {"[\\d-x]+", "", "1-x", "1-x"},
    };
    for (const auto& [pattern, flags, text, expected] : cases) {
        EXPECT_EQ(captures(pattern, flags, text), expected) << '/' << pattern << '/' << flags;
    }
}

TEST(RegexMatch, starts_at_a_position) {
    EXPECT_EQ(captures("^a", "", "aa", 1), "none");
    EXPECT_EQ(captures("^a", "m", "a\na", 1), "a");
    EXPECT_EQ(captures("(?<=a)b", "", "ab", 1), "b");
    EXPECT_EQ(captures("b", "y", "ab", 0), "none");
    EXPECT_EQ(captures("b", "y", "ab", 1), "b");
    // Between the halves of a pair: the second half, or with u the whole character.
    const regex::Program half = regex::compile(".", 0).value(), whole = regex::compile(".", regex::unicode).value();
    regex::Matcher matcher;
    ASSERT_EQ(matcher.run(half, "a\U0001F600", 3, false), regex::Matcher::Outcome::Match);
    EXPECT_EQ(std::vector(matcher.captures().begin(), matcher.captures().end()), (std::vector<std::uint32_t>{3, 5}));
    ASSERT_EQ(matcher.run(whole, "a\U0001F600", 3, false), regex::Matcher::Outcome::Match);
    EXPECT_EQ(std::vector(matcher.captures().begin(), matcher.captures().end()), (std::vector<std::uint32_t>{1, 5}));
}

TEST(RegexMatch, starts_at_any_distance) {
    for (std::size_t distance = 0; distance < 50; ++distance) {
        const std::string before(distance, 'b');
        EXPECT_EQ(captures("ab|[bc]d[^x]?|(?=b)cc", "i", before + "Cd"), "Cd") << distance;
        EXPECT_EQ(captures("ab|[bc]d", "i", before + "c"), "none") << distance;
    }
}

TEST(RegexMatch, names_are_listed_with_their_groups) {
    const regex::Program program = regex::compile("(?<b>.)(?:(?<a>x)|(?<a>y))(.)", 0).value();
    EXPECT_EQ(program.capture_count(), 5u);
    ASSERT_EQ(program.names().size(), 2u);
    EXPECT_EQ(program.names()[0].name, "b");
    EXPECT_EQ(program.names()[1].groups, (std::vector<std::uint32_t>{2, 3}));
}

/// Each of these has exponentially or quadratically many ways to fail.
TEST(RegexMatch, runaway_patterns_end) {
    const auto fails = [](const char* pattern, std::size_t length) {
        EXPECT_EQ(captures(pattern, "", std::string(length, 'a') + 'c'), "none") << pattern;
    };
#ifdef QUILLMERE_CHECKED
    constexpr std::size_t length = 50'000;
#else
    constexpr std::size_t length = 1'000'000;
#endif
    for (const char* pattern : {"(a+)+$", "(a*)*b", "(.*)*x(.*)*y", "((a?)*)*b", "(?=(a+)+$)a"}) fails(pattern, length);
    for (const char* pattern : {"(a|aa)+$", "a*a*a*a*b", "(?:a?){30}a{30}b", "(.*?)*?b", "(?:a|b|ab)*?x", "a.*b",
                                "(?<=b(a|aa)*)c", "(?:a{2,5}){3,9}b"}) {
        fails(pattern, length / 10);
    }
    EXPECT_EQ(captures("(?:(a)|b)*c", "", std::string(length, 'a') + 'c').size(), length + 3);
}
