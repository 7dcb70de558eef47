#include "runtime/modules/import_map.h"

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

}
