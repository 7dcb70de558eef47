// Connections for embedded sources (`import.meta.native`), which build the web's protocols on them:
//
//     streamOpen()                          an id, at once
//     streamConnect(id, host, port, tls)    `tls`: undefined, or {serverName, alpn, caCerts}
//     streamStartTls(id, tls)
//     streamAccept(listenerId)              an id; undefined once the listener, one of tcp_listen, is closed
//     streamRead(id, most)                  a Uint8Array, empty at the end
//     streamWrite(id, bytes)
//     streamClose(id)                       ends whatever waits, a connect too
//     streamLimitPatience(id, milliseconds) from now on, a peer that takes nothing for so long loses the connection
//
// All but the first and the last two answer promises, which are rejected with texts.

#include "extensions/net/streams.h"

#include "engine/objects/operations.h"
#include "extensions/net/net_storage.h"
#include "extensions/profile.h"
#include "runtime/async_op.h"
#include "runtime/bytes.h"

namespace quillmere {

// --- {serverName, alpn, caCerts}

struct GivenTls : std::optional<TlsOptions> {};

inline ThrowOr<GivenTls> convert_tls(Agent& agent, Value value, Gc gc) {
    if (!value.is_object()) return GivenTls{};
    const quor::Scoped object(agent, quor::Object(value));
    const auto text = [&](Value given) -> ThrowOr<std::string> { return TRY(convert_text(agent, given, gc)); };
    const auto member = [&](std::string_view name) {
        return quor::Get(agent, *object, quor::to_key(agent.heap, name), gc);
    };
    const auto list = [&](std::string_view name) -> ThrowOr<std::vector<std::string>> {
        std::vector<std::string> texts;
        const Value given = TRY(member(name));
        if (!given.is_object()) return texts;
        const quor::Scoped array(agent, quor::Object(given));
        const double length = TRY(quor::LengthOfArrayLike(agent, *array, gc));
        for (std::int64_t i = 0; i < length; ++i) {
            const Value element = TRY(quor::Get(agent, *array, quor::PropertyKey::integer(i), gc));
            texts.push_back(TRY(text(element)));
        }
        return texts;
    };
    TlsOptions options;
    const Value name = TRY(member("serverName"));
    options.server_name = TRY(text(name));
    options.alpn = TRY(list("alpn"));
    options.certificates = TRY(list("caCerts"));
    return GivenTls{std::move(options)};
}
template <>
struct Parameter<GivenTls> : ConvertedParameter<GivenTls, convert_tls> {};

std::shared_ptr<Stream> find_stream(Agent& agent, const OpenStreams& streams, std::uint32_t id) {
    if (const auto stream = streams.table.get(id)) return *stream;
    const auto closed = std::make_shared<Stream>(*host_data(agent).loop.channel);
    closed->close();
    return closed;
}

namespace {

std::uint32_t stream_open(Agent& agent, OpenStreams& streams) {
    return streams.table.add(std::make_shared<Stream>(*host_data(agent).loop.channel));
}
void stream_close(OpenStreams& streams, U32 id) {
    if (const auto stream = streams.table.remove(id)) (*stream)->close();
}

void stream_limit_patience(OpenStreams& streams, U32 id, U32 milliseconds) {
    if (const auto stream = streams.table.get(id)) (*stream)->limit_patience(static_cast<int>(milliseconds));
}

Async<Io<>> connect(std::shared_ptr<Stream> stream, std::string host, std::uint16_t port, GivenTls tls) {
    const Io<> connected = co_await stream->connect(std::move(host), port);
    if (!connected) co_return connected;
    stream->set_nodelay(true);
    if (!tls) co_return connected;
    co_return co_await stream->start_tls(*std::move(tls));
}
Async<Io<>> stream_connect(Agent& agent, OpenStreams& streams, U32 id, Text host, U32 port, GivenTls tls) {
    return connect(find_stream(agent, streams, id), std::move(host), static_cast<std::uint16_t>(port), std::move(tls));
}
Async<Io<>> stream_start_tls(Agent& agent, OpenStreams& streams, U32 id, GivenTls tls) {
    return find_stream(agent, streams, id)->start_tls(std::move(tls).value_or(TlsOptions()));
}

Async<Io<std::optional<U32>>> accept(OpenStreams& streams, std::optional<std::shared_ptr<Listener>> listener) {
    constexpr unsigned for_files = 16;  // clients could take all descriptors, and no database could change any more
    if (!listener) co_return std::nullopt;
    const auto stream = co_await (*listener)->accept(for_files);
    if (!stream && stream.error().code == ECANCELED) co_return std::nullopt;
    if (!stream) co_return std::unexpected(stream.error());
    (*stream)->set_nodelay(true);
    co_return U32{streams.table.add(*stream)};
}
Async<Io<std::optional<U32>>> stream_accept(NetStorage& net, OpenStreams& streams, U32 listener) {
    return accept(streams, net.listeners.get(listener));
}

Async<Io<ByteString>> read(std::shared_ptr<Stream> stream, std::uint32_t most) {
    Io<std::string> bytes = co_await stream->read(most);
    if (!bytes) co_return std::unexpected(std::move(bytes.error()));
    co_return ByteString{*std::move(bytes)};
}
Async<Io<ByteString>> stream_read(Agent& agent, OpenStreams& streams, U32 id, U32 most) {
    return read(find_stream(agent, streams, id), std::min<std::uint32_t>(most, 1 << 20));
}
Async<Io<>> stream_write(Agent& agent, OpenStreams& streams, U32 id, Bytes bytes) {
    return find_stream(agent, streams, id)->write(std::string(bytes.text()));
}

constexpr Op native_ops[] = {
    {"streamOpen", op<stream_open>, 0},          {"streamConnect", op<stream_connect>, 4},
    {"streamStartTls", op<stream_start_tls>, 2}, {"streamAccept", op<stream_accept>, 1},
    {"streamRead", op<stream_read>, 2},          {"streamWrite", op<stream_write>, 2},
    {"streamClose", op<stream_close>, 1},        {"streamLimitPatience", op<stream_limit_patience>, 2},
};
constexpr std::string_view needs[] = {"quillmere:net"};

}

constinit const Extension net_streams_extension{
    .name = "quillmere:net-streams",
    .needs = needs,
    .native_ops = native_ops,
};

}
