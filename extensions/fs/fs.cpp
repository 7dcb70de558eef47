#include "extensions/profile.h"

namespace quillmere {

constinit const Extension fs_extension{.name = "quillmere:fs"};

}
