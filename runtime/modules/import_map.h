#pragma once

#include <filesystem>
#include <map>
#include <string>

namespace quillmere {

using TextMap = std::map<std::string, std::string>;

/// Where import specifiers lead instead, and the digests that downloaded modules must have.
struct ImportMap {
    TextMap imports;                        // specifier or prefix ending in "/" -> address
    std::map<std::string, TextMap> scopes;  // prefix of the importing module -> a map like `imports`
    TextMap integrity;                      // address -> digest

    static constexpr std::string_view description = "struct ImportMap";
    /// Every field with its name in files, in their order.
    static void for_each_field(auto& map, auto&& visit) {
        visit("imports", map.imports);
        visit("scopes", map.scopes);
        visit("integrity", map.integrity);
    }

    /// Makes all keys and addresses that begin with "./" or "../" absolute paths, counted from the folder `base`.
    void rebase(const std::filesystem::path& base);
    /// Adds the entries of `other`, which win over those with the same key.
    void merge(const ImportMap& other);
};

/// Where an import map leads a specifier; nothing when it doesn't know it. `referrer` is absolute.
std::optional<std::string> resolve_with_import_map(const ImportMap& map, const std::string& specifier,
                                                   const std::string& referrer);
/// Whether the digest of an import map (a list of `sha256-`, `sha384-` and `sha512-` with base64) fits the text.
bool matches_integrity(std::string_view text, std::string_view integrity);

}
