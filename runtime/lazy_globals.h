#pragma once

#include "runtime/host_data.h"

namespace quillmere {

/// Defines the globals of all embedded modules on the running realm's global object. A module runs when one of its
/// globals is first touched.
void define_lazy_globals(Agent& agent);

}
