#include "support/base64.h"

#include <gtest/gtest.h>

using namespace quillmere;

namespace {

std::string some_bytes(std::size_t size, unsigned seed) {
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1103515245 + 12345) >> 16);
    return bytes;
}

}

TEST(Base64, encodes_the_vectors_of_the_standard) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"f", "Zg=="},
        {"fo", "Zm8="},
        {"foo", "Zm9v"},
        {"foobar", "Zm9vYmFy"},
        {"\xFB\xFF\xFE", "+//+"},
        {"The quick brown fox jumps over it", "VGhlIHF1aWNrIGJyb3duIGZveCBqdW1wcyBvdmVyIGl0"},
    };
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(base64_encode(bytes), text);
        EXPECT_EQ(base64_decode(text), bytes);
    }
    EXPECT_EQ(base64_encode("\xFB\xFF\xFE\xFE", Base64::Url), "-__-_g");
}

TEST(Base64, comes_back_at_every_length) {
    for (std::size_t size = 0; size < 100; ++size) {
        const std::string bytes = some_bytes(size, static_cast<unsigned>(size));
        for (const Base64 alphabet : {Base64::Standard, Base64::Url}) {
            std::string text = base64_encode(bytes, alphabet);
            ASSERT_EQ(base64_decode(text, alphabet), bytes);
            // Blocks of any alignment: a line break at each place in turn.
            text.insert(size % (text.size() + 1), "\r\n");
            ASSERT_EQ(base64_decode(text, alphabet), bytes);
        }
    }
}

TEST(Base64, forgives_what_the_infra_standard_forgives) {
    const std::pair<std::string_view, std::optional<std::string>> cases[] = {
        {" Z m 8 = \n", "fo"},
        {"Zm8", "fo"},
        {"Zg", "f"},
        {"Zh==", "f"},
        {"Z", std::nullopt},
        {"Zg=", std::nullopt},
        {"Zm9v=", std::nullopt},
        {"=", std::nullopt},
        {"Zg==Zg==", std::nullopt},
        {"Zm8-", std::nullopt},
        {"Zm9vYmFyZm9vYmF\xC3\xA9", std::nullopt},
        {"Zg===", std::nullopt},
        {"Zm9vYmFyZm9vYmFy====", std::nullopt},
    };
    for (const auto& [text, bytes] : cases) EXPECT_EQ(base64_decode(text), bytes) << text;
    EXPECT_EQ(base64_decode("+/-_", Base64::Url), base64_decode("+/+/"));
}

TEST(Hex, comes_back_and_refuses_the_rest) {
    const std::string bytes = some_bytes(50, 7);
    EXPECT_EQ(hex_decode(hex_encode(bytes)), bytes);
    EXPECT_EQ(hex_encode("\x0A\xF0"), "0af0");
    EXPECT_EQ(hex_decode("0aF0"), "\x0A\xF0");
    for (const std::string_view text : {"a", "0g", "@0", "0x0a"}) EXPECT_EQ(hex_decode(text), std::nullopt) << text;
}
