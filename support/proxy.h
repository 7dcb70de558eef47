#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace quillmere {

/// The usual variables of the environment.
struct ProxySettings {
    std::optional<std::string> http, https;  // proxies for addresses of these schemes
    std::optional<std::string> except;       // hosts that are reached without one, with commas between them
};

/// The proxy through which a host is reached; none: directly. `protocol` is "http:" or "https:".
std::optional<std::string> choose_proxy(const ProxySettings& settings, std::string_view protocol, std::string_view host,
                                        std::uint16_t port);

}
