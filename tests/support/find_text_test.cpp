#include "support/find_text.h"

#include <gtest/gtest.h>

#include <string>

TEST(FindText, finds_what_the_standard_library_finds) {
    for (std::size_t length = 0; length < 80; ++length) {
        for (std::size_t size = 1; size < 40; ++size) {
            std::string text(length, 'a');  // each place looks right at first
            for (std::size_t i = 7; i < length; i += 11) text[i] = 'b';
            for (const std::string& what : {std::string(size, 'a'), std::string(size - 1, 'a') + 'b',
                                            'b' + std::string(size - 1, 'a'), std::string(size / 2, 'a') + "ba"}) {
                const char* start = text.data();
                const char* found = quillmere::find_text(start, start + length, what);
                EXPECT_EQ(found ? std::size_t(found - start) : text.npos, text.find(what)) << text << ' ' << what;
            }
        }
    }
}
