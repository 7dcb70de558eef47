#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/modules/import_map.h"
#include "support/error.h"

namespace quillmere {

/// The `runtime` section of a configuration file.
struct RuntimeConfig {
    bool no_strict = false;  // accepted, but modules are always strict
    bool verbose = false, disable_gc = false, print_internals = false, expose_internals = false;
    std::vector<std::string> include, exclude;  // parts of the paths that `run` accepts and refuses
    std::optional<std::uint64_t> timeout;
    std::optional<std::string> jsx_import_source;

    static constexpr std::string_view description = "struct RuntimeConfig";
    /// Every field with its name in files, in their order: readers and writers of all formats derive from this.
    static void for_each_field(auto& config, auto&& visit) {
        visit("no_strict", config.no_strict);
        visit("verbose", config.verbose);
        visit("disable_gc", config.disable_gc);
        visit("print_internals", config.print_internals);
        visit("expose_internals", config.expose_internals);
        visit("include", config.include);
        visit("exclude", config.exclude);
        visit("timeout", config.timeout);
        visit("jsx_import_source", config.jsx_import_source);
    }
};

enum class ConfigFormat : std::uint8_t { Json, Toml, Yaml };

/// A whole configuration file.
struct QuillmereConfig {
    RuntimeConfig runtime;
    ImportMap import_map;
    std::vector<std::string> import_map_files;
    std::optional<std::string> name, version, description_text, author, license;

    static constexpr std::string_view description = "struct QuillmereConfig";
    static void for_each_field(auto& config, auto&& visit) {
        visit("runtime", config.runtime);
        visit("imports", config.import_map.imports);
        visit("scopes", config.import_map.scopes);
        visit("integrity", config.import_map.integrity);
        visit("import_map_files", config.import_map_files);
        visit("name", config.name);
        visit("version", config.version);
        visit("description", config.description_text);
        visit("author", config.author);
        visit("license", config.license);
    }
};

/// Whether a file leaves the field out while it is empty.
constexpr bool is_written_only_when_filled(std::string_view field) {
    return field == "imports" || field == "scopes" || field == "integrity" || field == "import_map_files";
}

// The three formats: a reader answers with the config or the text of its first error (config_json.cpp and so on).
std::expected<QuillmereConfig, std::string> config_from_json(std::string_view text);
std::expected<QuillmereConfig, std::string> config_from_toml(std::string_view text);
std::expected<QuillmereConfig, std::string> config_from_yaml(std::string_view text);
std::expected<ImportMap, std::string> import_map_from_json(std::string_view text);
std::string config_to_json(const QuillmereConfig& config);
std::string config_to_toml(const QuillmereConfig& config);
std::string config_to_yaml(const QuillmereConfig& config);

/// The nearest configuration file, in `start` (empty: the current directory) or a folder above it.
std::optional<std::filesystem::path> find_config_file(const std::filesystem::path& start = {});

std::expected<QuillmereConfig, CoreError> load_config(const std::filesystem::path& path);

/// What a command works with: the configuration that counts for `start`, and the folder of its file. A broken file
/// is reported on standard error and the defaults hold.
struct FoundConfig {
    QuillmereConfig config;
    std::filesystem::path folder;  // empty: there is no file
};
FoundConfig find_and_load_config(const std::filesystem::path& start = {});

/// Writes the file, and the folders that lead to it.
std::expected<void, CoreError> save_config(const QuillmereConfig& config, const std::filesystem::path& path,
                                           ConfigFormat format);

/// Checks what reading does not: that the time limit is not zero and that the import-map files exist. `folder` is the
/// configuration file's.
std::expected<void, CoreError> validate_config(const QuillmereConfig& config, const std::filesystem::path& folder);

/// The import map of the configuration and of the files that it names, later ones winning; none when it has no
/// entries and names no files. `folder` is where relative addresses count from.
std::expected<std::optional<ImportMap>, CoreError> load_import_maps(const QuillmereConfig& config,
                                                                    const std::filesystem::path& folder);

}
