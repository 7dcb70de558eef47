#include "support/crypto.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <new>

#include "support/number_text.h"

namespace quillmere::crypto {

namespace {

struct Free {
    void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
    void operator()(EVP_KDF_CTX* context) const { EVP_KDF_CTX_free(context); }
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
    void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

/// Whether OpenSSL has asked this thread for memory in vain. It answers alike for a wrong signature and for one that it
/// had no memory to check.
thread_local constinit bool memory_missed = false;

void* noted(void* memory, std::size_t size) {
    if (!memory && size > 0) memory_missed = true;
    return memory;
}
[[maybe_unused]] const bool notes_missing_memory = CRYPTO_set_mem_functions(
    [](std::size_t size, const char*, int) { return noted(std::malloc(size), size); },
    [](void* old, std::size_t size, const char*, int) { return noted(std::realloc(old, size), size); },
    [](void* memory, const char*, int) { std::free(memory); });

}

void need(bool done) {
    if (done) return;
    ERR_clear_error();
    throw std::bad_alloc();
}

namespace {

/// An algorithm of OpenSSL, by its name. Looking it up takes longer than a short digest, so it is kept.
template <auto fetch>
auto* look_up(const char* name) {
    auto* const found = fetch(nullptr, name, nullptr);
    need(found != nullptr);
    return found;
}

}

// --- Hash functions

const EVP_MD* find_hash(std::string_view name) {
    static const struct {
        std::string_view name;
        const EVP_MD* hash;
    } hashes[] = {
        {"SHA-1", look_up<EVP_MD_fetch>("SHA1")},
        {"SHA-256", look_up<EVP_MD_fetch>("SHA256")},
        {"SHA-384", look_up<EVP_MD_fetch>("SHA384")},
        {"SHA-512", look_up<EVP_MD_fetch>("SHA512")},
    };
    for (const auto& known : hashes) {
        if (known.name == name) return known.hash;
    }
    return nullptr;
}

std::size_t digest_size(const EVP_MD* hash) { return static_cast<std::size_t>(EVP_MD_get_size(hash)); }

void digest(const EVP_MD* hash, Bytes data, std::uint8_t* result) {
    need(EVP_Digest(data.data(), data.size(), result, nullptr, hash, nullptr));
}
std::string digest(const EVP_MD* hash, std::string_view data) {
    std::string result(digest_size(hash), '\0');
    digest(hash, {reinterpret_cast<const std::uint8_t*>(data.data()), data.size()},
           reinterpret_cast<std::uint8_t*>(result.data()));
    return result;
}

void hmac(const EVP_MD* hash, Bytes key, Bytes data, std::uint8_t* tag) {
    // By hand, since OpenSSL's HMAC takes four times as long for short data.
    const auto block_size = static_cast<std::size_t>(EVP_MD_get_block_size(hash));
    SecretArray<128> padded;
    if (key.size() > block_size) {
        digest(hash, key, padded.data());
    } else {
        std::ranges::copy(key, padded.begin());
    }
    const Owned<EVP_MD_CTX> context(EVP_MD_CTX_new());
    need(context != nullptr);
    const auto digest_behind_key = [&](std::uint8_t mask, Bytes message) {
        for (std::uint8_t& byte : padded) byte ^= mask;
        need(EVP_DigestInit_ex(context.get(), hash, nullptr) &&
             EVP_DigestUpdate(context.get(), padded.data(), block_size) &&
             EVP_DigestUpdate(context.get(), message.data(), message.size()) &&
             EVP_DigestFinal_ex(context.get(), tag, nullptr));
    };
    constexpr std::uint8_t inner = 0x36, outer = 0x5C;
    digest_behind_key(inner, data);
    digest_behind_key(inner ^ outer, {tag, digest_size(hash)});
}

bool is_same(Bytes left, Bytes right) {
    return left.size() == right.size() && CRYPTO_memcmp(left.data(), right.data(), left.size()) == 0;
}

namespace {

void derive_by_pbkdf2(const Derivation& derivation, std::span<std::uint8_t> result) {
    static EVP_KDF* const method = look_up<EVP_KDF_fetch>("PBKDF2");
    const Owned<EVP_KDF_CTX> context(EVP_KDF_CTX_new(method));
    // OpenSSL refuses passwords of 2 GiB. HMAC takes the digest for any that is longer than a block.
    Bytes password = derivation.secret;
    SecretArray<max_digest_size> short_password;
    if (password.size() > static_cast<std::size_t>(EVP_MD_get_block_size(derivation.hash))) {
        digest(derivation.hash, password, short_password.data());
        password = std::span(short_password).first(digest_size(derivation.hash));
    }
    const auto octets = [](const char* name, Bytes bytes) {
        static std::uint8_t nothing;  // OpenSSL takes a null pointer for a missing parameter
        return OSSL_PARAM_construct_octet_string(
            name, bytes.empty() ? &nothing : const_cast<std::uint8_t*>(bytes.data()), bytes.size());
    };
    std::uint64_t rounds = derivation.rounds;
    int no_limits = 1;
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string("digest", const_cast<char*>(EVP_MD_get0_name(derivation.hash)), 0),
        octets("pass", password),
        octets("salt", derivation.salt),
        OSSL_PARAM_construct_uint64("iter", &rounds),
        OSSL_PARAM_construct_int("pkcs5", &no_limits),
        OSSL_PARAM_construct_end(),
    };
    need(context && EVP_KDF_derive(context.get(), result.data(), result.size(), parameters));
}

/// By hand, since OpenSSL refuses an info of more than 32 KiB.
void derive_by_hkdf(const Derivation& derivation, std::span<std::uint8_t> result) {
    const std::size_t size = digest_size(derivation.hash);
    SecretArray<max_digest_size> key;
    hmac(derivation.hash, derivation.salt, derivation.secret, key.data());
    Secret message(size);  // the block before, the info, the number of this block
    message.insert(message.end(), derivation.info.begin(), derivation.info.end());
    message.push_back(0);
    Bytes hashed = Bytes(message).subspan(size);  // nothing stands before the first
    while (!result.empty()) {
        ++message.back();
        hmac(derivation.hash, std::span(key).first(size), hashed, message.data());
        hashed = message;
        const std::size_t part = std::min(size, result.size());
        std::copy_n(message.begin(), part, result.begin());
        result = result.subspan(part);
    }
}

}

void derive(const Derivation& derivation, std::span<std::uint8_t> result) {
    derivation.method == Derivation::Hkdf ? derive_by_hkdf(derivation, result) : derive_by_pbkdf2(derivation, result);
}

// --- AES

namespace {

enum class Mode : std::uint8_t { Counter, Galois };

/// AES with a key of this size; null when there is none.
const EVP_CIPHER* aes(Mode mode, std::size_t key_size) {
    static const EVP_CIPHER* const ciphers[2][3] = {
        {look_up<EVP_CIPHER_fetch>("AES-128-CTR"), look_up<EVP_CIPHER_fetch>("AES-192-CTR"),
         look_up<EVP_CIPHER_fetch>("AES-256-CTR")},
        {look_up<EVP_CIPHER_fetch>("AES-128-GCM"), nullptr, look_up<EVP_CIPHER_fetch>("AES-256-GCM")},
    };
    return key_size == 16 || key_size == 24 || key_size == 32 ? ciphers[static_cast<int>(mode)][key_size / 8 - 2]
                                                              : nullptr;
}

/// One run of a cipher.
class Cipher {
public:
    Cipher(const EVP_CIPHER* cipher, Bytes key, Bytes iv, bool encrypts) : context_(EVP_CIPHER_CTX_new()) {
        need(context_ && EVP_CipherInit_ex2(context_.get(), cipher, key.data(), iv.data(), encrypts, nullptr));
    }
    /// Transforms `data` to as many bytes; without `result`, they only count for the tag.
    void run(Bytes data, std::uint8_t* result) {
        while (!data.empty()) {  // OpenSSL counts in int
            const std::size_t size = std::min<std::size_t>(data.size(), 1 << 30);
            int written = 0;
            need(EVP_CipherUpdate(context_.get(), result, &written, data.data(), static_cast<int>(size)));
            if (result) result += written;
            data = data.subspan(size);
        }
    }
    /// Of Galois/counter mode: false when the tag is wrong.
    bool end() {
        std::uint8_t nothing[16];
        int written = 0;
        return EVP_CipherFinal_ex(context_.get(), nothing, &written);
    }
    void read_tag(std::uint8_t* tag) {
        need(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, gcm_tag_size, tag));
    }
    void expect_tag(Bytes tag) {
        need(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, gcm_tag_size,
                                 const_cast<std::uint8_t*>(tag.data())));
    }

private:
    Owned<EVP_CIPHER_CTX> context_;
};

}

void gcm_seal(const GcmParameters& parameters, Bytes data, std::uint8_t* result) {
    Cipher cipher(aes(Mode::Galois, parameters.key.size()), parameters.key, parameters.iv, true);
    cipher.run(parameters.additional_data, nullptr);
    cipher.run(data, result);
    need(cipher.end());
    cipher.read_tag(result + data.size());
}

bool gcm_open(const GcmParameters& parameters, Bytes data, std::uint8_t* result) {
    if (data.size() < gcm_tag_size) return false;
    const Bytes encrypted = data.first(data.size() - gcm_tag_size);
    Cipher cipher(aes(Mode::Galois, parameters.key.size()), parameters.key, parameters.iv, false);
    cipher.expect_tag(data.last(gcm_tag_size));
    cipher.run(parameters.additional_data, nullptr);
    cipher.run(encrypted, result);
    const bool is_right = cipher.end();
    if (!is_right) explicit_bzero(result, encrypted.size());
    return is_right;
}

// --- Texts

std::optional<Secret> decode_base64(std::string_view text) {
    if (text.size() % 4 != 0) return {};
    const std::size_t padding = text.ends_with("==") ? 2 : text.ends_with("=") ? 1 : 0;
    const auto is_digit = [](unsigned char c) {
        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '+' || c == '/';
    };
    if (!std::ranges::all_of(text.substr(0, text.size() - padding), is_digit)) return {};
    Secret bytes(text.size() / 4 * 3);
    if (!text.empty())
        EVP_DecodeBlock(bytes.data(), reinterpret_cast<const std::uint8_t*>(text.data()),
                        static_cast<int>(text.size()));
    bytes.resize(bytes.size() - padding);
    return bytes;
}

// --- Operations

std::string_view Operands::text(std::size_t at) const {
    const auto* text = at <= operands_.size() ? std::get_if<std::string_view>(&operands_[at - 1]) : nullptr;
    return text ? *text : std::string_view();
}

Bytes Operands::bytes(std::size_t at, std::string_view label) {
    if (at <= operands_.size()) {
        if (const auto* bytes = std::get_if<Bytes>(&operands_[at - 1])) return *bytes;
    }
    std::optional<Secret> decoded = decode_base64(text(at));
    need(decoded.has_value(), std::string(label) + " must be base64");
    if (decoded) decoded_[at - 1] = *std::move(decoded);
    return decoded_[at - 1];
}

const EVP_MD* Operands::hash(std::size_t at, std::string_view otherwise) {
    const EVP_MD* const hash = find_hash(text(at));
    if (!hash) fail(std::string(otherwise) + std::string(text(at)));
    return hash;
}

namespace {

/// Web Cryptography's counter: only its rightmost `length` bits count up, while OpenSSL carries into all of them.
void aes_ctr(Operands& in) {
    std::string_view digits = in.text(4);
    if (digits.starts_with('+')) digits.remove_prefix(1);
    const auto length = read_integer<std::uint32_t>(digits);
    in.need(length.has_value(), "AES-CTR length must be a number");
    const Bytes counter = in.bytes(2, "counter");
    in.need(counter.size() == 16, "The AES-CTR counter must be exactly 16 bytes");
    const Bytes key = in.bytes(1, "key"), data = in.bytes(3, "data");
    if (in.failed()) return;
    in.need(*length >= 1 && *length <= 128, "AES-CTR length must be between 1 and 128");
    const std::uint64_t blocks = data.size() / 16 + (data.size() % 16 != 0);
    in.need(*length >= 64 || blocks <= std::uint64_t{1} << *length, "AES-CTR data is too long for the counter length");
    const EVP_CIPHER* const cipher = aes(Mode::Counter, key.size());
    in.need(cipher, "AES keys must be 16, 24 or 32 bytes");
    if (in.failed()) return;

    using Number = unsigned __int128;
    const Number counting = ~Number{0} >> (128 - *length);  // the bits that count
    Number first = 0;
    for (const std::uint8_t byte : counter) first = first << 8 | byte;
    const Number before_wrap = counting - (first & counting) + 1;  // blocks; 0: as many as there can be
    const std::size_t cut =
        before_wrap && before_wrap < blocks ? static_cast<std::size_t>(before_wrap) * 16 : data.size();
    std::uint8_t* const result = in.result(data.size());
    Cipher(cipher, key, counter, true).run(data.first(cut), result);
    if (cut == data.size()) return;
    std::uint8_t wrapped[16];
    for (int i = 0; i < 16; ++i) wrapped[i] = static_cast<std::uint8_t>((first & ~counting) >> (120 - 8 * i));
    Cipher(cipher, key, wrapped, true).run(data.subspan(cut), result + cut);
}

/// The first operands of both ways. What they give is checked when nothing failed.
GcmParameters gcm_parameters(Operands& in) {
    const Bytes key = in.bytes(1, "key");
    in.need(aes(Mode::Galois, key.size()), "NotSupportedError: AES-GCM supports 128 and 256 bit keys");
    const Bytes iv = in.bytes(2, "iv");
    in.need(iv.size() == gcm_iv_size, "NotSupportedError: AES-GCM needs a 96 bit iv");
    return {key, iv, in.bytes(4, "additional data")};
}
void aes_gcm_encrypt(Operands& in) {
    const GcmParameters parameters = gcm_parameters(in);
    const Bytes data = in.bytes(3, "data");
    if (!in.failed()) gcm_seal(parameters, data, in.result(data.size() + gcm_tag_size));
}
void aes_gcm_decrypt(Operands& in) {
    const GcmParameters parameters = gcm_parameters(in);
    const Bytes data = in.bytes(3, "data");
    if (in.failed()) return;
    if (data.size() < gcm_tag_size || !gcm_open(parameters, data, in.result(data.size() - gcm_tag_size)))
        in.fail("OperationError: AES-GCM decryption failed");
}

void hmac_sign(Operands& in) {
    const EVP_MD* const hash = in.hash(1, "Unsupported HMAC hash: ");
    const Bytes key = in.bytes(2, "key"), data = in.bytes(3, "data");
    if (!in.failed()) hmac(hash, key, data, in.result(digest_size(hash)));
}
void hmac_verify(Operands& in) {
    const EVP_MD* const hash = in.hash(1, "Unsupported HMAC hash: ");
    const Bytes key = in.bytes(2, "key"), data = in.bytes(3, "data"), tag = in.bytes(4, "mac");
    if (in.failed()) return;
    std::uint8_t right[max_digest_size];
    hmac(hash, key, data, right);
    in.verdict = is_same({right, digest_size(hash)}, tag);
}

// --- Ed25519 (RFC 8032) and X25519 (RFC 7748): all keys have 32 bytes

constexpr std::size_t key_size = 32, signature_size = 64;

Owned<EVP_PKEY> private_key(int type, Bytes key) {
    return Owned<EVP_PKEY>(EVP_PKEY_new_raw_private_key(type, nullptr, key.data(), key.size()));
}
Owned<EVP_PKEY> public_key(int type, Bytes key) {
    return Owned<EVP_PKEY>(EVP_PKEY_new_raw_public_key(type, nullptr, key.data(), key.size()));
}
void write_public_key(Operands& in, int type, Bytes key) {
    if (in.failed()) return;
    const Owned<EVP_PKEY> pair = private_key(type, key);
    std::size_t size = key_size;
    need(pair && EVP_PKEY_get_raw_public_key(pair.get(), in.result(key_size), &size));
}

Bytes ed25519_seed(Operands& in) {
    const Bytes seed = in.bytes(1, "seed");
    in.need(seed.size() == key_size, "Invalid Ed25519 private key");
    return seed;
}
void ed25519_public(Operands& in) { write_public_key(in, EVP_PKEY_ED25519, ed25519_seed(in)); }
void ed25519_sign(Operands& in) {
    const Bytes seed = ed25519_seed(in), data = in.bytes(2, "data");
    if (in.failed()) return;
    const Owned<EVP_PKEY> key = private_key(EVP_PKEY_ED25519, seed);
    const Owned<EVP_MD_CTX> context(EVP_MD_CTX_new());
    std::size_t size = signature_size;
    need(key && context && EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) &&
         EVP_DigestSign(context.get(), in.result(signature_size), &size, data.data(), data.size()));
}
/// Whether a point is one of the few of small order. With such a key anybody can make signatures, even one for all data.
bool has_small_order(Bytes point) {
    constexpr std::uint64_t ones = ~std::uint64_t{0}, top = ones >> 1;  // coordinates count modulo 2^255 - 19
    constexpr std::array<std::uint64_t, 4> heights[] = {
        {0, 0, 0, 0},
        {1, 0, 0, 0},
        {ones - 19, ones, ones, top},
        {ones - 18, ones, ones, top},
        {ones - 17, ones, ones, top},
        {0x4FD84D3D706A17C7, 0x0F67100D760B3CBA, 0xC6CC392CFA53202A, 0x7A03AC9277FDC74E},
        {0xB027B2C28F95E826, 0xF098EFF289F4C345, 0x3933C6D305ACDFD5, 0x05FC536D880238B1},
    };
    std::array<std::uint64_t, 4> height;
    std::memcpy(height.data(), point.data(), sizeof height);
    height[3] &= top;  // without the sign of the other coordinate
    return std::ranges::count(heights, height) > 0;
}
void ed25519_verify(Operands& in) {
    const Bytes point = in.bytes(1, "public key"), data = in.bytes(2, "data"), signature = in.bytes(3, "signature");
    if (in.failed()) return;
    const Owned<EVP_PKEY> key = public_key(EVP_PKEY_ED25519, point);
    const Owned<EVP_MD_CTX> context(EVP_MD_CTX_new());
    in.verdict = key && context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
                 EVP_DigestVerify(context.get(), signature.data(), signature.size(), data.data(), data.size()) == 1 &&
                 !has_small_order(point) && !has_small_order(signature.first(key_size));
}

Bytes x25519_private(Operands& in) {
    const Bytes key = in.bytes(1, "private key");
    in.need(key.size() == key_size, "An X25519 private key must be exactly 32 bytes");
    return key;
}
void x25519_public(Operands& in) { write_public_key(in, EVP_PKEY_X25519, x25519_private(in)); }
void x25519_derive(Operands& in) {
    const Bytes own = x25519_private(in), peer = in.bytes(2, "public key");
    in.need(peer.size() == key_size, "An X25519 public key must be exactly 32 bytes");
    if (in.failed()) return;
    const Owned<EVP_PKEY> own_key = private_key(EVP_PKEY_X25519, own), peer_key = public_key(EVP_PKEY_X25519, peer);
    const Owned<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(own_key.get(), nullptr));
    need(context && EVP_PKEY_derive_init(context.get()) == 1 &&
         EVP_PKEY_derive_set_peer(context.get(), peer_key.get()) == 1);
    std::size_t size = key_size;
    std::uint8_t* const secret = in.secret(key_size);
    // It refuses to give 32 zero bytes, which is what some public keys lead to.
    if (EVP_PKEY_derive(context.get(), secret, &size) != 1) std::fill_n(secret, key_size, 0);
}

constexpr Operation operations[] = {
    {"aes-ctr", aes_ctr},
    {"aes-gcm-encrypt", aes_gcm_encrypt},
    {"aes-gcm-decrypt", aes_gcm_decrypt},
    {"hmac-sign", hmac_sign},
    {"hmac-verify", hmac_verify},
    {"ed25519-public", ed25519_public},
    {"ed25519-sign", ed25519_sign},
    {"ed25519-verify", ed25519_verify},
    {"x25519-public", x25519_public},
    {"x25519-derive", x25519_derive},
};

}

void run_operation(std::string_view name, Operands& operands) {
    for (const auto table : {std::span<const Operation>(operations), p256_operations}) {
        const auto found = std::ranges::find(table, name, &Operation::name);
        if (found == table.end()) continue;
        memory_missed = false;
        found->run(operands);
        need(!memory_missed);
        ERR_clear_error();  // what was refused must not look like a fault of the next TLS connection
        return;
    }
    operands.fail("Unknown crypto operation: " + std::string(name));
}

}
