#pragma once

#include <expected>
#include <span>
#include <string>
#include <vector>

#include "io/address.h"

namespace quillmere {

/// The addresses of a name as texts: the IPv4 ones, or if there are none the IPv6 ones. Addresses, names of the hosts
/// file and "localhost" are answered without a question; for the others two servers are asked at a time. Blocks for
/// half a minute at most. The error says in words what was wrong.
std::expected<std::vector<std::string>, std::string> look_up(const std::string& name, std::span<const Address> servers);

}
