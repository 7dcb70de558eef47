#include "extensions/profile.h"

namespace quillmere {

constinit const Extension net_extension{.name = "quillmere:net"};

}
