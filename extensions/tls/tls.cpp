#include "extensions/profile.h"

namespace quillmere {

constinit const Extension tls_extension{.name = "quillmere:tls"};

}
