#include "cli/run.h"

#include <algorithm>

#include "cli/config.h"
#include "cli/files.h"

namespace quillmere {

namespace {

/// Whether the configuration's filters let the script run: they are plain parts of its path.
bool is_selected(const std::string& path, const RuntimeConfig& config) {
    const auto is_part = [&](const std::string& part) { return path.contains(part); };
    return std::ranges::none_of(config.exclude, is_part) &&
           (config.include.empty() || std::ranges::any_of(config.include, is_part));
}

}

std::expected<void, CoreError> run_command(const RunOptions& options) {
    const std::filesystem::path folder = std::filesystem::path(options.path).parent_path();
    const FoundConfig found = find_and_load_config(folder);
    if (!is_selected(options.path, found.config.runtime)) return {};
    const auto import_map = load_import_maps(found.config, found.folder.empty() ? folder : found.folder);
    if (!import_map) return std::unexpected(import_map.error());
    const auto text = read_source_file(options.path);
    if (!text) return std::unexpected(text.error());
    return std::unexpected(
        make_error(ErrorKind::RuntimeError, {"This build holds no runtime yet: it cannot run scripts."}));
}

}
