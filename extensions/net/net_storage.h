#pragma once

#include "io/datagram.h"
#include "io/stream.h"
#include "runtime/op.h"
#include "runtime/resource_table.h"

namespace quillmere {

/// What scripts know by the ids of `tcp_connect_async` and `tcp_accept_async`, of `tcp_listen` and of `udp_bind`.
struct NetStorage {
    ResourceTable<std::shared_ptr<Stream>> streams;
    ResourceTable<std::shared_ptr<Listener>> listeners;
    ResourceTable<std::shared_ptr<Datagram>> datagrams;
};

using ResourceId = Decimal<std::uint32_t, "Error: Invalid resource ID">;
using Port = Decimal<std::uint16_t, "Error: Invalid port number">;

/// Exactly "true" or "false". For anything else the op answers the text `refusal`.
template <Literal refusal>
struct Switch {
    bool value;
    operator bool() const { return value; }
};
template <Literal refusal>
struct Parameter<Switch<refusal>> : Parameter<Text> {
    bool accepts(Agent& agent, ThrowOr<>& answer) {
        if (this->value == "true" || this->value == "false") return true;
        answer = quor::make_string(agent, refusal.text);
        return false;
    }
    Switch<refusal> get(Agent&, Arguments, std::uint32_t) { return {this->value == "true"}; }
};

// --- What the operations answer

/// {"success":true,"resourceId":0}, with more members in front of the brace: `,"name":value`
std::string success_json(std::uint32_t id, std::string_view more = "");

/// A host as the caller gave it, with its port: "localhost:80", "[::1]:80".
std::string host_and_port(const std::string& host, std::uint16_t port);
/// Why a name has no address.
std::string lookup_error(const std::string& host, std::string_view why);
/// Why a socket can't be bound. Without an error: the host is no address.
std::string bind_error(const std::string& host, std::uint16_t port, const std::optional<IoError>& error);
/// Any other failure of a socket.
std::string net_error(const IoError& error);
/// {"success":false,"error":"…"}
std::string failure_json(std::string_view why);

}
