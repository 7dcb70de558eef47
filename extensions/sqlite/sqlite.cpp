#include "extensions/profile.h"

namespace quillmere {

constinit const Extension sqlite_extension{.name = "quillmere:sqlite"};

}
