#include "io/stream.h"

#include <netinet/tcp.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <climits>

namespace quillmere {

namespace {

bool set_option(int descriptor, int level, int option, int value) {
    return setsockopt(descriptor, level, option, &value, sizeof value) == 0;
}

/// Once the end has been sent: whether the peer hasn't got everything yet.
bool is_sending(int descriptor) {
    std::uint8_t state = 0;  // the first member of tcp_info
    socklen_t size = sizeof state;
    getsockopt(descriptor, IPPROTO_TCP, TCP_INFO, &state, &size);
    return state == TCP_FIN_WAIT1 || state == TCP_CLOSING || state == TCP_LAST_ACK;
}

/// Whether somebody waits for a listener who would leave fewer than `spare` descriptors, and less than a quarter of all.
bool lacks_room(int listener, rlim_t spare) {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    spare = std::min(spare, limit.rlim_cur / 4);
    const Descriptor next(fcntl(listener, F_DUPFD_CLOEXEC, 0));  // gets the lowest number that is free
    if (next && static_cast<rlim_t>(next.number()) + spare < limit.rlim_cur) return false;
    pollfd waiting{.fd = listener, .events = POLLIN, .revents = 0};
    return ::poll(&waiting, 1, 0) > 0;
}

int tls_size(std::size_t size) { return static_cast<int>(std::min<std::size_t>(size, INT_MAX)); }

const auto canceled = [] { return std::unexpected(system_error(ECANCELED)); };
const auto not_connected = [] { return std::unexpected(system_error(ENOTCONN)); };

}

Stream::Stream(IoChannel& channel, Descriptor descriptor, const Address& peer)
    : local(Address::local_of(descriptor.number())),
      remote(peer),
      channel_(channel),
      socket_(std::in_place, channel, std::move(descriptor)) {}

// --- Connecting

Async<Io<>> Stream::connect(std::string host, std::uint16_t port) {
    const auto self = shared_from_this();
    const auto addresses = co_await find_addresses(channel_, std::move(host), port, &lookup_);
    if (!addresses) co_return std::unexpected(addresses.error());
    co_return co_await connect(*addresses);
}

Async<Io<>> Stream::connect(std::vector<Address> addresses) {
    const auto self = shared_from_this();
    Io<> result = std::unexpected(IoError{io_code::other, "could not resolve to any address"});
    for (const Address& address : addresses) {
        if (closed_) co_return canceled();
        result = co_await connect_to(address, &address == &addresses.back());
        if (result) break;
    }
    co_return result;
}

/// While others are left to try, it gives up after three seconds: a dead host would take two minutes.
Async<Io<>> Stream::connect_to(Address address, bool last) {
    Io<Descriptor> opened = open_socket(channel_, address.family(), SOCK_STREAM);
    if (!opened) co_return std::unexpected(opened.error());
    const int made = socket_.emplace(channel_, *std::move(opened)).descriptor();
    if (!last) set_option(made, IPPROTO_TCP, TCP_SYNCNT, 1);
    while (::connect(made, address.data(), address.size())) {
        if (errno != EINPROGRESS && errno != EALREADY) co_return std::unexpected(system_error());
        if (closed_) co_return canceled();
        co_await socket_->ready(Direction::Write);
    }
    local = Address::local_of(made), remote = Address::remote_of(made);
    co_return Io<>();
}

// --- Encryption

Stream::Attempt Stream::try_tls(auto&& operation) {
    if (tls_failure_) return {-1, {}, tls_failure_};  // OpenSSL would call it the end from now on
    ERR_clear_error();
    errno = 0;
    const int result = operation(tls_.get());
    if (result > 0) return {result, {}, {}};
    switch (SSL_get_error(tls_.get(), result)) {
        case SSL_ERROR_WANT_READ: return {-1, Direction::Read, {}};
        case SSL_ERROR_WANT_WRITE: return {-1, Direction::Write, {}};
        case SSL_ERROR_ZERO_RETURN:  // behind the peer's end OpenSSL says so, too, when the system can't send
            if (!errno) return {0, {}, {}};
            [[fallthrough]];
        case SSL_ERROR_SYSCALL:
            if (errno) return {-1, {}, system_error()};
            [[fallthrough]];
        default: tls_failure_ = tls_error(tls_.get()); return {-1, {}, tls_failure_};
    }
}

bool Stream::has_ended_tls() const { return SSL_get_shutdown(tls_.get()) & SSL_SENT_SHUTDOWN; }

Async<Io<>> Stream::start_tls(TlsOptions options) {
    const auto self = shared_from_this();
    const Gate::Turn reading = co_await reading_.enter();
    const Gate::Turn writing = co_await writing_.enter();
    if (!socket_) co_return not_connected();
    reads_ended_ = false;
    set_nodelay(true);  // scripts have no way to ask for it behind TLS
    const Io<> encrypted = co_await shake_hands(std::move(options));
    // What was meant to be encrypted must not leave in the clear.
    if (!encrypted) ::shutdown(socket_->descriptor(), SHUT_RDWR);
    co_return encrypted;
}

Async<Io<>> Stream::shake_hands(TlsOptions options) {
    BIO* const below = tls_ ? BIO_new(BIO_f_ssl()) : BIO_new_socket(socket_->descriptor(), BIO_NOCLOSE);
    if (tls_) BIO_set_ssl(below, tls_.release(), BIO_CLOSE);  // what is encrypted already carries the new connection
    auto session = make_tls_session(options, below);
    if (!session) co_return std::unexpected(std::move(session.error()));
    tls_ = *std::move(session);
    for (;;) {
        Attempt attempt = try_tls(SSL_do_handshake);
        if (attempt.bytes > 0) co_return Io<>();
        if (attempt.error) {
            if (attempt.error->code == io_code::unexpected_eof) attempt.error->text = "tls handshake eof";
            attempt.error->text.insert(0, "TLS handshake failed: ");
            co_return std::unexpected(*std::move(attempt.error));
        }
        if (closed_) co_return canceled();
        co_await socket_->ready(attempt.waits_for);
    }
}

std::string Stream::alpn() const {
    const unsigned char* name = nullptr;
    unsigned size = 0;
    if (tls_) SSL_get0_alpn_selected(tls_.get(), &name, &size);
    return std::string(reinterpret_cast<const char*>(name), size);
}

std::string Stream::certificate() const {
    X509* const certificate = tls_ ? SSL_get0_peer_certificate(tls_.get()) : nullptr;
    unsigned char* bytes = nullptr;
    const int size = certificate ? i2d_X509(certificate, &bytes) : 0;
    const std::unique_ptr<unsigned char, void (*)(void*)> owner(bytes, [](void* made) { OPENSSL_free(made); });
    return std::string(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(std::max(size, 0)));
}

// --- Reading and writing: try; if it would have blocked, wait and try again. So whatever has arrived comes before the
//     end that somebody has set.

Stream::Attempt Stream::tried(ssize_t bytes, Direction waits_for) {
    if (bytes >= 0 || errno == EAGAIN) return {bytes, waits_for, {}};
    return {-1, waits_for, system_error()};
}
Stream::Attempt Stream::receive(char* bytes, std::size_t size, bool leave) {
    if (tls_) return try_tls([&](ssl_st* tls) { return (leave ? SSL_peek : SSL_read)(tls, bytes, tls_size(size)); });
    if (leave) return tried(::recv(socket_->descriptor(), bytes, size, MSG_PEEK), Direction::Read);
    if (!socket_->may_read() && !reads_ended_ && !closed_) return {-1, Direction::Read, {}};
    const ssize_t received = ::recv(socket_->descriptor(), bytes, size, 0);
    const Attempt attempt = tried(received, Direction::Read);
    if (received < static_cast<ssize_t>(size)) socket_->was_drained();
    return attempt;
}
Stream::Attempt Stream::send(const char* bytes, std::size_t size) {
    if (tls_ && has_ended_tls()) return {-1, {}, system_error(EPIPE)};  // not a failure of TLS: reading goes on
    if (tls_) return try_tls([&](ssl_st* tls) { return SSL_write(tls, bytes, tls_size(size)); });
    return tried(::send(socket_->descriptor(), bytes, size, MSG_NOSIGNAL), Direction::Write);
}

Async<Io<std::string>> Stream::read(std::size_t most) {
    const auto self = shared_from_this();
    const Gate::Turn turn = co_await reading_.enter();
    if (!socket_) co_return not_connected();
    for (;;) {
        std::string bytes;  // made for each attempt, so connections that wait hold none
        Attempt attempt;
        const std::size_t size = std::max<std::size_t>(most, 1);  // libstdc++ 12 calls the function with the capacity
        bytes.resize_and_overwrite(size, [&](char* place, std::size_t) {
            attempt = receive(place, size, most == 0);
            return most && attempt.bytes > 0 ? static_cast<std::size_t>(attempt.bytes) : 0;
        });
        if (attempt.bytes >= 0) co_return std::move(bytes);
        if (attempt.error) co_return std::unexpected(*std::move(attempt.error));
        if (reads_ended_) co_return std::string();
        if (closed_) co_return canceled();
        waits_since = std::chrono::steady_clock::now();
        co_await socket_->ready(attempt.waits_for);
        waits_since.reset();
    }
}

Async<Io<>> Stream::write(std::string bytes) {
    const auto self = shared_from_this();
    const Gate::Turn turn = co_await writing_.enter();
    if (!socket_) co_return not_connected();
    for (std::size_t sent = 0; sent < bytes.size();) {
        Attempt attempt = send(bytes.data() + sent, bytes.size() - sent);
        if (attempt.bytes >= 0) {
            sent += static_cast<std::size_t>(attempt.bytes);
            continue;
        }
        if (attempt.error) {
            // A peer that has gone may have left an answer. Any other is to learn that it won't get everything: it would
            // wait for the rest, or take what comes next for it.
            if (attempt.error->code != EPIPE && attempt.error->code != ECONNRESET) reset();
            co_return std::unexpected(*std::move(attempt.error));
        }
        if (closed_) co_return canceled();
        waits_since = std::chrono::steady_clock::now();
        unsent = bytes.size() - sent;
        co_await socket_->ready(attempt.waits_for);
        waits_since.reset();
        unsent = 0;
    }
    co_return Io<>();
}

bool Stream::has_lost_peer(bool or_ended) {
    if (!socket_) return true;
    const int descriptor = socket_->descriptor();
    if (!std::exchange(asks_peer_, true)) {
        set_option(descriptor, SOL_SOCKET, SO_KEEPALIVE, true);
        set_option(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, 60);
    }
    pollfd peer{.fd = descriptor, .events = POLLRDHUP, .revents = 0};
    ::poll(&peer, 1, 0);
    return peer.revents & (POLLHUP | POLLERR | (or_ended ? POLLRDHUP : 0));
}

bool Stream::is_quiet() {
    char byte;
    return socket_ && !reading_.taken() && receive(&byte, 1, true).would_block();
}

// --- Ending

Async<Io<>> Stream::close_write() {
    const auto self = shared_from_this();
    const Gate::Turn turn = co_await writing_.enter();
    if (!socket_) co_return not_connected();
    if (tls_ && !has_ended_tls()) {
        for (;;) {
            const Attempt attempt = try_tls([](ssl_st* tls) { return SSL_shutdown(tls) < 0 ? -1 : 1; });
            if (!attempt.would_block() || closed_) break;  // a connection that has failed takes no more
            co_await socket_->ready(attempt.waits_for);
        }
    }
    if (closed_) co_return canceled();  // perhaps by reset(): that must not look like an end
    if (::shutdown(socket_->descriptor(), SHUT_WR) && !(tls_ && errno == ENOTCONN))
        co_return std::unexpected(system_error());
    co_return Io<>();
}

Async<> Stream::finish() {
    const auto self = shared_from_this();
    limit_patience(120'000);
    const Io<> ended = co_await close_write();
    const Gate::Turn turn = co_await reading_.enter();
    if (!ended) co_return;
    const int descriptor = socket_->descriptor();
    while (!closed_) {
        ::recv(descriptor, nullptr, 1 << 30, MSG_TRUNC);
        if (!is_sending(descriptor)) break;
        co_await socket_->ready(Direction::Write);  // now that sending has ended, every event says so
    }
}

void Stream::limit_patience(int milliseconds) {
    if (socket_) set_option(socket_->descriptor(), IPPROTO_TCP, TCP_USER_TIMEOUT, milliseconds);
}

void Stream::end_reads() {
    reads_ended_ = true;
    if (socket_) socket_->wake();
}

void Stream::close() {
    closed_ = true;
    if (tls_ && !writing_.taken()) SSL_shutdown(tls_.get());  // the peer needn't think that something was cut off
    if (lookup_) channel_.post([&channel = channel_, lookup = lookup_] { channel.run_kept(lookup); });
    if (socket_) socket_->wake();
}

void Stream::reset() {
    const linger at_once{.l_onoff = 1, .l_linger = 0};
    if (socket_) setsockopt(socket_->descriptor(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    close();
}

// --- Options

bool Stream::set_nodelay(bool on) { return socket_ && set_option(socket_->descriptor(), IPPROTO_TCP, TCP_NODELAY, on); }
bool Stream::set_keepalive(bool on) {
    return socket_ && set_option(socket_->descriptor(), SOL_SOCKET, SO_KEEPALIVE, on);
}

// --- Listeners

Listener::Listener(IoChannel& channel, Descriptor descriptor)
    : local(Address::local_of(descriptor.number())), channel_(channel), socket_(channel, std::move(descriptor)) {}

Async<Io<std::shared_ptr<Stream>>> Listener::accept(unsigned spare) {
    // Failures of one connection, which Linux hands on here: the next one may do better.
    constexpr int of_the_peer[] = {ECONNABORTED, EPROTO,     ENETDOWN,     ENOPROTOOPT, EHOSTDOWN,
                                   ENONET,       EOPNOTSUPP, EHOSTUNREACH, ENETUNREACH, EINTR};
    const auto self = shared_from_this();
    const Gate::Turn turn = co_await accepting_.enter();
    if (closed_) co_return canceled();
    for (bool waited = false;;) {
        if (spare > 0 && lacks_room(socket_.descriptor(), spare)) co_return std::unexpected(system_error(EMFILE));
        sockaddr_in6 peer;  // may have gone before it could be asked for
        socklen_t size = sizeof peer;
        auto* const place = reinterpret_cast<sockaddr*>(&peer);
        Descriptor accepted(::accept4(socket_.descriptor(), place, &size, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (accepted) {
            const auto stream = std::make_shared<Stream>(channel_, std::move(accepted), Address::from(*place, size));
            // Queued behind the requests of all connections before it, the last of a thousand would wait for seconds.
            if (!waited) co_await suspend([&](Resume resume) { channel_.post_soon(std::move(resume)); });
            co_return stream;
        }
        if (errno == EAGAIN) {
            if (closed_) co_return canceled();
            co_await socket_.ready(Direction::Read);
            waited = true;
        } else if (!std::ranges::count(of_the_peer, errno)) {
            co_return std::unexpected(system_error());
        }
    }
}

void Listener::close() {
    closed_ = true;
    socket_.wake();
}

Io<std::shared_ptr<Listener>> listen(IoChannel& channel, const Address& address, bool share_port) {
    Io<Descriptor> made = open_socket(channel, address.family(), SOCK_STREAM);
    if (!made) return std::unexpected(made.error());
    // Else no server could start again within a minute.
    set_option(made->number(), SOL_SOCKET, SO_REUSEADDR, true);
    if (share_port) set_option(made->number(), SOL_SOCKET, SO_REUSEPORT, true);
    if (::bind(made->number(), address.data(), address.size()) || ::listen(made->number(), 1024))
        return std::unexpected(system_error());
    return std::make_shared<Listener>(channel, *std::move(made));
}

}
