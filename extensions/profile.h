#pragma once

#include <span>

#include "runtime/extension.h"

namespace quillmere {

// Each extension defines its descriptor beside its ops.
extern const Extension webidl_extension, console_extension, time_extension, url_extension, web_extension,
    streams_extension, locks_extension;

/// What every runtime of the program offers.
std::span<const Extension> reference_profile();

}
