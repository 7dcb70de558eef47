// crypto.getRandomValues() and crypto.randomUUID()
import { check } from "../fixtures/check.js";

for (const Type of [Int8Array, Uint8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array, BigInt64Array,
    BigUint64Array]) {
    const array = new Type(65536 / Type.BYTES_PER_ELEMENT);
    check(() => crypto.getRandomValues(array), array);
    const bytes = new Uint8Array(array.buffer);
    check(() => new Set(bytes).size, 256, Type.name);
    const refusal = "QuotaExceededError: getRandomValues takes arrays of integers, up to 65536 bytes";
    check(() => crypto.getRandomValues(new Type(array.length + 1)), refusal);
}
check(() => crypto.getRandomValues(new Uint8Array()).length, 0);
const refusal = "TypeMismatchError: getRandomValues takes arrays of integers, up to 65536 bytes";
for (const value of [new Float32Array(4), new Float64Array(4), new DataView(new ArrayBuffer(4)), new ArrayBuffer(4), [1, 2], 5, {}])
    check(() => crypto.getRandomValues(value), refusal);

const uuid = crypto.randomUUID();
check(() => /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/.test(uuid), true, uuid);
