#pragma once

#include <netinet/in.h>

#include <optional>
#include <string>
#include <vector>

#include "io/async.h"
#include "io/io_error.h"

namespace quillmere {

/// The text of an address in network order: RFC 5952 for one of IPv6.
std::string address_text(int family, const void* bytes);

/// An IPv4 or IPv6 address with a port.
class Address {
public:
    /// No address: that of a socket that isn't connected, say.
    Address() : v6_{} {}
    /// From "127.0.0.1" or "fe80::1", without brackets; none for a name.
    static std::optional<Address> parse(const std::string& host, std::uint16_t port);
    /// From what text() gives.
    static std::optional<Address> parse(const std::string& text);
    static Address from(const sockaddr& address, socklen_t size);
    /// The addresses of a socket's two ends.
    static Address local_of(int descriptor);
    static Address remote_of(int descriptor);

    /// "127.0.0.1:80", "[fe80::1%2]:80"; empty without an address.
    std::string text() const;
    /// "127.0.0.1", "fe80::1%2"
    std::string host() const;
    int family() const { return v6_.sin6_family; }
    bool is_multicast() const;
    const sockaddr* data() const { return reinterpret_cast<const sockaddr*>(&v6_); }
    socklen_t size() const { return family() == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6); }

private:
    template <int (*get)(int, sockaddr*, socklen_t*)>
    static Address of(int descriptor);

    union {
        sockaddr_in v4_;
        sockaddr_in6 v6_;
    };
};

/// The addresses of a name, or the one that the host is, in the order in which they are to be tried. Asks the system
/// and may block for long. A name without addresses has an empty list.
Io<std::vector<Address>> resolve(const std::string& host, std::uint16_t port);
/// The same without blocking. channel.run_kept(*number) ends the wait with ECANCELED, see run_on_pool().
Async<Io<std::vector<Address>>> find_addresses(IoChannel& channel, std::string host, std::uint16_t port,
                                               std::uint64_t* number = nullptr);

}
