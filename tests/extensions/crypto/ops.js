// The crypto operations of the op object.
import { check } from "../fixtures/check.js";

const ops = __quillmere__;
const bytes = text => new TextEncoder().encode(text);
const checkAll = rows => {
    for (const [action, wanted] of rows) check(() => String(action()), wanted, String(action));
};
const throwing = { toString() { throw 1; } };
const shared = new Uint8Array(new SharedArrayBuffer(3));
shared.set(bytes("abc"));

checkAll([
    [() => ops.internal_crypto_getRandomValues().length, "87384"],
    [() => ops.internal_subtle_digest("SHA-1", bytes("abc")), "qZk+NkcGgWq6PiVxeFDCbJzQ2J0="],
    [() => ops.internal_subtle_digest("sha-256", bytes("")), "Error: Invalid algorithm"],
    [() => ops.internal_subtle_digest(throwing, bytes("")), "Error: Invalid algorithm"],
    [() => ops.internal_subtle_digest("SHA-256", new DataView(new ArrayBuffer(1))), "Error: Failed to extract data"],
    [() => ops.internal_subtle_digest("HMAC", bytes("")), "Error: Unsupported digest algorithm"],

    // Keys get the ids 1, 2 and so on.
    [() => ops.internal_subtle_generateKey("AES-KW", true, ["sign"]),
        '{"algorithm":"AesKw { length: 256 }","extractable":true,"keyId":1,"type":"secret","usages":["encrypt","decrypt"]}'],
    [() => ops.internal_subtle_generateKey("RSA-PSS", false, []),
        '{"type":"keypair","algorithm":"RSA-PSS","extractable":false,"modulusLength":2048,"publicExponent":"AQAB"}'],
    [() => ops.internal_subtle_generateKey("HMAC", 0),
        '{"algorithm":"Hmac { hash: \\"SHA-256\\", length: Some(256) }","extractable":false,"keyId":2,"type":"secret","usages":["sign","verify"]}'],
    [() => ops.internal_subtle_importKey("raw", bytes("Jefe"), "HMAC", true),
        '{"algorithm":"imported","extractable":true,"keyId":3,"type":"secret"}'],
    [() => ops.internal_subtle_importKey("jwk", bytes("Jefe"), "HMAC", true), "Error: Unsupported key format"],
    [() => ops.internal_subtle_importKey("raw", bytes("Jefe"), { name: "HMAC" }, true), "Error: Unsupported algorithm"],
    [() => ops.internal_subtle_exportKey("raw", '{"keyId":3,"more":[{}]}'), "SmVmZQ=="],
    [() => ops.internal_subtle_exportKey("jwk", '{"keyId":3}'),
        '{"alg":"HS256","ext":true,"k":"SmVmZQ","kty":"oct","use":"sig"}'],
    [() => ops.internal_subtle_exportKey("jwk", '{"keyId":1}'), "Error: JWK export not supported for this algorithm"],
    [() => ops.internal_subtle_exportKey("spki", '{"keyId":2}'), "Error: Key is not extractable"],
    [() => ops.internal_subtle_exportKey("raw", '{"keyId":0}'), "Error: Key not found"],
    [() => ops.internal_subtle_exportKey("raw", '{"keyId":4}'), "Error: Key not found"],
    [() => ops.internal_subtle_exportKey("raw", '{"keyId":18446744073709551615}'), "Error: Key not found"],
    ...['{"keyId":1.0}', '{"keyId":-1}', '{"keyId":"1"}', "1", "[1]", "{}", { keyId: 1 }].map(handle =>
        [() => ops.internal_subtle_exportKey("raw", handle), "Error: Invalid key object"]),

    [() => ops.internal_subtle_sign("HMAC", '{"keyId":3}', bytes("what do ya want for nothing?")),
        "W9zBRr9gdU5qBCQmCJV1x1oAPwidJzmDnexYuWTsOEM="],
    [() => ops.internal_subtle_verify("HMAC", '{"keyId":3}', Uint8Array.from(atob("W9zBRr9gdU5qBCQmCJV1x1oAPwidJzmDnexYuWTsOEM="),
        letter => letter.charCodeAt()), bytes("what do ya want for nothing?")), "true"],
    // Without a key there is no tag, and none is right.
    [() => ops.internal_subtle_sign("HMAC", "no key", bytes("")), "error_invalid_key"],
    [() => ops.internal_subtle_verify("HMAC", "no key", bytes(""), bytes("")), "false"],
    [() => ops.internal_subtle_sign("AES-GCM", "", bytes("")), "error_algorithm_not_implemented"],
    [() => ops.internal_subtle_sign("HMAC", "", new Float32Array(1)), "error_invalid_data"],
    [() => ops.internal_subtle_sign("RSA", "", bytes("")), "error_unsupported_algorithm"],

    [() => ops.internal_subtle_pbkdf2("SHA-1", btoa("password"), btoa("salt"), 4096, 20), "SwB5AbdlSJq+rUnZJvch0GWkKcE="],
    [() => ops.internal_subtle_pbkdf2("SHA-1", btoa("password"), btoa("salt"), "4096.9", "2e1"),
        "SwB5AbdlSJq+rUnZJvch0GWkKcE="],
    [() => ops.internal_subtle_pbkdf2("SHA-1", "YWI", "", 1, 1), "Error: PBKDF2 password and salt must be base64"],
    ...[[0, 1], [1, 0], [1, 1025], ["x", 1], [1, Infinity], [1]].map(numbers =>
        [() => ops.internal_subtle_pbkdf2("SHA-1", "", "", ...numbers), "Error: PBKDF2 iterations must be >= 1 and length must be 1..=1024 bytes"]),

    [() => ops.internal_subtle_raw("hmac-sign", "SHA-1", btoa("Jefe"), btoa("what do ya want for nothing?")),
        "7/zfauXrL6LSdBbV8YTfnCWafHk="],
    [() => ops.internal_subtle_raw("hmac-verify", "SHA-1", "", "", new Uint8Array(20)), "0"],
    [() => ops.internal_subtle_raw("hmac-sign", "SHA-1", new ArrayBuffer(1)), "Error: key must be base64"],
    [() => ops.internal_subtle_raw("hmac-sign", "SHA-1", throwing, shared), "m0qRjzmNdNPjZ5cKujy+VOTStdk="],
    [() => ops.internal_subtle_raw("AES-CTR"), "Error: Unknown crypto operation: AES-CTR"],
    [() => ops.internal_subtle_raw_bytes("hmac-sign", "SHA-1"),
        "251,219,29,27,24,170,108,8,50,75,125,100,183,31,183,99,112,105,14,29"],
    [() => ops.internal_subtle_raw_bytes("hmac-verify", "SHA-1"), "Error: internal error: op result isn't bytes"],

    [() => ops.internal_subtle_deriveBits(),
        "Error: deriveBits is only implemented for PBKDF2; other algorithms are not yet supported"],
    [() => ops.internal_cryptokey_get_usages(), "encrypt,decrypt"],
    [() => ops.internal_cryptokey_get_extractable(), "true"],
]);

// Encrypted data begins with a nonce of its own.
const { keyId } = JSON.parse(ops.internal_subtle_generateKey("AES-GCM", true)), handle = JSON.stringify({ keyId });
const encrypt = () => ops.internal_subtle_encrypt("AES-GCM", handle, bytes("hello"));
const decrypt = text => ops.internal_subtle_decrypt("AES-GCM", handle, Uint8Array.from(atob(text), letter => letter.charCodeAt()));
const encrypted = encrypt();
check(() => atob(encrypted).length, 5 + 28);
check(() => encrypted === encrypt(), false);
check(() => String(atob(decrypt(encrypted))), "hello");
checkAll([
    [() => decrypt(encrypted.slice(0, -4) + "AAA="), "Error: Decryption failed"],
    [() => decrypt(btoa("x".repeat(27))), "Error: Decryption failed"],
    [() => ops.internal_subtle_encrypt("AES-CBC", handle, bytes("")), "Error: Encryption failed"],
    [() => ops.internal_subtle_encrypt("AES-GCM", "x", bytes("")), "Error: Invalid key parameter"],
    [() => ops.internal_subtle_encrypt({}, handle, bytes("")), "Error: Invalid algorithm parameter"],
]);
