#include "extensions/profile.h"

namespace quillmere {

constinit const Extension cache_storage_extension{.name = "quillmere:cache-storage"};

}
