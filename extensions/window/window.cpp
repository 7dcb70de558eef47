#include "extensions/profile.h"

namespace quillmere {

constinit const Extension window_extension{.name = "quillmere:window"};

}
