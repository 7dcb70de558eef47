#include "extensions/profile.h"

namespace quillmere {

std::span<const Extension> reference_profile() {
    static const Extension extensions[] = {
#define EXTENSION(name) name##_extension,
#include "extensions/extensions.def"
    };
    return extensions;
}

}
