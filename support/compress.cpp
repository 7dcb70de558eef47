#include "support/compress.h"

#include <brotli/decode.h>
#include <brotli/encode.h>
#include <zlib.h>
#include <zstd.h>

#include <algorithm>
#include <new>
#include <utility>

#include "support/check.h"

namespace quillmere {

namespace {

constexpr std::size_t buffer_size = 32768;

/// Any pointer or size type of a library, read from or written to plain bytes.
auto* as_bytes(auto* text) { return reinterpret_cast<std::uint8_t*>(const_cast<char*>(text)); }

/// zlib's way to tell the wrappers apart.
int window_bits(Compression format) {
    return format == Compression::Gzip ? 15 + 16 : format == Compression::Deflate ? 15 : -15;
}

/// zlib counts in 32 bits.
uInt zlib_size(std::size_t size) { return static_cast<uInt>(std::min<std::size_t>(size, 1 << 30)); }

class ZlibCompressor final : public Compressor {
public:
    explicit ZlibCompressor(Compression format) {
        if (deflateInit2(&stream_, 6, Z_DEFLATED, window_bits(format), 8, Z_DEFAULT_STRATEGY) != Z_OK) {
            throw std::bad_alloc();
        }
        header_.os = 255;  // unknown
        if (format == Compression::Gzip) deflateSetHeader(&stream_, &header_);
    }
    ZlibCompressor(const ZlibCompressor&) = delete;
    ~ZlibCompressor() override { deflateEnd(&stream_); }

    void compress(std::string_view bytes, bool last, std::string& output) override {
        char buffer[buffer_size];
        do {
            const uInt taken = zlib_size(bytes.size());
            stream_.next_in = as_bytes(bytes.data());
            stream_.avail_in = taken;
            stream_.next_out = as_bytes(buffer);
            stream_.avail_out = buffer_size;
            const int status = deflate(&stream_, last && taken == bytes.size() ? Z_FINISH : Z_NO_FLUSH);
            QUOR_CHECK(status == Z_OK || status == Z_STREAM_END || status == Z_BUF_ERROR);
            bytes.remove_prefix(taken - stream_.avail_in);
            output.append(buffer, buffer_size - stream_.avail_out);
        } while (!bytes.empty() || stream_.avail_out == 0);
    }

private:
    z_stream stream_{};
    gz_header header_{};
};

class ZlibDecompressor final : public Decompressor {
public:
    ZlibDecompressor(Compression format, Members members) : members_(members) {
        if (inflateInit2(&stream_, window_bits(format)) != Z_OK) throw std::bad_alloc();
    }
    ZlibDecompressor(const ZlibDecompressor&) = delete;
    ~ZlibDecompressor() override { inflateEnd(&stream_); }

private:
    bool has_frames() const override { return members_ == Members::All; }
    Step step(std::string_view& input, std::span<char>& output) override {
        if (std::exchange(at_end_, false)) inflateReset(&stream_);
        const uInt taken = zlib_size(input.size()), room = zlib_size(output.size());
        stream_.next_in = as_bytes(input.data());
        stream_.avail_in = taken;
        stream_.next_out = as_bytes(output.data());
        stream_.avail_out = room;
        const int status = inflate(&stream_, Z_NO_FLUSH);
        input.remove_prefix(taken - stream_.avail_in);
        output = output.subspan(room - stream_.avail_out);
        switch (status) {
            case Z_OK: return Step::More;
            case Z_STREAM_END: at_end_ = true; return Step::End;
            case Z_BUF_ERROR: return Step::NeedsInput;
            default: return Step::Corrupt;
        }
    }

    z_stream stream_{};
    const Members members_;
    bool at_end_ = false;
};

template <auto release>
struct Release {
    void operator()(auto* state) const { release(state); }
};

class BrotliCompressor final : public Compressor {
public:
    BrotliCompressor() : state_(BrotliEncoderCreateInstance(nullptr, nullptr, nullptr)) {
        if (state_ == nullptr) throw std::bad_alloc();
        BrotliEncoderSetParameter(state_.get(), BROTLI_PARAM_QUALITY, 5);
        BrotliEncoderSetParameter(state_.get(), BROTLI_PARAM_LGWIN, 22);
    }

    void compress(std::string_view bytes, bool last, std::string& output) override {
        const auto* input = as_bytes(bytes.data());
        std::size_t size = bytes.size(), room = 0;
        do {
            const bool good =
                BrotliEncoderCompressStream(state_.get(), last ? BROTLI_OPERATION_FINISH : BROTLI_OPERATION_PROCESS,
                                            &size, &input, &room, nullptr, nullptr);
            QUOR_CHECK(good);
            std::size_t ready = 0;
            const auto* const data = BrotliEncoderTakeOutput(state_.get(), &ready);
            output.append(reinterpret_cast<const char*>(data), ready);
        } while (size > 0 || BrotliEncoderHasMoreOutput(state_.get()) ||
                 (last && !BrotliEncoderIsFinished(state_.get())));
    }

private:
    std::unique_ptr<BrotliEncoderState, Release<BrotliEncoderDestroyInstance>> state_;
};

class BrotliDecompressor final : public Decompressor {
public:
    BrotliDecompressor() : state_(BrotliDecoderCreateInstance(nullptr, nullptr, nullptr)) {
        if (state_ == nullptr) throw std::bad_alloc();
    }

private:
    Step step(std::string_view& input, std::span<char>& output) override {
        const auto* next = as_bytes(input.data());
        auto* target = as_bytes(output.data());
        std::size_t size = input.size(), room = output.size();
        const auto result = BrotliDecoderDecompressStream(state_.get(), &size, &next, &room, &target, nullptr);
        input.remove_prefix(input.size() - size);
        output = output.last(room);
        switch (result) {
            case BROTLI_DECODER_RESULT_SUCCESS: return Step::End;
            case BROTLI_DECODER_RESULT_NEEDS_MORE_INPUT: return Step::NeedsInput;
            case BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT: return Step::More;
            default: return Step::Corrupt;
        }
    }

    std::unique_ptr<BrotliDecoderState, Release<BrotliDecoderDestroyInstance>> state_;
};

class ZstdDecompressor final : public Decompressor {
public:
    ZstdDecompressor() : state_(ZSTD_createDCtx()) {
        if (state_ == nullptr) throw std::bad_alloc();
    }

private:
    Step step(std::string_view& input, std::span<char>& output) override {
        ZSTD_inBuffer from = {input.data(), input.size(), 0};
        ZSTD_outBuffer to = {output.data(), output.size(), 0};
        const std::size_t result = ZSTD_decompressStream(state_.get(), &to, &from);
        input.remove_prefix(from.pos);
        output = output.subspan(to.pos);
        if (ZSTD_isError(result)) return Step::Corrupt;
        if (result == 0) return Step::End;
        return input.empty() && !output.empty() ? Step::NeedsInput : Step::More;
    }
    bool has_frames() const override { return true; }

    std::unique_ptr<ZSTD_DCtx, Release<ZSTD_freeDCtx>> state_;
};

}

std::unique_ptr<Compressor> make_compressor(Compression format) {
    if (format == Compression::Zstd) return nullptr;
    if (format == Compression::Brotli) return std::make_unique<BrotliCompressor>();
    return std::make_unique<ZlibCompressor>(format);
}

std::unique_ptr<Decompressor> make_decompressor(Compression format, Members members) {
    if (format == Compression::Zstd) return std::make_unique<ZstdDecompressor>();
    if (format == Compression::Brotli) return std::make_unique<BrotliDecompressor>();
    return std::make_unique<ZlibDecompressor>(format, format == Compression::Gzip ? members : Members::First);
}

Decompressor::Outcome Decompressor::decompress(std::string_view bytes, bool last, std::string& output) {
    const std::size_t start = output.size();
    const auto drop = [&](Outcome outcome) { return output.resize(start), outcome; };
    for (bool waiting = false; !waiting;) {
        if (ended_) {
            if (bytes.empty()) return Outcome::Good;
            if (!has_frames()) return Outcome::ExtraInput;
            ended_ = false;
        }
        char buffer[buffer_size];
        std::span<char> free = buffer;
        const Step result = step(bytes, free);
        const std::size_t produced = buffer_size - free.size();
        if (result == Step::Corrupt) return drop(Outcome::Corrupt);
        if (produced > room_) return drop(Outcome::TooLong);
        room_ -= produced;
        output.append(buffer, produced);
        ended_ = result == Step::End;
        waiting = result == Step::NeedsInput;
    }
    return last ? Outcome::Truncated : Outcome::Good;
}

std::string_view describe(Decompressor::Outcome outcome) {
    switch (outcome) {
        case Decompressor::Outcome::Good: return "";
        case Decompressor::Outcome::Corrupt: return "corrupt compressed data";
        case Decompressor::Outcome::TooLong: return "decompressed output exceeds size cap";
        case Decompressor::Outcome::ExtraInput: return "more input behind the end of the compressed data";
        case Decompressor::Outcome::Truncated: return "unexpected end of the compressed data";
    }
    std::unreachable();
}

}
