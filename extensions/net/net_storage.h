#pragma once

#include "io/stream.h"
#include "runtime/op.h"
#include "runtime/resource_table.h"

namespace quillmere {

/// What scripts know by the ids of `tcp_connect_async`, `tcp_accept_async` and `tcp_listen`.
struct NetStorage {
    ResourceTable<std::shared_ptr<Stream>> streams;
    ResourceTable<std::shared_ptr<Listener>> listeners;
};

using ResourceId = Decimal<std::uint32_t, "Error: Invalid resource ID">;
using Port = Decimal<std::uint16_t, "Error: Invalid port number">;

// --- The texts of failures

/// A host as the caller gave it, with its port: "localhost:80", "[::1]:80".
std::string host_and_port(const std::string& host, std::uint16_t port);
/// Why a name has no address.
std::string lookup_error(const std::string& host, std::string_view why);
/// Why a socket can't have an address. Without an error: the host is none.
std::string bind_error(const std::string& host, std::uint16_t port, const std::optional<IoError>& error);
/// Any other failure of a socket.
std::string net_error(const IoError& error);
/// {"success":false,"error":"…"}
std::string failure_json(std::string_view why);

}
