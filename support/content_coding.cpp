#include "support/content_coding.h"

#include "support/ascii.h"
#include "support/utf.h"

namespace quillmere {

namespace {

using Outcome = Decompressor::Outcome;

Outcome decode(std::string_view body, Compression format, std::string& output) {
    return make_content_decoder(format)->decompress(body, true, output);
}

}

std::string coding_name(std::string_view text) { return to_lower(utf::trim(text)); }

std::optional<Compression> compression_of(std::string_view coding) {
    const std::string name = coding_name(coding);
    if (name == "gzip" || name == "x-gzip") return Compression::Gzip;
    if (name == "deflate") return Compression::Deflate;
    if (name == "br") return Compression::Brotli;
    if (name == "zstd") return Compression::Zstd;
    return std::nullopt;
}

std::unique_ptr<Decompressor> make_content_decoder(Compression format) {
    auto decoder = make_decompressor(format, Members::All);
    decoder->limit_output(most_decoded_bytes);
    return decoder;
}

std::expected<std::string, std::string> decode_content(std::string_view body, std::string_view coding) {
    const auto format = compression_of(coding);
    if (!format) return std::string(body);
    std::string output;
    Outcome outcome = decode(body, *format, output);
    // Many servers call raw data "deflate", too.
    if (outcome != Outcome::Good && format == Compression::Deflate) {
        output.clear();
        outcome = decode(body, Compression::DeflateRaw, output);
    }
    if (outcome == Outcome::Good) return output;
    constexpr std::string_view names[] = {"gzip", "deflate", "deflate", "br", "zstd"};
    return std::unexpected(std::string(names[static_cast<int>(*format)]) + ": " + std::string(describe(outcome)));
}

}
