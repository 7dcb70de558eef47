#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:net"};
constinit const Extension udp_extension{.name = "quillmere:udp", .needs = needs};

}
