#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:web", "quillmere:url"};
constinit const Extension workers_extension{.name = "quillmere:workers", .needs = needs};

}
