#include "support/compress.h"

#include <gtest/gtest.h>
#include <zstd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "support/base64.h"

using namespace quillmere;
using Outcome = Decompressor::Outcome;

namespace {

std::string some_text(std::size_t size) {
    std::string text;
    for (unsigned seed = 1; text.size() < size; seed = seed * 1103515245 + 12345) {
        text += "the quick brown fox " + std::to_string(seed >> 20 & 0xFF);
    }
    return text.substr(0, size);
}

std::string compress(Compression format, std::string_view bytes, std::size_t step = 100000) {
    if (format == Compression::Zstd) {
        std::string output(ZSTD_compressBound(bytes.size()), '\0');
        output.resize(ZSTD_compress(output.data(), output.size(), bytes.data(), bytes.size(), 3));
        return output;
    }
    const auto compressor = make_compressor(format);
    std::string output;
    for (; bytes.size() > step; bytes.remove_prefix(step)) compressor->compress(bytes.substr(0, step), false, output);
    compressor->compress(bytes, false, output);
    compressor->compress({}, true, output);
    return output;
}

Outcome decompress(Compression format, std::string_view bytes, std::string& output, std::size_t step = 100000) {
    const auto decompressor = make_decompressor(format);
    for (; bytes.size() > step; bytes.remove_prefix(step)) {
        if (const Outcome outcome = decompressor->decompress(bytes.substr(0, step), false, output);
            outcome != Outcome::Good) {
            return outcome;
        }
    }
    return decompressor->decompress(bytes, true, output);
}

constexpr Compression formats[] = {Compression::Gzip, Compression::Deflate, Compression::DeflateRaw,
                                   Compression::Brotli, Compression::Zstd};

}

TEST(Compress, comes_back_in_pieces_of_any_size) {
    for (const Compression format : formats) {
        for (const std::size_t size : {0, 1, 100, 70000, 1 << 20}) {
            const std::string text = some_text(size);
            for (const std::size_t step : {1, 7, 1000, 65537}) {
                if (step < 1000 && size > 70000) continue;
                std::string back;
                EXPECT_EQ(decompress(format, compress(format, text, step), back, step), Outcome::Good);
                EXPECT_TRUE(back == text) << static_cast<int>(format) << " " << size << " in pieces of " << step;
            }
        }
    }
}

TEST(Compress, tells_broken_data) {
    const std::string text = some_text(200000);
    for (const Compression format : formats) {
        const std::string good = compress(format, text);
        std::string output = "before ";
        EXPECT_EQ(decompress(format, good.substr(0, good.size() - 1), output), Outcome::Truncated);
        EXPECT_EQ(decompress(format, "", output), Outcome::Truncated);

        output = "before ";
        EXPECT_EQ(decompress(format, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", output), Outcome::Corrupt);
        EXPECT_EQ(output, "before ");

        output.clear();
        EXPECT_EQ(decompress(format, good + good, output),
                  format == Compression::Zstd ? Outcome::Good : Outcome::ExtraInput);
        EXPECT_TRUE(output == (format == Compression::Zstd ? text + text : text));

        const auto limited = make_decompressor(format);
        limited->limit_output(text.size() - 1);
        output.clear();
        EXPECT_EQ(limited->decompress(good, true, output), Outcome::TooLong);
        EXPECT_EQ(output, "");
    }
    std::string damaged = compress(Compression::Gzip, text), output;
    damaged[damaged.size() - 8] ^= 1;  // the checksum
    EXPECT_EQ(decompress(Compression::Gzip, damaged, output), Outcome::Corrupt);
    EXPECT_EQ(output, "");
}

TEST(Compress, writes_what_other_programs_read) {
    EXPECT_EQ(hex_encode(compress(Compression::Gzip, "")), "1f8b08000000000000ff03000000000000000000");
    const auto file = std::filesystem::temp_directory_path() / ("compress_test_" + std::to_string(getpid()) + ".gz");
    std::ofstream(file, std::ios::binary) << compress(Compression::Gzip, some_text(100000));
    EXPECT_EQ(std::system(("gzip -t " + file.string()).c_str()), 0);
    std::filesystem::remove(file);
}
