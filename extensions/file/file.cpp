#include "extensions/profile.h"

namespace quillmere {

constexpr std::string_view needs[] = {"quillmere:web", "quillmere:streams"};
constinit const Extension file_extension{.name = "quillmere:file", .needs = needs};

}
