// What the embedded crypto scripts call. Key bytes go nowhere else: scripts may have replaced the methods of texts and
// buffers, and must neither see a secret nor grant a right.

#include "extensions/crypto/common.h"
#include "runtime/async_op.h"
#include "support/base64.h"
#include "support/random.h"

namespace quillmere {

namespace {

// --- For all embedded sources

/// digest(name, bytes): a Uint8Array, or undefined for a name that stands for no hash function.
ThrowOr<> digest(Agent& agent, Text name, Bytes data) {
    const EVP_MD* const hash = crypto::find_hash(name);
    if (!hash) return quor::undefined;
    const ByteArray result = ByteArray::allocate(crypto::digest_size(hash));
    crypto::digest(hash, crypto_bytes(data), reinterpret_cast<std::uint8_t*>(result.bytes().data()));
    return to_value(agent, result);
}

/// fillRandom(view): random numbers for secrets, in any buffer or view.
void fill_random_view(Bytes place) { fill_random(place); }

// --- For the crypto scripts. Buffers are ArrayBuffers; all that they make are wiped when they are collected.

/// fillIntegers(array): the name of the exception when crypto.getRandomValues() refuses the array.
ThrowOr<> fill_integers(Agent& agent, Value array) {
    const Bytes place = bytes_of(agent, array);
    if (place.size() > 65536) return quor::make_string(agent, "QuotaExceededError");
    const bool holds_integers = array.is_typed_array() && quor::with_element(quor::element_of(array), []<class T>() {
                                    return std::integral<T> || std::same_as<T, quor::Clamped>;
                                });
    if (!holds_integers) return quor::make_string(agent, "TypeMismatchError");
    fill_random(place);
    return quor::undefined;
}

/// runPrimitive(name, ...operands): a buffer or a Boolean.
ThrowOr<> run_native_primitive(Agent& agent, Value, Arguments arguments, Gc gc) {
    PrimitiveResult result = TRY(run_primitive(agent, arguments, holds_bytes, gc));
    return std::visit([&](auto&& value) -> ThrowOr<> { return to_value(agent, std::move(value)); }, std::move(result));
}

Secret copy_of(Bytes bytes) { return {crypto_bytes(bytes).begin(), crypto_bytes(bytes).end()}; }

/// derivePassword(hash, password, salt, rounds, size): a promise, since this takes long on purpose.
ThrowOr<> derive_password(Agent& agent, Text hash, Bytes password, Bytes salt, Real rounds, Real size) {
    PasswordDerivation derivation = TRY(check_derivation(agent, hash, copy_of(password), copy_of(salt), rounds, size));
    return run_blocking(agent,
                        [derivation = std::move(derivation)]() -> Outcome<ReadyBuffer> { return derivation.run(); });
}

/// deriveKeyBytes(hash, secret, salt, info, size): RFC 5869
ReadyBuffer derive_key_bytes(Text hash, Bytes secret, Bytes salt, Bytes info, U32 size) {
    ReadyBuffer result(size);
    crypto::derive({.method = crypto::Derivation::Hkdf,
                    .hash = crypto::find_hash(hash),
                    .secret = crypto_bytes(secret),
                    .salt = crypto_bytes(salt),
                    .info = crypto_bytes(info)},
                   result.bytes());
    return result;
}

/// randomSecret(size)
ReadyBuffer random_secret(Agent& agent, Real size) {
    agent.heap.demand(static_cast<std::uint64_t>(std::min(size.value, 0x1p53)));
    ReadyBuffer result(static_cast<std::size_t>(size));
    fill_random(std::as_writable_bytes(result.bytes()));
    return result;
}

/// secretOf(...parts): one buffer of single bytes, given as numbers, and of buffers and views.
ThrowOr<> secret_of(Agent& agent, Value, Arguments arguments, Gc) {
    Secret joined;
    for (std::uint32_t i = 0; i < arguments.size(); ++i) {
        if (arguments[i].is_integer()) {
            joined.push_back(static_cast<std::uint8_t>(arguments[i].as_integer()));
        } else {
            const crypto::Bytes part = crypto_bytes(bytes_of(agent, arguments[i]));
            joined.insert(joined.end(), part.begin(), part.end());
        }
    }
    ReadyBuffer result(joined.size());
    std::ranges::copy(joined, result.bytes().data());
    return to_value(agent, std::move(result));
}

/// partOfSecret(bytes, start, end)
ReadyBuffer part_of_secret(Bytes bytes, U32 start, U32 end) {
    ReadyBuffer result(end - start);
    std::ranges::copy(crypto_bytes(bytes.subspan(start, end - start)), result.bytes().data());
    return result;
}

/// leadingBits(bytes, count): as many bytes as they need; what is left of the last one is zero.
ReadyBuffer leading_bits(Bytes bytes, U32 count) {
    ReadyBuffer result((count + 7) / 8);
    std::ranges::copy(crypto_bytes(bytes).first(result.bytes().size()), result.bytes().data());
    if (count % 8) result.bytes().back() &= static_cast<std::uint8_t>(0xFF << (8 - count % 8));
    return result;
}

double count_bytes(Bytes bytes) { return static_cast<double>(bytes.size()); }

bool same_bytes(Bytes left, Bytes right) { return crypto::is_same(crypto_bytes(left), crypto_bytes(right)); }

std::string to_base64_url(Bytes bytes) { return base64_encode(bytes.text(), Base64::Url); }

/// fromBase64Url(text): undefined when it is wrong.
ThrowOr<> from_base64_url(Agent& agent, Text text) {
    std::optional<std::string> bytes = base64_decode(text, Base64::Url);
    if (!bytes) return quor::undefined;
    ReadyBuffer result(bytes->size());
    std::ranges::copy(*bytes, result.bytes().data());
    explicit_bzero(bytes->data(), bytes->size());
    return to_value(agent, std::move(result));
}

}

constinit const Op crypto_natives[] = {
    {"digest", op<digest>, 2},
    {"fillRandom", op<fill_random_view>, 1},
    {"fillIntegers", op<fill_integers>, 1},
    {"randomUUID", op<random_uuid>, 0},
    {"digestData", op<digest_data>, 2},
    {"runPrimitive", run_native_primitive, 5},
    {"derivePassword", op<derive_password>, 5},
    {"deriveKeyBytes", op<derive_key_bytes>, 5},
    {"randomSecret", op<random_secret>, 1},
    {"secretOf", secret_of, 0},
    {"partOfSecret", op<part_of_secret>, 3},
    {"leadingBits", op<leading_bits>, 2},
    {"countBytes", op<count_bytes>, 1},
    {"sameBytes", op<same_bytes>, 2},
    {"toBase64Url", op<to_base64_url>, 1},
    {"fromBase64Url", op<from_base64_url>, 1},
};

}
