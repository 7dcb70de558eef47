#include "extensions/profile.h"

namespace quillmere {

constinit const Extension tty_extension{.name = "quillmere:tty"};

}
