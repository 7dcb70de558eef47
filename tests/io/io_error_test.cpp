#include "io/io_error.h"

#include <gtest/gtest.h>

using namespace quillmere;

TEST(IoError, is_told_by_its_kind) {
    EXPECT_EQ(describe(system_error(ENOENT), "open 'x'"), "NotFound: No such file or directory (os error 2), open 'x'");
    EXPECT_EQ(describe(system_error(ENOTEMPTY), "remove 'x'"), "Error: Directory not empty (os error 39), remove 'x'");
    EXPECT_EQ(describe({io_code::unexpected_eof, "tls handshake eof"}, "connect"),
              "UnexpectedEof: tls handshake eof, connect");
    EXPECT_EQ(short_text(system_error(ECONNREFUSED)), "Connection refused");
    EXPECT_EQ(short_text(system_error(EHOSTUNREACH)), "I/O error: No route to host (os error 113)");
}
