#pragma once

// Cryptographic primitives, for programs without scripts too.

#include <openssl/types.h>

#include <cstdint>
#include <span>
#include <string_view>

namespace quillmere {

/// "SHA-1", "SHA-256", "SHA-384" or "SHA-512", in capitals; null for any other name.
const EVP_MD* find_hash(std::string_view name);
std::size_t digest_size(const EVP_MD* hash);
/// Writes the digest of `data` to `result`, which has its size.
void digest(const EVP_MD* hash, std::span<const std::uint8_t> data, std::uint8_t* result);

}
