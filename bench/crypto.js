// What crypto takes: microseconds for each call, the fastest of some rounds. Under node too: node bench/crypto.js
const short = new Uint8Array(16), long = new Uint8Array(1 << 20);

async function time(name, calls, call) {
    let fastest = Infinity;
    for (let round = 0; round < 10; round++) {
        const start = performance.now();
        for (let i = 0; i < calls; i++) await call();
        fastest = Math.min(fastest, (performance.now() - start) * 1000 / calls);
    }
    console.log(name.padEnd(26), fastest.toFixed(2).padStart(9), "µs");
}

async function main() {
    const { subtle } = crypto;
    const hmac = await subtle.generateKey({ name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
    const aes = await subtle.generateKey({ name: "AES-GCM", length: 256 }, false, ["encrypt"]);
    const ecdsa = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" };
    const { publicKey, privateKey } = await subtle.generateKey(ecdsa, false, ["sign", "verify"]);
    const signature = await subtle.sign(ecdsa, privateKey, short);
    const gcm = { name: "AES-GCM", iv: new Uint8Array(12) };

    await time("digest, 16 bytes", 5000, () => subtle.digest("SHA-256", short));
    await time("digest, 1 MiB", 10, () => subtle.digest("SHA-256", long));
    await time("HMAC, 16 bytes", 5000, () => subtle.sign("HMAC", hmac, short));
    await time("HMAC, 1 MiB", 10, () => subtle.sign("HMAC", hmac, long));
    await time("AES-256-GCM, 16 bytes", 5000, () => subtle.encrypt(gcm, aes, short));
    await time("AES-256-GCM, 1 MiB", 10, () => subtle.encrypt(gcm, aes, long));
    await time("ECDSA on P-256, sign", 200, () => subtle.sign(ecdsa, privateKey, short));
    await time("ECDSA on P-256, verify", 200, () => subtle.verify(ecdsa, publicKey, signature, short));
    await time("getRandomValues, 16 bytes", 20000, () => crypto.getRandomValues(short));
    await time("randomUUID", 20000, () => crypto.randomUUID());
}
main();
