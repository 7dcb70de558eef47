#include "support/json.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/without_memory.h"

using namespace quillmere;

TEST(Json, reads_values_and_writes_them_again) {
    struct Case {
        std::string_view text, written;
    } cases[] = {
        {" [1, 2] ", "[1,2]"},
        {"{\"a\":1,\"a\":{\"b\":[]},\"\":[{},[null,true,false]]}",
         "{\"a\":1,\"a\":{\"b\":[]},\"\":[{},[null,true,false]]}"},
        {"[0,-7,1.5,-2e3,1.5e300,1e-400,9007199254740993]", "[0,-7,1.5,-2000,1.5e+300,0,9007199254740992]"},
        {R"("a long text without any escapes, then one: \" \/ \u0041\n\u001f")",
         R"("a long text without any escapes, then one: \" / A\n\u001f")"},
        {R"("\ud83d\ude00 \ud83d \ude00\uD83D")", "\"\U0001F600 \\ud83d \\ude00\\ud83d\""},
    };
    for (const auto& [text, written] : cases) {
        const auto value = parse_json(text);
        ASSERT_TRUE(value.has_value()) << value.error();
        EXPECT_EQ(to_json(*value), written);
    }
    EXPECT_TRUE(std::signbit(std::get<double>(parse_json("-0")->data)));
    EXPECT_EQ(to_json(*parse_json(R"({"a":[1,{}],"b":[]})"), true),
              "{\n  \"a\": [\n    1,\n    {}\n  ],\n  \"b\": []\n}");
}

TEST(Json, tells_what_is_wrong_and_where) {
    struct Case {
        std::string_view text, description;
        int line, column;
    } cases[] = {
        {"", "EOF while parsing", 1, 1},
        {"[1,\n 2", "EOF while parsing", 2, 3},
        {"\"abc", "EOF while parsing", 1, 5},
        {"-", "EOF while parsing", 1, 2},
        {"[1,]", "JSON has a comma after the last value in an array or object", 1, 4},
        {"{\"a\":1,}", "JSON has a comma after the last value in an array or object", 1, 8},
        {"[1] x", "JSON has non-whitespace trailing characters after the value", 1, 5},
        {"{\"a\" 1}", "Expected this character to be a ':' while parsing", 1, 6},
        {"[1 2]", "Expected this character to be either a ',' or a ']' while parsing", 1, 4},
        {"{\"a\":1 2}", "Expected this character to be either a ',' or a '}' while parsing", 1, 8},
        {"{a:1}", "Expected this character to be '\"' or '}'", 1, 2},
        {"trua", "Invalid literal (`true`, `false`, or a `null`) while parsing", 1, 4},
        {"'a'", "Invalid JSON value", 1, 1},
        {"\"\\x\"", "Invalid escape chars", 1, 3},
        {"01", "Invalid number", 1, 2},
        {"[1.]", "Invalid number", 1, 4},
        {"1e400", "Float number must be finite, not be Infinity or NaN", 1, 1},
        {"\"a\nb\"", "Control character found while parsing a string", 1, 3},
    };
    for (const auto& [text, description, line, column] : cases) {
        const std::string start =
            std::string(description) + " at line " + std::to_string(line) + " column " + std::to_string(column);
        EXPECT_THAT(parse_json(text).error(), ::testing::StartsWith(start + "\n\n\t")) << text;
    }
    EXPECT_EQ(parse_json("[10, 20, 30, x, 40, 50]").error(),
              "Invalid JSON value at line 1 column 14\n\n\t20, 30, x, 40, 5\n\t........^.......\n");
    EXPECT_THAT(parse_json(std::string(100'000, '[')).error(), ::testing::StartsWith("JSON is nested too deeply"));
}

#ifndef QUILLMERE_CHECKED  // whose shadow memory takes more than any limit
TEST(Json, throws_where_a_copy_has_no_memory) {
    for (const std::string_view text : {"[1]", "{\"a\":1}", "\"a text that takes memory\""}) {
        const JsonValue value = *parse_json(text);
        expect_refusal([&] { return JsonValue(value); });
    }
}
#endif
