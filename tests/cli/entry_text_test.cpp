#include "cli/entry_text.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(EntryText, is_complete_when_nothing_is_open) {
    for (const char* text :
         {"help", "  gc  ", "", ")", "]", "// {", "`${`", "function f() {\n}", "a /* { */", "s.replace(/'/g, \"\")",
          "a / b / '}'", "x = /[/{]/", "return /(/", "a[0] / 2 /* ( */", "'\\''", "/a\n1"}) {
        EXPECT_TRUE(is_complete_entry(text)) << text;
    }
    for (const char* text : {"function f() {", "'(", "\"\\\"", "/* x", "f(1,", "[", "`a\n", "a = b / (", "4 / {"})
        EXPECT_FALSE(is_complete_entry(text)) << text;
}

TEST(EntryText, has_colours) {
    // Each part as its colour's first letter (capital: bold), white space and plain text left out.
    const auto colors = [](std::string_view text) {
        std::string shown, joined;
        for (const auto& [style, part] : highlight_entry(text)) {
            joined += part;
            if (style.color.empty()) continue;
            constexpr std::pair<std::string_view, char> letters[] = {
                {color::red, 'r'},     {color::green, 'g'}, {color::yellow, 'y'}, {color::blue, 'b'},
                {color::magenta, 'm'}, {color::cyan, 'c'},  {color::gray, '.'}};
            for (const auto& [name, letter] : letters) {
                if (style.color == name)
                    shown +=
                        (shown.empty() ? "" : " ") + part + ":" + static_cast<char>(style.bold ? letter - 32 : letter);
            }
        }
        EXPECT_TRUE(joined == text || is_repl_command(joined));
        return shown;
    };
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"let x = 1", "let:M =:r 1:b"},
        {"  help", "help:y"},
        {"help()", "(:y ):y"},
        {"x: foo", "::c foo:b"},
        {"foo Foo", "Foo:b"},
        {"a => b", "=>:m"},
        {"a >= b", ">:r =:r"},
        {"Array<string>", "Array:m <:c string:B >:r"},
        {"Array<string> x", "Array:m <:c string:B >:c"},
        {"A | B || c", "A:b |:c B:b |:r |:r"},
        {"1.2.3 0x1F a?.b ?? !!c", "1.2.3:b 0:b ?.:r ??:r !!:r"},
        {"/* open", "/* open:."},
        {"x // note {", "// note {:."},
        {"`a ${b}` 'c", "`a ${b}`:c 'c:g"},
        {"console Console consoles", "console:m Console:b"},
        {"ab<c a<b", "<:c <:c"},
        {"a<b", "<:r"},
        {"\u65E5\u672C \u00E4a \u00B2 #x", ""},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(colors(text), expected) << text;
}
