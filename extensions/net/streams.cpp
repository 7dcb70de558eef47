#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:net"};
constinit const Extension net_streams_extension{.name = "quillmere:net-streams", .needs = needs};

}
