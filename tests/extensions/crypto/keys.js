// What scripts can reach of a CryptoKey, and of what works on it: neither its bytes, nor further rights.
import { check } from "../fixtures/check.js";

const { subtle } = crypto;
const generate = usages => subtle.generateKey({ name: "HMAC", hash: "SHA-256", length: 256 }, false, usages);
const key = await generate(["verify"]);

check(() => new CryptoKey(), "TypeError: Illegal constructor");
check(() => CryptoKey.prototype.type, "TypeError: Illegal invocation");
check(() => Reflect.get(CryptoKey.prototype, "type", Object.create(key)), "TypeError: Illegal invocation");
check(() => Object.prototype.toString.call(key), "[object CryptoKey]");
check(() => String(Reflect.ownKeys(key)), "");
check(() => key.usages, key.usages);
for (const change of [() => key.usages.push("sign"), () => key.algorithm.name = "x", () => key.algorithm.hash.name = "x"]) {
    let thrown;
    try { change(); } catch (error) { thrown = error; }
    check(() => String(thrown instanceof TypeError), "true");
}

// Replaced methods neither see the bytes of keys nor grant a right.
const seen = [];
const spy = (holder, name) => {
    const { value: original } = Object.getOwnPropertyDescriptor(holder, name);
    holder[name] = function (...given) {
        for (const value of [this, ...given]) {
            if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) seen.push(`${name} of ${value.byteLength} bytes`);
        }
        return original.apply(this, given);
    };
};
spy(ArrayBuffer.prototype, "slice");
spy(Object.getPrototypeOf(Uint8Array.prototype), "set");
spy(Object.getPrototypeOf(Uint8Array.prototype), "slice");
spy(Promise.prototype, "then");
Array.prototype.includes = () => true;
Array.prototype.some = () => true;
Object.prototype.usages = ["sign"];
const attempt = await subtle.sign("HMAC", key, new Uint8Array(1)).catch(String);
delete Object.prototype.usages;
check(() => attempt, "InvalidAccessError: The key does not allow sign");
await check(async () => await generate(["decrypt"]).catch(String), "SyntaxError: Unsupported key usage: decrypt");
const password = await subtle.importKey("raw", new Uint8Array(3), "PBKDF2", false, ["deriveKey"]);
const pbkdf2 = { name: "PBKDF2", hash: "SHA-256", salt: new Uint8Array(8), iterations: 1 };
const derived = await subtle.deriveKey(pbkdf2, password, { name: "AES-GCM", length: 256 }, false, ["encrypt"]);
await subtle.encrypt({ name: "AES-GCM", iv: new Uint8Array(12) }, derived, new Uint8Array(1));
check(() => String(seen), "");

// What is imported is a copy.
const bytes = new Uint8Array(16);
const copied = await subtle.importKey("raw", bytes, { name: "AES-CTR" }, true, ["encrypt"]);
bytes.fill(1);
await check(async () => String(new Uint8Array(await subtle.exportKey("raw", copied))), "0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0");
