#pragma once

#include <span>

#include "runtime/extension.h"

namespace quillmere {

#define EXTENSION(name) extern const Extension name##_extension;
#include "extensions/extensions.def"

/// What every runtime of the program offers.
std::span<const Extension> reference_profile();

}
