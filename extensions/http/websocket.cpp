// The frames of WebSockets (RFC 6455, 5.2).

#include "engine/objects/operations.h"
#include "extensions/profile.h"
#include "runtime/bytes.h"
#include "support/random.h"

namespace quillmere {

namespace {

ThrowOr<> random_bytes(Agent& agent, Value count) {
    if (!count.is_integer() || (count.as_integer() != 4 && count.as_integer() != 16))
        return agent.throw_type_error("Invalid WebSocket random byte count");
    std::string bytes(static_cast<std::size_t>(count.as_integer()), '\0');
    fill_random(std::as_writable_bytes(std::span(bytes)));
    return to_byte_array(agent, bytes);
}

/// XORs the payload with the four bytes of the key, again and again.
void mask(std::span<char> payload, const char (&key)[4]) {
    for (std::size_t i = 0; i < payload.size(); ++i) payload[i] ^= key[i % 4];
}

void append_number(std::string& bytes, std::uint64_t number, int size) {
    for (int shift = 8 * (size - 1); shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}

/// A frame that is a whole message, of text or bytes.
ThrowOr<> frame_bytes(Agent& agent, U32 opcode, Value data, Flag masked) {
    const std::string text = data.is_string() ? quor::to_utf8(agent, quor::String(data)) : std::string();
    const std::string_view payload = data.is_string() ? text : bytes_of(agent, data).text();
    std::string frame;
    frame.reserve(payload.size() + 14);
    frame += static_cast<char>(0x80 | opcode);
    const int mask_bit = masked ? 0x80 : 0;
    if (payload.size() < 126) {
        frame += static_cast<char>(mask_bit | payload.size());
    } else {
        const bool is_long = payload.size() > 0xFFFF;
        frame += static_cast<char>(mask_bit | (is_long ? 127 : 126));
        append_number(frame, payload.size(), is_long ? 8 : 2);
    }
    if (!masked) return to_byte_array(agent, frame += payload);
    char key[4];
    fill_random(std::as_writable_bytes(std::span(key)));
    frame.append(key, 4);
    const std::size_t start = frame.size();
    frame += payload;
    mask(std::span(frame).subspan(start), key);
    return to_byte_array(agent, frame);
}

/// The next whole frame between two places: {opcode, last, masked, payload, end}; undefined when there is none yet. One
/// that is longer than `most` is answered without its payload, as soon as its head is there.
ThrowOr<> next_frame(Agent& agent, Bytes buffer, U32 from, U32 to, Real most) {
    const std::string_view bytes = buffer.text().substr(0, to);
    std::size_t at = from;
    const auto left = [&] { return bytes.size() - std::min(at, bytes.size()); };
    const auto byte = [&] { return static_cast<std::uint8_t>(bytes[at++]); };
    if (left() < 2) return quor::undefined;
    const int first = byte(), second = byte();
    std::uint64_t length = second & 0x7F;
    if (length > 125) {
        const std::size_t size = length == 126 ? 2 : 8;
        if (left() < size) return quor::undefined;
        length = 0;
        for (std::size_t i = 0; i < size; ++i) length = length << 8 | byte();
    }
    char key[4]{};
    const bool masked = second & 0x80;
    if (masked) {
        if (left() < 4) return quor::undefined;
        at += bytes.copy(key, 4, at);
    }
    Value payload = quor::undefined;
    if (length <= most) {
        if (left() < length) return quor::undefined;
        std::string content(bytes.substr(at, length));
        if (masked) mask(content, key);
        payload = TRY(to_byte_array(agent, content));
        at += length;
    }
    const auto name = [&](std::string_view text) { return quor::to_key(agent.heap, text); };
    return quor::create_object(agent, {{name("opcode"), Value::integer(first & 15)},
                                       {name("last"), quor::boolean(first & 0x80)},
                                       {name("masked"), quor::boolean(masked)},
                                       {name("payload"), payload},
                                       {name("end"), Value::integer(static_cast<std::int64_t>(at))}});
}

constexpr Op ops[] = {{"internal_websocket_random", op<random_bytes>, 1}};
constexpr Op native_ops[] = {{"webSocketBytes", op<frame_bytes>, 3}, {"webSocketFrame", op<next_frame>, 4}};
constexpr std::string_view needs[] = {"quillmere:fetch", "quillmere:sockets"};

}

extern const ScriptSource http_modules[];

constinit const Extension http_extension{
    .name = "quillmere:http",
    .needs = needs,
    .ops = ops,
    .native_ops = native_ops,
    .modules = http_modules,
};

}
