#pragma once

#include <expected>
#include <string>
#include <vector>

#include "support/error.h"

namespace quillmere {

struct RunOptions {
    std::string path;  // as it was typed
    std::vector<std::string> arguments;
    bool verbose = false, reload = false;
};

/// Runs a script file until nothing is left to do.
std::expected<void, CoreError> run_command(const RunOptions& options);

}
