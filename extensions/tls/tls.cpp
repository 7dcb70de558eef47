// Encrypted connections for scripts, known by numbers. Bytes are hexadecimal texts.

#include "extensions/profile.h"
#include "io/stream.h"
#include "runtime/async_op.h"
#include "runtime/resource_table.h"
#include "support/base64.h"

namespace quillmere {

/// The number of a connection in decimal digits. For anything else the op throws.
struct Rid {
    std::uint32_t value;
    operator std::uint32_t() const { return value; }
};
template <>
struct Parameter<Rid> : Parameter<Text> {
    bool accepts(Agent& agent, ThrowOr<>& answer) {
        number = read_integer<std::uint32_t>(value);
        if (!number) answer = agent.throw_error("Invalid RID");
        return number.has_value();
    }
    Rid get(Agent&, Arguments, std::uint32_t) { return {*number}; }
    std::optional<std::uint32_t> number;
};

namespace {

struct Connection {
    std::shared_ptr<Stream> stream;
    Gate turns;                // reads and writes of one connection wait for one another
    std::uint32_t writes = 0;  // that have not ended
    bool closed = false;

    /// Ends the connection after the last write, whether or not a read still waits.
    void end_if_due() {
        if (closed && writes == 0) stream->finish().detach();
    }
};
using ConnectionPointer = std::shared_ptr<Connection>;
struct TlsResources {
    ResourceTable<ConnectionPointer> table;
    /// Null if there is none: the operations below report that.
    ConnectionPointer get(std::uint32_t id) const { return table.get(id).value_or(nullptr); }
};

constexpr const char* not_found = "Resource not found or invalid type";
using Texts = Async<Outcome<std::string>>;

Texts connect(IoChannel& channel, TlsResources& resources, std::string host, std::string port) {
    if (!is_server_name(host)) co_return std::unexpected("Invalid DNS name");
    const auto number = read_integer<std::uint16_t>(port);
    if (!number) co_return std::unexpected("TCP connect failed: invalid port value");
    const auto stream = std::make_shared<Stream>(channel);
    const Io<> connected = co_await stream->connect(host, *number);
    if (!connected) co_return std::unexpected("TCP connect failed: " + connected.error().text);
    TlsOptions options{.server_name = host};
    const Io<> encrypted = co_await stream->start_tls(std::move(options));
    if (!encrypted) co_return std::unexpected(encrypted.error().text);
    co_return std::to_string(resources.table.add(std::make_shared<Connection>(stream, Gate(channel))));
}
Texts tls_connect(Agent& agent, TlsResources& resources, Text host, Text port) {
    return connect(*host_data(agent).loop.channel, resources, std::move(host), std::move(port));
}

Texts read(ConnectionPointer connection, std::uint64_t most) {
    if (!connection) co_return std::unexpected(not_found);
    const Gate::Turn turn = co_await connection->turns.enter();
    const Io<std::string> bytes =
        co_await connection->stream->read(std::min<std::uint64_t>(most, 16384));  // the most in a TLS record
    if (!bytes) co_return std::unexpected("TLS read error: " + bytes.error().text);
    co_return hex_encode(*bytes);
}
ThrowOr<> tls_read(Agent& agent, TlsResources& resources, Text id, Text length) {
    const auto most = read_integer<std::uint64_t>(length);
    if (!most) return agent.throw_error("Invalid length");
    const auto number = read_integer<std::uint32_t>(id);
    if (!number) return agent.throw_error("Invalid RID");
    return to_value(agent, read(resources.get(*number), *most));
}

Texts write(ConnectionPointer connection, std::string bytes) {
    if (!connection) co_return std::unexpected(not_found);
    ++connection->writes;
    Gate::Turn turn = co_await connection->turns.enter();
    const Io<> written = co_await connection->stream->write(std::move(bytes));
    --connection->writes;
    connection->end_if_due();
    if (!written) co_return std::unexpected("TLS write error: " + written.error().text);
    co_return "Success";
}
Texts tls_write(TlsResources& resources, Rid id, Text text) { return write(resources.get(id), std::move(text)); }
ThrowOr<> tls_write_hex(Agent& agent, TlsResources& resources, Rid id, Text digits) {
    auto bytes = hex_decode(digits);
    if (!bytes) return agent.throw_error("Invalid hex data");
    return to_value(agent, write(resources.get(id), *std::move(bytes)));
}

std::string tls_close(TlsResources& resources, Rid id) {
    if (const auto connection = resources.table.remove(id)) {
        (*connection)->closed = true;
        (*connection)->end_if_due();
    }
    return "Success";
}

Texts certificate(ConnectionPointer connection) {
    if (!connection) co_return std::unexpected(not_found);
    const Gate::Turn turn = co_await connection->turns.enter();
    const std::string found = connection->stream->certificate();
    if (found.empty()) co_return std::unexpected("No peer certificate");
    co_return hex_encode(found);
}
Texts tls_get_peer_certificate(TlsResources& resources, Rid id) { return certificate(resources.get(id)); }

constexpr Op ops[] = {
    {"internal_tls_connect", op<tls_connect>, 2},
    {"internal_tls_close", op<tls_close>, 1},
    {"internal_tls_read", op<tls_read>, 2},
    {"internal_tls_write", op<tls_write>, 2},
    {"internal_tls_write_hex", op<tls_write_hex>, 2},
    {"internal_tls_get_peer_certificate", op<tls_get_peer_certificate>, 1},
};

}

constinit const Extension tls_extension{
    .name = "quillmere:tls",
    .ops = ops,
};

}
