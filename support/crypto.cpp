#include "support/crypto.h"

#include <openssl/evp.h>

#include "support/check.h"

namespace quillmere {

const EVP_MD* find_hash(std::string_view name) {
    // Looking an algorithm up takes OpenSSL longer than a short digest.
    static const struct {
        std::string_view name;
        const EVP_MD* hash;
    } hashes[] = {
        {"SHA-1", EVP_MD_fetch(nullptr, "SHA1", nullptr)},
        {"SHA-256", EVP_MD_fetch(nullptr, "SHA256", nullptr)},
        {"SHA-384", EVP_MD_fetch(nullptr, "SHA384", nullptr)},
        {"SHA-512", EVP_MD_fetch(nullptr, "SHA512", nullptr)},
    };
    for (const auto& known : hashes) {
        if (known.name == name) return known.hash;
    }
    return nullptr;
}

std::size_t digest_size(const EVP_MD* hash) { return static_cast<std::size_t>(EVP_MD_get_size(hash)); }

void digest(const EVP_MD* hash, std::span<const std::uint8_t> data, std::uint8_t* result) {
    QUOR_CHECK(EVP_Digest(data.data(), data.size(), result, nullptr, hash, nullptr));
}

}
