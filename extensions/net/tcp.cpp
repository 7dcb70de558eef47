// TCP for scripts: connections and listeners, known by numbers. Successes are JSON texts.

#include "extensions/net/net_storage.h"
#include "extensions/profile.h"
#include "runtime/async_op.h"
#include "runtime/bytes.h"
#include "support/base64.h"

namespace quillmere {

using Size = Decimal<std::uint64_t, "Error: Invalid buffer size">;
constexpr std::uint64_t most_read = 65536;

/// Bytes, two hexadecimal digits each.
struct HexText : std::string {};
template <>
struct Parameter<HexText> : Parameter<Text> {
    bool accepts(Agent& agent, ThrowOr<>& answer) {
        bytes = hex_decode(value);
        if (bytes) return true;
        answer = quor::make_string(
            agent, value.size() % 2 ? "Error: Invalid hex string length" : "Error: Invalid hex character");
        return false;
    }
    HexText get(Agent&, Arguments, std::uint32_t) { return {*std::move(bytes)}; }
    std::optional<std::string> bytes;
};

namespace {

// --- Connections and listeners

constexpr std::string_view stub_answer = "Error: Use async version for TCP operations";
std::string tcp_stub() { return std::string(stub_answer); }
std::string tcp_connect(Text, Port) { return std::string(stub_answer); }

std::string add_stream(NetStorage& net, const std::shared_ptr<Stream>& stream) {
    return R"({"success":true,"localAddr":")" + stream->local.text() + R"(","remoteAddr":")" + stream->remote.text() +
           R"(","resourceId":)" + std::to_string(net.streams.add(stream)) + "}";
}

Async<Outcome<std::string>> connect(IoChannel& channel, NetStorage& net, std::string host, std::uint16_t port) {
    const auto fail = [](const std::string& why) { return std::unexpected("Error: " + why); };
    // Here an IPv6 address may have its brackets.
    const bool brackets = host.starts_with('[') && host.ends_with(']') && host.contains(':');
    const std::string name = brackets ? host.substr(1, host.size() - 2) : host;
    const auto addresses = co_await find_addresses(channel, name, port);
    if (!addresses) co_return fail(lookup_error(host, addresses.error().text));
    if (addresses->empty()) co_return fail(lookup_error(host, "No addresses found"));
    const auto stream = std::make_shared<Stream>(channel);
    const Io<> connected = co_await stream->connect(*addresses);
    if (connected) co_return add_stream(net, stream);
    const std::string target = host + ":" + std::to_string(port);
    switch (connected.error().code) {
        case ECONNREFUSED: co_return fail("Connection refused: Connection refused to " + target);
        case ETIMEDOUT: co_return fail("Connection timeout: Connection timeout to " + target);
        default: co_return fail(net_error(connected.error()));
    }
}
Async<Outcome<std::string>> tcp_connect_async(Agent& agent, NetStorage& net, Text host, Port port) {
    return connect(*host_data(agent).loop.channel, net, std::move(host), port);
}

std::string tcp_listen(Agent& agent, NetStorage& net, Text host, Port port, Text share_port) {
    const auto address = Address::parse(host, port);
    if (!address) return failure_json(bind_error(host, port, {}));
    const auto listener = listen(*host_data(agent).loop.channel, *address, share_port == "true");
    if (!listener) return failure_json(bind_error(host, port, listener.error()));
    return R"({"success":true,"localAddr":")" + (*listener)->local.text() + R"(","resourceId":)" +
           std::to_string(net.listeners.add(*listener)) + "}";
}

Async<Outcome<std::string>> accept(NetStorage& net, std::optional<std::shared_ptr<Listener>> listener) {
    if (!listener) co_return std::unexpected("TCP listener resource not found");
    const auto stream = co_await (*listener)->accept();
    if (stream) co_return add_stream(net, *stream);
    if (stream.error().code == ECANCELED) co_return std::unexpected("Listener closed");
    co_return std::unexpected("Error accepting connection: " + stream.error().text);
}
Async<Outcome<std::string>> tcp_accept_async(NetStorage& net, ResourceId id) {
    return accept(net, net.listeners.get(id));
}

std::string tcp_listener_close(NetStorage& net, ResourceId id) {
    const auto listener = net.listeners.remove(id);
    if (!listener) return "Error: Resource not found";
    (*listener)->close();
    return success_json(id);
}

// --- Reading and writing

using FoundStream = std::optional<std::shared_ptr<Stream>>;

std::string not_found(std::uint32_t id) { return "Error: TCP stream resource " + std::to_string(id) + " not found"; }

template <class Result, Result (*convert)(std::string)>
Async<Outcome<Result>> read(FoundStream stream, std::string otherwise, std::uint64_t most) {
    if (!stream) co_return std::unexpected(std::move(otherwise));
    Io<std::string> bytes = co_await (*stream)->read(std::min(most, most_read));
    if (!bytes) co_return std::unexpected("Error reading from TCP stream: " + bytes.error().text);
    co_return convert(*std::move(bytes));
}
std::string as_text(std::string bytes) { return bytes; }
std::string as_hex(std::string bytes) { return hex_encode(bytes); }
ByteString as_bytes(std::string bytes) { return {std::move(bytes)}; }

template <std::string (*convert)(std::string)>
Async<Outcome<std::string>> tcp_read(NetStorage& net, ResourceId id, Size size) {
    return read<std::string, convert>(net.streams.get(id), not_found(id), size);
}
/// Unlike the others, it reports wrong arguments through its promise, too.
Async<Outcome<ByteString>> tcp_read_async_bytes(NetStorage& net, Text id, Text size) {
    const auto number = read_integer<std::uint32_t>(id);
    const auto most = read_integer<std::uint64_t>(size);
    const FoundStream stream = number && most ? net.streams.get(*number) : std::nullopt;
    return read<ByteString, as_bytes>(stream, "Error: TCP stream resource not found", std::max(most.value_or(1), 1ul));
}

Async<Outcome<std::string>> write(FoundStream stream, std::uint32_t id, std::string bytes) {
    if (!stream) co_return std::unexpected(not_found(id));
    const std::string answer = R"({"success":true,"bytesWritten":)" + std::to_string(bytes.size()) + "}";
    const Io<> written = co_await (*stream)->write(std::move(bytes));
    if (!written) co_return std::unexpected("Error writing to TCP stream: " + written.error().text);
    co_return answer;
}
template <class Given>
Async<Outcome<std::string>> tcp_write(NetStorage& net, ResourceId id, Given bytes) {
    return write(net.streams.get(id), id, std::move(bytes));
}
using GivenArray = GivenBytes<"tcp_write_async_bytes expects a Uint8Array">;

/// Reads and writes that wait go on; the peer sees the end after the last write.
std::string tcp_close(NetStorage& net, ResourceId id) {
    const FoundStream stream = net.streams.remove(id);
    if (!stream) return "Error: Resource not found";
    (*stream)->finish().detach();
    return success_json(id);
}

// --- Options

std::string tcp_set_nodelay(NetStorage& net, ResourceId id,
                            Switch<"Error: Invalid nodelay value (use 'true' or 'false')"> on) {
    const FoundStream stream = net.streams.get(id);
    if (!stream) return "Error: TCP stream resource not found";
    if ((*stream)->is_writing() || !(*stream)->set_nodelay(on)) return "Error: Could not set nodelay on the TCP stream";
    return success_json(id, on ? R"(,"nodelay":true)" : R"(,"nodelay":false)");
}
std::string tcp_set_keepalive(NetStorage& net, ResourceId id,
                              Switch<"Error: Invalid keepalive value (use 'true' or 'false')"> on) {
    const FoundStream stream = net.streams.get(id);
    if (!stream) return "Error: TCP stream resource not found";
    (*stream)->set_keepalive(on);
    return success_json(id, on ? R"(,"keepalive":true)" : R"(,"keepalive":false)");
}

constexpr Op ops[] = {
    {"tcp_connect", op<tcp_connect>, 2},
    {"tcp_connect_async", op<tcp_connect_async>, 2},
    {"tcp_listen", op<tcp_listen>, 3},
    {"tcp_accept", op<tcp_stub>, 1},
    {"tcp_accept_async", op<tcp_accept_async>, 1},
    {"tcp_read", op<tcp_stub>, 2},
    {"tcp_read_async", op<tcp_read<as_text>>, 2},
    {"tcp_read_async_hex", op<tcp_read<as_hex>>, 2},
    {"tcp_read_async_bytes", op<tcp_read_async_bytes>, 2},
    {"tcp_write", op<tcp_stub>, 2},
    {"tcp_write_async", op<tcp_write<Text>>, 2},
    {"tcp_write_async_hex", op<tcp_write<HexText>>, 2},
    {"tcp_write_async_bytes", op<tcp_write<GivenArray>>, 2},
    {"tcp_close", op<tcp_close>, 1},
    {"tcp_listener_close", op<tcp_listener_close>, 1},
    {"tcp_set_nodelay", op<tcp_set_nodelay>, 2},
    {"tcp_set_keepalive", op<tcp_set_keepalive>, 2},
};

}

constinit const Extension net_extension{
    .name = "quillmere:net",
    .ops = ops,
};

}
