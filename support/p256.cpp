// ECDSA and ECDH on the curve P-256, and how its keys are written. OpenSSL's own signatures differ each time, and those
// of RFC 6979 can only be had through functions that it calls deprecated.
#define OPENSSL_SUPPRESS_DEPRECATED

#include <openssl/bn.h>
#include <openssl/crypto.h>
#include <openssl/ec.h>
#include <openssl/ecdsa.h>
#include <openssl/obj_mac.h>

#include <algorithm>

#include "support/crypto.h"

namespace quillmere::crypto {

namespace {

struct Free {
    void operator()(BIGNUM* number) const { BN_clear_free(number); }
    void operator()(BN_CTX* context) const { BN_CTX_free(context); }
    void operator()(EC_POINT* point) const { EC_POINT_clear_free(point); }
    void operator()(EC_KEY* key) const { EC_KEY_free(key); }
    void operator()(ECDSA_SIG* signature) const { ECDSA_SIG_free(signature); }
};
using Number = std::unique_ptr<BIGNUM, Free>;
using Scratch = std::unique_ptr<BN_CTX, Free>;
using Point = std::unique_ptr<EC_POINT, Free>;
using Key = std::unique_ptr<EC_KEY, Free>;
using Signature = std::unique_ptr<ECDSA_SIG, Free>;

constexpr std::size_t number_size = 32, point_size = 65, compressed_size = 33;

const EC_GROUP* curve() {
    static const EC_GROUP* const p256 = [] {
        const EC_GROUP* const made = EC_GROUP_new_by_curve_name(NID_X9_62_prime256v1);
        need(made != nullptr);
        return made;
    }();
    return p256;
}
const BIGNUM* order() { return EC_GROUP_get0_order(curve()); }

Number to_number(Bytes bytes) {
    Number number(BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr));
    need(number != nullptr);
    BN_set_flags(number.get(), BN_FLG_CONSTTIME);
    return number;
}
void write_number(const BIGNUM* number, std::uint8_t* place) { need(BN_bn2binpad(number, place, number_size) > 0); }
bool is_scalar(const BIGNUM* number) { return !BN_is_zero(number) && BN_cmp(number, order()) < 0; }

/// A point from SEC 1's compressed or uncompressed form; null for anything that is none.
Point to_point(Bytes bytes) {
    const bool is_known_form = (bytes.size() == point_size && bytes[0] == 4) ||
                               (bytes.size() == compressed_size && (bytes[0] == 2 || bytes[0] == 3));
    if (!is_known_form) return {};
    Point point(EC_POINT_new(curve()));
    need(point != nullptr);
    if (!EC_POINT_oct2point(curve(), point.get(), bytes.data(), bytes.size(), nullptr)) return {};
    return point;
}
void write_point(const Point& point, std::uint8_t* place) {
    need(EC_POINT_point2oct(curve(), point.get(), POINT_CONVERSION_UNCOMPRESSED, place, point_size, nullptr));
}
/// `scalar` times `base`, or times the curve's generator.
Point multiply(const Number& scalar, const EC_POINT* base = nullptr) {
    Point product(EC_POINT_new(curve()));
    need(product && (base ? EC_POINT_mul(curve(), product.get(), nullptr, base, scalar.get(), nullptr)
                          : EC_POINT_mul(curve(), product.get(), scalar.get(), nullptr, nullptr, nullptr)));
    return product;
}
Number x_of(const Point& point) {
    Number x(BN_new());
    need(x && EC_POINT_get_affine_coordinates(curve(), point.get(), x.get(), nullptr, nullptr));
    return x;
}

// --- Operands

struct PrivateKey {
    Bytes bytes;
    Number scalar;
};
PrivateKey private_key(Operands& in, std::size_t at) {
    const Bytes bytes = in.bytes(at, "private key");
    in.need(bytes.size() == number_size, "A P-256 private key must be 32 bytes");
    Number scalar = to_number(bytes);
    in.need(is_scalar(scalar.get()), "Invalid P-256 private key");
    return {bytes, std::move(scalar)};
}
Point public_key(Operands& in, std::size_t at) {
    Point point = to_point(in.bytes(at, "public key"));
    in.need(point != nullptr, "Invalid P-256 public key");
    return point;
}

void derive_public(Operands& in) {
    const PrivateKey key = private_key(in, 1);
    if (!in.failed()) write_point(multiply(key.scalar), in.result(point_size));
}
void normalize_public(Operands& in) {
    const Point point = public_key(in, 1);
    if (!in.failed()) write_point(point, in.result(point_size));
}

// --- Key formats. DER has one way to write a thing, so most of a document is known beforehand.

template <std::size_t... sizes>
consteval auto join(const std::array<std::uint8_t, sizes>&... parts) {
    std::array<std::uint8_t, (sizes + ...)> joined{};
    auto place = joined.begin();
    ((place = std::ranges::copy(parts, place).out), ...);
    return joined;
}
template <std::size_t size>
consteval auto der(const int (&bytes)[size]) {
    std::array<std::uint8_t, size> document{};
    std::ranges::copy(bytes, document.begin());
    return document;
}

constexpr auto curve_name = der({0x06, 0x08, 0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x03, 0x01, 0x07});
constexpr auto algorithm = join(der({0x06, 0x07, 0x2A, 0x86, 0x48, 0xCE, 0x3D, 0x02, 0x01}), curve_name);
/// RFC 5480: what stands before a point, and before a compressed one.
constexpr auto spki_start = join(der({0x30, 0x59, 0x30, 0x13}), algorithm, der({0x03, 0x42, 0x00}));
constexpr auto compressed_spki_start = join(der({0x30, 0x39, 0x30, 0x13}), algorithm, der({0x03, 0x22, 0x00}));
/// RFC 5958 and 5915: what stands before the private key, and between it and the point.
constexpr auto pkcs8_start = join(der({0x30, 0x81, 0x87, 0x02, 0x01, 0x00, 0x30, 0x13}), algorithm,
                                  der({0x04, 0x6D, 0x30, 0x6B, 0x02, 0x01, 0x01, 0x04, 0x20}));
constexpr auto pkcs8_middle = der({0xA1, 0x44, 0x03, 0x42, 0x00});

void spki_encode(Operands& in) {
    const Point point = public_key(in, 1);
    if (in.failed()) return;
    std::uint8_t* const place = in.result(spki_start.size() + point_size);
    write_point(point, std::ranges::copy(spki_start, place).out);
}
void spki_decode(Operands& in) {
    const Bytes document = in.bytes(1, "key");
    Point point;
    for (const Bytes start : {Bytes(spki_start), Bytes(compressed_spki_start)}) {
        if (document.size() > start.size() && std::ranges::equal(document.first(start.size()), start))
            point = to_point(document.subspan(start.size()));
    }
    in.need(point != nullptr, "Invalid P-256 SubjectPublicKeyInfo");
    if (!in.failed()) write_point(point, in.result(point_size));
}

void pkcs8_encode(Operands& in) {
    const PrivateKey key = private_key(in, 1);
    if (in.failed()) return;
    std::uint8_t* place = in.secret(pkcs8_start.size() + number_size + pkcs8_middle.size() + point_size);
    place = std::ranges::copy(pkcs8_start, place).out;
    place = std::ranges::copy(key.bytes, place).out;
    write_point(multiply(key.scalar), std::ranges::copy(pkcs8_middle, place).out);
}

enum DerTag : std::uint8_t {
    Integer = 0x02,
    BitString = 0x03,
    OctetString = 0x04,
    Sequence = 0x30,
    Tagged0 = 0xA0,
    Tagged1 = 0xA1
};

/// Reads the elements of a DER document. A wrong one leaves nothing to read and `is_good` false.
struct DerReader {
    Bytes rest;
    bool is_good = true;

    bool next_is(DerTag tag) const { return !rest.empty() && rest[0] == tag; }
    /// The contents of the next element, which has to have this tag.
    Bytes read(DerTag tag) {
        if (rest.size() < 2 || !next_is(tag)) return refuse();
        std::size_t size = rest[1], head = 2;
        if (size == 0x81 && rest.size() > 2 && rest[2] >= 0x80) {
            size = rest[2], head = 3;
        } else if (size == 0x82 && rest.size() > 3 && rest[2] != 0) {
            size = rest[2] << 8 | rest[3], head = 4;
        } else if (size >= 0x80) {
            return refuse();
        }
        if (size > rest.size() - head) return refuse();
        const Bytes contents = rest.subspan(head, size);
        rest = rest.subspan(head + size);
        return contents;
    }

private:
    Bytes refuse() {
        is_good = false;
        return rest = {};
    }
};

/// The scalar of a PKCS #8 document; nothing when the document is wrong, or its public key is another's.
Bytes read_pkcs8(Bytes bytes) {
    DerReader document{bytes}, info{document.read(Sequence)};
    const Bytes version = info.read(Integer);
    const bool knows_form =
        version.size() == 1 && version[0] <= 1 && std::ranges::equal(info.read(Sequence), algorithm);
    DerReader octets{info.read(OctetString)}, key{octets.read(Sequence)};  // behind them, attributes may follow
    const Bytes key_version = key.read(Integer), scalar = key.read(OctetString);
    const bool knows_key = key_version.size() == 1 && key_version[0] == 1 && scalar.size() == number_size;
    if (!knows_form || !knows_key || !document.rest.empty() || !octets.rest.empty()) return {};
    const Number number = to_number(scalar);
    if (!is_scalar(number.get())) return {};
    if (key.next_is(Tagged0) && !std::ranges::equal(key.read(Tagged0), curve_name)) return {};
    if (key.next_is(Tagged1)) {
        DerReader tagged{key.read(Tagged1)};
        const Bytes bits = tagged.read(BitString);
        const Point point = bits.empty() || bits[0] != 0 ? Point() : to_point(bits.subspan(1));
        if (!point || !tagged.rest.empty() || EC_POINT_cmp(curve(), point.get(), multiply(number).get(), nullptr))
            return {};
    }
    return key.is_good && key.rest.empty() ? scalar : Bytes();
}
void pkcs8_decode(Operands& in) {
    const Bytes document = in.bytes(1, "key");
    const Bytes scalar = read_pkcs8(document);
    in.need(!scalar.empty(), "Invalid P-256 PKCS #8 key");
    if (!in.failed()) std::ranges::copy(scalar, in.secret(number_size));
}

// --- ECDSA (FIPS 186-4)

/// RFC 6979, 3.2: the secret number of a signature, made from the key and the digest by HMAC-SHA-256.
Number make_nonce(Bytes scalar, Bytes digest) {
    const EVP_MD* const sha256 = find_hash("SHA-256");
    Number message = to_number(digest.first(std::min(digest.size(), number_size)));
    if (BN_cmp(message.get(), order()) >= 0) need(BN_sub(message.get(), message.get(), order()));

    // V, a byte that tells the steps apart, the private key, the message
    SecretArray<number_size + 1 + 2 * number_size> input;
    SecretArray<number_size> key;
    const Bytes value = std::span(input).first(number_size);
    std::ranges::fill(std::span(input).first(number_size), 1);
    std::ranges::copy(scalar, input.begin() + number_size + 1);
    write_number(message.get(), input.data() + 2 * number_size + 1);
    const auto next_value = [&] { hmac(sha256, key, value, input.data()); };
    const auto next_key = [&](std::uint8_t step, std::size_t size) {
        input[number_size] = step;
        hmac(sha256, key, std::span(input).first(size), key.data());
        next_value();
    };
    next_key(0, input.size());
    next_key(1, input.size());
    for (;;) {
        next_value();
        Number nonce = to_number(value);
        if (is_scalar(nonce.get())) return nonce;
        next_key(0, number_size + 1);
    }
}

/// The digest of the data, by the hash that an operand names.
struct Message {
    std::array<std::uint8_t, max_digest_size> digest;
    std::size_t size = 0;
};
Message message(Operands& in, Bytes data) {
    Message message;
    if (const EVP_MD* const hash = in.hash(1, "Unsupported hash: ")) {
        digest(hash, data, message.digest.data());
        message.size = digest_size(hash);
    }
    return message;
}
Key make_key(const BIGNUM* scalar, const EC_POINT* point) {
    Key key(EC_KEY_new());
    need(key && EC_KEY_set_group(key.get(), curve()) && (!scalar || EC_KEY_set_private_key(key.get(), scalar)) &&
         (!point || EC_KEY_set_public_key(key.get(), point)));
    return key;
}

void ecdsa_sign(Operands& in) {
    const PrivateKey key = private_key(in, 2);
    const Message signed_message = message(in, in.bytes(3, "data"));
    if (in.failed()) return;
    const Number nonce = make_nonce(key.bytes, std::span(signed_message.digest).first(signed_message.size));
    // OpenSSL takes r, the x of nonce times generator, and the inverse of the nonce: nonce^(order - 2).
    const Number r = x_of(multiply(nonce)), exponent(BN_dup(order())), inverse(BN_new());
    const Scratch scratch(BN_CTX_new());
    need(r && exponent && inverse && scratch && BN_sub_word(exponent.get(), 2) &&
         BN_nnmod(r.get(), r.get(), order(), scratch.get()) &&
         BN_mod_exp_mont_consttime(inverse.get(), nonce.get(), exponent.get(), order(), scratch.get(), nullptr));
    const Signature signature(ECDSA_do_sign_ex(signed_message.digest.data(), static_cast<int>(signed_message.size),
                                               inverse.get(), r.get(), make_key(key.scalar.get(), nullptr).get()));
    if (!signature) return in.fail("ECDSA signing failed");
    std::uint8_t* const place = in.result(2 * number_size);
    write_number(ECDSA_SIG_get0_r(signature.get()), place);
    write_number(ECDSA_SIG_get0_s(signature.get()), place + number_size);
}
void ecdsa_verify(Operands& in) {
    const Point point = public_key(in, 2);
    const Message signed_message = message(in, in.bytes(3, "data"));
    const Bytes bytes = in.bytes(4, "signature");
    if (in.failed()) return;
    in.verdict = false;
    if (bytes.size() != 2 * number_size) return;
    const Signature signature(ECDSA_SIG_new());
    need(signature && ECDSA_SIG_set0(signature.get(), to_number(bytes.first(number_size)).release(),
                                     to_number(bytes.last(number_size)).release()));
    in.verdict = ECDSA_do_verify(signed_message.digest.data(), static_cast<int>(signed_message.size), signature.get(),
                                 make_key(nullptr, point.get()).get()) == 1;
}

/// SEC 1, 3.3.1
void ecdh_derive(Operands& in) {
    const PrivateKey key = private_key(in, 1);
    const Point peer = public_key(in, 2);
    if (!in.failed()) write_number(x_of(multiply(key.scalar, peer.get())).get(), in.secret(number_size));
}

constexpr Operation operations[] = {
    {"p256-public", derive_public},    {"p256-normalize-public", normalize_public}, {"p256-spki-decode", spki_decode},
    {"p256-spki-encode", spki_encode}, {"p256-pkcs8-decode", pkcs8_decode},         {"p256-pkcs8-encode", pkcs8_encode},
    {"ecdsa-p256-sign", ecdsa_sign},   {"ecdsa-p256-verify", ecdsa_verify},         {"ecdh-p256-derive", ecdh_derive},
};

}

constinit const std::span<const Operation> p256_operations = operations;

}
