// crypto.subtle: keys of all kinds, what operations give, and how they refuse.
import { check } from "../fixtures/check.js";

const { subtle } = crypto;
const bytes = text => new TextEncoder().encode(text);
const fromHex = digits => Uint8Array.from(digits.match(/../g) ?? [], pair => parseInt(pair, 16));
const show = value => {
    if (value instanceof ArrayBuffer) return Array.from(new Uint8Array(value), byte => byte.toString(16).padStart(2, "0")).join("");
    return typeof value === "object" ? JSON.stringify(value) : String(value);
};
/// Rows of what is done and what comes out; failures as "Name: message".
const checkAll = async rows => {
    for (const [action, wanted] of rows) {
        await check(() => action().then(show), wanted, String(action).replace(/\s+/g, " "));
    }
};

// --- Secret keys

const hmacKey = await subtle.importKey("raw", bytes("Jefe"), { name: "HMAC", hash: "sha-256" }, true, ["verify", "sign", "sign"]);
const message = bytes("what do ya want for nothing?");
const tag = await subtle.sign("HMAC", hmacKey, message);
const hmac = (algorithm, usages = ["sign"]) => subtle.generateKey({ name: "HMAC", hash: "SHA-256", ...algorithm }, true, usages);
const lengthOf = async key => (await key).algorithm.length;
await checkAll([
    [async () => tag, "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"],
    [() => subtle.verify("HMAC", hmacKey, tag, message), "true"],
    [() => subtle.verify("HMAC", hmacKey, tag, bytes("what")), "false"],
    [() => subtle.exportKey("jwk", hmacKey),
        '{"kty":"oct","k":"SmVmZQ","alg":"HS256","ext":true,"key_ops":["verify","sign","sign"]}'],
    [() => subtle.exportKey("spki", hmacKey), 'NotSupportedError: HMAC keys can only be exported as "raw" or "jwk"'],
    [async () => (await hmac({ hash: "sha-512" })).algorithm, '{"name":"HMAC","hash":{"name":"SHA-512"},"length":1024}'],
    [() => hmac({ hash: "SHA-3" }), "NotSupportedError: HMAC: unsupported hash SHA-3"],
    [() => hmac({ hash: undefined }), "TypeError: HMAC: hash: Missing"],
    [() => hmac({ length: 12 }), "OperationError: HMAC key length must be a positive multiple of 8"],
    [() => hmac({}, []), "SyntaxError: Usages cannot be empty"],
    [() => hmac({}, ["sign", "encrypt"]), "SyntaxError: Unsupported key usage: encrypt"],
    [() => lengthOf(subtle.importKey("raw", new Uint8Array(5), { name: "HMAC", hash: "SHA-1", length: 33 }, true, [])), "33"],
    [() => subtle.importKey("raw", new Uint8Array(5), { name: "HMAC", hash: "SHA-1", length: 32 }, true, []),
        "DataError: HMAC length doesn't match the key data"],
    [() => subtle.importKey("raw", new Uint8Array(0), { name: "HMAC", hash: "SHA-1" }, true, []),
        "DataError: HMAC key cannot be empty"],
    [() => subtle.importKey("raw", new Uint8Array(5), { name: "HMAC", hash: "SHA-1" }, true, ["encrypt"]),
        "SyntaxError: Unsupported key usage: encrypt"],
    [() => subtle.importKey("jwk", { kty: "oct", k: "abcde" }, { name: "HMAC", hash: "SHA-1" }, true, []),
        'DataError: JWK member "k" is not base64url'],
    [() => subtle.importKey("jwk", { kty: "oct" }, { name: "HMAC", hash: "SHA-1" }, true, []),
        'DataError: JWK member "k" is missing'],
    [() => subtle.importKey("jwk", { kty: "EC" }, { name: "HMAC", hash: "SHA-1" }, true, []),
        'DataError: JWK "kty" must be "oct"'],
]);

// --- AES

const aesKey = (name, length = 128, usages = ["encrypt", "decrypt"]) => subtle.generateKey({ name, length }, true, usages);
const gcmKey = await aesKey("AES-GCM"), ctrKey = await aesKey("AES-CTR", 256);
const iv = crypto.getRandomValues(new Uint8Array(12)), additionalData = bytes("for everybody");
const gcm = { name: "AES-GCM", iv, additionalData };
const encrypted = await subtle.encrypt(gcm, gcmKey, message);
const ctr = { name: "AES-CTR", counter: new Uint8Array(16), length: 64 };
const text = async decrypted => new TextDecoder().decode(await decrypted);
await checkAll([
    [() => text(subtle.decrypt(gcm, gcmKey, encrypted)), "what do ya want for nothing?"],
    [() => subtle.decrypt({ ...gcm, additionalData: bytes("for nobody") }, gcmKey, encrypted),
        "OperationError: AES-GCM decryption failed"],
    [() => subtle.decrypt(gcm, gcmKey, new Uint8Array(15)), "OperationError: The data is shorter than the AES-GCM tag"],
    [() => subtle.encrypt({ name: "AES-GCM" }, gcmKey, message), "TypeError: AES-GCM: iv: Missing"],
    [() => subtle.encrypt({ ...gcm, iv: new Uint8Array(16) }, gcmKey, message), "NotSupportedError: AES-GCM needs a 96 bit iv"],
    [() => subtle.encrypt({ ...gcm, tagLength: 96 }, gcmKey, message),
        "NotSupportedError: AES-GCM supports only a 128 bit tag"],
    [() => subtle.encrypt({ ...gcm, tagLength: 100 }, gcmKey, message), "OperationError: AES-GCM tagLength is not valid"],
    [async () => subtle.encrypt(gcm, await aesKey("AES-GCM", 192), message),
        "NotSupportedError: AES-GCM supports 128 and 256 bit keys"],
    [() => aesKey("AES-GCM", 100), "OperationError: AES key length must be 128, 192 or 256"],
    [async () => text(subtle.decrypt(ctr, ctrKey, await subtle.encrypt(ctr, ctrKey, message))), "what do ya want for nothing?"],
    [() => subtle.encrypt({ ...ctr, length: 129 }, ctrKey, message),
        "OperationError: AES-CTR length must be between 1 and 128"],
    [() => subtle.encrypt({ ...ctr, length: undefined }, ctrKey, message),
        "OperationError: AES-CTR length must be between 1 and 128"],
    [() => subtle.encrypt({ ...ctr, counter: iv }, ctrKey, message), "OperationError: AES-CTR counter must be 16 bytes"],
    [() => subtle.encrypt({ ...ctr, length: 1 }, ctrKey, new Uint8Array(33)),
        "Error: AES-CTR data is too long for the counter length"],
    [() => subtle.encrypt(ctr, gcmKey, message), "InvalidAccessError: The key is for AES-GCM, not AES-CTR"],
    [async () => subtle.encrypt(gcm, await aesKey("AES-GCM", 128, ["decrypt"]), message),
        "InvalidAccessError: The key does not allow encrypt"],
    [async () => (await subtle.exportKey("jwk", ctrKey)).alg, "A256CTR"],
]);

// --- Pairs

const ed25519 = {  // RFC 8037, appendix A; RFC 8410, 10.3
    kty: "OKP", crv: "Ed25519", d: "nWGxne_9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A", x: "11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo",
};
const edPrivate = await subtle.importKey("jwk", ed25519, "Ed25519", true, ["sign"]);
const edDocument = Uint8Array.from(atob("MC4CAQAwBQYDK2VwBCIEINTuctv5E1hK1bbY8fdp+K06/nwoy/HU++CXqI9EdVhC"), letter => letter.charCodeAt());
const spkiText = async key => btoa(String.fromCharCode(...new Uint8Array(await subtle.exportKey("spki", await key))));
const publicOf = async (key, algorithm) => {
    const { d, key_ops, ...jwk } = await subtle.exportKey("jwk", await key);
    return subtle.importKey("jwk", jwk, algorithm, true, ["verify"]);
};
const ecdsa = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" }, ecdh = { name: "ECDH", namedCurve: "P-256" };
const ec = await subtle.generateKey(ecdsa, false, ["sign", "verify"]);
const ecSignature = await subtle.sign(ecdsa, ec.privateKey, message);
const compressed = fromHex("0360fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6");
await checkAll([
    [() => subtle.sign("Ed25519", edPrivate, bytes("eyJhbGciOiJFZERTQSJ9.RXhhbXBsZSBvZiBFZDI1NTE5IHNpZ25pbmc")),
        "860c98d2297f3060a33f42739672d61b53cf3adefed3d3c672f320dc021b411e9d59b8628dc351e248b88b29468e0e41855b0fb7d83bb15be902bfccb8cd0a02"],
    [() => spkiText(publicOf(subtle.importKey("pkcs8", edDocument, "Ed25519", true, ["sign"]), "Ed25519")),
        "MCowBQYDK2VwAyEAGb9ECWmEzf6FQbrBZ9w7lshQhqowtrbLDFw4rXAxZuE="],
    [() => subtle.importKey("pkcs8", edDocument, "X25519", true, ["deriveBits"]), "DataError: Invalid X25519 PKCS #8 key"],
    [() => subtle.importKey("spki", new Uint8Array(43), "Ed25519", true, []),
        "DataError: Invalid Ed25519 SubjectPublicKeyInfo"],
    [() => subtle.importKey("jwk", { ...ed25519, x: "A".repeat(43) }, "Ed25519", true, ["sign"]),
        'DataError: JWK "x" doesn\'t match "d"'],
    [() => subtle.importKey("jwk", ed25519, "Ed25519", true, []), "SyntaxError: Usages cannot be empty"],
    [() => subtle.exportKey("spki", edPrivate), 'NotSupportedError: Ed25519 private keys can\'t be exported as "spki"'],
    [() => subtle.verify("Ed25519", edPrivate, tag, message), "InvalidAccessError: The key does not allow verify"],
    // By RFC 8032 alone, this signature would hold for any data.
    [async () => {
        const one = new Uint8Array(32).fill(1, 0, 1), signature = new Uint8Array(64).fill(1, 0, 1);
        return subtle.verify("Ed25519", await subtle.importKey("raw", one, "Ed25519", true, ["verify"]), signature, message);
    }, "false"],

    [() => subtle.verify(ecdsa, ec.publicKey, ecSignature, message), "true"],
    [() => subtle.verify({ ...ecdsa, hash: "SHA-384" }, ec.publicKey, ecSignature, message), "false"],
    [() => subtle.verify(ecdsa, ec.publicKey, ecSignature.slice(1), message), "false"],
    [() => subtle.sign("ECDSA", ec.privateKey, message), "TypeError: ECDSA: hash: Missing"],
    [() => subtle.exportKey("jwk", ec.privateKey), "InvalidAccessError: The key is not extractable"],
    [async () => ec.privateKey.usages.concat(ec.publicKey.usages, ec.publicKey.extractable), '["sign","verify",true]'],
    [async () => ec.privateKey.algorithm === ec.publicKey.algorithm, "true"],
    [() => subtle.generateKey(ecdsa, false, ["verify"]), "SyntaxError: Usages cannot be empty"],
    [() => subtle.generateKey("ECDSA", false, ["sign"]), "TypeError: ECDSA: namedCurve: Missing"],
    [() => subtle.generateKey({ name: "ECDH", namedCurve: "P-384" }, false, ["sign"]),
        "NotSupportedError: ECDH supports only the P-256 curve"],
    [async () => subtle.exportKey("raw", await subtle.importKey("raw", compressed, ecdsa, false, ["verify"])),
        "0460fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb67903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299"],
    [() => subtle.importKey("raw", new Uint8Array(10), ecdsa, true, []), "DataError: Invalid P-256 public key"],
    [() => subtle.importKey("pkcs8", edDocument, ecdsa, true, ["sign"]), "DataError: Invalid P-256 PKCS #8 key"],
    [() => subtle.importKey("jwk", { kty: "EC", crv: "P-256", x: "AA", y: "AA" }, ecdsa, true, []),
        "DataError: JWK x and y must be 32 bytes"],
    [async () => subtle.importKey(
        "jwk", { ...await subtle.exportKey("jwk", ec.publicKey), d: `${"A".repeat(42)}E` }, ecdsa, true, ["sign"]),
        'DataError: JWK "x" and "y" don\'t match "d"'],
]);

// --- Derivation

const derive = ["deriveBits", "deriveKey"];
const password = await subtle.importKey("raw", bytes("password"), "PBKDF2", false, derive);
const onlyKeys = await subtle.importKey("raw", bytes("password"), "PBKDF2", false, ["deriveKey"]);
const pbkdf2 = { name: "PBKDF2", hash: "SHA-1", salt: bytes("salt"), iterations: 2 };
const secret = await subtle.importKey("raw", new Uint8Array(22).fill(11), "HKDF", false, derive);
const hkdf = { name: "HKDF", hash: "sha-256", salt: fromHex("000102030405060708090a0b0c"), info: fromHex("f0f1f2f3f4f5f6f7f8f9") };
const [one, other] = [await subtle.generateKey("X25519", false, derive), await subtle.generateKey("X25519", false, derive)];
const [left, right] = [await subtle.generateKey(ecdh, false, derive), await subtle.generateKey(ecdh, false, derive)];
const shared = (own, peer, length = null) =>
    subtle.deriveBits({ name: own.privateKey.algorithm.name, public: peer.publicKey }, own.privateKey, length).then(show);
const zeroKey = await subtle.importKey("raw", new Uint8Array(32), "X25519", true, []);
await checkAll([
    [() => subtle.deriveBits(pbkdf2, password, 160), "ea6c014dc72d6f8ccd1ed92ace1d41f0d8de8957"],
    [() => subtle.deriveBits(pbkdf2, password, 12), "OperationError: PBKDF2: length must be a multiple of 8"],
    [() => subtle.deriveBits(pbkdf2, password, null), "OperationError: PBKDF2: length must be a nonzero multiple of 8"],
    [() => subtle.deriveBits(pbkdf2, password, 8200),
        "Error: PBKDF2 iterations must be >= 1 and length must be 1..=1024 bytes"],
    [() => subtle.deriveBits({ ...pbkdf2, iterations: "1000" }, password, 8),
        "TypeError: PBKDF2: iterations: must be a positive integer"],
    [() => subtle.deriveBits({ ...pbkdf2, hash: "sha-1" }, password, 8),
        "Error: PBKDF2 hash must be SHA-1, SHA-256, SHA-384 or SHA-512"],
    [() => subtle.deriveBits({ ...pbkdf2, salt: "salt" }, password, 8),
        "TypeError: PBKDF2: salt is not of type BufferSource (ArrayBuffer or ArrayBufferView)"],
    [() => subtle.deriveBits(pbkdf2, onlyKeys, 8), "InvalidAccessError: The key does not allow deriveBits"],
    [() => subtle.deriveBits(pbkdf2, onlyKeys, 8, "deriveKey"), "InvalidAccessError: The key does not allow deriveBits"],
    [async () => subtle.exportKey("raw", await subtle.deriveKey(pbkdf2, onlyKeys, { name: "AES-GCM", length: 128 }, true, ["encrypt"])),
        "ea6c014dc72d6f8ccd1ed92ace1d41f0"],
    [() => subtle.deriveKey(pbkdf2, onlyKeys, { name: "AES-CBC", length: 128 }, true, ["encrypt"]),
        "NotSupportedError: deriveKey can't produce AES-CBC keys"],
    [() => lengthOf(subtle.deriveKey(hkdf, secret, { name: "HMAC", hash: "SHA-384" }, true, ["sign"])), "1024"],
    [() => subtle.deriveBits(hkdf, secret, 336),
        "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865"],
    [async () => (await subtle.deriveBits(hkdf, secret, 65280)).byteLength, "8160"],
    [() => subtle.deriveBits(hkdf, secret, 65288), "OperationError: HKDF: length is too long"],
    [async () => (await subtle.deriveBits({ ...hkdf, info: new Uint8Array(40000) }, secret, 64)).byteLength, "8"],
    [async () => show(await subtle.deriveBits({ ...hkdf, salt: bytes("") }, secret, 64)) ===
        show(await subtle.deriveBits({ ...hkdf, salt: new Uint8Array(32) }, secret, 64)), "true"],
    [async () => await shared(one, other) === await shared(other, one), "true"],
    [async () => await shared(left, right) === await shared(right, left), "true"],
    [async () => (parseInt((await shared(one, other)).slice(0, 4), 16) & 0xFFF0) === parseInt(await shared(one, other, 12), 16),
        "true"],
    [() => shared(one, other, 264), "OperationError: X25519 can derive at most 256 bits"],
    [() => shared(one, { publicKey: zeroKey }), "OperationError: X25519 shared secret is all zeroes"],
    [() => shared(one, left), "InvalidAccessError: X25519: public must be an X25519 public key"],
    [() => shared(one, { publicKey: other.privateKey }), "InvalidAccessError: X25519: public must be an X25519 public key"],
    [() => shared(one, {}), "TypeError: X25519: public: Missing"],
    [() => subtle.importKey("raw", bytes("x"), "PBKDF2", true, derive), "SyntaxError: PBKDF2 keys must not be extractable"],
    [() => subtle.importKey("pkcs8", bytes("x"), "HKDF", false, derive),
        'NotSupportedError: HKDF keys can only be imported in "raw" format'],
    [() => subtle.exportKey("raw", password), "Error: Invalid key object"],
]);

// --- Arguments, and algorithms that are not there

const { digest } = subtle;
await checkAll([
    [() => digest({ name: "SHA-1" }, fromHex("00616263").subarray(1)), "a9993e364706816aba3e25717850c26c9cd0d89d"],
    [() => digest("SHA-256"),
        "TypeError: Failed to execute 'digest' on 'SubtleCrypto': 2 arguments required, but only 1 present"],
    [() => digest(5, message),
        "TypeError: Failed to execute 'digest' on 'SubtleCrypto': Argument 1 is not a valid value for this union type"],
    [() => digest({}, message), "TypeError: Algorithm: name: Missing or not a string"],
    [() => digest("sha-256", message), "Error: Invalid algorithm"],
    [() => digest("HMAC", message), "Error: Unsupported digest algorithm"],
    [() => digest("SHA-256", new DataView(new ArrayBuffer(1))), "Error: Failed to extract data"],
    [() => subtle.sign("HMAC", {}, message),
        "TypeError: Failed to execute 'sign' on 'SubtleCrypto': Argument 2 is not of type CryptoKey"],
    [() => subtle.importKey("jwk", 5, "HMAC", true, []),
        "TypeError: Failed to execute 'importKey' on 'SubtleCrypto': Argument 2 is not an object"],
    [() => subtle.importKey("pem", message, "HMAC", true, []),
        "TypeError: Failed to execute 'importKey' on 'SubtleCrypto': The provided value 'pem' is not a valid enum value of type KeyFormat"],
    [() => subtle.importKey("raw", message, "RSA-PSS", true, []), "Error: Unsupported algorithm"],
    [async () => Object.keys(await subtle.generateKey({ name: "AES-CBC", length: 128 }, true, ["encrypt"])),
        '["algorithm","extractable","keyId","type","usages"]'],
    [() => subtle.generateKey("RSA-PSS", true, ["sign"]), "NotSupportedError: generateKey doesn't support RSA-PSS"],
    [() => subtle.generateKey("HKDF", true, ["sign"]), "Error: Key derivation algorithms cannot generate keys"],
    [() => subtle.sign("RSA-PSS", hmacKey, message), "NotSupportedError: sign doesn't support RSA-PSS"],
    [() => subtle.verify("RSA-PSS", hmacKey, tag, message), "false"],
    [() => subtle.encrypt("AES-CBC", gcmKey, message), "Error: Invalid algorithm parameter"],
    [() => subtle.wrapKey("raw", hmacKey, gcmKey, gcm), "Error: wrapKey not yet implemented"],
]);
