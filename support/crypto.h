#pragma once

// Cryptographic primitives, for programs without scripts too.

#include <openssl/types.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "support/secret.h"

namespace quillmere::crypto {

using Bytes = std::span<const std::uint8_t>;

/// For what fails only where OpenSSL gets no memory: throws std::bad_alloc unless it is done.
void need(bool done);

// --- Hash functions

/// "SHA-1", "SHA-256", "SHA-384" or "SHA-512", in capitals; null for any other name.
const EVP_MD* find_hash(std::string_view name);
constexpr std::size_t max_digest_size = 64;
std::size_t digest_size(const EVP_MD* hash);
/// Writes the digest of `data` to `result`, which has its size.
void digest(const EVP_MD* hash, Bytes data, std::uint8_t* result);
std::string digest(const EVP_MD* hash, std::string_view data);
/// RFC 2104. The tag is as long as a digest; it may take the place of the key or the data.
void hmac(const EVP_MD* hash, Bytes key, Bytes data, std::uint8_t* tag);

/// Compares secrets: how long that takes tells nothing about them.
bool is_same(Bytes left, Bytes right);

/// How keys are derived from a secret: RFC 8018, RFC 5869.
struct Derivation {
    enum Method : std::uint8_t { Pbkdf2, Hkdf } method;
    const EVP_MD* hash;
    Bytes secret, salt;
    Bytes info;                // HKDF
    std::uint64_t rounds = 0;  // PBKDF2
};
/// Fills `result`. At most 255 digests for HKDF.
void derive(const Derivation& derivation, std::span<std::uint8_t> result);

// --- AES in Galois/counter mode, with 16 or 32 bytes of key, 12 of iv and 16 of tag

constexpr std::size_t gcm_iv_size = 12, gcm_tag_size = 16;
struct GcmParameters {
    Bytes key, iv, additional_data;
};
/// Writes the encrypted data and the tag behind it.
void gcm_seal(const GcmParameters& parameters, Bytes data, std::uint8_t* result);
/// `data` ends in the tag. False when anything of it was changed; nothing can be read from `result` then.
bool gcm_open(const GcmParameters& parameters, Bytes data, std::uint8_t* result);

// --- Texts

/// The bytes of a base64 text that is strictly right: with its "=", without white space.
std::optional<Secret> decode_base64(std::string_view text);

// --- Operations by name: "hmac-sign", "p256-public" and so on (the tables are in crypto.cpp and p256.cpp)

/// What an operation works on, and what comes out. It asks for its operands in the order in which it tells what is
/// wrong with them: the first fault is kept.
class Operands {
public:
    /// An operand that means bytes may also be their base64 text.
    using Operand = std::variant<std::string_view, Bytes>;
    /// Makes room for the result, to be wiped later when it is a secret.
    using MakeRoom = std::function<std::uint8_t*(std::size_t size, bool is_secret)>;

    Operands(std::span<const Operand> operands, MakeRoom make_room)
        : operands_(operands), make_room_(std::move(make_room)) {}

    // For whoever runs the operation
    const std::string& error() const { return error_; }
    /// What a verification comes to.
    std::optional<bool> verdict;

    // For the operation. Operands count from 1.
    std::string_view text(std::size_t at) const;
    /// `label` is what a wrong text is told by.
    Bytes bytes(std::size_t at, std::string_view label);
    /// A hash function by its name; null and a fault when there is none.
    const EVP_MD* hash(std::size_t at, std::string_view otherwise);
    void need(bool holds, std::string_view otherwise) {
        if (!holds) fail(otherwise);
    }
    void fail(std::string_view error) {
        if (error_.empty()) error_ = error;
    }
    bool failed() const { return !error_.empty(); }
    std::uint8_t* result(std::size_t size) { return make_room_(size, false); }
    std::uint8_t* secret(std::size_t size) { return make_room_(size, true); }

private:
    std::span<const Operand> operands_;
    MakeRoom make_room_;
    std::array<Secret, 4> decoded_;
    std::string error_;
};

struct Operation {
    std::string_view name;
    void (*run)(Operands&);
};
extern const std::span<const Operation> p256_operations;

void run_operation(std::string_view name, Operands& operands);

}
