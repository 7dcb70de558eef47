#include "support/crypto.h"

#include <gtest/gtest.h>

#include "support/base64.h"

using namespace quillmere;

namespace {

std::string digest_of(std::string_view name, std::string_view text) {
    const EVP_MD* const hash = find_hash(name);
    std::string result(digest_size(hash), '\0');
    digest(hash, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()},
           reinterpret_cast<std::uint8_t*>(result.data()));
    return hex_encode(result);
}

}

TEST(Crypto, digests) {  // FIPS 180-4's examples
    EXPECT_EQ(digest_of("SHA-1", "abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    EXPECT_EQ(digest_of("SHA-256", "abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(digest_of("SHA-384", ""),
              "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f14898b95b");
    EXPECT_EQ(digest_of("SHA-512", "").substr(0, 16), "cf83e1357eefb8bd");
    EXPECT_EQ(find_hash("sha-256"), nullptr);
    EXPECT_EQ(find_hash("SHA256"), nullptr);
}
