#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:file", "quillmere:url", "quillmere:time", "quillmere:net",
                                      "quillmere:tls"};
constinit const Extension fetch_extension{.name = "quillmere:fetch", .needs = needs};

}
