// Blobs as the internal_blob_ operations know them: by an id, their bytes as decimal numbers between commas. Blob
// objects hold their bytes themselves (blob.js); one enters the store when somebody asks for its id.

#include <chrono>
#include <cmath>

#include "engine/objects/operations.h"
#include "extensions/profile.h"
#include "runtime/bytes.h"
#include "runtime/host_data.h"
#include "support/number_text.h"
#include "support/random.h"

namespace quillmere {

namespace {

struct BlobRecord {
    std::string data, type;
};
struct BlobStore {
    std::unordered_map<std::string, BlobRecord> blobs;

    std::string add(BlobRecord blob) {
        std::string id = random_uuid();
        blobs.insert_or_assign(id, std::move(blob));
        return id;
    }
};

ThrowOr<BlobRecord*> find_blob(Agent& agent, const std::string& id) {
    const auto found = storage<BlobStore>(agent).blobs.find(id);
    if (found == storage<BlobStore>(agent).blobs.end()) return agent.throw_error("Invalid blob ID");
    return &found->second;
}

ThrowOr<std::string> text_or_none(Agent& agent, Value value, Gc gc) {
    if (value.is_nullish()) return std::string();
    return TRY(convert_text(agent, value, gc));
}

/// internal_blob_create(byte text, type): the id
ThrowOr<> blob_create(Agent& agent, Value, Arguments arguments, Gc gc) {
    std::string type = TRY(text_or_none(agent, arguments[1], gc));
    const std::string bytes = TRY(text_or_none(agent, arguments[0], gc));
    return to_value(agent, storage<BlobStore>(agent).add({from_byte_text(bytes), std::move(type)}));
}

/// A bound of a slice as a position; a negative one counts from the end.
std::size_t position(double bound, std::size_t size) {
    const double length = static_cast<double>(size);
    bound = std::isnan(bound) ? 0 : std::trunc(bound);
    return static_cast<std::size_t>(bound < 0 ? std::max(length + bound, 0.0) : std::min(bound, length));
}

/// internal_blob_slice(id, start, end, type): the id of the new blob
ThrowOr<> blob_slice(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string id = TRY(convert_text(agent, arguments[0], gc));
    const double start = arguments[1].is_undefined() ? 0 : TRY(quor::ToNumber(agent, arguments[1], gc));
    std::string type;
    if (!arguments[3].is_undefined()) type = TRY(convert_text(agent, arguments[3], gc));
    // The record stays: nothing is ever taken out.
    const std::string& data = TRY(find_blob(agent, id))->data;
    const double end = arguments[2].is_undefined() ? HUGE_VAL : TRY(quor::ToNumber(agent, arguments[2], gc));
    const std::size_t from = position(start, data.size()), to = std::max(from, position(end, data.size()));
    return to_value(agent, storage<BlobStore>(agent).add({data.substr(from, to - from), std::move(type)}));
}

ThrowOr<std::string> blob_bytes(Agent& agent, Text id) { return to_byte_text(TRY(find_blob(agent, id))->data); }
ThrowOr<double> blob_size(Agent& agent, Text id) { return static_cast<double>(TRY(find_blob(agent, id))->data.size()); }
ThrowOr<std::string> blob_type(Agent& agent, Text id) { return TRY(find_blob(agent, id))->type; }
ThrowOr<std::string> blob_text(Agent& agent, Text id) { return TRY(find_blob(agent, id))->data; }

/// internal_file_create(byte text, name, type, time): "id:name:time"
ThrowOr<> file_create(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::string name = TRY(convert_text(agent, arguments[1], gc));
    const auto now = std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now());
    const double time = arguments[3].is_undefined() ? std::max(0.0, static_cast<double>(now.time_since_epoch().count()))
                                                    : TRY(quor::ToNumber(agent, arguments[3], gc));
    std::string type = TRY(text_or_none(agent, arguments[2], gc));
    const std::string bytes = TRY(text_or_none(agent, arguments[0], gc));
    const std::string id = storage<BlobStore>(agent).add({from_byte_text(bytes), std::move(type)});
    return to_value(agent, id + ":" + name + ":" + positional(time));
}

// --- FormData objects keep their entries themselves: these operations know of none.

std::string form_create() { return random_uuid(); }
std::string form_changed() { return "success"; }
std::string form_text() { return ""; }
std::string form_list() { return "[]"; }
std::uint32_t form_has() { return 0; }

// --- For blob.js

/// joinParts(parts, grows): a Uint8Array with the UTF-8 of texts and the bytes of buffers and views. `grows`: the first
/// part is another blob's array. The others go right behind it where there is room, and a copy leaves some for the
/// next: else blob = new Blob([blob, piece]) would copy all for each piece.
ThrowOr<> join_parts(Agent& agent, Value, Arguments arguments, Gc gc) {
    const std::vector<Value> parts = TRY(quor::CreateListFromArrayLike(agent, arguments[0], gc));
    const bool grows = arguments[1] == quor::boolean(true);
    std::vector<std::string> texts;
    texts.reserve(parts.size());  // so that they stay where the pieces point to
    std::vector<std::string_view> pieces;
    std::size_t size = 0;
    for (const Value part : parts) {
        pieces.push_back(part.is_string() ? texts.emplace_back(quor::to_utf8(agent, quor::String(part)))
                                          : bytes_of(agent, part).text());
        size += pieces.back().size();
    }
    const auto copy_from = [&](std::size_t first, std::byte* place) {
        for (const std::string_view piece : std::span(pieces).subspan(first)) place = copy_bytes(piece, place);
    };
    if (grows) {
        const quor::Index<quor::BufferHeapData> buffer = agent.heap[quor::Index<quor::ViewHeapData>(parts[0])].buffer;
        quor::Block& block = *agent.heap[buffer].block.get();
        if (pieces[0].size() == block.length && size <= block.maximum) {
            copy_from(1, block.data() + block.length);
            block.length = size;
            quor::count_growth(agent, buffer);
            return quor::create_view(agent, quor::Tag::Uint8Array, buffer, 0, size);
        }
    }
    ByteArray joined = ByteArray::allocate(grows && parts.size() > 1 ? size + size / 2 : size);
    joined.block->length = size;
    copy_from(0, joined.bytes().data());
    return to_value(agent, std::move(joined));
}

/// storeBlob(bytes, type): the id
std::string store_blob(BlobStore& store, Bytes bytes, Text type) {
    return store.add({std::string(bytes.text()), type});
}

/// For URL.createObjectURL.
std::string new_blob_address() { return "blob:null/" + random_uuid(); }

constexpr Op ops[] = {
    {"internal_blob_create", blob_create, 2},          {"internal_blob_slice", blob_slice, 4},
    {"internal_blob_get_data", op<blob_bytes>, 1},     {"internal_blob_get_size", op<blob_size>, 1},
    {"internal_blob_get_type", op<blob_type>, 1},      {"internal_blob_stream", op<blob_bytes>, 1},
    {"internal_blob_array_buffer", op<blob_bytes>, 1}, {"internal_blob_text", op<blob_text>, 1},
    {"internal_file_create", file_create, 4},          {"internal_formdata_create", op<form_create>, 0},
    {"internal_formdata_append", op<form_changed>, 3}, {"internal_formdata_delete", op<form_changed>, 2},
    {"internal_formdata_get", op<form_text>, 2},       {"internal_formdata_get_all", op<form_list>, 2},
    {"internal_formdata_has", op<form_has>, 2},        {"internal_formdata_set", op<form_changed>, 3},
    {"internal_formdata_keys", op<form_list>, 1},      {"internal_formdata_values", op<form_list>, 1},
    {"internal_formdata_entries", op<form_list>, 1},
};
constexpr Op native_ops[] = {
    {"joinParts", join_parts, 2}, {"storeBlob", op<store_blob>, 2}, {"newBlobAddress", op<new_blob_address>, 0}};

constexpr std::string_view needs[] = {"quillmere:web", "quillmere:streams"};

}

extern const ScriptSource file_modules[];

constinit const Extension file_extension{
    .name = "quillmere:file",
    .needs = needs,
    .ops = ops,
    .native_ops = native_ops,
    .modules = file_modules,
};

}
