#include "extensions/profile.h"

namespace quillmere {

constinit const Extension process_extension{.name = "quillmere:process"};

}
