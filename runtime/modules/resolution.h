#pragma once

// From import specifiers to modules' names. A module's resolved name is the canonical path of its file, or its URL.

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "support/error.h"

namespace quillmere {

/// The resolved name that a specifier leads to. `referrer`: the importing module's resolved name, or nothing.
std::expected<std::string, CoreError> resolve_module(const std::string& specifier,
                                                     const std::optional<std::string>& referrer);

inline bool is_relative(std::string_view specifier) {
    return specifier.starts_with("./") || specifier.starts_with("../");
}
inline bool is_http_url(std::string_view specifier) {
    return specifier.starts_with("http://") || specifier.starts_with("https://");
}
/// The path that a specifier means; nothing for URLs of other schemes.
std::optional<std::filesystem::path> path_of(const std::string& specifier);
/// The text under a specifier's path: absolute URLs as they are, anything else as an absolute path.
std::string to_absolute_specifier(const std::string& text);
/// Whether a module's name ends in one of the extensions; a query or fragment behind it doesn't count.
bool has_extension(std::string_view name, std::initializer_list<std::string_view> extensions);

/// The file that a module path means: itself, with another extension, or a folder's index.
std::optional<std::filesystem::path> find_module_file(const std::filesystem::path& path);

}
