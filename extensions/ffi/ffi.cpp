#include "extensions/profile.h"

namespace quillmere {

constinit const Extension ffi_extension{.name = "quillmere:ffi"};

}
