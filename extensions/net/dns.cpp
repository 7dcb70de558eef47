#include "io/dns.h"

#include "extensions/net/net_storage.h"
#include "extensions/profile.h"
#include "runtime/async_op.h"
#include "support/json.h"

namespace quillmere {

namespace {

std::string dns_resolve() { return "Error: Use async version for DNS operations"; }

/// A public service, whatever the system is set to.
std::vector<Address> name_servers() {
    std::vector<Address> servers;
    for (const char* host : {"9.9.9.9", "149.112.112.112", "2620:fe::fe", "2620:fe::9"})
        servers.push_back(*Address::parse(host, 53));
    return servers;
}

/// {"hostname":"…","addresses":["…"]}
Value dns_resolve_async(Agent& agent, Text name, Text) {
    return run_blocking(agent, [name]() -> Outcome<std::string> {
        const auto addresses = look_up(name, name_servers());
        if (!addresses) return std::unexpected("DNS Error: " + lookup_error(name, addresses.error()));
        std::string json = R"({"hostname":)";
        append_json_string(json, name);
        json += R"(,"addresses":)";
        for (char separator = '['; const std::string& address : *addresses) {
            json += std::exchange(separator, ',');
            append_json_string(json, address);
        }
        return json + "]}";
    });
}

constexpr Op ops[] = {{"dns_resolve", op<dns_resolve>, 2}};
constexpr Op global_ops[] = {{"dns_resolve_async", op<dns_resolve_async>, 2}};
constexpr std::string_view needs[] = {"quillmere:net"};

}

constinit const Extension dns_extension{.name = "quillmere:dns", .needs = needs, .ops = ops, .global_ops = global_ops};

}
