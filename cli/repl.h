#pragma once

#include <expected>

#include "cli/config.h"
#include "support/error.h"

namespace quillmere {

struct ReplOptions {
    bool expose_internals = false, print_internals = false, disable_gc = false;
};

/// Reads, evaluates and prints until the user leaves, which ends the process. Returns only when the runtime cannot be
/// set up.
std::expected<void, CoreError> run_repl(const ReplOptions& options, const QuillmereConfig& config);

}
