// UDP for scripts: sockets known by numbers. Successes are JSON texts.

#include "extensions/net/net_storage.h"
#include "extensions/profile.h"
#include "runtime/async_op.h"
#include "support/json.h"

namespace quillmere {

using Size = Decimal<std::uint64_t, "Error: Invalid buffer size">;
using TimeToLive = Decimal<std::uint8_t, "Error: Invalid TTL value (must be 0-255)">;

namespace {

constexpr std::uint64_t most_read = 65536;
constexpr std::string_view not_found = "UDP socket resource not found";

std::string udp_stub() { return "Error: Use async version for UDP operations"; }

std::string udp_bind(Agent& agent, NetStorage& net, Text host, Port port) {
    const auto address = Address::parse(host, port);
    if (!address) return failure_json(bind_error(host, port, {}));
    const auto socket = bind_datagram(*host_data(agent).loop.channel, *address);
    if (!socket) return failure_json(bind_error(host, port, socket.error()));
    return R"({"success":true,"localAddr":")" + (*socket)->local.text() + R"(","resourceId":)" +
           std::to_string(net.datagrams.add(*socket)) + "}";
}

std::string udp_close(NetStorage& net, ResourceId id) {
    const auto socket = net.datagrams.remove(id);
    if (!socket) return "Error: Resource not found";
    (*socket)->close();
    return success_json(id);
}

// --- Sending and receiving

using FoundSocket = std::optional<std::shared_ptr<Datagram>>;

std::string failure(const IoError& error) {
    return error.code == ECANCELED ? failure_json(not_found) : failure_json(net_error(error));
}

Async<Outcome<std::string>> send(FoundSocket socket, std::uint32_t id, std::string data, std::string target) {
    const auto address = Address::parse(target);
    if (!socket) co_return failure_json(not_found);
    if (!address) co_return failure_json("Invalid address: Invalid address format: " + target);
    const std::string sizes = R"(,"bytesSent":)" + std::to_string(data.size());
    const Io<> sent = co_await (*socket)->send(std::move(data), *address);
    if (!sent) co_return failure(sent.error());
    co_return success_json(id, sizes + R"(,"target":)" + json_text(target));
}
Async<Outcome<std::string>> udp_send_async(NetStorage& net, ResourceId id, Text data, Text target) {
    return send(net.datagrams.get(id), id, std::move(data), std::move(target));
}

Async<Outcome<std::string>> receive(FoundSocket socket, std::uint32_t id, std::uint64_t most) {
    if (!socket) co_return failure_json(not_found);
    const Io<Datagram::Packet> packet = co_await (*socket)->receive(most);
    if (!packet) co_return failure(packet.error());
    co_return success_json(id, R"(,"bufferSize":)" + std::to_string(most) + R"(,"data":)" +
                                   json_text(utf::to_valid_utf8(packet->bytes)) + R"(,"from":)" +
                                   json_text(packet->from.text()));
}
Async<Outcome<std::string>> udp_receive_async(NetStorage& net, ResourceId id, Size size) {
    return receive(net.datagrams.get(id), id, std::min<std::uint64_t>(size, most_read));
}

// --- Options

/// Changes a socket, and answers what was set.
std::string change(NetStorage& net, std::uint32_t id, auto&& work, std::string_view set) {
    const FoundSocket socket = net.datagrams.get(id);
    if (!socket) return "Error: " + std::string(not_found);
    const Io<> changed = work(**socket);
    return changed ? success_json(id, set) : failure(changed.error());
}

std::string udp_set_broadcast(NetStorage& net, ResourceId id,
                              Switch<"Error: Invalid broadcast value (use 'true' or 'false')"> on) {
    return change(
        net, id, [&](Datagram& socket) { return socket.set_broadcast(on); },
        on ? R"(,"broadcast":true)" : R"(,"broadcast":false)");
}
std::string udp_set_multicast_loop(NetStorage& net, ResourceId id,
                                   Switch<"Error: Invalid multicast loop value (use 'true' or 'false')"> on) {
    return change(
        net, id, [&](Datagram& socket) { return socket.set_multicast_loop(on); },
        on ? R"(,"multicastLoop":true)" : R"(,"multicastLoop":false)");
}
std::string udp_set_multicast_ttl(NetStorage& net, ResourceId id, TimeToLive ttl) {
    return change(
        net, id, [&](Datagram& socket) { return socket.set_multicast_ttl(ttl); },
        R"(,"multicastTtl":)" + std::to_string(ttl));
}

// --- Groups

/// The group and the interface's address, both of one family.
template <bool member>
std::string udp_membership(NetStorage& net, ResourceId id, Text group_text, Text interface_text) {
    const auto fail = [](const std::string& why) { return "Error: Invalid address: Invalid address format: " + why; };
    const auto group = Address::parse(group_text, 0), interface = Address::parse(interface_text, 0);
    if (!group) return fail(group_text);
    if (!group->is_multicast()) return fail("Address " + group_text + " is not a multicast address");
    if (!interface) return fail(interface_text);
    if (group->family() != interface->family())
        return fail("Multicast address and interface address families do not match");
    const auto join = [&](Datagram& socket) -> Io<> {
        const Io<unsigned> index = find_interface(*interface);
        if (!index) return std::unexpected(index.error());
        return socket.set_membership(*group, *index, member);
    };
    return change(net, id, join,
                  R"(,"multicastAddr":)" + json_text(group_text) + R"(,"interface":)" + json_text(interface_text));
}
/// An IPv6 group, and the interface's number.
template <bool member>
std::string udp_membership_v6(NetStorage& net, ResourceId id, Text group_text, Text index_text) {
    const auto group = Address::parse(group_text, 0);
    if (!group || group->family() != AF_INET6) return "Error: Invalid IPv6 address";
    if (!group->is_multicast()) return "Error: Address is not a multicast address";
    const auto index = read_integer<std::uint32_t>(index_text);
    if (!index) return "Error: Invalid interface index";
    return change(
        net, id, [&](Datagram& socket) { return socket.set_membership(*group, *index, member); },
        R"(,"multicastAddr":)" + json_text(group_text) + R"(,"interface":)" + std::to_string(*index));
}

constexpr Op ops[] = {
    {"udp_bind", op<udp_bind>, 2},
    {"udp_send", op<udp_stub>, 3},
    {"udp_send_async", op<udp_send_async>, 3},
    {"udp_receive", op<udp_stub>, 2},
    {"udp_close", op<udp_close>, 1},
    {"udp_set_broadcast", op<udp_set_broadcast>, 2},
    {"udp_set_multicast_ttl", op<udp_set_multicast_ttl>, 2},
    {"udp_set_multicast_loop", op<udp_set_multicast_loop>, 2},
    {"udp_join_multicast_v4", op<udp_membership<true>>, 3},
    {"udp_join_multicast_v6", op<udp_membership_v6<true>>, 3},
    {"udp_leave_multicast_v4", op<udp_membership<false>>, 3},
    {"udp_leave_multicast_v6", op<udp_membership_v6<false>>, 3},
};
constexpr Op global_ops[] = {{"udp_receive_async", op<udp_receive_async>, 2}};
constexpr std::string_view needs[] = {"quillmere:net"};

}

constinit const Extension udp_extension{.name = "quillmere:udp", .needs = needs, .ops = ops, .global_ops = global_ops};

}
