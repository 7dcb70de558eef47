#include "support/utf.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(Utf, joins_surrogates_that_meet) {
    std::string text = "a";
    utf::append_unit(text, 0xD83D);
    EXPECT_EQ(text, "a\xED\xA0\xBD");
    utf::append_text(text, "\xED\xB8\x80z");
    EXPECT_EQ(text, "a\xF0\x9F\x98\x80z");
    EXPECT_EQ(utf::utf16_length(text), 4u);
    EXPECT_EQ(utf::from_utf16(utf::to_utf16(text)), text);
}

TEST(Utf, replaces_maximal_invalid_subparts) {
    struct Case {
        std::string_view bytes, text;
    } cases[] = {
        {"\x41\xC0\xAF\x41", "A\uFFFD\uFFFDA"},
        {"\xF0\x9F\x98", "\uFFFD"},
        {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
        {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},
        {"\xE2\x82z", "\uFFFDz"},
    };
    for (const auto& [bytes, text] : cases) EXPECT_EQ(utf::to_valid_utf8(bytes), text);
    EXPECT_EQ(utf::to_well_formed("x\xED\xB8\x80y"), "x\uFFFDy");
}
