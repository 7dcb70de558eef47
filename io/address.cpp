#include "io/address.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <cstring>
#include <memory>

#include "support/number_text.h"

namespace quillmere {

std::optional<Address> Address::parse(const std::string& host, std::uint16_t port) {
    Address address;
    if (host.find('\0') != std::string::npos) return std::nullopt;
    if (inet_pton(AF_INET, host.c_str(), &address.v4_.sin_addr) == 1) {
        address.v4_.sin_family = AF_INET;
    } else if (inet_pton(AF_INET6, host.c_str(), &address.v6_.sin6_addr) == 1) {
        address.v6_.sin6_family = AF_INET6;
    } else {
        return std::nullopt;
    }
    address.v4_.sin_port = htons(port);  // both have it in the same place
    return address;
}

std::optional<Address> Address::parse(const std::string& text) {
    const std::size_t colon = std::min(text.rfind(':'), text.size());
    const auto port = read_integer<std::uint16_t>(std::string_view(text).substr(std::min(colon + 1, text.size())));
    std::string host = text.substr(0, colon);
    const bool brackets = host.starts_with('[') && host.ends_with(']');
    if (!port || brackets != host.contains(':')) return std::nullopt;
    if (brackets) host = host.substr(1, host.size() - 2);
    const std::size_t percent = std::min(host.find('%'), host.size());
    auto address = parse(host.substr(0, percent), *port);
    if (!address || percent == host.size()) return address;
    const auto scope = read_integer<std::uint32_t>(std::string_view(host).substr(percent + 1));
    if (!scope || address->family() != AF_INET6) return std::nullopt;
    address->v6_.sin6_scope_id = *scope;
    return address;
}

Address Address::from(const sockaddr& data, socklen_t size) {
    Address address;
    if (size <= sizeof address.v6_) std::memcpy(&address.v6_, &data, size);
    return address;
}

template <int (*get)(int, sockaddr*, socklen_t*)>
Address Address::of(int descriptor) {
    sockaddr_in6 data;
    socklen_t size = sizeof data;
    auto* const place = reinterpret_cast<sockaddr*>(&data);
    return get(descriptor, place, &size) ? Address() : from(*place, size);
}
Address Address::local_of(int descriptor) { return of<getsockname>(descriptor); }
Address Address::remote_of(int descriptor) { return of<getpeername>(descriptor); }

std::string address_text(int family, const void* bytes) {
    char text[INET6_ADDRSTRLEN];
    inet_ntop(family, bytes, text, sizeof text);
    const std::string_view written = text;
    if (family == AF_INET6 && written.contains('.') && !written.starts_with("::ffff:")) {  // a form of long ago
        const auto* const last = static_cast<const unsigned char*>(bytes) + 12;
        std::snprintf(text, sizeof text, "::%x:%x", last[0] << 8 | last[1], last[2] << 8 | last[3]);
    }
    return text;
}

std::string Address::host() const {
    if (family() == AF_INET) return address_text(AF_INET, &v4_.sin_addr);
    if (family() != AF_INET6) return {};
    const std::string text = address_text(AF_INET6, &v6_.sin6_addr);
    return v6_.sin6_scope_id ? text + "%" + std::to_string(v6_.sin6_scope_id) : text;
}
std::string Address::text() const {
    const std::string port = ":" + std::to_string(ntohs(v4_.sin_port));
    if (family() == AF_INET) return host() + port;
    return family() == AF_INET6 ? "[" + host() + "]" + port : std::string();
}

bool Address::is_multicast() const {
    if (family() == AF_INET) return IN_MULTICAST(ntohl(v4_.sin_addr.s_addr));
    return family() == AF_INET6 && IN6_IS_ADDR_MULTICAST(&v6_.sin6_addr);
}

Io<std::vector<Address>> resolve(const std::string& host, std::uint16_t port) {
    if (const auto address = Address::parse(host, port)) return std::vector{*address};
    if (host.find('\0') != std::string::npos) return std::unexpected(system_error(EINVAL));
    addrinfo wanted{}, *first = nullptr;
    wanted.ai_socktype = SOCK_STREAM;  // else each address comes once for each type
    const int failure = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &first);
    if (failure == EAI_NODATA) return {};
    if (failure == EAI_SYSTEM) return std::unexpected(system_error());
    if (failure) return std::unexpected(IoError{io_code::other, gai_strerror(failure)});
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> list(first, freeaddrinfo);
    std::vector<Address> addresses;
    for (const addrinfo* each = first; each; each = each->ai_next)
        addresses.push_back(Address::from(*each->ai_addr, each->ai_addrlen));
    return addresses;
}

Async<Io<std::vector<Address>>> find_addresses(IoChannel& channel, std::string host, std::uint16_t port,
                                               std::uint64_t* number) {
    if (Address::parse(host, port)) co_return resolve(host, port);
    const auto work = [host, port] { return resolve(host, port); };
    auto found = co_await run_on_pool(channel, work, number);
    if (!found) co_return std::unexpected(system_error(ECANCELED));
    co_return *std::move(found);
}

}
