// The codecs behind the streams that compress, decompress and decode. Scripts know them by number.

#include <algorithm>

#include "engine/objects/array.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "runtime/stable_bytes.h"
#include "support/compress.h"
#include "support/text_codec.h"

namespace quillmere {

namespace {

using Codec = std::variant<std::unique_ptr<Compressor>, std::unique_ptr<Decompressor>, TextDecoder>;

/// About how much memory each kind takes, so that the collector comes in time for streams that scripts forget.
constexpr std::uint64_t codec_bytes[] = {270'000, 45'000, 200};

struct CodecTable {
    struct Entry {
        Codec codec;
        quor::OwnedBytes owned;
    };
    std::unordered_map<std::uint32_t, Entry> codecs;
    std::uint32_t last_id = 0;
};

std::optional<Compression> find_format(std::string_view name) {
    constexpr std::pair<std::string_view, Compression> formats[] = {
        {"gzip", Compression::Gzip},
        {"deflate", Compression::Deflate},
        {"deflate-raw", Compression::DeflateRaw},
        {"brotli", Compression::Brotli},
    };
    const auto found = std::ranges::find(formats, name, &std::pair<std::string_view, Compression>::first);
    return found == std::end(formats) ? std::nullopt : std::optional(found->second);
}

ThrowOr<const Encoding*> get_encoding(Agent& agent, std::string_view label) {
    if (const Encoding* encoding = find_encoding(label)) return encoding;
    return agent.throw_range_error("Unknown or unsupported encoding");
}

ThrowOr<std::string> internal_stream_encoding(Agent& agent, Text label) {
    return std::string(TRY(get_encoding(agent, label))->name);
}

ThrowOr<Codec> make_codec(Agent& agent, std::string_view kind, std::string_view format, TextDecoder::Options options) {
    if (kind == "decode") return Codec(TextDecoder(*TRY(get_encoding(agent, format)), options));
    const auto compression = find_format(format);
    if (compression && kind == "compress") return Codec(make_compressor(*compression));
    if (compression && kind == "decompress") return Codec(make_decompressor(*compression));
    return agent.throw_type_error("Unsupported compression format");
}

ThrowOr<std::uint32_t> internal_stream_codec_create(Agent& agent, CodecTable& table, Text kind, Text format, Flag fatal,
                                                    Flag ignore_bom) {
    Codec codec = TRY(make_codec(agent, kind, format, {.fatal = fatal, .ignore_bom = ignore_bom}));
    quor::OwnedBytes owned;
    owned.set(agent.heap, codec_bytes[codec.index()]);
    table.codecs.insert_or_assign(++table.last_id, CodecTable::Entry{std::move(codec), std::move(owned)});
    return table.last_id;
}

struct Output {
    std::string data;
    bool invalid = false;
};

Output process(Codec& codec, std::string_view input, bool finish) {
    Output output;
    if (const auto compressor = std::get_if<std::unique_ptr<Compressor>>(&codec)) {
        (*compressor)->compress(input, finish, output.data);
    } else if (const auto decompressor = std::get_if<std::unique_ptr<Decompressor>>(&codec)) {
        output.invalid = (*decompressor)->decompress(input, finish, output.data) != Decompressor::Outcome::Good;
    } else if (!std::get<TextDecoder>(codec).decode(input, finish, output.data)) {
        output = {.data = "", .invalid = true};
    }
    return output;
}

/// Answers [output, invalid]. A codec that has finished or failed is gone.
ThrowOr<> run_codec(Agent& agent, CodecTable& table, U32 id, StableBytes input, Flag finish) {
    const auto found = table.codecs.find(id);
    if (found == table.codecs.end()) return agent.throw_type_error("Codec is closed");
    const Output output = process(found->second.codec, input.text(), finish);
    const bool is_text = std::holds_alternative<TextDecoder>(found->second.codec);
    if (finish || output.invalid) table.codecs.erase(found);
    const Value data = TRY(is_text ? to_string(agent, output.data) : to_byte_array(agent, output.data));
    const Value result[] = {data, quor::boolean(output.invalid)};
    return quor::create_array(agent, result);
}

ThrowOr<> internal_stream_codec_process(Agent& agent, CodecTable& table, U32 id, Value input, Flag finish) {
    if (input.tag() != quor::Tag::ArrayBuffer) return agent.throw_type_error("Expected an ArrayBuffer");
    if (!agent.heap[quor::Index<quor::BufferHeapData>(input)].block)
        return agent.throw_type_error("Detached input buffer");
    return run_codec(agent, table, id, {{}, bytes_of(agent, input)}, finish);
}

void internal_stream_codec_release(CodecTable& table, U32 id) { table.codecs.erase(id); }

constexpr Op ops[] = {
    {"internal_stream_encoding", op<internal_stream_encoding>, 1},
    {"internal_stream_codec_create", op<internal_stream_codec_create>, 4},
    {"internal_stream_codec_process", op<internal_stream_codec_process>, 3},
    {"internal_stream_codec_release", op<internal_stream_codec_release>, 1},
};
constexpr Op native_ops[] = {
    {"makeCodec", op<internal_stream_codec_create>, 4},
    {"runCodec", op<run_codec>, 3},
};

}

extern const ScriptSource streams_modules[];

constinit const Extension streams_extension{
    .name = "quillmere:streams",
    .ops = ops,
    .native_ops = native_ops,
    .modules = streams_modules,
};

}
