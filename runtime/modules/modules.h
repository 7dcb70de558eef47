#pragma once

// From import specifiers to source texts. A module's resolved name is the canonical path of its file, or its URL.

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "runtime/modules/import_map.h"
#include "support/error.h"

namespace quillmere {

/// The resolved name that a specifier leads to. `referrer`: the importing module's resolved name, or nothing.
std::expected<std::string, CoreError> resolve_module(const std::string& specifier,
                                                     const std::optional<std::string>& referrer);

/// The text under a specifier's path: absolute URLs as they are, anything else as an absolute path.
std::string to_absolute_specifier(const std::string& text);
/// Where an import map leads a specifier; nothing when it doesn't know it. `referrer` is absolute.
std::optional<std::string> resolve_with_import_map(const ImportMap& map, const std::string& specifier,
                                                   const std::string& referrer);
/// Whether the digest of an import map (a list of `sha256-`, `sha384-` and `sha512-` with base64) fits the text.
bool matches_integrity(std::string_view text, std::string_view integrity);

/// Whether a module's name ends in one of the extensions; a query or fragment behind it doesn't count.
bool has_extension(std::string_view name, std::initializer_list<std::string_view> extensions);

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

/// The file that a module path means: itself, with another extension, or a folder's index.
std::optional<std::filesystem::path> find_module_file(const std::filesystem::path& path);

}
