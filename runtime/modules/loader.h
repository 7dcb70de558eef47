#pragma once

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <unordered_map>

#include "support/error.h"

namespace quillmere {

/// Delivers the texts of modules. Remote ones are kept on disk, below QUILLMERE_DIR, and never expire there.
class ModuleLoader {
public:
    explicit ModuleLoader(bool reload);

    std::expected<std::string, CoreError> load(const std::string& resolved);

private:
    std::optional<std::string> download(const std::string& url);

    const bool reload_;  // don't read the disk cache
    std::optional<std::filesystem::path> cache_folder_;
    std::unordered_map<std::string, std::string> downloaded_;
};

}
