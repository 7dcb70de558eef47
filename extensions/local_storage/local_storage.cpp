#include "extensions/profile.h"

namespace quillmere {

constinit const Extension local_storage_extension{.name = "quillmere:local-storage"};

}
