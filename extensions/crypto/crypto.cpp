// The crypto operations of the op object. They exchange texts, and name algorithms and keys by texts. The keys that
// they make stay here, behind numbers; those of crypto.subtle are objects that hold their bytes (keys.js).

#include "extensions/crypto/common.h"
#include "extensions/profile.h"
#include "runtime/host_data.h"
#include "support/base64.h"
#include "support/json.h"
#include "support/json_source.h"
#include "support/random.h"

namespace quillmere {

namespace {

struct StoredKey {
    std::string_view algorithm;
    Secret bytes;
    bool is_extractable;
};
struct KeyStore {
    std::vector<StoredKey> keys;  // they are never removed; the first has the id 1

    std::size_t add(StoredKey key) {
        keys.push_back(std::move(key));
        return keys.size();
    }
};

// --- Arguments and results

std::string to_base64(crypto::Bytes bytes, Base64 alphabet = Base64::Standard) {
    return base64_encode({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, alphabet);
}

/// The text that names a key: {"keyId":1}, whatever else it holds.
struct KeyHandle {
    static constexpr std::string_view description = "a key handle";
    static constexpr bool needs_all_fields = true;
    std::uint64_t id = 0;
    static void for_each_field(auto& handle, auto&& visit) { visit("keyId", handle.id); }
};
std::optional<std::uint64_t> key_id(const AnyText& text) {
    if (!text || !utf::trim(*text).starts_with('{')) return {};
    const auto handle = record_from_json<KeyHandle>(*text);
    return handle ? std::optional(handle->id) : std::nullopt;
}
const StoredKey* find_key(const KeyStore& store, std::optional<std::uint64_t> id) {
    return id && *id - 1 < store.keys.size() ? &store.keys[*id - 1] : nullptr;
}
/// The key, or an Error.
ThrowOr<const StoredKey*> need_key(Agent& agent, const KeyStore& store, const AnyText& handle,
                                   std::string_view otherwise) {
    const std::optional<std::uint64_t> id = key_id(handle);
    if (!id) return agent.throw_error(otherwise);
    const StoredKey* const key = find_key(store, id);
    if (!key) return agent.throw_error("Key not found");
    return key;
}

// --- Random values and digests

std::string internal_crypto_get_random_values() {
    std::string bytes(65536, '\0');
    fill_random(std::as_writable_bytes(std::span(bytes)));
    return base64_encode(bytes);
}

ThrowOr<std::string> internal_subtle_digest(Agent& agent, AnyText algorithm, Value data) {
    return to_base64(TRY(digest_data(agent, std::move(algorithm), data)).bytes());
}

// --- Keys

Secret random_key() {
    Secret key(32);
    fill_random(std::as_writable_bytes(std::span(key)));
    return key;
}

/// Makes and stores a secret key. Of key pairs it only answers a description.
ThrowOr<std::string> internal_subtle_generate_key(Agent& agent, KeyStore& store, AnyText given_name,
                                                  Value extractable) {
    static constexpr struct {
        std::string_view name, text, usages;
    } stored[] = {
        {"HMAC", R"(Hmac { hash: "SHA-256", length: Some(256) })", R"(["sign","verify"])"},
        {"AES-GCM",
         "AesGcm { length: 256, iv: [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0], iv_length: Some(12), additional_data: None, "
         "tag_length: Some(16) }",
         R"(["encrypt","decrypt"])"},
        {"AES-CBC", "AesCbc { length: 256, iv: [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0] }",
         R"(["encrypt","decrypt"])"},
        {"AES-CTR",
         "AesCtr { length: 256, counter: [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0], counter_length: 64 }",
         R"(["encrypt","decrypt"])"},
        {"AES-KW", "AesKw { length: 256 }", R"(["encrypt","decrypt"])"},
    };
    static constexpr struct {
        std::string_view name, members;
    } pairs[] = {
        {"ECDSA", R"(,"namedCurve":"P-256")"},
        {"ECDH", R"(,"namedCurve":"P-256")"},
        {"Ed25519", ""},
        {"X25519", ""},
        {"Ed448", ""},
        {"X448", ""},
        {"RSA-PSS", R"(,"modulusLength":2048,"publicExponent":"AQAB")"},
        {"RSA-OAEP", R"(,"modulusLength":2048,"publicExponent":"AQAB")"},
        {"RSASSA-PKCS1-v1_5", R"(,"modulusLength":2048,"publicExponent":"AQAB")"},
    };
    const bool is_extractable =
        !extractable.is_nullish() && extractable != quor::boolean(false) && extractable != Value::integer(0);
    const std::string flag = is_extractable ? "true" : "false", name = given_name.value_or("");
    for (const auto& algorithm : stored) {
        if (algorithm.name != name) continue;
        const std::size_t id = store.add({algorithm.name, random_key(), is_extractable});
        std::string json = R"({"algorithm":)";
        append_json_string(json, algorithm.text);
        return json + R"(,"extractable":)" + flag + R"(,"keyId":)" + std::to_string(id) +
               R"(,"type":"secret","usages":)" + std::string(algorithm.usages) + "}";
    }
    for (const auto& algorithm : pairs) {
        if (algorithm.name != name) continue;
        return R"({"type":"keypair","algorithm":")" + name + R"(","extractable":)" + flag +
               std::string(algorithm.members) + "}";
    }
    if (name == "HKDF" || name == "PBKDF2") return agent.throw_error("Key derivation algorithms cannot generate keys");
    return agent.throw_error("Unsupported key generation algorithm");
}

ThrowOr<std::string> internal_subtle_import_key(Agent& agent, KeyStore& store, AnyText format, Value key_data,
                                                AnyText algorithm_name, Value extractable) {
    if (!format) return agent.throw_error("Invalid key format");
    const std::string_view algorithm = known_algorithm(algorithm_name);
    if (algorithm.empty()) return agent.throw_error("Unsupported algorithm");
    if (format != "raw") return agent.throw_error("Unsupported key format");
    if (!is_data(key_data)) return agent.throw_error("Invalid key data");
    const crypto::Bytes bytes = crypto_bytes(bytes_of(agent, key_data));
    const bool is_extractable = extractable != quor::boolean(false);
    const std::size_t id = store.add({algorithm, {bytes.begin(), bytes.end()}, is_extractable});
    return R"({"algorithm":"imported","extractable":)" + std::string(is_extractable ? "true" : "false") +
           R"(,"keyId":)" + std::to_string(id) + R"(,"type":"secret"})";
}

ThrowOr<std::string> internal_subtle_export_key(Agent& agent, KeyStore& store, AnyText format, AnyText handle) {
    if (!format) return agent.throw_error("Invalid key format");
    const StoredKey& key = *TRY(need_key(agent, store, handle, "Invalid key object"));
    if (!key.is_extractable) return agent.throw_error("Key is not extractable");
    if (format == "raw") return to_base64(key.bytes);
    if (format != "jwk") return agent.throw_error("Unsupported export format");
    if (key.algorithm != "HMAC") return agent.throw_error("JWK export not supported for this algorithm");
    return R"({"alg":"HS256","ext":true,"k":")" + to_base64(key.bytes, Base64::Url) + R"(","kty":"oct","use":"sig"})";
}

// --- AES-256-GCM, with a random nonce in front of what it gives

struct Encryption {
    std::string_view algorithm;
    const StoredKey* key;
    crypto::Bytes data;
    Secret copy;  // of shared data
};
ThrowOr<Encryption> read_encryption(Agent& agent, const KeyStore& store, const AnyText& name, const AnyText& handle,
                                    Value data) {
    const std::string_view algorithm = known_algorithm(name);
    if (algorithm.empty()) return agent.throw_error("Invalid algorithm parameter");
    const StoredKey* const key = TRY(need_key(agent, store, handle, "Invalid key parameter"));
    if (!is_data(data)) return agent.throw_error("Invalid data parameter");
    Encryption encryption{algorithm, key, {}, {}};
    encryption.data = stable_bytes(agent, data, encryption.copy);
    return encryption;
}
bool can_encrypt(const Encryption& encryption) {
    return encryption.algorithm == "AES-GCM" && encryption.key->bytes.size() == 32;
}

ThrowOr<std::string> internal_subtle_encrypt(Agent& agent, KeyStore& store, AnyText algorithm, AnyText handle,
                                             Value data) {
    const Encryption encryption = TRY(read_encryption(agent, store, algorithm, handle, data));
    if (!can_encrypt(encryption)) return agent.throw_error("Encryption failed");
    Secret result(crypto::gcm_iv_size + encryption.data.size() + crypto::gcm_tag_size);
    const std::span iv = std::span(result).first(crypto::gcm_iv_size);
    fill_random(std::as_writable_bytes(iv));
    crypto::gcm_seal({encryption.key->bytes, iv, {}}, encryption.data, result.data() + iv.size());
    return to_base64(result);
}
ThrowOr<std::string> internal_subtle_decrypt(Agent& agent, KeyStore& store, AnyText algorithm, AnyText handle,
                                             Value data) {
    const Encryption encryption = TRY(read_encryption(agent, store, algorithm, handle, data));
    constexpr std::size_t least = crypto::gcm_iv_size + crypto::gcm_tag_size;
    if (!can_encrypt(encryption) || encryption.data.size() < least) return agent.throw_error("Decryption failed");
    Secret result(encryption.data.size() - least);
    const crypto::Bytes iv = encryption.data.first(crypto::gcm_iv_size);
    if (!crypto::gcm_open({encryption.key->bytes, iv, {}}, encryption.data.subspan(iv.size()), result.data()))
        return agent.throw_error("Decryption failed");
    return to_base64(result);
}

// --- HMAC-SHA-256. These two never throw.

using Tag = std::array<std::uint8_t, 32>;
Tag make_tag(Agent& agent, const StoredKey& key, Value data) {
    Tag tag;
    crypto::hmac(crypto::find_hash("SHA-256"), key.bytes, crypto_bytes(bytes_of(agent, data)), tag.data());
    return tag;
}

std::string internal_subtle_sign(Agent& agent, KeyStore& store, AnyText name, AnyText handle, Value data) {
    const std::string_view algorithm = known_algorithm(name);
    if (algorithm.empty()) return "error_unsupported_algorithm";
    if (!is_data(data)) return "error_invalid_data";
    if (algorithm != "HMAC") return "error_algorithm_not_implemented";
    const StoredKey* const key = find_key(store, key_id(handle));
    return key ? to_base64(make_tag(agent, *key, data)) : "error_invalid_key";
}
bool internal_subtle_verify(Agent& agent, KeyStore& store, AnyText algorithm, AnyText handle, Value signature,
                            Value data) {
    const StoredKey* const key = find_key(store, key_id(handle));
    if (known_algorithm(algorithm) != "HMAC" || !is_data(data) || !is_data(signature) || !key) return false;
    return crypto::is_same(make_tag(agent, *key, data), crypto_bytes(bytes_of(agent, signature)));
}

// --- Others

/// A number as it is, or the decimal number that anything else reads as; NaN when it is none.
struct DecimalNumber {
    double value = std::nan("");
};
ThrowOr<DecimalNumber> convert_decimal(Agent& agent, Value value, Gc gc) {
    const AnyText text = TRY(convert_any_text(agent, value, gc));
    std::string_view digits = text ? std::string_view(*text) : std::string_view();
    if (digits.starts_with('+') && !digits.starts_with("+-")) digits.remove_prefix(1);
    DecimalNumber number;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number.value);
    return error == std::errc() && end == digits.data() + digits.size() ? number : DecimalNumber();
}

}

template <>
struct Parameter<DecimalNumber> : ConvertedParameter<DecimalNumber, convert_decimal> {};

namespace {

ThrowOr<std::string> internal_subtle_pbkdf2(Agent& agent, AnyText hash, AnyText password, AnyText salt,
                                            DecimalNumber rounds, DecimalNumber size) {
    const auto decode = [](const AnyText& text) { return text ? crypto::decode_base64(*text) : std::nullopt; };
    const PasswordDerivation derivation =
        TRY(check_derivation(agent, hash.value_or(""), decode(password), decode(salt), rounds.value, size.value));
    return to_base64(derivation.run().bytes());
}

bool is_uint8_array(Value value) { return value.tag() == quor::Tag::Uint8Array; }

ThrowOr<> internal_subtle_raw(Agent& agent, Value, Arguments arguments, Gc gc) {
    const PrimitiveResult result = TRY(run_primitive(agent, arguments, is_uint8_array, gc));
    const bool* const verdict = std::get_if<bool>(&result);
    return to_value(agent,
                    verdict ? std::string(*verdict ? "1" : "0") : to_base64(std::get<ReadyBuffer>(result).bytes()));
}
ThrowOr<> internal_subtle_raw_bytes(Agent& agent, Value, Arguments arguments, Gc gc) {
    PrimitiveResult result = TRY(run_primitive(agent, arguments, is_uint8_array, gc));
    if (std::holds_alternative<bool>(result)) return agent.throw_error("internal error: op result isn't bytes");
    return to_value(agent, ByteArray{std::move(std::get<ReadyBuffer>(result).block)});
}

template <Literal text>
ThrowOr<> throws(Agent& agent, Value, Arguments, Gc) {
    return agent.throw_error(text.text);
}
template <Literal text>
ThrowOr<> answers(Agent& agent, Value, Arguments, Gc) {
    return quor::make_string(agent, text.text);
}
ThrowOr<> answers_true(Agent&, Value, Arguments, Gc) { return quor::boolean(true); }

constexpr Op ops[] = {
    {"internal_crypto_getRandomValues", op<internal_crypto_get_random_values>, 1},
    {"internal_crypto_randomUUID", op<random_uuid>, 0},
    {"internal_subtle_digest", op<internal_subtle_digest>, 2},
    {"internal_subtle_generateKey", op<internal_subtle_generate_key>, 3},
    {"internal_subtle_importKey", op<internal_subtle_import_key>, 5},
    {"internal_subtle_exportKey", op<internal_subtle_export_key>, 2},
    {"internal_subtle_encrypt", op<internal_subtle_encrypt>, 3},
    {"internal_subtle_decrypt", op<internal_subtle_decrypt>, 3},
    {"internal_subtle_sign", op<internal_subtle_sign>, 3},
    {"internal_subtle_verify", op<internal_subtle_verify>, 4},
    {"internal_subtle_deriveKey", throws<"deriveKey not yet implemented">, 5},
    {"internal_subtle_deriveBits",
     throws<"deriveBits is only implemented for PBKDF2; other algorithms are not yet supported">, 3},
    {"internal_subtle_pbkdf2", op<internal_subtle_pbkdf2>, 5},
    {"internal_subtle_raw", internal_subtle_raw, 5},
    {"internal_subtle_raw_bytes", internal_subtle_raw_bytes, 5},
    {"internal_subtle_wrapKey", throws<"wrapKey not yet implemented">, 4},
    {"internal_subtle_unwrapKey", throws<"unwrapKey not yet implemented">, 7},
    {"internal_cryptokey_create", throws<"CryptoKey creation not yet implemented">, 5},
    {"internal_cryptokey_get_type", answers<"secret">, 1},
    {"internal_cryptokey_get_extractable", answers_true, 1},
    {"internal_cryptokey_get_algorithm", answers<"AES-GCM">, 1},
    {"internal_cryptokey_get_usages", answers<"encrypt,decrypt">, 1},
    {"internal_crypto_create_array_buffer", answers<"arraybuffer_placeholder">, 1},
    {"internal_crypto_get_buffer_bytes", answers<"buffer_bytes_placeholder">, 1},
};

}

extern const ScriptSource crypto_modules[];

constinit const Extension crypto_extension{
    .name = "quillmere:crypto",
    .ops = ops,
    .native_ops = crypto_natives,
    .modules = crypto_modules,
};

}
