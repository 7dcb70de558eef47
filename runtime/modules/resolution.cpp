/*
 * Turns an import specifier and its importer's resolved name into one string: an http(s) URL, or
 * the path of a file found on disk. The remote reading is tried first, and the file search runs
 * only when that gives nothing. A remote importer can therefore reach a local file through a file
 * URL, but not through a relative path. Nothing is fetched here, so a remote name may still turn
 * out not to exist.
 */
#include "runtime/modules/resolution.h"

#include "support/url/url.h"

namespace quillmere {

namespace fs = std::filesystem;

namespace {

// The order is a priority: with both a.ts and a.js on disk, a path "a" finds a.ts.
constexpr std::string_view module_extensions[] = {"ts", "js", "mjs", "json", "mts", "tsx", "jsx"};

std::string normalised(const fs::path& path) {
    // Normalising keeps a trailing slash, so "/w/lib/" still needs the loop below; the size test
    // leaves the root "/" intact.
    std::string text = path.lexically_normal().string();
    while (text.size() > 1 && text.ends_with('/')) text.pop_back();
    return text;
}

}

std::optional<fs::path> path_of(const std::string& specifier) {
    if (specifier.starts_with('/')) return specifier;
    const auto url = Url::parse(specifier);
    if (!url) return specifier;
    if (url->scheme() != "file") return std::nullopt;
    const std::optional<std::string> path = path_of_file(*url);
    return path ? std::optional<fs::path>(*path) : std::nullopt;
}

bool has_extension(std::string_view name, std::initializer_list<std::string_view> extensions) {
    name = name.substr(0, name.find_first_of("?#"));
    for (const std::string_view extension : extensions) {
        if (name.ends_with(extension)) return true;
    }
    return false;
}

std::optional<fs::path> find_module_file(const fs::path& path) {
    std::error_code error;
    if (fs::is_regular_file(path, error)) return path;
    for (const std::string_view extension : module_extensions) {
        const fs::path candidate = fs::path(path).replace_extension(extension);
        // For a path ending in ".." the candidate would be a file named "...ts", so only the
        // folder search below applies.
        if (path.filename() != ".." && fs::exists(candidate, error)) return candidate;
    }
    if (!fs::is_directory(path, error)) return std::nullopt;
    for (const std::string_view extension : module_extensions) {
        const fs::path index = path / ("index." + std::string(extension));
        if (fs::exists(index, error)) return index;
    }
    return std::nullopt;
}

namespace {

std::optional<std::string> resolve_remote(const std::string& specifier, const std::optional<std::string>& referrer) {
    if (is_http_url(specifier)) return specifier;
    if (!referrer || !is_http_url(*referrer)) return std::nullopt;
    // A specifier that is a URL by itself, such as a file URL, must not be joined to the importer;
    // resolve_file gets it instead.
    if (!specifier.starts_with('/') && Url::parse(specifier)) return std::nullopt;
    const auto base = Url::parse(*referrer);
    if (!base) return std::nullopt;
    // Relative, rooted and bare specifiers all join here: "../b.ts" imported from the URL path
    // /lib/x/a.ts becomes /lib/b.ts on the same host.
    const auto joined = Url::parse(specifier, &*base);
    return joined ? std::optional(joined->href()) : std::nullopt;
}

std::optional<std::string> resolve_file(const std::string& specifier, const std::optional<std::string>& referrer) {
    const std::optional<fs::path> path = path_of(specifier);
    if (!path) return std::nullopt;
    // Without a relative specifier and an importer, the search starts in the working directory, so
    // a bare "util.ts" ignores where its importer lies.
    fs::path folder = ".";
    if (is_relative(specifier) && referrer) {
        const std::optional<fs::path> importer = path_of(*referrer);
        if (!importer) return std::nullopt;
        folder = importer->parent_path();
    }
    // An absolute path replaces the folder when joined with "/".
    const std::optional<fs::path> found = find_module_file(folder / *path);
    if (!found) return std::nullopt;
    std::error_code error;
    // Links are followed so that one file reached by two routes gets one name; if that fails, the
    // found path serves as the name.
    const fs::path canonical = fs::canonical(*found, error);
    return (error ? *found : canonical).string();
}

}

std::expected<std::string, CoreError> resolve_module(const std::string& specifier,
                                                     const std::optional<std::string>& referrer) {
    std::optional<std::string> resolved;
    if (!specifier.contains('\0')) {  // the system would look for what stands in front of it
        resolved = resolve_remote(specifier, referrer);
        if (!resolved) resolved = resolve_file(specifier, referrer);
    }
    if (resolved) return *std::move(resolved);
    return std::unexpected(make_error(ErrorKind::ModuleResolutionError, {"Failed to resolve: " + specifier}));
}

std::string to_absolute_specifier(const std::string& text) {
    if (!text.starts_with('/') && Url::parse(text)) return text;
    std::error_code error;
    // No file has to exist: in the folder /w, "./a/../b.ts" gives /w/b.ts.
    return normalised(fs::current_path(error) / text);
}

}
