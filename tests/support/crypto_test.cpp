#include "support/crypto.h"

#include <gtest/gtest.h>

#include "support/base64.h"
#include "tests/without_memory.h"

using namespace quillmere;
using namespace quillmere::crypto;

namespace {

Bytes bytes_of(std::string_view text) { return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}; }

/// What an operation comes to: the digits of its bytes, "valid", "not valid", or what is wrong. Operands are texts in
/// quotes, and the digits of bytes.
std::string run(std::string_view name, std::initializer_list<std::string_view> given) {
    std::vector<std::string> kept;
    std::vector<Operands::Operand> operands;
    kept.reserve(given.size());
    for (const std::string_view text : given) {
        if (text.starts_with('"')) {
            operands.push_back(text.substr(1, text.size() - 2));
        } else {
            const std::string& bytes = kept.emplace_back(hex_decode(text).value());
            operands.push_back(bytes_of(bytes));
        }
    }
    std::string result;
    Operands in(operands, [&](std::size_t size, bool) {
        result.assign(size, '\0');
        return reinterpret_cast<std::uint8_t*>(result.data());
    });
    run_operation(name, in);
    if (in.failed()) return in.error();
    if (in.verdict) return *in.verdict ? "valid" : "not valid";
    return hex_encode(result);
}

std::string digest_of(std::string_view name, std::string_view text) {
    return hex_encode(digest(find_hash(name), text));
}

std::string derived(const Derivation& derivation, std::size_t size) {
    std::string result(size, '\0');
    derive(derivation, {reinterpret_cast<std::uint8_t*>(result.data()), size});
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

TEST(Crypto, derives) {
    const EVP_MD *sha1 = find_hash("SHA-1"), *sha256 = find_hash("SHA-256");
    const auto from_password = [&](const EVP_MD* hash, std::string_view password, std::string_view salt, int rounds) {
        return Derivation{.method = Derivation::Pbkdf2,
                          .hash = hash,
                          .secret = bytes_of(password),
                          .salt = bytes_of(salt),
                          .rounds = static_cast<std::uint64_t>(rounds)};
    };
    // RFC 6070, RFC 7914 section 11
    EXPECT_EQ(derived(from_password(sha1, "password", "salt", 4096), 20), "4b007901b765489abead49d926f721d065a429c1");
    EXPECT_EQ(derived(from_password(sha1, {"pass\0word", 9}, {"sa\0lt", 5}, 4096), 16),
              "56fa6aa75548099dcc37d7f03425e0c3");
    EXPECT_EQ(derived(from_password(sha256, "passwd", "salt", 1), 8), "55ac046e56e3089f");
    EXPECT_EQ(derived(from_password(sha256, "", "", 1), 8), "f7ce0b653d2d72a4");
    EXPECT_EQ(derived(from_password(sha256, std::string(100, 'x'), "salt", 2), 8), "d43a18cd77bafc1a");

    // RFC 5869, A.1 and A.3
    const std::string secret(22, '\x0b'), salt = *hex_decode("000102030405060708090a0b0c"),
                                          info = *hex_decode("f0f1f2f3f4f5f6f7f8f9");
    const auto expand = [&](std::string_view salt, std::string_view info) {
        return Derivation{.method = Derivation::Hkdf,
                          .hash = sha256,
                          .secret = bytes_of(secret),
                          .salt = bytes_of(salt),
                          .info = bytes_of(info)};
    };
    EXPECT_EQ(derived(expand(salt, info), 42),
              "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");
    EXPECT_EQ(derived(expand("", ""), 42),
              "8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8");
    const Derivation of_nothing{.method = Derivation::Hkdf, .hash = sha256};
    EXPECT_EQ(derived(of_nothing, 4), "eb70f01d");
}

TEST(Crypto, runs_operations) {
    const struct {
        std::string_view name;
        std::initializer_list<std::string_view> operands;
        std::string_view wanted;
    } cases[] = {
        // RFC 4231, case 2; RFC 2202, case 1; a key longer than a block: RFC 4231, case 6
        {"hmac-sign",
         {"\"SHA-256\"", "4a656665", "7768617420646f2079612077616e7420666f72206e6f7468696e673f"},
         "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"},
        {"hmac-sign",
         {"\"SHA-1\"", "0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b0b", "4869205468657265"},
         "b617318655057264e28bc0b6fb378c8ef146be00"},
        {"hmac-verify", {"\"SHA-1\"", "", "", "fbdb1d1b18aa6c08324b7d64b71fb76370690e1d"}, "valid"},
        // Zeroes fill a key up to a block. This one has as many itself.
        {"hmac-verify",
         {"\"SHA-1\"",
          "0000000000000000000000000000000000000000000000000000000000000000"
          "0000000000000000000000000000000000000000000000000000000000000000",
          "", "fbdb1d1b18aa6c08324b7d64b71fb76370690e1d"},
         "valid"},
        {"hmac-verify", {"\"SHA-1\"", "", "", "fbdb1d1b18aa6c08324b7d64b71fb76370690e"}, "not valid"},
        {"hmac-sign", {}, "Unsupported HMAC hash: "},
        // RFC 3686, 1
        {"aes-ctr",
         {"ae6852f8121067cc4bf7a5765577f39e", "00000030000000000000000000000001", "53696e676c6520626c6f636b206d7367",
          "\"128\""},
         "e4095d4fb7a7b3792d6175a3261311b8"},
        // SP 800-38D
        {"aes-gcm-encrypt",
         {"00000000000000000000000000000000", "000000000000000000000000", "00000000000000000000000000000000"},
         "0388dace60b6a392f328c2b971b2fe78ab6e47d42cec13bdf53a67b21257bddf"},
        {"aes-gcm-decrypt",
         {"00000000000000000000000000000000", "000000000000000000000000", "58e2fccefa7e3061367f1d57a4e7455a"},
         ""},
        {"aes-gcm-decrypt",
         {"00000000000000000000000000000000", "000000000000000000000000", "58e2fccefa7e3061367f1d57a4e7455b"},
         "OperationError: AES-GCM decryption failed"},
        {"aes-gcm-decrypt",
         {"00000000000000000000000000000000", "000000000000000000000000", "58e2fccefa7e3061367f1d57a4e745"},
         "OperationError: AES-GCM decryption failed"},
        {"aes-gcm-encrypt",
         {"000000000000000000000000000000000000000000000000", "00"},
         "NotSupportedError: AES-GCM supports 128 and 256 bit keys"},
        // RFC 8032, 7.1, test 2
        {"ed25519-public",
         {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb"},
         "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c"},
        {"ed25519-sign",
         {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb", "72"},
         "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302"
         "aeeb0"
         "0d291612bb0c00"},
        {"ed25519-verify", {"3d4017", "72", "92a0"}, "not valid"},
        // RFC 7748, 6.1; a point of small order
        {"x25519-derive",
         {"5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb",
          "8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a"},
         "4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742"},
        {"x25519-derive",
         {"5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb",
          "0000000000000000000000000000000000000000000000000000000000000000"},
         "0000000000000000000000000000000000000000000000000000000000000000"},
        // RFC 5903, 8.1
        {"ecdh-p256-derive",
         {"c88f01f510d9ac3f70a292daa2316de544e9aab8afe84049c62a9c57862d1433",
          "04d12dfb5289c8d4f81208b70270398c342296970a0bccb74c736fc7554494bf6356fbf3ca366cc23e8157854c13c58"
          "d6aac23f046ada30f8353e74f33039872ab"},
         "d6840f6b42f6edafd13116e0e12565202fef8e9ece7dce03812464d04b9442de"},
        // RFC 6979, A.2.5: "sample" and "test"
        {"ecdsa-p256-sign",
         {"\"SHA-256\"", "c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721", "73616d706c65"},
         "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff"
         "4064d"
         "c4ab2f843acda8"},
        {"ecdsa-p256-sign",
         {"\"SHA-256\"", "c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721", "74657374"},
         "f1abb023518351cd71d881567b1ea663ed3efcf6c5132b354f28d3b0b7d38367019f4113742a2b14bd25926b49c649155f267e60d3814"
         "b4c0c"
         "c84250e46f0083"},
        {"ecdsa-p256-verify",
         {"\"SHA-256\"", "0360fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6", "74657374",
          "f1abb023518351cd71d881567b1ea663ed3efcf6c5132b354f28d3b0b7d38367019f4113742a2b14bd25926b49c64915"
          "5f267e60d3814b4c0cc84250e46f0083"},
         "valid"},
        {"ecdsa-p256-verify",
         {"\"SHA-1\"", "0360fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6", "", "30"},
         "not valid"},
        {"p256-public", {"00"}, "A P-256 private key must be 32 bytes"},
        {"p256-public",
         {"ffffffff00000000ffffffffffffffffbce6faada7179e84f3b9cac2fc632551"},
         "Invalid P-256 private key"},
        {"p256-normalize-public", {"00"}, "Invalid P-256 public key"},  // the point at infinity
        {"Hmac-sign", {}, "Unknown crypto operation: Hmac-sign"},
        {"hmac-sign", {"\"SHA-256\"", "\"YQ=\""}, "key must be base64"},
        {"hmac-sign", {"\"SHA-256\"", "\"Y===\""}, "key must be base64"},
        {"hmac-sign", {"\"SHA-256\"", "\"Y Q=\""}, "key must be base64"},
    };
    for (const auto& [name, operands, wanted] : cases) EXPECT_EQ(run(name, operands), wanted) << name;
}

TEST(Crypto, counts_in_the_counter_part_only) {
    // Each block of zeroes gives the encrypted counter itself.
    const std::string_view key = "2b7e151628aed2a6abf7158809cf4f3c";
    const auto stream = [&](const std::string& counter, int bits, std::size_t size) {
        return run("aes-ctr", {key, counter, std::string(2 * size, '0'), '"' + std::to_string(bits) + '"'});
    };
    const std::string start(30, '0');
    const auto block = [&](const std::string& counter) { return stream(counter, 128, 16); };
    EXPECT_EQ(stream(start + "ff", 64, 40),
              block(start + "ff") + block(start.substr(2) + "0100") + block(start.substr(2) + "0101").substr(0, 16));
    EXPECT_EQ(stream(start + "ff", 8, 48), block(start + "ff") + block(start + "00") + block(start + "01"));
    EXPECT_EQ(stream(std::string(32, 'f'), 128, 32), block(std::string(32, 'f')) + block(start + "00"));
    EXPECT_EQ(stream(start + "01", 1, 32), block(start + "01") + block(start + "00"));
    EXPECT_EQ(stream(start + "01", 1, 33), "AES-CTR data is too long for the counter length");
    EXPECT_EQ(stream(start + "01", 0, 0), "AES-CTR length must be between 1 and 128");
    EXPECT_EQ(stream(start + "01", 129, 0), "AES-CTR length must be between 1 and 128");
    EXPECT_EQ(stream(start + "01", -5, 0), "AES-CTR length must be a number");
}

TEST(Crypto, reads_and_writes_keys_on_p256) {
    const std::string scalar = "c9afa9d845ba75166b5c215767b1d6934e50c3db36e89b127b8a622b120f6721";
    const std::string point = run("p256-public", {scalar});
    const std::string spki = run("p256-spki-encode", {point}), pkcs8 = run("p256-pkcs8-encode", {scalar});
    EXPECT_EQ(spki, "3059301306072a8648ce3d020106082a8648ce3d030107034200" + point);
    EXPECT_EQ(run("p256-spki-decode", {spki}), point);
    EXPECT_EQ(run("p256-pkcs8-decode", {pkcs8}), scalar);

    // Without the public key; with the curve named in the private key; with attributes; with somebody else's public key
    const std::string algorithm = "301306072a8648ce3d020106082a8648ce3d030107", key = "0201010420" + scalar;
    EXPECT_EQ(run("p256-pkcs8-decode", {"3041020100" + algorithm +
                                        "0427"
                                        "3025" +
                                        key}),
              scalar);
    EXPECT_EQ(run("p256-pkcs8-decode", {"304d020100" + algorithm +
                                        "0433"
                                        "3031" +
                                        key + "a00a06082a8648ce3d030107"}),
              scalar);
    EXPECT_EQ(run("p256-pkcs8-decode", {"3043020100" + algorithm +
                                        "0427"
                                        "3025" +
                                        key + "a000"}),
              scalar);
    const std::string other = run("p256-pkcs8-encode", {"01" + scalar.substr(2)});
    EXPECT_EQ(run("p256-pkcs8-decode", {pkcs8.substr(0, pkcs8.size() - 130) + other.substr(other.size() - 130)}),
              "Invalid P-256 PKCS #8 key");

    // Whatever is cut, added or changed is refused, or changes nothing.
    for (std::size_t size = 0; size < pkcs8.size(); size += 2)
        EXPECT_EQ(run("p256-pkcs8-decode", {pkcs8.substr(0, size)}), "Invalid P-256 PKCS #8 key") << size;
    for (std::size_t size = 0; size < spki.size(); size += 2)
        EXPECT_EQ(run("p256-spki-decode", {spki.substr(0, size)}), "Invalid P-256 SubjectPublicKeyInfo") << size;
    EXPECT_EQ(run("p256-pkcs8-decode", {pkcs8 + "00"}), "Invalid P-256 PKCS #8 key");
    EXPECT_EQ(run("p256-spki-decode", {spki + "00"}), "Invalid P-256 SubjectPublicKeyInfo");
    for (std::size_t at = 0; at < pkcs8.size(); at += 2) {
        std::string changed = pkcs8;
        changed[at] = changed[at] == 'f' ? '0' : 'f';
        const std::string read = run("p256-pkcs8-decode", {changed});
        EXPECT_TRUE(read == "Invalid P-256 PKCS #8 key" || read == scalar) << at;
    }
}

#ifndef QUILLMERE_CHECKED  // whose shadow memory takes more than any limit
TEST(Crypto, takes_no_signature_for_wrong_that_it_had_no_memory_to_check) {
    const std::string seed(2 * 32, '1');
    const std::string point = *hex_decode(run("ed25519-public", {seed}));
    const std::string signature = *hex_decode(run("ed25519-sign", {seed, "6d"}));
    const Operands::Operand given[] = {bytes_of(point), bytes_of("m"), bytes_of(signature)};
    Operands in(given, nullptr);
    run_operation("ed25519-verify", in);
    ASSERT_TRUE(in.verdict.value());
    expect_refusal([&] { run_operation("ed25519-verify", in); });
}
#endif
