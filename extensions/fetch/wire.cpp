// HTTP/1.1 for embedded sources (`import.meta.native`): heads and framing are read here, everything else in script. The
// ids are those of streamOpen() and streamAccept().
//
//     httpNextRequest(id)             [method, target, version, fields, body, stays]; undefined: there is none, or it
//                                     is refused. `stays`: whether the connection may take another one behind it
//     httpSend(id, head, body, tail)  undefined when all went out at once, as nearly always. `body`: text, bytes or
//                                     undefined; with a `tail`, its length is written between the head and that
//     httpSendChunk(id, bytes)        likewise; no bytes: the last chunk
//     httpNextResponse(id, toHead)    [status, reason, fields]
//     httpArrived(id, coding)         the body, if it isn't coded and all of it has come with the head; else undefined
//     httpBody(id, coding)            the next piece, decoded; empty at the end
//     httpWhole(id, most, coding)     all that is left; undefined when that is longer, and then nothing is lost
//     httpIsFree(id)                  whether it can take another exchange
//     httpClose(id, politely)         `politely`: only once the peer has got the last answer, or after a second
//     httpCloseIdle()                 closes one whose client keeps the server waiting; false: there is none
//     httpReset(id)                   closes it so that the peer learns of an error
//     httpIsGone(id, orEnded)         whether the peer has gone; `orEnded`: or has ended its own direction
//     httpUnread(id)                  the bytes behind an upgrade. From here on the script uses the stream itself
//     httpFields(fields)              the list of [name, value]
//     httpDecode(bytes, coding)       a whole body decoded; throws
//
// `fields` is a text, since most handlers never ask for it. What waits answers a promise, which is rejected with texts.

#include "engine/objects/array.h"
#include "extensions/net/streams.h"
#include "extensions/profile.h"
#include "io/http_connection.h"
#include "runtime/async_op.h"
#include "runtime/bytes.h"
#include "support/content_coding.h"

namespace quillmere {

namespace {

using ConnectionPtr = std::shared_ptr<HttpConnection>;

/// The connections on which HTTP is spoken, by the ids of their streams. They keep what was read ahead.
struct HttpConnections {
    struct Open {
        ConnectionPtr connection;
        /// A body that nobody reads holds a descriptor. It counts as much memory, so that the collector comes for those
        /// that scripts have forgotten before the descriptors run out.
        quor::OwnedBytes unread;
    };
    std::unordered_map<std::uint32_t, Open> by_id;
    /// What clients leave lying is never more: this grows with each answer, and is counted anew once it seems too much.
    std::size_t unsent = 0;
};
constexpr std::uint64_t weight_of_unread = 1 << 20;

ConnectionPtr connection_of(Agent& agent, HttpConnections& connections, OpenStreams& streams, std::uint32_t id) {
    const auto known = connections.by_id.find(id);
    if (known != connections.by_id.end()) return known->second.connection;
    const auto made = std::make_shared<HttpConnection>(find_stream(agent, streams, id));
    return connections.by_id[id].connection = made;
}

ThrowOr<> list_of(Agent& agent, std::initializer_list<Value> values) { return quor::create_array(agent, values); }

Value text_of(Agent& agent, std::string_view bytes) { return quor::make_string_from_utf8(agent, bytes); }

}

ThrowOr<> to_value(Agent& agent, const HttpRequestMessage& request) {
    const HttpHead& head = request.head;
    const Value body = request.body.empty() ? quor::undefined : TRY(to_byte_array(agent, request.body));
    const std::string_view version = head[head.first[2]];
    return list_of(agent, {text_of(agent, head[head.first[0]]), text_of(agent, http_target_path(head[head.first[1]])),
                           text_of(agent, version.empty() ? "HTTP/1.1" : version), text_of(agent, head[head.lines]),
                           body, quor::boolean(request.stays)});
}

/// Of a response.
ThrowOr<> to_value(Agent& agent, const HttpHead& head) {
    return list_of(
        agent, {Value::integer(head.status()), text_of(agent, head[head.first[2]]), text_of(agent, head[head.lines])});
}

namespace {

/// What may wait in memory for clients: of requests that are arriving, and of answers that nobody takes.
std::size_t most_for_peers(const Agent& agent) { return static_cast<std::size_t>(agent.heap.limit() / 2); }

Async<Io<std::optional<HttpRequestMessage>>> next_request(Agent& agent, HttpConnections& connections,
                                                          OpenStreams& streams, U32 id) {
    return connection_of(agent, connections, streams, id)->next_request(most_for_peers(agent));
}

/// Closes the connection whose client has kept the server waiting longest, to send a request or to take an answer, of those
/// that count. False: there is none.
bool close_slowest(HttpConnections& connections, OpenStreams& streams, auto&& counts) {
    const auto since = [&](const auto& entry) {
        const HttpConnection& connection = *entry.second.connection;
        const bool waits = connection.has_client && connection.stream->waits_since && counts(connection);
        return waits ? *connection.stream->waits_since : Clock::time_point::max();
    };
    const auto slowest = std::ranges::min_element(connections.by_id, {}, since);
    if (slowest == connections.by_id.end() || since(*slowest) == Clock::time_point::max()) return false;
    if (const auto stream = streams.table.remove(slowest->first)) (*stream)->close();
    connections.by_id.erase(slowest);
    return true;
}
/// Makes room for another client. Who has yet to ask goes first, and soon. In the middle of a request or an answer, a phone
/// may be without network for seconds.
bool close_idle(HttpConnections& connections, OpenStreams& streams) {
    const auto now = Clock::now();
    const auto is_idle = [&](const HttpConnection& connection) {
        return connection.awaits_head && connection.stream->waits_since < now - std::chrono::milliseconds(500);
    };
    const auto is_slow = [&](const HttpConnection& connection) {
        return connection.stream->waits_since < now - std::chrono::seconds(5);
    };
    return close_slowest(connections, streams, is_idle) || close_slowest(connections, streams, is_slow);
}

/// Clients get long answers for short requests, and may leave them lying here. Where `more` of that fills the memory, it parts
/// with those who have taken nothing for longest.
void limit_unsent(Agent& agent, HttpConnections& connections, OpenStreams& streams, std::size_t more) {
    const std::size_t most = most_for_peers(agent);
    if ((connections.unsent += more) <= most || more <= 64 * 1024) return;
    const auto takes_nothing = [](const HttpConnection& connection) { return connection.stream->unsent > 0; };
    do {
        connections.unsent = 0;
        for (const auto& entry : connections.by_id) {
            const HttpConnection& connection = *entry.second.connection;
            if (connection.has_client) connections.unsent += connection.stream->unsent;
        }
    } while (connections.unsent > most && close_slowest(connections, streams, takes_nothing));
}

Async<Io<>> answer(Io<> result) { co_return result; }
/// Writes, and makes a promise only when that takes time.
ThrowOr<> send(Agent& agent, HttpConnections& connections, OpenStreams& streams, std::uint32_t id, std::string bytes) {
    const std::size_t size = bytes.size();
    Async<Io<>> writing = find_stream(agent, streams, id)->write(std::move(bytes));
    if (!writing.await_ready()) {
        limit_unsent(agent, connections, streams, size);
        return to_value(agent, std::move(writing));
    }
    Io<> written = writing.await_resume();
    return written ? quor::undefined : to_value(agent, answer(std::move(written)));
}
ThrowOr<> http_send(Agent& agent, HttpConnections& connections, OpenStreams& streams, U32 id, Text message, Value body,
                    GivenText tail) {
    const std::string text = body.is_string() ? quor::to_utf8(agent, quor::String(body)) : std::string();
    const std::string_view content = body.is_string() ? text : bytes_of(agent, body).text();
    if (tail) message.append("Content-Length: ").append(std::to_string(content.size())).append("\r\n").append(*tail);
    message += content;
    return send(agent, connections, streams, id, std::move(message));
}
ThrowOr<> http_send_chunk(Agent& agent, HttpConnections& connections, OpenStreams& streams, U32 id, Bytes bytes) {
    char size[20];
    std::string chunk(size, std::to_chars(size, std::end(size), bytes.size(), 16).ptr);
    chunk.append("\r\n").append(bytes.text()).append("\r\n");
    return send(agent, connections, streams, id, std::move(chunk));
}

Async<Io<HttpHead>> next_response(Agent& agent, HttpConnections& connections, OpenStreams& streams, U32 id,
                                  Flag to_head) {
    return connection_of(agent, connections, streams, id)->next_response(to_head);
}

ThrowOr<> arrived(Agent& agent, HttpConnections& connections, U32 id, GivenText coding) {
    const auto found = connections.by_id.find(id);
    if (found == connections.by_id.end()) return quor::undefined;
    auto& [connection, unread] = found->second;
    if (const auto body = coding ? std::nullopt : connection->arrived_body()) return to_byte_array(agent, *body);
    unread.set(agent.heap, weight_of_unread);
    return quor::undefined;
}

std::optional<Compression> format_of(const GivenText& coding) {
    return coding ? compression_of(*coding) : std::nullopt;
}
Async<Io<ByteString>> next_piece(ConnectionPtr connection, std::optional<Compression> coding) {
    Io<std::string> piece = co_await connection->body(coding);
    if (!piece) co_return std::unexpected(std::move(piece.error()));
    co_return ByteString{*std::move(piece)};
}
Async<Io<ByteString>> body(Agent& agent, HttpConnections& connections, OpenStreams& streams, U32 id, GivenText coding) {
    return next_piece(connection_of(agent, connections, streams, id), format_of(coding));
}
Async<Io<std::optional<ByteArray>>> all_pieces(ConnectionPtr connection, std::optional<Compression> coding,
                                               double most) {
    auto all = co_await connection->whole_body(coding, most < 1e15 ? static_cast<std::uint64_t>(most) : 1ull << 50);
    if (!all) co_return std::unexpected(std::move(all.error()));
    if (!*all) co_return std::nullopt;
    ByteArray array = ByteArray::allocate((*all)->size());
    copy_bytes(**all, array.bytes().data());
    co_return std::move(array);
}
Async<Io<std::optional<ByteArray>>> whole(Agent& agent, HttpConnections& connections, OpenStreams& streams, U32 id,
                                          Real most, GivenText coding) {
    return all_pieces(connection_of(agent, connections, streams, id), format_of(coding), most);
}

bool is_free(Agent& agent, HttpConnections& connections, U32 id) {
    const auto found = connections.by_id.find(id);
    if (found == connections.by_id.end() || !found->second.connection->is_free()) return false;
    found->second.unread.set(agent.heap, 0);
    return true;
}

/// Closing with unread input resets the connection, which can destroy an answer on its way.
Async<> close_politely(std::shared_ptr<Stream> stream) {
    const Io<> ended = co_await stream->close_write();
    while (ended) {
        const Io<std::string> dropped = co_await stream->read(65536);
        if (!dropped || dropped->empty()) break;
    }
    stream->close();
}
void http_close(Agent& agent, HttpConnections& connections, OpenStreams& streams, U32 id, Flag politely) {
    connections.by_id.erase(id);
    const auto stream = streams.table.remove(id);
    if (!stream) return;
    if (!politely) return (*stream)->close();
    host_data(agent).loop.timers.add(Clock::now() + std::chrono::seconds(1), [rest = std::weak_ptr(*stream)] {
        if (const auto stream = rest.lock()) stream->close();
    });
    close_politely(*stream).detach();
}

bool is_gone(Agent& agent, OpenStreams& streams, U32 id, Flag or_ended) {
    return find_stream(agent, streams, id)->has_lost_peer(or_ended);
}

void http_reset(HttpConnections& connections, OpenStreams& streams, U32 id) {
    connections.by_id.erase(id);
    if (const auto stream = streams.table.remove(id)) (*stream)->reset();
}

ThrowOr<> unread(Agent& agent, HttpConnections& connections, U32 id) {
    const auto connection = connections.by_id.extract(id);
    return to_byte_array(agent, connection ? connection.mapped().connection->take_unread() : "");
}

ThrowOr<> fields(Agent& agent, Text lines) {
    std::vector<Value> pairs;
    for (const auto& [name, value] : split_http_fields(lines))
        pairs.push_back(TRY(list_of(agent, {text_of(agent, name), text_of(agent, value)})));
    return quor::create_array(agent, pairs);
}

ThrowOr<> decode(Agent& agent, Bytes bytes, Text coding) {
    const auto decoded = decode_content(std::string(bytes.text()), coding);
    if (!decoded) return agent.throw_error(decoded.error());
    return to_byte_array(agent, *decoded);
}

constexpr Op native_ops[] = {
    {"httpNextRequest", op<next_request>, 1},
    {"httpSend", op<http_send>, 4},
    {"httpSendChunk", op<http_send_chunk>, 2},
    {"httpNextResponse", op<next_response>, 2},
    {"httpArrived", op<arrived>, 2},
    {"httpBody", op<body>, 2},
    {"httpWhole", op<whole>, 3},
    {"httpIsFree", op<is_free>, 1},
    {"httpClose", op<http_close>, 2},
    {"httpCloseIdle", op<close_idle>, 0},
    {"httpReset", op<http_reset>, 1},
    {"httpIsGone", op<is_gone>, 2},
    {"httpUnread", op<unread>, 1},
    {"httpFields", op<fields>, 1},
    {"httpDecode", op<decode>, 2},
};
constexpr std::string_view needs[] = {"quillmere:net-streams"};

}

constinit const Extension fetch_wire_extension{
    .name = "quillmere:fetch-wire",
    .needs = needs,
    .native_ops = native_ops,
};

}
