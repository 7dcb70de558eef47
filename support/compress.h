#pragma once

// Compressed data that come and go in pieces.

#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace quillmere {

enum class Compression : std::uint8_t {
    Gzip,        // RFC 1952
    Deflate,     // RFC 1950: with the zlib wrapper
    DeflateRaw,  // RFC 1951
    Brotli,      // RFC 7932
    Zstd,        // RFC 8878; can only be read
};

class Compressor {
public:
    virtual ~Compressor() = default;

    /// Appends what is ready for these and earlier bytes, with `last` all the rest and the end of the stream.
    virtual void compress(std::string_view bytes, bool last, std::string& output) = 0;
};

/// Null for zstd.
std::unique_ptr<Compressor> make_compressor(Compression format);

class Decompressor {
public:
    enum class Outcome {
        Good,
        Corrupt,     // nothing was appended
        TooLong,     // likewise
        ExtraInput,  // the data ended before the input did
        Truncated,   // the input ended before the data did
    };

    virtual ~Decompressor() = default;

    /// Appends all that the bytes allow. After anything but `Good` the decompressor is of no more use.
    [[nodiscard]] Outcome decompress(std::string_view bytes, bool last, std::string& output);

    /// The most bytes that may come out in all calls together.
    void limit_output(std::uint64_t most_bytes) { room_ = most_bytes; }

protected:
    enum class Step { More, NeedsInput, End, Corrupt };

    /// Moves data on; both views are left with what was not used.
    virtual Step step(std::string_view& input, std::span<char>& output) = 0;
    /// Whether further data may follow behind the end, as the frames of zstd do.
    virtual bool has_frames() const { return false; }

private:
    bool ended_ = false;
    std::uint64_t room_ = std::numeric_limits<std::uint64_t>::max();
};

/// Gzip data may consist of several members in a row, and files often do; `members` reads them all.
enum class Members : bool { First, All };
std::unique_ptr<Decompressor> make_decompressor(Compression format, Members members = Members::First);

/// What went wrong, for a message.
std::string_view describe(Decompressor::Outcome outcome);

}
