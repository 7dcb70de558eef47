// TCP and TLS connections for the modules beside this file. Failures are texts that begin with the class of their
// error.

#include "extensions/profile.h"
#include "io/stream.h"
#include "runtime/async_op.h"
#include "runtime/bytes.h"
#include "runtime/resource_table.h"
#include "support/json.h"
#include "support/json_source.h"

namespace quillmere {

namespace {

constexpr std::uint64_t usual_read = 65536, most_read = 1 << 20;

struct Sockets {
    ResourceTable<std::shared_ptr<Stream>> streams;
    ResourceTable<std::shared_ptr<Stream>> begun;  // that are being connected or encrypted for a Socket
    ResourceTable<std::shared_ptr<Listener>> listeners;
};

/// An id in decimal digits; anything else stands for no socket.
struct SocketId {
    std::uint32_t value;
    operator std::uint32_t() const { return value; }
};

}

template <>
struct Parameter<SocketId> : Parameter<Text> {
    SocketId get(Agent&, Arguments, std::uint32_t) { return {read_integer<std::uint32_t>(value).value_or(~0u)}; }
};

namespace {

// --- Options, as JSON texts

struct SocketTls {
    std::optional<std::string> server_name;
    std::vector<std::string> alpn, certificates;

    static constexpr std::string_view description = "struct TlsOptions";
    static void for_each_field(auto& options, auto&& visit) {
        visit("serverName", options.server_name);
        visit("alpn", options.alpn);
        visit("caCerts", options.certificates);
    }
};
struct ListenOptions {
    std::string transport;
    std::optional<std::string> host;
    std::optional<std::uint16_t> port;
    std::optional<std::string> path;
    bool shares_port = false;

    static constexpr std::string_view description = "struct ListenOptions", needed_field = "transport";
    static constexpr std::size_t shortest_list = 4;
    static void for_each_field(auto& options, auto&& visit) {
        visit("transport", options.transport);
        visit("hostname", options.host);
        visit("port", options.port);
        visit("path", options.path);
        visit("reusePort", options.shares_port);
    }
};
struct ConnectOptions {
    std::string transport;
    std::optional<std::string> host;
    std::optional<std::uint16_t> port;
    std::optional<std::string> path;
    bool encrypts = false;
    SocketTls tls;

    static constexpr std::string_view description = "struct ConnectOptions", needed_field = "transport";
    static constexpr std::size_t shortest_list = never_a_list;
    static void for_each_field(auto& options, auto&& visit) {
        visit("transport", options.transport);
        visit("hostname", options.host);
        visit("port", options.port);
        visit("path", options.path);
        visit("tls", options.encrypts);
        SocketTls::for_each_field(options.tls, visit);
    }
};

// --- Results

std::string add_stream(Sockets& sockets, const std::shared_ptr<Stream>& stream) {
    const std::string alpn = stream->alpn();
    return "{\"rid\":" + std::to_string(sockets.streams.add(stream)) +
           ",\"localAddr\":" + json_text(stream->local.text()) + ",\"remoteAddr\":" + json_text(stream->remote.text()) +
           ",\"alpn\":" + (alpn.empty() ? "null" : json_text(alpn)) + "}";
}
std::unexpected<std::string> fail(std::string text) { return std::unexpected(std::move(text)); }
std::string unsupported(const std::string& transport) {
    return "NotSupported: transport '" + transport + "' isn't supported";
}
std::string place(std::string_view verb, const std::string& host, std::uint16_t port) {
    return std::string(verb) + " '" + host + ":" + std::to_string(port) + "'";
}
constexpr std::string_view socket_closed = "BadResource: socket is closed",
                           listener_closed = "BadResource: listener is closed";

// --- Connecting and listening

/// Encrypts a connection, and closes it when that fails.
Async<Outcome<std::string>> encrypt(Sockets& sockets, std::shared_ptr<Stream> stream, std::string host, SocketTls tls) {
    TlsOptions options{tls.server_name.value_or(host), std::move(tls.alpn), std::move(tls.certificates)};
    if (!is_server_name(options.server_name)) {
        stream->close();
        co_return fail("TypeError: invalid TLS server name '" + options.server_name + "'");
    }
    const Io<> encrypted = co_await stream->start_tls(std::move(options));
    if (encrypted) co_return add_stream(sockets, stream);
    stream->close();
    co_return fail(std::string(kind_name(encrypted.error().code)) + ": " + encrypted.error().text);
}

Async<Outcome<std::string>> connect(Sockets& sockets, std::shared_ptr<Stream> stream, ConnectOptions options) {
    if (options.transport != "tcp") co_return fail(unsupported(options.transport));
    if (!options.port) co_return fail("TypeError: port is required");
    const std::string host = options.host.value_or("127.0.0.1");
    const Io<> connected = co_await stream->connect(host, *options.port);
    if (!connected) co_return fail(describe(connected.error(), place("connect", host, *options.port)));
    if (!options.encrypts) co_return add_stream(sockets, stream);
    co_return co_await encrypt(sockets, stream, host, std::move(options.tls));
}
template <class Options>
ThrowOr<Options> read_options(Agent& agent, std::string_view what, const std::string& text) {
    auto options = record_from_json<Options>(text);
    if (options) return *std::move(options);
    return agent.throw_type_error("Invalid " + std::string(what) + " options: " + options.error());
}
std::shared_ptr<Stream> make_stream(Agent& agent) { return std::make_shared<Stream>(*host_data(agent).loop.channel); }
ThrowOr<> socket_connect(Agent& agent, Sockets& sockets, Text text) {
    ConnectOptions options = TRY(read_options<ConnectOptions>(agent, "connect", text));
    return to_value(agent, connect(sockets, make_stream(agent), std::move(options)));
}

// For Sockets, which may be closed before they are connected: that ends the attempt at once.

std::uint32_t begin_socket(Agent& agent, Sockets& sockets) { return sockets.begun.add(make_stream(agent)); }
void abandon_socket(Sockets& sockets, U32 id) {
    if (const auto stream = sockets.begun.remove(id)) (*stream)->close();
}
Async<Outcome<std::string>> connect_begun(Sockets& sockets, std::uint32_t id, ConnectOptions options) {
    const auto stream = sockets.begun.get(id);
    if (!stream) co_return fail(std::string(socket_closed));
    Outcome<std::string> connected = co_await connect(sockets, *stream, std::move(options));
    sockets.begun.remove(id);
    co_return connected;
}
ThrowOr<> connect_socket(Agent& agent, Sockets& sockets, U32 id, Text text) {
    ConnectOptions options = TRY(read_options<ConnectOptions>(agent, "connect", text));
    return to_value(agent, connect_begun(sockets, id, std::move(options)));
}

Io<std::shared_ptr<Listener>> start_listener(IoChannel& channel, const std::string& host, std::uint16_t port,
                                             bool shares_port) {
    const auto addresses = resolve(host, port);
    if (!addresses) return std::unexpected(addresses.error());
    if (addresses->empty()) return std::unexpected(IoError{EADDRNOTAVAIL, "no address for host"});
    return listen(channel, addresses->front(), shares_port);
}
ThrowOr<std::string> socket_listen(Agent& agent, Sockets& sockets, Text text) {
    const auto refused = [](const std::string& why) { return "{\"error\":" + json_text(why) + "}"; };
    const ListenOptions options = TRY(read_options<ListenOptions>(agent, "listen", text));
    if (options.transport != "tcp") return refused(unsupported(options.transport));
    const std::string host = options.host.value_or("0.0.0.0");
    const std::uint16_t port = options.port.value_or(0);
    const auto listener = start_listener(*host_data(agent).loop.channel, host, port, options.shares_port);
    if (!listener) return refused(describe(listener.error(), place("listen", host, port)));
    const std::string address = json_text((*listener)->local.text());
    return "{\"rid\":" + std::to_string(sockets.listeners.add(*listener)) + ",\"addr\":" + address + "}";
}

Async<Outcome<std::string>> accept(Sockets& sockets, std::optional<std::shared_ptr<Listener>> listener) {
    if (!listener) co_return fail(std::string(listener_closed));
    const auto stream = co_await (*listener)->accept();
    if (stream) co_return add_stream(sockets, *stream);
    if (stream.error().code == ECANCELED) co_return fail(std::string(listener_closed));
    co_return fail(describe(stream.error(), "accept"));
}
Async<Outcome<std::string>> socket_accept(Sockets& sockets, SocketId id) {
    return accept(sockets, sockets.listeners.get(id));
}

void socket_listener_close(Sockets& sockets, SocketId id) {
    if (const auto listener = sockets.listeners.remove(id)) (*listener)->close();
}

// --- Connections

using MaybeStream = std::optional<std::shared_ptr<Stream>>;

Async<Outcome<ByteString>> read(MaybeStream stream, std::uint64_t most) {
    if (!stream) co_return fail(std::string(socket_closed));
    Io<std::string> bytes = co_await (*stream)->read(most);
    if (!bytes) co_return fail(describe(bytes.error(), "read"));
    co_return ByteString{*std::move(bytes)};
}
Async<Outcome<ByteString>> socket_read(Sockets& sockets, SocketId id, Text most) {
    const std::uint64_t size = read_integer<std::uint64_t>(most).value_or(usual_read);
    return read(sockets.streams.get(id), std::clamp<std::uint64_t>(size, 1, most_read));
}

Async<Outcome<std::string>> write(MaybeStream stream, std::string bytes) {
    if (!stream) co_return fail(std::string(socket_closed));
    const std::size_t size = bytes.size();
    const Io<> written = co_await (*stream)->write(std::move(bytes));
    if (!written) co_return fail(describe(written.error(), "write"));
    co_return std::to_string(size);
}
using GivenArray = GivenBytes<"socket_write expects a Uint8Array">;
Async<Outcome<std::string>> socket_write(Sockets& sockets, SocketId id, GivenArray bytes) {
    return write(sockets.streams.get(id), std::move(bytes));
}

Async<Outcome<std::string>> close_write(MaybeStream stream) {
    if (!stream) co_return fail(std::string(socket_closed));
    const Io<> closed = co_await (*stream)->close_write();
    if (!closed && closed.error().code != ENOTCONN) co_return fail(describe(closed.error(), "closeWrite"));
    co_return std::string();
}
Async<Outcome<std::string>> socket_close_write(Sockets& sockets, SocketId id) {
    return close_write(sockets.streams.get(id));
}

/// Closes the stream once the writes that wait are done.
Async<> close(std::shared_ptr<Stream> stream) {
    stream->end_reads();
    co_await stream->finish();
    stream->close();
}
void socket_close(Sockets& sockets, SocketId id) {
    if (auto stream = sockets.streams.remove(id)) close(*std::move(stream)).detach();
}

Async<Outcome<std::string>> start_tls(Sockets& sockets, MaybeStream stream, std::string host, GivenText options) {
    if (!stream) co_return fail(std::string(socket_closed));
    auto tls = options ? record_from_json<SocketTls>(*options) : SocketTls();
    if (tls && !(*stream)->is_encrypted())
        co_return co_await encrypt(sockets, *std::move(stream), std::move(host), *std::move(tls));
    (*stream)->close();
    co_return fail(tls ? "InvalidData: the connection is already TLS"
                       : "TypeError: Invalid TLS options: " + tls.error());
}
/// The old id is removed. Reads that wait there find the end of the stream.
Async<Outcome<std::string>> socket_start_tls(Sockets& sockets, SocketId id, Text host, GivenText options) {
    MaybeStream stream = sockets.streams.remove(id);
    if (stream) (*stream)->end_reads();
    return start_tls(sockets, std::move(stream), std::move(host), std::move(options));
}

/// The same for a socket that may be closed meanwhile.
Async<Outcome<std::string>> encrypt_begun(Sockets& sockets, std::uint32_t begun, Async<Outcome<std::string>> work) {
    Outcome<std::string> encrypted = co_await std::move(work);
    sockets.begun.remove(begun);
    co_return encrypted;
}
Async<Outcome<std::string>> encrypt_socket(Sockets& sockets, U32 begun, SocketId id, Text host, GivenText options) {
    if (const auto stream = sockets.streams.get(id)) sockets.begun.put(begun, *stream);
    return encrypt_begun(sockets, begun, socket_start_tls(sockets, id, std::move(host), std::move(options)));
}

bool socket_set_nodelay(Sockets& sockets, SocketId id, Flag on) {
    const auto stream = sockets.streams.get(id);
    return stream && !(*stream)->is_encrypted() && !(*stream)->is_writing() && (*stream)->set_nodelay(on);
}

constexpr Op ops[] = {
    {"socket_connect", op<socket_connect>, 1},
    {"socket_listen", op<socket_listen>, 1},
    {"socket_accept", op<socket_accept>, 1},
    {"socket_read", op<socket_read>, 2},
    {"socket_write", op<socket_write>, 2},
    {"socket_close_write", op<socket_close_write>, 1},
    {"socket_close", op<socket_close>, 1},
    {"socket_start_tls", op<socket_start_tls>, 3},
    {"socket_set_nodelay", op<socket_set_nodelay>, 2},
    {"socket_listener_close", op<socket_listener_close>, 1},
};
constexpr Op native_ops[] = {
    {"beginSocket", op<begin_socket>, 0},
    {"connectSocket", op<connect_socket>, 2},
    {"encryptSocket", op<encrypt_socket>, 4},
    {"abandonSocket", op<abandon_socket>, 1},
};
constexpr std::string_view needs[] = {"quillmere:streams"};

}

extern const ScriptSource sockets_modules[];

constinit const Extension sockets_extension{
    .name = "quillmere:sockets",
    .needs = needs,
    .ops = ops,
    .native_ops = native_ops,
    .modules = sockets_modules,
};

}
