#include "io/datagram.h"

#include <ifaddrs.h>
#include <net/if.h>

#include <cstring>

namespace quillmere {

namespace {

/// One option has two names, by the address family of the socket.
struct Option {
    int v4, v6;
};

Io<> set_option(int descriptor, int level, int option, const auto& value) {
    if (setsockopt(descriptor, level, option, &value, sizeof value)) return std::unexpected(system_error());
    return {};
}
Io<> set_ip_option(const Address& local, int descriptor, Option option, int value) {
    return local.family() == AF_INET ? set_option(descriptor, IPPROTO_IP, option.v4, value)
                                     : set_option(descriptor, IPPROTO_IPV6, option.v6, value);
}

}

Datagram::Datagram(IoChannel& channel, Descriptor descriptor)
    : local(Address::local_of(descriptor.number())), socket_(channel, std::move(descriptor)), receiving_(channel) {}

Io<Datagram::Packet> Datagram::try_receive(std::size_t most) {
    std::string bytes(most, '\0');
    sockaddr_in6 from;
    socklen_t size = sizeof from;
    auto* const place = reinterpret_cast<sockaddr*>(&from);
    const ssize_t received = ::recvfrom(socket_.descriptor(), bytes.data(), most, 0, place, &size);
    if (received < 0) return std::unexpected(system_error());
    bytes.resize(static_cast<std::size_t>(received));
    return Packet{std::move(bytes), Address::from(*place, size)};
}
Async<Io<Datagram::Packet>> Datagram::receive(std::size_t most) {
    const auto self = shared_from_this();
    const Gate::Turn turn = co_await receiving_.enter();
    while (!closed_) {
        Io<Packet> packet = try_receive(most);
        if (packet || packet.error().code != EAGAIN) co_return std::move(packet);
        co_await socket_.ready(Direction::Read);
    }
    co_return std::unexpected(system_error(ECANCELED));
}

Async<Io<>> Datagram::send(std::string bytes, Address to) {
    const auto self = shared_from_this();
    while (::sendto(socket_.descriptor(), bytes.data(), bytes.size(), 0, to.data(), to.size()) < 0) {
        if (errno != EAGAIN) co_return std::unexpected(system_error());
        if (closed_) co_return std::unexpected(system_error(ECANCELED));
        co_await socket_.ready(Direction::Write);
    }
    co_return Io<>();
}

void Datagram::close() {
    closed_ = true;
    socket_.wake();
}

// --- Options

Io<> Datagram::set_broadcast(bool on) { return set_option(socket_.descriptor(), SOL_SOCKET, SO_BROADCAST, int{on}); }
Io<> Datagram::set_multicast_ttl(int ttl) {
    return set_ip_option(local, socket_.descriptor(), {IP_MULTICAST_TTL, IPV6_MULTICAST_HOPS}, ttl);
}
Io<> Datagram::set_multicast_loop(bool on) {
    return set_ip_option(local, socket_.descriptor(), {IP_MULTICAST_LOOP, IPV6_MULTICAST_LOOP}, on);
}

Io<> Datagram::set_membership(const Address& group, unsigned interface, bool member) {
    group_req request{.gr_interface = interface, .gr_group = {}};
    std::memcpy(&request.gr_group, group.data(), group.size());
    return set_option(socket_.descriptor(), group.family() == AF_INET ? IPPROTO_IP : IPPROTO_IPV6,
                      member ? MCAST_JOIN_GROUP : MCAST_LEAVE_GROUP, request);
}

// --- Making one

Io<std::shared_ptr<Datagram>> bind_datagram(IoChannel& channel, const Address& address) {
    Io<Descriptor> made = open_socket(channel, address.family(), SOCK_DGRAM);
    if (!made) return std::unexpected(made.error());
    if (::bind(made->number(), address.data(), address.size())) return std::unexpected(system_error());
    return std::make_shared<Datagram>(channel, *std::move(made));
}

Io<unsigned> find_interface(const Address& address) {
    const std::string host = address.host();
    if (host == "0.0.0.0" || host == "::") return 0;
    ifaddrs* first = nullptr;
    if (getifaddrs(&first)) return std::unexpected(system_error());
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> list(first, freeifaddrs);
    for (const ifaddrs* each = first; each; each = each->ifa_next) {
        if (!each->ifa_addr || each->ifa_addr->sa_family != address.family()) continue;
        const std::string found = Address::from(*each->ifa_addr, address.size()).host();
        if (found.substr(0, found.find('%')) == host) return if_nametoindex(each->ifa_name);
    }
    return std::unexpected(system_error(ENODEV));
}

}
