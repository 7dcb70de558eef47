// crypto: random values, and crypto.subtle with its operations. They work on the state of keys (keys.js).

import { apply, define, defineProperty, failed, List, parseJSON, requireArguments, resolved, upon } from "quillmere:internal/kit";
import { webidl } from "quillmere:internal/webidl";
import {
    allows, checkUsages, CryptoKey, derivedKeyLength, exportKey, generateKey, hashes, hashName, importKey, isKeyAlgorithm,
    keyOf, makeKey, primitive, refuse, requireUsage,
} from "quillmere:internal/crypto/keys";

export { CryptoKey };

const {
    countBytes, deriveKeyBytes, derivePassword, digestData, fillIntegers, fromBase64Url, leadingBits, randomUUID, sameBytes,
    secretOf,
} = import.meta.native;
const { internal_subtle_generateKey } = import.meta.native.ops;
const { BufferSource, boolean, object, "unsigned long": unsignedLong } = webidl.converters;

// --- Parameters of algorithms

/// A text is the name. The members of an object are read once.
const normalize = algorithm => {
    if (typeof algorithm === "string") return { __proto__: null, name: algorithm };
    const members = { __proto__: null, ...algorithm };
    if (typeof members.name !== "string" || members.name === "")
        throw new TypeError("Algorithm: name: Missing or not a string");
    return members;
};

const bufferOf = (parameters, member) => {
    const buffer = parameters[member];
    if (buffer === undefined) throw new TypeError(`${parameters.name}: ${member}: Missing`);
    return BufferSource(buffer, parameters.name, member);
};

const unsupported = (operation, name) => refuse("NotSupportedError", `${operation} doesn't support ${name}`);

// --- Encryption

const aesCtr = (parameters, key, data, usage) => {
    requireUsage(key, usage, "AES-CTR");
    const counter = bufferOf(parameters, "counter"), length = Number(parameters.length);
    if (countBytes(counter) !== 16) refuse("OperationError", "AES-CTR counter must be 16 bytes");
    if (!(length >= 1 && length <= 128 && length % 1 === 0))
        refuse("OperationError", "AES-CTR length must be between 1 and 128");
    return primitive("aes-ctr", key.bytes, counter, data, `${length}`);
};

const aesGcm = (parameters, key, data, usage) => {
    requireUsage(key, usage, "AES-GCM");
    const iv = bufferOf(parameters, "iv");
    const tagLength = parameters.tagLength === undefined ? 128 : Number(parameters.tagLength);
    if (tagLength !== 128) {
        const isValid = tagLength === 32 || tagLength === 64 || (tagLength >= 96 && tagLength < 128 && tagLength % 8 === 0);
        if (!isValid) refuse("OperationError", "AES-GCM tagLength is not valid");
        refuse("NotSupportedError", "AES-GCM supports only a 128 bit tag");
    }
    const additionalData = parameters.additionalData === undefined ? undefined : bufferOf(parameters, "additionalData");
    if (usage === "decrypt" && countBytes(data) < 16)
        refuse("OperationError", "The data is shorter than the AES-GCM tag");
    return primitive(usage === "encrypt" ? "aes-gcm-encrypt" : "aes-gcm-decrypt", key.bytes, iv, data, additionalData);
};

const encryption = usage => (algorithm, key, data) => {
    const parameters = normalize(algorithm);
    if (parameters.name === "AES-CTR") return aesCtr(parameters, key, data, usage);
    if (parameters.name === "AES-GCM") return aesGcm(parameters, key, data, usage);
    throw new Error("Invalid algorithm parameter");
};

// --- Signatures. Only private keys can allow to sign, only public ones to verify (keys.js).

const sign = (algorithm, key, data) => {
    const parameters = normalize(algorithm), { name } = parameters;
    if (name !== "HMAC" && name !== "Ed25519" && name !== "ECDSA") unsupported("sign", name);
    requireUsage(key, "sign", name);
    if (name === "HMAC") return primitive("hmac-sign", key.algorithm.hash.name, key.bytes, data);
    if (name === "Ed25519") return primitive("ed25519-sign", key.bytes, data);
    return primitive("ecdsa-p256-sign", hashName(parameters.hash, "ECDSA"), key.bytes, data);
};

const verify = (algorithm, key, signature, data) => {
    const parameters = normalize(algorithm), { name } = parameters;
    if (name !== "HMAC" && name !== "Ed25519" && name !== "ECDSA") return false;
    requireUsage(key, "verify", name);
    if (name === "HMAC") return primitive("hmac-verify", key.algorithm.hash.name, key.bytes, data, signature);
    if (name === "Ed25519") return primitive("ed25519-verify", key.bytes, data, signature);
    return primitive("ecdsa-p256-verify", hashName(parameters.hash, "ECDSA"), key.bytes, data, signature);
};

// --- Derivation of bytes. `right`: what the key has to allow.

const zeroSecret = fromBase64Url("AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA");  // 32 bytes

/// ECDH and X25519. A length of null means the whole secret.
const deriveShared = (parameters, key, length, right) => {
    const { name } = parameters;
    requireUsage(key, right, name);
    const peer = keyOf(parameters.public);
    if (!peer) throw new TypeError(`${name}: public: Missing`);
    if (peer.algorithm.name !== name || peer.type !== "public")
        refuse("InvalidAccessError", `${name}: public must be an ${name} public key`);
    const secret = primitive(name === "ECDH" ? "ecdh-p256-derive" : "x25519-derive", key.bytes, peer.bytes);
    if (name === "X25519" && sameBytes(secret, zeroSecret))
        refuse("OperationError", "X25519 shared secret is all zeroes");
    if (length === null) return secret;
    if (length > 256) refuse("OperationError", `${name} can derive at most 256 bits`);
    return leadingBits(secret, length);
};

const requireBaseKey = (key, right, name, message) => {
    if (key.algorithm.name !== name) refuse("InvalidAccessError", message);
    if (!allows(key, right)) refuse("InvalidAccessError", `The key does not allow ${right}`);
};

const deriveHkdf = (parameters, key, length, right) => {
    requireBaseKey(key, right, "HKDF", "deriveBits with HKDF requires an HKDF key");
    const hash = hashName(parameters.hash, "HKDF");
    const salt = bufferOf(parameters, "salt"), info = bufferOf(parameters, "info");
    if (!length || length % 8 !== 0) refuse("OperationError", "HKDF: length must be a nonzero multiple of 8");
    if (length > 255 * hashes[hash].size) refuse("OperationError", "HKDF: length is too long");
    return deriveKeyBytes(hash, key.bytes, salt, info, length / 8);
};

/// A promise: other threads do the work.
const derivePbkdf2 = (parameters, key, length, right) => {
    requireBaseKey(key, right, "PBKDF2", "deriveBits with PBKDF2 requires a PBKDF2 key");
    const salt = bufferOf(parameters, "salt"), { iterations, hash } = parameters;
    if (typeof iterations !== "number" || iterations < 1)
        throw new TypeError("PBKDF2: iterations: must be a positive integer");
    if (!length) refuse("OperationError", "PBKDF2: length must be a nonzero multiple of 8");
    if (length % 8 !== 0) refuse("OperationError", "PBKDF2: length must be a multiple of 8");
    const name = typeof hash === "string" ? hash : hash?.name;
    if (name === undefined) throw new TypeError("PBKDF2: hash: Missing");
    return derivePassword(name, key.bytes, salt, iterations, length / 8);
};

const derivations = { __proto__: null, ECDH: deriveShared, X25519: deriveShared, HKDF: deriveHkdf, PBKDF2: derivePbkdf2 };

const deriveBits = (algorithm, key, length) => {
    const parameters = normalize(algorithm), derive = derivations[parameters.name];
    if (!derive) throw new Error("deriveBits is only implemented for PBKDF2; other algorithms are not yet supported");
    return derive(parameters, key, length, "deriveBits");
};

const deriveKey = (algorithm, key, derivedKeyType, extractable, usages) => {
    const parameters = normalize(algorithm), type = normalize(derivedKeyType), { name } = parameters;
    const derive = derivations[name] ?? unsupported("deriveKey", name);
    if (!allows(key, "deriveKey")) refuse("InvalidAccessError", "The key does not allow deriveKey");
    const bits = derive(parameters, key, unsignedLong(derivedKeyLength(type)), "deriveKey");
    const make = bytes => importKey("raw", bytes, type, extractable, usages);
    return name === "PBKDF2" ? upon(bits, make) : make(bits);
};

// --- Keys

const generateAnyKey = (algorithm, extractable, usages) => {
    const parameters = normalize(algorithm), { name } = parameters;
    if (isKeyAlgorithm(name)) return generateKey(parameters, extractable, usages);
    switch (name) {
        case "RSA-PSS": case "RSA-OAEP": case "RSASSA-PKCS1-v1_5": case "Ed448": case "X448":
            return unsupported("generateKey", name);
        default:
            return parseJSON(internal_subtle_generateKey(name, extractable));
    }
};

const importAnyKey = (format, keyData, algorithm, extractable, usages) => {
    const parameters = normalize(algorithm), { name } = parameters;
    const source = format === "jwk" ? keyData : secretOf(keyData);
    if (isKeyAlgorithm(name)) return importKey(format, source, parameters, extractable, usages);
    if (name !== "PBKDF2" && name !== "HKDF") throw new Error("Unsupported algorithm");
    if (format !== "raw") refuse("NotSupportedError", `${name} keys can only be imported in "raw" format`);
    if (extractable) refuse("SyntaxError", `${name} keys must not be extractable`);
    checkUsages(usages, ["deriveBits", "deriveKey"]);
    return makeKey("secret", { name }, source, false, usages);
};

const exportAnyKey = (format, key) => {
    if (!isKeyAlgorithm(key.algorithm.name)) throw new Error("Invalid key object");
    return exportKey(format, key);
};

// --- crypto.subtle

const toUsages = webidl.createSequenceConverter(webidl.createEnumConverter(
    "KeyUsage", ["encrypt", "decrypt", "sign", "verify", "deriveKey", "deriveBits", "wrapKey", "unwrapKey"]));
const toFormat = webidl.createEnumConverter("KeyFormat", ["raw", "pkcs8", "spki", "jwk"]);
const toAlgorithm = webidl.createUnionConverter([
    { test: value => typeof value === "string" || (typeof value === "object" && value !== null), convert: value => value },
]);
/// Operations get the state of a key, not the CryptoKey.
const toKey = (value, prefix, label) => {
    const state = keyOf(value);
    if (!state) throw webidl.makeException(TypeError, "is not of type CryptoKey", prefix, label);
    return state;
};
const toKeyData = (value, prefix, label, before) => (before[0] === "jwk" ? object : BufferSource)(value, prefix, label);
const toLength = (value, prefix, label) =>
    value === undefined || value === null ? null : unsignedLong(value, prefix, label);

const notYet = (name, ...algorithms) => {
    for (const algorithm of algorithms) normalize(algorithm);
    throw new Error(`${name} not yet implemented`);
};

/// Name, how many arguments are required, how each is converted, and what then happens to them.
const operations = [
    ["digest", 2, [toAlgorithm, BufferSource], (algorithm, data) => digestData(normalize(algorithm).name, data)],
    ["generateKey", 3, [toAlgorithm, boolean, toUsages], generateAnyKey],
    ["importKey", 5, [toFormat, toKeyData, toAlgorithm, boolean, toUsages], importAnyKey],
    ["exportKey", 2, [toFormat, toKey], exportAnyKey],
    ["encrypt", 3, [toAlgorithm, toKey, BufferSource], encryption("encrypt")],
    ["decrypt", 3, [toAlgorithm, toKey, BufferSource], encryption("decrypt")],
    ["sign", 3, [toAlgorithm, toKey, BufferSource], sign],
    ["verify", 4, [toAlgorithm, toKey, BufferSource, BufferSource], verify],
    ["deriveKey", 5, [toAlgorithm, toKey, toAlgorithm, boolean, toUsages], deriveKey],
    ["deriveBits", 2, [toAlgorithm, toKey, toLength], deriveBits],
    ["wrapKey", 4, [toFormat, toKey, toKey, toAlgorithm], (format, key, wrappingKey, algorithm) => notYet("wrapKey", algorithm)],
    ["unwrapKey", 7, [toFormat, BufferSource, toKey, toAlgorithm, toAlgorithm, boolean, toUsages],
        (format, wrappedKey, key, algorithm, keyAlgorithm) => notYet("unwrapKey", algorithm, keyAlgorithm)],
];

/// A method of crypto.subtle. Whatever goes wrong rejects its promise.
const makeMethod = (name, required, converters, run) => {
    const prefix = `Failed to execute '${name}' on 'SubtleCrypto'`;
    const labels = List.from(converters).map((_, index) => `Argument ${index + 1}`);
    const { [name]: method } = {
        [name](...given) {
            try {
                requireArguments(given.length, required, prefix);
                const values = new List();  // never more than there are converters
                for (let i = 0; i < converters.length; i++)
                    values[i] = converters[i](given[i], prefix, labels[i], values);
                return resolved(apply(run, undefined, values));
            } catch (error) {
                return failed(error);
            }
        },
    };
    defineProperty(method, "length", { __proto__: null, value: converters.length });
    return method;
};

const subtle = {};
for (const [name, ...parts] of operations) define(subtle, name, makeMethod(name, ...parts), true);

export const crypto = {
    subtle,
    /// Fills an array of integers with random numbers, and gives it back.
    getRandomValues(array) {
        if (array === undefined || array === null) throw new TypeError("getRandomValues needs an array of integers");
        const refusal = fillIntegers(array);
        if (refusal) refuse(refusal, "getRandomValues takes arrays of integers, up to 65536 bytes");
        return array;
    },
    randomUUID: () => randomUUID(),
};
