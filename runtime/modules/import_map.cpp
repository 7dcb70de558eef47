#include "runtime/modules/import_map.h"

#include <openssl/evp.h>

#include <algorithm>

#include "runtime/modules/resolution.h"
#include "support/base64.h"
#include "support/crypto.h"
#include "support/url/url.h"

namespace quillmere {

namespace {

std::string rebase_address(const std::filesystem::path& base, const std::string& address) {
    if (address != "." && address != ".." && !address.starts_with("./") && !address.starts_with("../")) return address;
    std::string path = (base / address).lexically_normal().string();
    while (path.size() > 1 && path.ends_with('/')) path.pop_back();
    if (address.ends_with('/') && !path.ends_with('/')) path += '/';
    return path;
}

TextMap rebased(const std::filesystem::path& base, const TextMap& map) {
    TextMap result;
    for (const auto& [key, address] : map) result[rebase_address(base, key)] = rebase_address(base, address);
    return result;
}

void add(TextMap& map, const TextMap& more) {
    for (const auto& [key, value] : more) map[key] = value;
}

}

void ImportMap::rebase(const std::filesystem::path& base) {
    imports = rebased(base, imports);
    std::map<std::string, TextMap> new_scopes;
    for (const auto& [scope, map] : scopes) new_scopes[rebase_address(base, scope)] = rebased(base, map);
    scopes = std::move(new_scopes);
    TextMap new_integrity;
    for (const auto& [address, digest] : integrity) new_integrity[rebase_address(base, address)] = digest;
    integrity = std::move(new_integrity);
}

void ImportMap::merge(const ImportMap& other) {
    add(imports, other.imports);
    for (const auto& [scope, map] : other.scopes) add(scopes[scope], map);
    add(integrity, other.integrity);
}

// --- Looking specifiers up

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
    return to_absolute_specifier(std::filesystem::path(referrer).parent_path() / specifier);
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
            if (word == base64_encode(crypto::digest(algorithm(), text))) return true;
        }
        if (named) return false;
    }
    return false;  // a digest that nobody can check protects nothing
}

}
