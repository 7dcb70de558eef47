#include "extensions/net/net_storage.h"

#include <arpa/inet.h>

#include "support/json.h"

namespace quillmere {

std::string success_json(std::uint32_t id, std::string_view more) {
    return R"({"success":true,"resourceId":)" + std::to_string(id) + std::string(more) + "}";
}

std::string host_and_port(const std::string& host, std::uint16_t port) {
    in6_addr ignored;
    const bool brackets = inet_pton(AF_INET6, host.c_str(), &ignored) == 1;
    return (brackets ? "[" + host + "]:" : host + ":") + std::to_string(port);
}

std::string lookup_error(const std::string& host, std::string_view why) {
    return "DNS resolution failed: Failed to resolve '" + host + "': " + std::string(why);
}

std::string bind_error(const std::string& host, std::uint16_t port, const std::optional<IoError>& error) {
    const std::string address = host_and_port(host, port);
    if (!error) return "Invalid address: Invalid address format: " + address;
    switch (error->code) {
        case EACCES:
        case EPERM: return "Permission denied: Permission denied for bind";
        case EADDRINUSE: return "Address in use: Address already in use: " + address;
        case EADDRNOTAVAIL: return "Address not available: Address not available: " + address;
        default: return net_error(*error);
    }
}

std::string net_error(const IoError& error) { return "I/O error: " + short_text(error); }

std::string failure_json(std::string_view why) {
    std::string json = R"({"success":false,"error":)";
    append_json_string(json, why);
    return json + "}";
}

}
