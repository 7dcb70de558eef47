#include "support/proxy.h"

#include "support/ascii.h"
#include "support/utf.h"

namespace quillmere {

namespace {

/// An entry names a host, perhaps with its port, and all hosts below it; with a dot in front only those; "*" all.
bool covers(std::string_view entry, std::string_view host, std::string_view host_and_port) {
    if (entry.empty()) return false;
    if (entry == "*" || entry == host || entry == host_and_port) return true;
    if (!host.ends_with(entry)) return false;
    return entry.starts_with('.') || host[host.size() - entry.size() - 1] == '.';
}

}

std::optional<std::string> choose_proxy(const ProxySettings& settings, std::string_view protocol, std::string_view host,
                                        std::uint16_t port) {
    std::optional<std::string> proxy;
    if (protocol == "http:") proxy = settings.http;
    if (protocol == "https:") proxy = settings.https;
    if (!proxy || !settings.except) return proxy;
    const std::string name = to_lower(host), name_and_port = name + ":" + std::to_string(port);
    for (std::string_view rest = *settings.except;;) {
        const std::size_t comma = rest.find(',');
        if (covers(to_lower(utf::trim(rest.substr(0, comma))), name, name_and_port)) return std::nullopt;
        if (comma == rest.npos) return proxy;
        rest.remove_prefix(comma + 1);
    }
}

}
