#pragma once

#include <expected>
#include <optional>
#include <string>

#include "support/error.h"

namespace quillmere {

struct UpgradeOptions {
    bool force = false, dry_run = false;
    std::optional<std::string> version;  // a release's tag; none: the latest
};

/// Replaces the running executable with a released one, after asking.
std::expected<void, CoreError> run_upgrade(const UpgradeOptions& options);

}
