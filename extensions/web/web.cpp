// The ops behind the small web APIs: base64, text encodings, clocks, the user agent.

#include <chrono>

#include "engine/objects/operations.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "runtime/packet.h"
#include "runtime/stable_bytes.h"
#include "support/ascii.h"
#include "support/base64.h"
#include "support/project.h"
#include "support/text_codec.h"
#include "support/utf.h"

namespace quillmere {

namespace {

// --- Base64

/// The characters of a text as bytes. None may lie above U+00FF.
ThrowOr<std::string> latin1_bytes(Agent& agent, const std::string& text) {
    std::string bytes;
    bytes.reserve(text.size());
    for (std::size_t position = 0; position < text.size();) {
        const char32_t point = utf::next(text, position);
        if (point > 0xFF) {
            std::string message =
                "InvalidCharacterError: The string to be encoded contains characters outside of the Latin1 range. "
                "Found: '";
            utf::append(message, point);
            return agent.throw_error(message + "'");
        }
        bytes += static_cast<char>(point);
    }
    return bytes;
}

std::string to_base64(Bytes data) { return base64_encode(data.text()); }
ThrowOr<std::string> btoa(Agent& agent, Text data) { return base64_encode(TRY(latin1_bytes(agent, data))); }

ThrowOr<std::string> atob(Agent& agent, Text data) {
    const auto bytes = base64_decode(TRY(latin1_bytes(agent, data)));
    if (!bytes) return agent.throw_error("InvalidCharacterError: The string to be decoded is not correctly encoded.");
    std::string text;
    for (const char byte : *bytes) utf::append(text, static_cast<unsigned char>(byte));
    return text;
}

// --- Text encodings

std::string internal_text_encode(Text text) { return to_byte_text(text); }

std::string canonical_label(std::string_view label) {
    std::string canonical = to_lower(label);
    std::ranges::replace(canonical, '_', '-');
    return canonical;
}

ThrowOr<> decode_bytes(Agent& agent, std::string_view bytes, const Encoding& encoding, TextDecoder::Options options) {
    // Faster than through the decoder, which copies: most texts are valid UTF-8.
    if (encoding.decoder == Encoding::Utf8 && utf::is_valid_utf8(bytes)) {
        if (!options.ignore_bom && bytes.starts_with("\uFEFF")) bytes.remove_prefix(3);
        return to_string(agent, bytes);
    }
    std::string text;
    if (TextDecoder(encoding, options).decode(bytes, true, text)) return to_string(agent, text);
    std::string name(encoding.name);
    for (char& character : name) character = static_cast<char>(std::toupper(static_cast<unsigned char>(character)));
    return agent.throw_type_error("The encoded data was not valid " + name);
}

/// internal_text_decode(byte text, label, fatal)
ThrowOr<> internal_text_decode(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Text bytes = TRY(convert_text(agent, arguments[0], gc));
    const std::string label =
        arguments[1].is_undefined() ? "utf-8" : canonical_label(TRY(convert_text(agent, arguments[1], gc)));
    const bool fatal = arguments[2] == quor::boolean(true);
    const Encoding* encoding = find_encoding(label);
    if (!encoding && fatal) return agent.throw_range_error("The encoding '" + label + "' is not supported");
    if (!encoding) encoding = find_encoding("utf-8");
    return decode_bytes(agent, from_byte_text(bytes), *encoding, {.fatal = fatal, .ignore_bom = true});
}

/// internal_text_encode_into(source, destination bytes, length): "bytes:read:written"
ThrowOr<> internal_text_encode_into(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Text source = TRY(convert_text(agent, arguments[0], gc));
    const Text destination = TRY(convert_text(agent, arguments[1], gc));
    const double length = std::max(TRY(quor::ToIntegerOrInfinity(agent, arguments[2], gc)), 0.0);
    if (length > quor::max_string_bytes / 4) return agent.throw_allocation_exception();
    std::string bytes = from_byte_text(destination);
    bytes.resize(static_cast<std::size_t>(length));
    const std::string_view fitting = fitting_text(source, bytes.size());
    fitting.copy(bytes.data(), bytes.size());
    return to_value(agent, to_byte_text(bytes) + ":" + std::to_string(utf::utf16_length(fitting)) + ":" +
                               std::to_string(fitting.size()));
}

// --- The same for embedded sources, on buffers and views

/// The UTF-8 of a text.
ThrowOr<> encode_text(Agent& agent, Value, Arguments arguments, Gc gc) {
    const quor::String string = TRY(quor::ToString(agent, arguments[0], gc));
    const std::string_view text = quor::text_of(agent, string);
    return to_byte_array(agent, utf::is_ascii(text) ? text : std::string_view(utf::to_well_formed(text)));
}

/// Encodes as much as fits. Answers how many UTF-16 units were read and how many bytes written.
ThrowOr<> encode_text_into(Agent& agent, Value, Arguments arguments, Gc gc) {
    const quor::String string = TRY(quor::ToString(agent, arguments[0], gc));
    const Bytes place = bytes_of(agent, arguments[1]);
    const std::string_view fitting = fitting_text(quor::text_of(agent, string), place.size());
    const std::string utf8 = utf::to_well_formed(fitting);
    copy_bytes(utf8, place.data());
    return quor::create_object(
        agent, {{quor::to_key(agent.heap, "read"), quor::make_number(agent.heap, utf::utf16_length(fitting))},
                {quor::to_key(agent.heap, "written"), quor::make_number(agent.heap, fitting.size())}});
}

ThrowOr<> decode_text(Agent& agent, StableBytes bytes, Text label, Flag fatal, Flag ignore_bom) {
    return decode_bytes(agent, bytes.text(), *find_encoding(label), {.fatal = fatal, .ignore_bom = ignore_bom});
}

// --- Clocks

double internal_performance_now() {
    static const auto start = std::chrono::steady_clock::now();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}
double internal_performance_time_origin() {
    static const double origin =
        std::chrono::duration<double, std::milli>(std::chrono::system_clock::now().time_since_epoch()).count();
    return origin;
}

// --- Clones

/// A further object over the same memory, for structuredClone.
ThrowOr<> op_structured_clone_new_sab(Agent& agent, Value value) {
    if (value.tag() != quor::Tag::SharedArrayBuffer) {
        return agent.throw_type_error("op_structured_clone_new_sab expects a SharedArrayBuffer");
    }
    const quor::BufferHeapData& buffer = agent.heap[quor::Index<quor::BufferHeapData>(value)];
    return quor::create_buffer(agent, buffer.block, buffer.resizable);
}

/// A copy of plain data; undefined: there is more in the value than that.
ThrowOr<> clone_plain(Agent& agent, Value, Arguments arguments, Gc) {
    const std::optional<Packet> packet = pack(agent, arguments[0], [](Value) { return false; });
    return packet ? unpack(agent, *packet) : quor::undefined;
}

// --- The machine

/// No battery is asked: the record of a machine that runs from the mains.
std::string internal_battery_info() {
    return R"({"charging":false,"level":1.0,"chargingTime":null,"dischargingTime":null})";
}

std::string internal_navigator_user_agent() {
    return std::string("Mozilla/5.0 (X11; Linux ")
        .append(processor)
        .append(") AppleWebKit/537.36 (KHTML, like Gecko) Quillmere/0.2.0");
}

constexpr Op ops[] = {
    {"internal_text_encode", op<internal_text_encode>, 1},
    {"internal_text_decode", internal_text_decode, 3},
    {"internal_text_encode_into", internal_text_encode_into, 2},
    {"internal_performance_now", op<internal_performance_now>, 0},
    {"internal_performance_time_origin", op<internal_performance_time_origin>, 0},
    {"op_structured_clone_new_sab", op<op_structured_clone_new_sab>, 1},
    {"internal_navigator_user_agent", op<internal_navigator_user_agent>, 0},
    {"internal_battery_info", op<internal_battery_info>, 0},
};
constexpr Op native_ops[] = {
    {"encodeText", encode_text, 1},
    {"encodeTextInto", encode_text_into, 2},
    {"decodeText", op<decode_text>, 4},
    {"btoa", op<btoa>, 1},
    {"atob", op<atob>, 1},
    {"toBase64", op<to_base64>, 1},
    {"clonePlain", clone_plain, 1},
};
constexpr Op global_ops[] = {{"btoa", op<btoa>, 1}, {"atob", op<atob>, 1}};

}

extern const ScriptSource web_modules[];

constinit const Extension web_extension{
    .name = "quillmere:web",
    .ops = ops,
    .global_ops = global_ops,
    .native_ops = native_ops,
    .modules = web_modules,
};

}
