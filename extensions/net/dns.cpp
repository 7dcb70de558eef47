#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:net"};
constinit const Extension dns_extension{.name = "quillmere:dns", .needs = needs};

}
