#include "runtime/modules/modules.h"

#include <openssl/evp.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

#include "io/files.h"
#include "io/http.h"
#include "io/terminal.h"
#include "support/base64.h"
#include "support/check.h"
#include "support/url/url.h"
#include "support/utf.h"

namespace quillmere {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view module_extensions[] = {"ts", "js", "mjs", "json", "mts", "tsx", "jsx"};
constexpr std::size_t most_downloaded_bytes = 10 << 20;

bool is_relative(std::string_view specifier) { return specifier.starts_with("./") || specifier.starts_with("../"); }
bool is_http_url(std::string_view specifier) {
    return specifier.starts_with("http://") || specifier.starts_with("https://");
}

CoreError not_found(const std::string& specifier) { return make_error(ErrorKind::ModuleNotFound, {specifier}); }

std::string normalised(const fs::path& path) {
    std::string text = path.lexically_normal().string();
    while (text.size() > 1 && text.ends_with('/')) text.pop_back();
    return text;
}

/// The path that a specifier means; nothing for URLs of other schemes.
std::optional<fs::path> path_of(const std::string& specifier) {
    if (specifier.starts_with('/')) return specifier;
    const auto url = Url::parse(specifier);
    if (!url) return specifier;
    if (url->scheme() != "file") return std::nullopt;
    const std::optional<std::string> path = path_of_file(*url);
    return path ? std::optional<fs::path>(*path) : std::nullopt;
}

std::optional<std::string> read_text(const fs::path& path) {
    std::error_code error;
    if (!fs::is_regular_file(path, error)) return std::nullopt;
    auto text = read_text_file(path);
    return text ? std::optional(std::move(*text)) : std::nullopt;
}

std::string digest(const EVP_MD* algorithm, std::string_view text) {
    std::array<unsigned char, EVP_MAX_MD_SIZE> bytes;
    unsigned size = 0;
    QUOR_CHECK(EVP_Digest(text.data(), text.size(), bytes.data(), &size, algorithm, nullptr));
    return {reinterpret_cast<char*>(bytes.data()), size};
}

/// Replaces the file as a whole: a reader sees the old text or the new one. Failures are of no account.
void write_cache(const fs::path& path, std::string_view text) {
    std::error_code error;
    fs::create_directories(path.parent_path(), error);
    std::string temporary = path.parent_path() / "new-XXXXXX";
    const int file = mkstemp(temporary.data());
    if (file < 0) return;
    bool written = write_all(file, text);
    written = close(file) == 0 && written;
    if (!written || std::rename(temporary.c_str(), path.c_str()) != 0) unlink(temporary.c_str());
}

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
    if (!specifier.starts_with('/') && Url::parse(specifier)) return std::nullopt;
    const auto base = Url::parse(*referrer);
    if (!base) return std::nullopt;
    const auto joined = Url::parse(specifier, &*base);
    return joined ? std::optional(joined->href()) : std::nullopt;
}

std::optional<std::string> resolve_file(const std::string& specifier, const std::optional<std::string>& referrer) {
    const std::optional<fs::path> path = path_of(specifier);
    if (!path) return std::nullopt;
    fs::path folder = ".";
    if (is_relative(specifier) && referrer) {
        const std::optional<fs::path> importer = path_of(*referrer);
        if (!importer) return std::nullopt;
        folder = importer->parent_path();
    }
    const std::optional<fs::path> found = find_module_file(folder / *path);
    if (!found) return std::nullopt;
    std::error_code error;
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
    return normalised(fs::current_path(error) / text);
}

// --- Import maps

namespace {

/// Keys and specifiers are compared with forward slashes only.
std::string comparable(std::string text) {
    if (text.contains("://")) return text;
    if (text.starts_with(R"(\\?\)")) text.erase(0, 4);
    for (char& letter : text) {
        if (letter == '\\') letter = '/';
    }
    return text;
}

std::optional<std::string> look_up(const TextMap& map, const std::string& specifier) {
    if (const auto found = map.find(specifier); found != map.end()) return found->second;
    const std::string wanted = comparable(specifier);
    std::size_t longest = 0;
    std::optional<std::string> answer;
    for (const auto& [key, address] : map) {
        const std::string candidate = comparable(key);
        if (candidate == wanted) return address;
        if (candidate.ends_with('/') && candidate.size() >= longest && wanted.starts_with(candidate)) {
            longest = candidate.size();
            answer = address + wanted.substr(longest);
        }
    }
    return answer;
}

std::optional<std::string> look_up_with_scopes(const ImportMap& map, const std::string& specifier,
                                               const std::string& referrer) {
    const std::string importer = comparable(referrer);
    std::vector<std::pair<std::string, const TextMap*>> scopes;
    for (const auto& [scope, imports] : map.scopes) {
        if (importer.starts_with(comparable(scope))) scopes.emplace_back(comparable(scope), &imports);
    }
    std::ranges::stable_sort(scopes, std::greater(), [](const auto& scope) { return scope.first.size(); });
    for (const auto& [scope, imports] : scopes) {
        if (auto found = look_up(*imports, specifier)) return found;
    }
    return look_up(map.imports, specifier);
}

/// The specifier as a path or URL that begins somewhere; nothing for bare names.
std::optional<std::string> absolute_form(const std::string& specifier, const std::string& referrer) {
    const bool is_path = specifier.starts_with('/');
    const auto url = Url::parse(specifier);
    if (!is_path && url) return url->scheme() == "file" ? path_of_file(*url) : std::optional(url->href());
    if (!referrer.starts_with('/')) {
        const auto base = Url::parse(referrer);
        if (base && base->href().substr(base->scheme().size() + 1).starts_with('/')) {
            const auto joined = Url::parse(specifier, &*base);
            return joined ? std::optional(joined->href()) : std::nullopt;
        }
    }
    if (is_path) return to_absolute_specifier(specifier);
    if (!is_relative(specifier)) return std::nullopt;
    return to_absolute_specifier(fs::path(referrer).parent_path() / specifier);
}

}

std::optional<std::string> resolve_with_import_map(const ImportMap& map, const std::string& specifier,
                                                   const std::string& referrer) {
    if (!is_relative(specifier) && !specifier.starts_with('/') && !specifier.contains("://")) {
        if (auto found = look_up_with_scopes(map, specifier, referrer)) return found;
    }
    const std::optional<std::string> absolute = absolute_form(specifier, referrer);
    if (!absolute || (!absolute->starts_with('/') && !absolute->contains("://"))) return std::nullopt;
    return look_up_with_scopes(map, *absolute, referrer);
}

bool matches_integrity(std::string_view text, std::string_view integrity) {
    // Of several algorithms the strongest counts, and one of its digests must fit.
    static const struct {
        std::string_view prefix;
        const EVP_MD* (*algorithm)();
    } algorithms[] = {{"sha512-", EVP_sha512}, {"sha384-", EVP_sha384}, {"sha256-", EVP_sha256}};
    for (const auto& [prefix, algorithm] : algorithms) {
        bool named = false;
        for (std::size_t at = 0; at < integrity.size();) {
            at = integrity.find_first_not_of(" \t\n\r", at);
            if (at == integrity.npos) break;
            const std::size_t end = std::min(integrity.find_first_of(" \t\n\r", at), integrity.size());
            std::string_view word = integrity.substr(at, end - at);
            at = end;
            if (!word.starts_with(prefix)) continue;
            named = true;
            word = word.substr(prefix.size(), word.find('?') - prefix.size());
            if (word == base64_encode(digest(algorithm(), text))) return true;
        }
        if (named) return false;
    }
    return false;  // a digest that nobody can check protects nothing
}

// --- Texts

ModuleLoader::ModuleLoader(bool reload) : reload_(reload) {
    if (const char* folder = std::getenv("QUILLMERE_DIR")) {
        cache_folder_ = fs::path(folder) / "remote";
    } else if (const char* data = std::getenv("LOCALAPPDATA")) {
        cache_folder_ = fs::path(data) / "quillmere/remote";
    }
}

std::optional<std::string> ModuleLoader::download(const std::string& url) {
    std::optional<fs::path> cached;
    if (cache_folder_) cached = *cache_folder_ / hex_encode(digest(EVP_sha256(), url));
    if (cached && !reload_) {
        if (auto text = read_text(*cached)) return text;
    }
    auto known = downloaded_.find(url);
    if (known == downloaded_.end()) {
        auto body = http_get({.url = url, .user_agent = "", .most_bytes = most_downloaded_bytes});
        if (!body) return std::nullopt;
        known = downloaded_.emplace(url, utf::to_valid_utf8(*body)).first;
    }
    if (cached) write_cache(*cached, known->second);
    return known->second;
}

std::expected<std::string, CoreError> ModuleLoader::load(const std::string& resolved) {
    std::optional<std::string> text;
    if (is_http_url(resolved)) {
        text = download(resolved);
    } else if (const std::optional<fs::path> path = path_of(resolved)) {
        if (const std::optional<fs::path> file = find_module_file(*path)) text = read_text(*file);
    }
    if (!text) return std::unexpected(not_found(resolved));
    return *std::move(text);
}

}
