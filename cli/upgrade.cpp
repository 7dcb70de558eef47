#include "cli/upgrade.h"

namespace quillmere {

std::expected<void, CoreError> run_upgrade(const UpgradeOptions&) {
    return std::unexpected(
        make_error(ErrorKind::UpgradeError, {"fetch_release", "This build names no release service."}));
}

}
