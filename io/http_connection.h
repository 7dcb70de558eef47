#pragma once

#include "io/stream.h"
#include "support/compress.h"
#include "support/http_message.h"

namespace quillmere {

/// What a request may take in all, head and body.
constexpr std::size_t most_request_bytes = 64 * 1024 * 1024;

struct HttpRequestMessage {
    HttpHead head;
    std::string body;
    bool stays = false;  // whether the connection may take another one behind it
};

/// HTTP/1.1 on a stream, for a server or a client: what has arrived but is not used yet, and how far the present
/// message is read. Each message must be read to its end before the next one is asked for.
class HttpConnection : public std::enable_shared_from_this<HttpConnection> {
public:
    explicit HttpConnection(std::shared_ptr<Stream> stream) : stream(std::move(stream)) {}
    ~HttpConnection() { forget_arriving(); }

    const std::shared_ptr<Stream> stream;

    // --- Servers

    /// The next request, whole; none when the peer has ended, or sent what has to be refused. That is also a long one
    /// while all that are still arriving in this process take more than `most_in_all` bytes.
    Async<Io<std::optional<HttpRequestMessage>>> next_request(std::size_t most_in_all);
    /// Whether the peer is a client, and whether this end waits for the head of its request.
    bool has_client = false, awaits_head = false;

    // --- Clients

    /// The head of the next response; interim ones (status 1xx) are passed over.
    Async<Io<HttpHead>> next_response(bool to_head);
    /// The body as it was sent, if all of it has arrived with the head.
    std::optional<std::string> arrived_body();
    /// The next piece of the body, and none at its end. A body in a `coding` is decoded.
    Async<Io<std::string>> body(std::optional<Compression> coding);
    /// All that is left of the body. None when that is longer than `most`: then body() still delivers all of it.
    Async<Io<std::optional<std::string>>> whole_body(std::optional<Compression> coding, std::uint64_t most);
    /// Whether another exchange may follow: the last body was read to its end, nothing came behind it, and the server was
    /// heard less than a minute ago. Later, a firewall on the way may have forgotten the connection without a word.
    bool is_free() const;

    /// What has arrived behind a head that ends HTTP on this connection. It is the caller's.
    std::string take_unread() { return std::exchange(input_, {}); }

private:
    Async<Io<bool>> read_more(std::size_t most);
    void forget_arriving();
    Async<Io<std::string>> next_head(std::size_t most);
    void begin_body(HttpFraming framing);
    Io<> decode(std::string& output, bool last);

    std::string input_;                           // has arrived and belongs to nobody yet
    std::size_t arriving_ = 0, most_in_all_ = 0;  // of a request: how much has come so far; see next_request()
    HttpFraming framing_;
    std::optional<HttpBodyReader> reader_;
    std::unique_ptr<Decompressor> decoder_;
    std::string arrived_;      // of the body, as it was sent
    std::string encoded_;      // of the body, to be decoded
    std::size_t decoded_ = 0;  // of these, from the start
    std::string ahead_;        // of the body, read before somebody asked for pieces
    bool any_encoded_ = false, body_ended_ = false;
    IoChannel::Time last_read_;
};

}
