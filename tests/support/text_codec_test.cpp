/*
 * Checks how encoding labels are resolved, how bytes become UTF-8 text and how text is cut to a
 * capacity. The decode helper feeds a TextDecoder piece by piece, so each sample is tried at many
 * split points and must give the same text, whether characters are whole or torn apart. Each
 * sample also runs in fatal mode, where malformed bytes must end in a refusal instead of a
 * replacement character.
 */
#include "support/text_codec.h"

#include <gtest/gtest.h>

#include <optional>

using namespace quillmere;

namespace {

/// The text of bytes that arrive in pieces of `step` bytes; nothing when the decoder refuses them.
std::optional<std::string> decode(std::string_view label, std::string_view bytes, std::size_t step = 1000,
                                  TextDecoder::Options options = {}) {
    // The label must be a known one, since the result of find_encoding is dereferenced unchecked.
    TextDecoder decoder(*find_encoding(label), options);
    std::string text;
    // Stops with at most step bytes left, so the final call below is made exactly once, even for
    // empty input. A step of 0 would never end.
    for (; bytes.size() > step; bytes.remove_prefix(step)) {
        if (!decoder.decode(bytes.substr(0, step), false, text)) return std::nullopt;
    }
    return decoder.decode(bytes, true, text) ? std::optional(text) : std::nullopt;
}

}

TEST(TextCodec, finds_encodings_by_their_labels) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\t UTF8 \n", "utf-8"},           {"latin1", "windows-1252"}, {"Shift-JIS", "shift_jis"},
        {"ascii", "windows-1252"},         {"utf-16", "utf-16le"},     {"logical", "iso-8859-8-i"},
        {"iso_8859-6:1987", "iso-8859-6"}, {"gb2312", "gbk"},          {"x-user-defined", "x-user-defined"},
    };
    for (const auto& [label, name] : cases) {
        ASSERT_NE(find_encoding(label), nullptr) << label;
        EXPECT_EQ(find_encoding(label)->name, name);
    }
    // Unknown labels give null, and so do a blank label, two labels in one string and a hyphen
    // that is not ASCII.
    for (const auto label : {"", " ", "utf-7", "replacement", "iso-2022-kr", "utf-8 utf8", "utf\u20118"}) {
        EXPECT_EQ(find_encoding(label), nullptr) << label;
    }
}

TEST(TextCodec, decodes_in_pieces_of_any_size) {
    using namespace std::literals;
    // Literals with zero bytes need the sv suffix, or they would end at the first one. Some are
    // split so that a following letter such as a is not read as part of the hex escape. A cut-off
    // but valid start of a character yields one U+FFFD, while bytes that can start nothing yield
    // one each: ED A0 80 gives three. A byte order mark vanishes only at the very beginning.
    const struct {
        std::string_view label, bytes, text;
        bool malformed = false;
    } cases[] = {
        {"utf-8",
         "\xEF\xBB\xBF"
         "a\xE2\x82\xAC\xF0\x9F\x98\x80z\xEF\xBB\xBF",
         "a€😀z\uFEFF"},
        {"utf-8", "\xF0\x9F\x98", "\uFFFD", true},
        {"utf-8", "\xE2\x82(\xED\xA0\x80\xC0\x80", "\uFFFD(\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD", true},
        {"utf-8", "\xF4\x90\x80\x80\xF0\x80\xE0\x80", "\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD", true},
        {"utf-16le",
         "\xFF\xFE"
         "a\0\xAC\x20\x3D\xD8\x00\xDE"sv,
         "a€😀"},
        {"utf-16be", "\xFE\xFF\0a\xD8\x3D\xDE\x00"sv, "a😀"},
        {"utf-16be", "\xFF\xFE\0a"sv, "\uFFFEa"},
        {"utf-16le",
         "\x3D\xD8"
         "a\0\x00\xDE"
         "b"sv,
         "\uFFFDa\uFFFD\uFFFD", true},
        {"utf-16le",
         "a\0\x3D\xD8"
         "b"sv,
         "a\uFFFD", true},
        {"windows-1252", "a\x80\xE9\x81", "a€é\u0081"},
        {"windows-1253", "\xAA\xC1", "\uFFFDΑ", true},
        {"koi8-u", "\xAE\xB4", "ўЄ"},
        {"x-user-defined", "a\x80\xFF", "a\uF780\uF7FF"},
        {"shift_jis", "\x82\xA0\xB1\\", "あｱ\\"},
        {"euc-jp", "\xA4\xA2\x8E\xB1\xA1\xC1", "あｱ～"},
        {"iso-2022-jp", "\x1B$B$\"\x1B(Ba", "あa"},
        {"euc-kr", "\xB0\xA1", "가"},
        {"big5", "\xA4\xA4", "中"},
        {"gbk", "\xD6\xD0\x81\x30\x81\x30", "中\u0080"},
        {"shift_jis", "\"\x82\"x", "\"\uFFFD\"x", true},
        {"gb18030", "\x81", "\uFFFD", true},
        {"shift_jis", "\x1A\x1C\x7F\x80", "\x1A\x1C\x7F\u0080"},
        {"gbk", "5\x80", "5€"},
        {"euc-kr", "\x80\xFF", "\uFFFD\uFFFD", true},
        {"euc-jp", "\x85", "\uFFFD", true},
    };
    for (const auto& [label, bytes, text, malformed] : cases) {
        // Runs from single bytes to a step larger than the input, which arrives whole.
        for (std::size_t step = 1; step <= bytes.size() + 1; ++step) {
            EXPECT_EQ(decode(label, bytes, step), text) << label << " in pieces of " << step;
            EXPECT_EQ(decode(label, bytes, step, {.fatal = true}),
                      malformed ? std::nullopt : std::optional(std::string(text)))
                << label << " in pieces of " << step;
        }
    }
    EXPECT_EQ(decode("utf-8", "\xEF\xBB\xBFx", 1, {.ignore_bom = true}), "\uFEFFx");
}

TEST(TextCodec, begins_anew_after_the_last_piece_and_after_an_error) {
    TextDecoder decoder(*find_encoding("utf-8"), {.fatal = true});
    for (int round = 0; round < 2; ++round) {
        std::string text;
        EXPECT_TRUE(decoder.decode("\xEF\xBB\xBF", false, text));
        EXPECT_TRUE(decoder.decode("a", true, text));
        EXPECT_EQ(text, "a");
        // The last piece ends inside a character, so fatal mode refuses it. The second round then
        // shows that neither these two bytes nor the earlier byte order mark linger: otherwise the
        // text would not be just a.
        EXPECT_FALSE(decoder.decode("\xE2\x82", true, text));
    }
}

TEST(TextCodec, fits_whole_characters) {
    // The characters take 1, 3 and 4 bytes, so they end at 1, 4 and 8. A capacity of 3 falls
    // inside the second and keeps only the first.
    const std::pair<std::size_t, std::string_view> cases[] = {{0, ""},   {1, "a"},  {3, "a"},
                                                              {4, "a€"}, {7, "a€"}, {8, "a€😀"}};
    for (const auto& [capacity, text] : cases) EXPECT_EQ(fitting_text("a€😀", capacity), text);
}
