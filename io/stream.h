#pragma once

#include <memory>
#include <string>

#include "io/address.h"
#include "io/socket.h"
#include "io/tls.h"

namespace quillmere {

/// A TCP connection, plain or encrypted. All functions are called on the channel's thread; those that wait keep the
/// stream alive. Reads wait for reads and writes for writes, in the order in which they came; the two directions are
/// independent.
class Stream : public std::enable_shared_from_this<Stream> {
public:
    explicit Stream(IoChannel& channel) : channel_(channel) {}
    Stream(IoChannel& channel, Descriptor descriptor, const Address& peer);

    /// To the first of the host's addresses that answers; the error is that of the last.
    Async<Io<>> connect(std::string host, std::uint16_t port);
    Async<Io<>> connect(std::vector<Address> addresses);
    /// Encrypts what comes next, in place; also within a connection that is encrypted already. The texts of its errors
    /// begin with "TLS handshake failed: " or "invalid CA certificate: ". After one, nothing more can be sent.
    Async<Io<>> start_tls(TlsOptions options);

    /// What has arrived: one byte at least, `most` at most, and none at the end. Size 0 waits for bytes and takes none.
    Async<Io<std::string>> read(std::size_t most);
    /// Sends all of them.
    Async<Io<>> write(std::string bytes);
    /// Tells the peer that nothing follows, behind the writes that wait. Reading goes on.
    Async<Io<>> close_write();
    /// The same, then drops what arrives, behind the reads that wait, until the peer has got everything: who closes
    /// with unread input resets the connection, and what is still on its way to the peer is lost.
    Async<> finish();
    /// From now on, a peer that takes nothing for so many milliseconds loses the connection.
    void limit_patience(int milliseconds);
    /// Reads that wait, and later ones, find the end once everything is read that has arrived.
    void end_reads();
    /// In any state: everything that waits ends with ECANCELED.
    void close();
    /// The same, and the peer learns that it hasn't got everything. It may lose what is still on its way.
    void reset();

    /// Whether the connection is lost. From the first call on, the system probes a silent peer (keep-alive).
    /// `or_ended`: also when the peer has only ended its own direction.
    bool has_lost_peer(bool or_ended);
    /// Neither closed by the peer nor anything unread.
    bool is_quiet();
    bool is_writing() const { return writing_.taken(); }
    bool is_encrypted() const { return tls_ != nullptr; }
    /// TCP_NODELAY and SO_KEEPALIVE; false when the system refuses.
    bool set_nodelay(bool on);
    bool set_keepalive(bool on);

    /// What the server chose of the protocols that it was offered; empty: none.
    std::string alpn() const;
    /// The server's certificate as DER.
    std::string certificate() const;

    Address local, remote;
    /// Since when it waits for the peer to send or to take something.
    std::optional<IoChannel::Time> waits_since;
    /// Of the write that waits: how much the system has not taken yet.
    std::size_t unsent = 0;

private:
    /// What one try to receive or send came to.
    struct Attempt {
        ssize_t bytes = -1;
        Direction waits_for{};         // when it would have blocked
        std::optional<IoError> error;  // when it failed
        bool would_block() const { return bytes < 0 && !error; }
    };
    Attempt receive(char* bytes, std::size_t size, bool leave = false);  // leave: the next one finds the same bytes
    Attempt send(const char* bytes, std::size_t size);
    static Attempt tried(ssize_t bytes, Direction waits_for);
    Attempt try_tls(auto&& operation);
    bool has_ended_tls() const;  // whether the peer has been told, or is being told, that nothing follows
    Async<Io<>> connect_to(Address address, bool last);
    Async<Io<>> shake_hands(TlsOptions options);

    IoChannel& channel_;
    std::optional<Socket> socket_;
    TlsSession tls_;
    std::optional<IoError> tls_failure_;  // the first one, after which nothing can be sent or received
    Gate reading_{channel_}, writing_{channel_};
    std::uint64_t lookup_ = 0;  // of the name's addresses, see IoChannel::keep()
    bool reads_ended_ = false, closed_ = false, asks_peer_ = false;
};

/// A TCP socket that takes connections.
class Listener : public std::enable_shared_from_this<Listener> {
public:
    Listener(IoChannel& channel, Descriptor descriptor);

    /// The next connection, first come, first served; ECANCELED once the listener is closed. EMFILE where it would leave the
    /// program fewer than `spare` descriptors, and less than a quarter of all.
    Async<Io<std::shared_ptr<Stream>>> accept(unsigned spare = 0);
    void close();

    const Address local;

private:
    IoChannel& channel_;
    Socket socket_;
    Gate accepting_{channel_};
    bool closed_ = false;
};

/// Listens at once. With `share_port`, others that ask for it too may listen at the same address.
Io<std::shared_ptr<Listener>> listen(IoChannel& channel, const Address& address, bool share_port);

}
