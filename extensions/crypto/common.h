#pragma once

// What the operations of the op object (crypto.cpp) and those of the embedded crypto scripts (natives.cpp) share.

#include "runtime/bytes.h"
#include "support/crypto.h"

namespace quillmere {

// --- Arguments

/// The name of an algorithm if it is known, in capitals; else "".
std::string_view known_algorithm(const AnyText& name);

inline crypto::Bytes crypto_bytes(std::span<const std::byte> bytes) {
    return {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
}
/// The bytes of a buffer or view. Other threads may write to shared memory at any time, so that is copied.
crypto::Bytes stable_bytes(Agent& agent, Value value, Secret& copy);

/// Whether a value counts as data: an ArrayBuffer or a Uint8Array.
inline bool is_data(Value value) {
    return value.tag() == quor::Tag::ArrayBuffer || value.tag() == quor::Tag::Uint8Array;
}

// --- Results

/// Bytes that become an ArrayBuffer without a copy.
struct ReadyBuffer {
    quor::BlockPointer block;

    /// Zeroed bytes, to be filled. They are wiped when the buffer is collected, unless they are no secret.
    explicit ReadyBuffer(std::size_t size, bool is_secret = true);
    std::span<std::uint8_t> bytes() const { return {reinterpret_cast<std::uint8_t*>(block->data()), block->length}; }
};
ThrowOr<> to_value(Agent& agent, ReadyBuffer buffer);

// --- Operations

ThrowOr<ReadyBuffer> digest_data(Agent& agent, AnyText algorithm, Value data);

/// Runs the operation that the first argument names on the other four (support/crypto.h). Bytes are what `is_bytes`
/// accepts; everything else is a text.
using PrimitiveResult = std::variant<ReadyBuffer, bool>;
ThrowOr<PrimitiveResult> run_primitive(Agent& agent, Arguments arguments, bool (*is_bytes)(Value), Gc gc);

/// Bytes that are made from a password, which may take seconds.
struct PasswordDerivation {
    const EVP_MD* hash;
    Secret password, salt;
    std::uint32_t rounds;
    std::uint16_t size;

    ReadyBuffer run() const;
};
ThrowOr<PasswordDerivation> check_derivation(Agent& agent, std::string_view hash, std::optional<Secret> password,
                                             std::optional<Secret> salt, double rounds, double size);

/// import.meta.native of the crypto scripts.
extern const Op crypto_natives[16];

}
