#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:fetch", "quillmere:sockets"};
constinit const Extension http_extension{.name = "quillmere:http", .needs = needs};

}
