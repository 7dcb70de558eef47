#include "extensions/profile.h"

namespace quillmere {

constinit const Extension command_extension{.name = "quillmere:command"};

}
