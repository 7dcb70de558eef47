#include "extensions/profile.h"

namespace quillmere {

constinit const Extension crypto_extension{.name = "quillmere:crypto"};

}
