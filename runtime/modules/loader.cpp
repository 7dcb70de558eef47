#include "runtime/modules/loader.h"

#include <openssl/evp.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "io/files.h"
#include "io/http.h"
#include "io/terminal.h"
#include "runtime/modules/resolution.h"
#include "support/base64.h"
#include "support/crypto.h"
#include "support/utf.h"

namespace quillmere {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t most_downloaded_bytes = 10 << 20;

std::optional<std::string> read_text(const fs::path& path) {
    std::error_code error;
    if (!fs::is_regular_file(path, error)) return std::nullopt;
    auto text = read_text_file(path);
    return text ? std::optional(std::move(*text)) : std::nullopt;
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

ModuleLoader::ModuleLoader(bool reload) : reload_(reload) {
    if (const char* folder = std::getenv("QUILLMERE_DIR")) {
        cache_folder_ = fs::path(folder) / "remote";
    } else if (const char* data = std::getenv("LOCALAPPDATA")) {
        cache_folder_ = fs::path(data) / "quillmere/remote";
    }
}

std::optional<std::string> ModuleLoader::download(const std::string& url) {
    std::optional<fs::path> cached;
    if (cache_folder_) cached = *cache_folder_ / hex_encode(crypto::digest(EVP_sha256(), url));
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
    if (!text) return std::unexpected(make_error(ErrorKind::ModuleNotFound, {resolved}));
    return *std::move(text);
}

}
