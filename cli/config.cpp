#include "cli/config.h"

#include <cstdio>

#include "io/files.h"
#include "io/terminal.h"
#include "support/ascii.h"

namespace quillmere {

namespace fs = std::filesystem;

namespace {

CoreError config_error(const std::string& message, std::vector<std::string> causes = {}) {
    return make_error(ErrorKind::ConfigError, {message}, std::move(causes));
}

std::optional<ConfigFormat> format_of(const fs::path& path) {
    const std::string extension = to_lower(path.extension().string());
    if (extension == ".json") return ConfigFormat::Json;
    if (extension == ".toml") return ConfigFormat::Toml;
    if (extension == ".yaml" || extension == ".yml") return ConfigFormat::Yaml;
    return std::nullopt;
}

}

std::optional<fs::path> find_config_file(const fs::path& start) {
    std::error_code error;
    fs::path folder = start.empty() ? fs::current_path(error) : start;
    if (folder.empty()) folder = ".";
    if (const fs::path canonical = fs::canonical(folder, error); !error) folder = canonical;
    while (true) {
        for (const char* name : {"quillmere.json", "quillmere.toml", "quillmere.yaml", "quillmere.yml"}) {
            if (fs::is_regular_file(folder / name, error)) return folder / name;
        }
        if (!folder.has_relative_path()) return std::nullopt;
        folder = folder.parent_path();
    }
}

std::expected<QuillmereConfig, CoreError> load_config(const fs::path& path) {
    const auto text = read_text_file(path);
    if (!text)
        return std::unexpected(config_error("Failed to read config file: " + path.string(), {text.error().text}));
    const std::optional<ConfigFormat> format = format_of(path);
    if (!format) return std::unexpected(config_error("Unsupported config file format: " + path.string()));
    const auto read = *format == ConfigFormat::Json   ? config_from_json
                      : *format == ConfigFormat::Toml ? config_from_toml
                                                      : config_from_yaml;
    const std::string name = *format == ConfigFormat::Json ? "JSON" : *format == ConfigFormat::Toml ? "TOML" : "YAML";
    auto config = read(*text);
    if (!config)
        return std::unexpected(config_error("Invalid " + name + " in config file: " + show_controls(config.error())));
    return std::move(*config);
}

FoundConfig find_and_load_config(const fs::path& start) {
    const std::optional<fs::path> path = find_config_file(start);
    if (!path) return {};
    auto config = load_config(*path);
    if (config) return {std::move(*config), path->parent_path()};
    std::fflush(stdout);
    write_all(2, "Config file error: " + config.error().message + "\n   Using default configuration\n");
    return {.config = {}, .folder = path->parent_path()};
}

std::expected<void, CoreError> save_config(const QuillmereConfig& config, const fs::path& path, ConfigFormat format) {
    const std::string text = format == ConfigFormat::Json   ? config_to_json(config)
                             : format == ConfigFormat::Toml ? config_to_toml(config)
                                                            : config_to_yaml(config);
    std::error_code error;
    if (const fs::path folder = path.parent_path(); !folder.empty() && (fs::create_directories(folder, error), error)) {
        return std::unexpected(
            config_error("Failed to create config directory: " + folder.string(), {error.message()}));
    }
    const Io<> written = write_file(path.c_str(), text);
    if (written) return {};
    return std::unexpected(
        config_error("Failed to write config file: " + path.string(), {system_error_text(written.error().code)}));
}

std::expected<void, CoreError> validate_config(const QuillmereConfig& config, const fs::path& folder) {
    if (config.runtime.timeout == 0) return std::unexpected(config_error("Runtime timeout cannot be zero"));
    for (const std::string& file : config.import_map_files) {
        std::error_code error;
        if (!fs::exists(folder / file, error))
            return std::unexpected(config_error("Import map config file not found: " + file));
    }
    return {};
}

std::expected<std::optional<ImportMap>, CoreError> load_import_maps(const QuillmereConfig& config,
                                                                    const fs::path& folder) {
    const ImportMap& own = config.import_map;
    if (own.imports.empty() && own.scopes.empty() && own.integrity.empty() && config.import_map_files.empty())
        return std::nullopt;
    std::error_code error;
    fs::path base = fs::absolute(folder.empty() ? "." : folder, error);
    if (error) base = folder;
    ImportMap merged = own;
    merged.rebase(base);
    for (const std::string& name : config.import_map_files) {
        const fs::path path = base / name;
        if (!fs::exists(path, error)) {
            return std::unexpected(
                make_error(ErrorKind::FileNotFound, {path.string()}, {"Import map config file not found"}));
        }
        const auto fail = [&](const CoreError& cause) {
            return std::unexpected(
                config_error("Failed to load import map from " + path.string() + ": " + cause.message));
        };
        const auto text = read_text_file(path);
        if (!text) {
            return fail(make_error(ErrorKind::ModuleIoError,
                                   {"Failed to read import map file " + path.string() + ": " + text.error().text}));
        }
        auto map = import_map_from_json(*text);
        if (!map)
            return fail(make_error(ErrorKind::ImportMapError,
                                   {"imports", path.string(), "Invalid import map JSON: " + map.error()}));
        map->rebase(path.parent_path());
        merged.merge(*map);
    }
    return merged;
}

}
