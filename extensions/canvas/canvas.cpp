#include "extensions/profile.h"

namespace quillmere {

constinit const Extension canvas_extension{.name = "quillmere:canvas"};

}
