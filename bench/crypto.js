// What crypto takes: microseconds for each call. It runs under node, too.
const { subtle } = crypto;
const short = new Uint8Array(16), long = new Uint8Array(1 << 20);

const hmac = await subtle.generateKey({ name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
const aes = await subtle.generateKey({ name: "AES-GCM", length: 256 }, false, ["encrypt"]);
const ecdsa = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
const pair = await subtle.generateKey(ecdsa, false, ["sign", "verify"]);
const signature = await subtle.sign(ecdsa, pair.privateKey, short);
const gcm = { name: "AES-GCM", iv: new Uint8Array(12) };

const tasks = [
    ["digest, 16 bytes", 50000, () => subtle.digest("SHA-256", short)],
    ["digest, 1 MiB", 100, () => subtle.digest("SHA-256", long)],
    ["HMAC, 16 bytes", 50000, () => subtle.sign("HMAC", hmac, short)],
    ["HMAC, 1 MiB", 100, () => subtle.sign("HMAC", hmac, long)],
    ["AES-256-GCM, 16 bytes", 50000, () => subtle.encrypt(gcm, aes, short)],
    ["AES-256-GCM, 1 MiB", 100, () => subtle.encrypt(gcm, aes, long)],
    ["ECDSA P-256, sign", 2000, () => subtle.sign(ecdsa, pair.privateKey, short)],
    ["ECDSA P-256, verify", 2000, () => subtle.verify(ecdsa, pair.publicKey, signature, short)],
    ["getRandomValues, 16 bytes", 200000, () => crypto.getRandomValues(short)],
    ["randomUUID", 200000, () => crypto.randomUUID()],
];
for (const [name, rounds, task] of tasks) {
    const start = performance.now();
    for (let i = 0; i < rounds; i++) await task();
    console.log(`${name.padEnd(26)} ${((performance.now() - start) * 1000 / rounds).toFixed(2).padStart(9)} µs`);
}
