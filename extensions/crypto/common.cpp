#include "extensions/crypto/common.h"

#include "runtime/stable_bytes.h"
#include "support/base64.h"

namespace quillmere {

// --- Arguments

std::string_view known_algorithm(const AnyText& name) {
    static constexpr std::string_view known[] = {"SHA-1",   "SHA-256", "SHA-384", "SHA-512",
                                                 "AES-GCM", "AES-CBC", "AES-CTR", "HMAC"};
    const auto found = std::ranges::find(known, name.value_or(""));
    return found == std::end(known) ? std::string_view() : *found;
}

crypto::Bytes stable_bytes(Agent& agent, Value value, Secret& copy) {
    const crypto::Bytes bytes = crypto_bytes(bytes_of(agent, value));
    if (!is_shared(agent, value)) return bytes;
    copy.assign(bytes.begin(), bytes.end());
    return copy;
}

// --- Results

ReadyBuffer::ReadyBuffer(std::size_t size, bool is_secret) : block(ByteArray::allocate(size).block) {
    block->secret = is_secret;
}
ThrowOr<> to_value(Agent& agent, ReadyBuffer buffer) {
    if (!agent.heap.has_room(buffer.block->length)) return agent.throw_out_of_memory();
    return quor::create_buffer(agent, std::move(buffer.block), false);
}

// --- Operations

ThrowOr<ReadyBuffer> digest_data(Agent& agent, AnyText algorithm, Value data) {
    const std::string_view name = known_algorithm(algorithm);
    if (name.empty()) return agent.throw_error("Invalid algorithm");
    if (!is_data(data)) return agent.throw_error("Failed to extract data");
    const EVP_MD* const hash = crypto::find_hash(name);
    if (!hash) return agent.throw_error("Unsupported digest algorithm");
    ReadyBuffer result(crypto::digest_size(hash), false);
    crypto::digest(hash, crypto_bytes(bytes_of(agent, data)), result.bytes().data());
    return result;
}

ThrowOr<PrimitiveResult> run_primitive(Agent& agent, Arguments arguments, bool (*is_bytes)(Value), Gc gc) {
    // Texts come first, since converting them may run script, which may detach a buffer.
    std::array<std::string, 5> texts;
    for (std::uint32_t at = 0; at < 5; ++at) {
        if (arguments[at].is_undefined() || is_bytes(arguments[at])) continue;
        texts[at] = TRY(convert_any_text(agent, arguments[at], gc)).value_or("");
    }
    if (is_bytes(arguments[0])) texts[0] = base64_encode(bytes_of(agent, arguments[0]).text());
    std::array<Secret, 4> copies;
    std::array<crypto::Operands::Operand, 4> given;
    for (std::uint32_t at = 0; at < 4; ++at) {
        given[at] = std::string_view(texts[at + 1]);
        if (is_bytes(arguments[at + 1])) given[at] = stable_bytes(agent, arguments[at + 1], copies[at]);
    }

    std::optional<ReadyBuffer> result;
    crypto::Operands operands(
        given, [&](std::size_t size, bool is_secret) { return result.emplace(size, is_secret).bytes().data(); });
    crypto::run_operation(texts[0], operands);
    if (operands.failed()) return agent.throw_error(operands.error());
    if (operands.verdict) return PrimitiveResult(*operands.verdict);
    return PrimitiveResult(*std::move(result));
}

ThrowOr<PasswordDerivation> check_derivation(Agent& agent, std::string_view hash_name, std::optional<Secret> password,
                                             std::optional<Secret> salt, double rounds, double size) {
    const EVP_MD* const hash = crypto::find_hash(hash_name);
    if (!hash) return agent.throw_error("PBKDF2 hash must be SHA-1, SHA-256, SHA-384 or SHA-512");
    if (!password || !salt) return agent.throw_error("PBKDF2 password and salt must be base64");
    if (!(rounds >= 1 && std::isfinite(rounds) && size >= 1 && size < 1025))
        return agent.throw_error("PBKDF2 iterations must be >= 1 and length must be 1..=1024 bytes");
    constexpr double most_rounds = 4294967295;
    return PasswordDerivation{hash, *std::move(password), *std::move(salt),
                              static_cast<std::uint32_t>(std::min(rounds, most_rounds)),
                              static_cast<std::uint16_t>(size)};
}
ReadyBuffer PasswordDerivation::run() const {
    ReadyBuffer result(size);
    crypto::derive(
        {.method = crypto::Derivation::Pbkdf2, .hash = hash, .secret = password, .salt = salt, .rounds = rounds},
        result.bytes());
    return result;
}

}
