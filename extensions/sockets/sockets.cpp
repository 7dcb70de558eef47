#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:streams"};
constinit const Extension sockets_extension{.name = "quillmere:sockets", .needs = needs};

}
