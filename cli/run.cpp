#include "cli/run.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "cli/config.h"
#include "extensions/profile.h"
#include "io/files.h"
#include "runtime/runtime.h"
#include "support/utf.h"

namespace quillmere {

namespace {

/// A script that a user named, or the error that a user sees.
std::expected<std::string, CoreError> read_source_file(const std::filesystem::path& path) {
    auto text = read_text_file(path);
    const std::string name = utf::to_valid_utf8(path.string());
    if (text) {
        if (std::error_code error; std::filesystem::is_regular_file(path, error)) return std::move(*text);
        return std::unexpected(make_error(ErrorKind::FsError, {"validate", name}, {"Path is not a file: " + name}));
    }
    switch (text.error().number) {
        case ENOENT: return std::unexpected(make_error(ErrorKind::FileNotFound, {name}, {text.error().text}));
        case EACCES:
        case EPERM:
            return std::unexpected(
                make_error(ErrorKind::PermissionDenied, {"reading file " + name}, {text.error().text}));
        default: return std::unexpected(make_error(ErrorKind::FileReadError, {name}, {text.error().text}));
    }
}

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
    auto text = read_source_file(options.path);
    if (!text) return std::unexpected(text.error());

    const bool verbose = options.verbose || found.config.runtime.verbose;
    auto runtime = Runtime::create({.extensions = reference_profile(),
                                    .profile = {.arguments = options.arguments, .reload = options.reload},
                                    .import_map = *import_map,
                                    .jsx_import_source = found.config.runtime.jsx_import_source,
                                    .print_internals = verbose});
    if (!runtime) return std::unexpected(std::move(runtime).error());
    // It stays until the process ends: tearing it down would take time, and a thread may be blocked for ever.
    Runtime& running = *runtime->release();
    if (auto started = running.run_file(options.path, *std::move(text)); !started) return started;
    if (auto done = running.run(); !done) return done;
    if (verbose) std::puts("Execution completed successfully: Null");
    return {};
}

}
