// Keys: what a CryptoKey is, and how keys are made, read and written.
//
// A key's bytes lie in an ArrayBuffer that no script can reach, and that is wiped when the key is collected. They go to
// native functions only: scripts may have replaced the methods of buffers and arrays.

import { defineClass, freeze, isObject, List, receiver } from "quillmere:internal/kit";
import { DOMException } from "quillmere:internal/web/dom_exception";

const {
    countBytes, fromBase64Url, partOfSecret, randomSecret, runPrimitive, sameBytes, secretOf, toBase64Url,
} = import.meta.native;

export const refuse = (name, message) => { throw new DOMException(message, name); };

/// Runs one of the native primitives. Some faults begin with the name of a DOMException.
export const primitive = (operation, first, second, third, fourth) => {
    try {
        return runPrimitive(operation, first, second, third, fourth);
    } catch (error) {
        for (const name of ["NotSupportedError", "OperationError"]) {
            if (`${error.message}`.startsWith(`${name}: `)) refuse(name, error.message.slice(name.length + 2));
        }
        throw error;
    }
};

// --- CryptoKey

const token = Symbol("CryptoKey");  // what only this file can construct keys with

/// The state of a key: { type, extractable, algorithm, usages, bytes }; undefined for anything else.
export let keyOf;

export class CryptoKey {
    #state;
    static { keyOf = value => isObject(value) && #state in value ? value.#state : undefined; }

    constructor() {
        if (arguments[0] !== token) throw new TypeError("Illegal constructor");
        this.#state = arguments[1];
    }
    get type() { return stateOf(this).type; }
    get extractable() { return stateOf(this).extractable; }
    get algorithm() { return stateOf(this).algorithm; }
    get usages() { return stateOf(this).usages; }
}
defineClass(CryptoKey);
const stateOf = receiver(self => keyOf(self));

/// The bytes are the key's from now on.
export const makeKey = (type, algorithm, bytes, extractable, usages) =>
    new CryptoKey(
        token, { __proto__: null, type, extractable, algorithm: freeze(algorithm), usages: freeze(usages), bytes });

const includes = (list, wanted) => {
    for (let i = 0; i < list.length; i++) {
        if (list[i] === wanted) return true;
    }
    return false;
};
export const allows = (key, usage) => includes(key.usages, usage);

export const requireUsage = (key, usage, algorithm) => {
    if (key.algorithm.name !== algorithm)
        refuse("InvalidAccessError", `The key is for ${key.algorithm.name}, not ${algorithm}`);
    if (!allows(key, usage)) refuse("InvalidAccessError", `The key does not allow ${usage}`);
};

// --- Algorithms and usages

const encryptionUsages = List.of("encrypt", "decrypt", "wrapKey", "unwrapKey");
const secretUsages = {
    __proto__: null,
    HMAC: List.of("sign", "verify"),
    "AES-CTR": encryptionUsages,
    "AES-GCM": encryptionUsages,
};
const signing = { private: List.of("sign"), public: List.of("verify") };
const agreement = { private: List.of("deriveKey", "deriveBits"), public: new List() };
const pairUsages = { __proto__: null, Ed25519: signing, X25519: agreement, ECDSA: signing, ECDH: agreement };

/// Whether keys of an algorithm are made and kept here.
export const isKeyAlgorithm = name => name in secretUsages || name in pairUsages;
const isElliptic = name => name === "ECDSA" || name === "ECDH";

export const checkUsages = (usages, valid, more = valid) => {
    for (let i = 0; i < usages.length; i++) {
        if (!includes(valid, usages[i]) && !includes(more, usages[i]))
            refuse("SyntaxError", `Unsupported key usage: ${usages[i]}`);
    }
};
const needUsages = usages => {
    if (usages.length === 0) refuse("SyntaxError", "Usages cannot be empty");
};
const commonUsages = (usages, valid) => {
    const common = [];
    for (let i = 0; i < usages.length; i++) {
        if (includes(valid, usages[i])) common[common.length] = usages[i];
    }
    return common;
};

/// How many bits a digest of each hash function has, and how many it takes at a time.
export const hashes = {
    __proto__: null,
    "SHA-1": { size: 160, block: 512 },
    "SHA-256": { size: 256, block: 512 },
    "SHA-384": { size: 384, block: 1024 },
    "SHA-512": { size: 512, block: 1024 },
};
export const hashName = (hash, context) => {
    const name = typeof hash === "string" ? hash : hash?.name;
    if (typeof name !== "string") throw new TypeError(`${context}: hash: Missing`);
    const known = name.toUpperCase();
    if (!(known in hashes)) refuse("NotSupportedError", `${context}: unsupported hash ${name}`);
    return known;
};

const curveOf = ({ name, namedCurve }) => {
    if (typeof namedCurve !== "string") throw new TypeError(`${name}: namedCurve: Missing`);
    if (namedCurve !== "P-256") refuse("NotSupportedError", `${name} supports only the P-256 curve`);
    return namedCurve;
};

const aesLength = length => {
    const bits = Number(length);
    if (bits !== 128 && bits !== 192 && bits !== 256)
        refuse("OperationError", "AES key length must be 128, 192 or 256");
    return bits;
};

/// How many bits a derived key needs.
export const derivedKeyLength = ({ name, length, hash }) => {
    if (name === "AES-CTR" || name === "AES-GCM") return aesLength(length);
    if (name !== "HMAC") refuse("NotSupportedError", `deriveKey can't produce ${name} keys`);
    return length === undefined ? hashes[hashName(hash, "HMAC")].block : Number(length);
};

// --- Generating

const generateHmac = (algorithm, extractable, usages) => {
    const hash = hashName(algorithm.hash, "HMAC");
    const length = algorithm.length === undefined ? hashes[hash].block : Number(algorithm.length);
    if (!(length > 0 && length % 8 === 0)) refuse("OperationError", "HMAC key length must be a positive multiple of 8");
    needUsages(usages);
    const described = { name: "HMAC", hash: freeze({ name: hash }), length };
    return makeKey("secret", described, randomSecret(length / 8), extractable, usages);
};

const generateAes = ({ name, length }, extractable, usages) => {
    if (length === undefined) throw new TypeError(`${name}: length: Missing`);
    const bits = aesLength(length);
    needUsages(usages);
    return makeKey("secret", { name, length: bits }, randomSecret(bits / 8), extractable, usages);
};

const publicOperations = {
    __proto__: null, Ed25519: "ed25519-public", X25519: "x25519-public", ECDSA: "p256-public", ECDH: "p256-public",
};
const publicBytes = (name, privateBytes) => primitive(publicOperations[name], privateBytes);

/// Private bytes and the public ones that belong to them.
const generateBytes = name => {
    for (;;) {
        const bytes = randomSecret(32);
        try {
            return { privateBytes: bytes, publicBytes: publicBytes(name, bytes) };
        } catch (error) {
            if (error.message !== "Invalid P-256 private key") throw error;  // one random number in 2^32 is no key
        }
    }
};

const generatePair = (algorithm, extractable, usages) => {
    const { name } = algorithm;
    const described = isElliptic(name) ? { name, namedCurve: curveOf(algorithm) } : { name };
    const valid = pairUsages[name];
    checkUsages(usages, valid.private, valid.public);
    const privateUsages = commonUsages(usages, valid.private);
    needUsages(privateUsages);
    const bytes = generateBytes(name);
    return {
        publicKey: makeKey("public", described, bytes.publicBytes, true, commonUsages(usages, valid.public)),
        privateKey: makeKey("private", described, bytes.privateBytes, extractable, privateUsages),
    };
};

export const generateKey = (algorithm, extractable, usages) => {
    const valid = secretUsages[algorithm.name];
    if (!valid) return generatePair(algorithm, extractable, usages);
    checkUsages(usages, valid);
    return (algorithm.name === "HMAC" ? generateHmac : generateAes)(algorithm, extractable, usages);
};

// --- Importing. The source is a JWK, or the bytes of the other formats.

const readMember = (jwk, field) => {
    const text = jwk[field];
    if (typeof text !== "string") refuse("DataError", `JWK member "${field}" is missing`);
    return fromBase64Url(text) ?? refuse("DataError", `JWK member "${field}" is not base64url`);
};

const importSecret = (format, source, algorithm, extractable, usages) => {
    const { name } = algorithm;
    if (format !== "raw" && format !== "jwk")
        refuse("NotSupportedError", `${name} keys can only be imported as "raw" or "jwk"`);
    if (format === "jwk" && source.kty !== "oct") refuse("DataError", 'JWK "kty" must be "oct"');
    const bytes = format === "jwk" ? readMember(source, "k") : source;
    const bits = countBytes(bytes) * 8;
    checkUsages(usages, secretUsages[name]);
    if (name !== "HMAC") {
        if (bits !== 128 && bits !== 192 && bits !== 256) refuse("DataError", "AES keys must be 128, 192 or 256 bits");
        return makeKey("secret", { name, length: bits }, bytes, extractable, usages);
    }
    const hash = freeze({ name: hashName(algorithm.hash, "HMAC") });
    if (bits === 0) refuse("DataError", "HMAC key cannot be empty");
    const length = algorithm.length === undefined ? bits : Number(algorithm.length);
    if (!(length > bits - 8 && length <= bits)) refuse("DataError", "HMAC length doesn't match the key data");
    return makeKey("secret", { name, hash, length }, bytes, extractable, usages);
};

/// RFC 8410: what stands in front of the 32 bytes of a key.
const keyTypes = { __proto__: null, Ed25519: 0x70, X25519: 0x6E };
const pkcs8Start = name => secretOf(
    0x30, 0x2E, 0x02, 0x01, 0x00, 0x30, 0x05, 0x06, 0x03, 0x2B, 0x65, keyTypes[name], 0x04, 0x22, 0x04, 0x20);
const spkiStart = name => secretOf(0x30, 0x2A, 0x30, 0x05, 0x06, 0x03, 0x2B, 0x65, keyTypes[name], 0x03, 0x21, 0x00);

const withoutStart = (start, document, what) => {
    const size = countBytes(start);
    if (countBytes(document) !== size + 32 || !sameBytes(partOfSecret(document, 0, size), start))
        refuse("DataError", `Invalid ${what}`);
    return partOfSecret(document, size, size + 32);
};

const readEdwards = {
    __proto__: null,
    raw(name, bytes) {
        if (countBytes(bytes) !== 32) refuse("DataError", `${name} public keys are 32 bytes`);
        return { type: "public", bytes };
    },
    spki: (name, document) =>
        ({ type: "public", bytes: withoutStart(spkiStart(name), document, `${name} SubjectPublicKeyInfo`) }),
    pkcs8: (name, document) =>
        ({ type: "private", bytes: withoutStart(pkcs8Start(name), document, `${name} PKCS #8 key`) }),
    jwk(name, jwk) {
        if (jwk.kty !== "OKP" || jwk.crv !== name) refuse("DataError", `JWK must have kty "OKP" and crv "${name}"`);
        const isPrivate = jwk.d !== undefined;
        const bytes = readMember(jwk, isPrivate ? "d" : "x");
        if (countBytes(bytes) !== 32) refuse("DataError", `${name} keys are 32 bytes`);
        if (isPrivate && jwk.x !== undefined && !sameBytes(readMember(jwk, "x"), publicBytes(name, bytes)))
            refuse("DataError", 'JWK "x" doesn\'t match "d"');
        return { type: isPrivate ? "private" : "public", bytes };
    },
};

/// Runs a primitive that reads a P-256 key. Its errors are DataErrors.
const readPrimitive = (operation, bytes) => {
    try {
        return runPrimitive(operation, bytes);
    } catch (error) {
        return refuse("DataError", error.message);
    }
};
const readElliptic = {
    __proto__: null,
    raw: (name, bytes) => ({ type: "public", bytes: readPrimitive("p256-normalize-public", bytes) }),
    spki: (name, document) => ({ type: "public", bytes: readPrimitive("p256-spki-decode", document) }),
    pkcs8: (name, document) => ({ type: "private", bytes: readPrimitive("p256-pkcs8-decode", document) }),
    jwk(name, jwk) {
        if (jwk.kty !== "EC" || jwk.crv !== "P-256") refuse("DataError", 'JWK must have kty "EC" and crv "P-256"');
        const x = readMember(jwk, "x"), y = readMember(jwk, "y");
        if (countBytes(x) !== 32 || countBytes(y) !== 32) refuse("DataError", "JWK x and y must be 32 bytes");
        const point = readPrimitive("p256-normalize-public", secretOf(4, x, y));
        if (jwk.d === undefined) return { type: "public", bytes: point };
        const bytes = readMember(jwk, "d");
        if (!sameBytes(readPrimitive("p256-public", bytes), point))
            refuse("DataError", 'JWK "x" and "y" don\'t match "d"');
        return { type: "private", bytes };
    },
};

export const importKey = (format, source, algorithm, extractable, usages) => {
    const { name } = algorithm;
    if (name in secretUsages) return importSecret(format, source, algorithm, extractable, usages);
    const described = isElliptic(name) ? { name, namedCurve: curveOf(algorithm) } : { name };
    const { type, bytes } = (isElliptic(name) ? readElliptic : readEdwards)[format](name, source);
    checkUsages(usages, pairUsages[name][type]);
    if (type === "private") needUsages(usages);
    return makeKey(type, described, bytes, extractable || (isElliptic(name) && type === "public"), usages);
};

// --- Exporting: an ArrayBuffer or a JWK

const exportSecret = (format, { algorithm, bytes }, common) => {
    const { name } = algorithm;
    if (format === "raw") return secretOf(bytes);
    if (format !== "jwk") refuse("NotSupportedError", `${name} keys can only be exported as "raw" or "jwk"`);
    const alg = name === "HMAC" ? `HS${algorithm.hash.name.slice(4)}` : `A${algorithm.length}${name.slice(4)}`;
    return { kty: "oct", k: toBase64Url(bytes), alg, ...common };
};

const exportEdwards = (format, { type, algorithm: { name }, bytes }, common) => {
    const isPrivate = type === "private";
    if (format === "jwk") {
        const x = toBase64Url(isPrivate ? publicBytes(name, bytes) : bytes);
        return { kty: "OKP", crv: name, x, ...isPrivate && { d: toBase64Url(bytes) }, ...common };
    }
    if (isPrivate && format === "pkcs8") return secretOf(pkcs8Start(name), bytes);
    if (!isPrivate && format === "raw") return secretOf(bytes);
    if (!isPrivate && format === "spki") return secretOf(spkiStart(name), bytes);
    return refuse("NotSupportedError", `${name} ${type} keys can't be exported as "${format}"`);
};

const exportElliptic = (format, { type, algorithm: { name, namedCurve }, bytes }, common) => {
    const isPrivate = type === "private";
    if (format === "jwk") {
        const point = isPrivate ? publicBytes(name, bytes) : bytes;
        const x = toBase64Url(partOfSecret(point, 1, 33)), y = toBase64Url(partOfSecret(point, 33, 65));
        return { kty: "EC", crv: namedCurve, x, y, ...isPrivate && { d: toBase64Url(bytes) }, ...common };
    }
    if (isPrivate && format === "pkcs8") return primitive("p256-pkcs8-encode", bytes);
    if (!isPrivate && format === "raw") return secretOf(bytes);
    if (!isPrivate && format === "spki") return primitive("p256-spki-encode", bytes);
    return refuse("NotSupportedError", `${name} ${type} keys can't be exported as "${format}"`);
};

export const exportKey = (format, key) => {
    if (!key.extractable) refuse("InvalidAccessError", "The key is not extractable");
    const { name } = key.algorithm;
    const write = name in secretUsages ? exportSecret : isElliptic(name) ? exportElliptic : exportEdwards;
    return write(format, key, { ext: true, key_ops: commonUsages(key.usages, key.usages) });
};
