// structuredClone, and packets between realms.
import { assertEqual } from "../fixtures/check.js";

const assertRefused = (action, message) => {
    try {
        action();
    } catch (error) {
        assertEqual(error instanceof DOMException && `${error.name} ${error.code}`, "DataCloneError 25");
        assertEqual(error.message, message);
        return;
    }
    throw new Error(`nothing thrown: ${message}`);
};
const viaPacket = value => {
    const { json, sharedValues } = __quillmere_structured_serialize(value);
    return __quillmere_structured_deserialize(json, [], sharedValues);
};

for (const clone of [structuredClone, viaPacket]) {
    for (const value of [undefined, null, true, 1.5, -0, NaN, -Infinity, "text \u{1F600}", 12345678901234567890n]) {
        assertEqual(clone(value), value);
        if (value !== undefined && value !== null) assertEqual(clone(Object(value)).valueOf(), value, "wrapper");
    }
    assertEqual(clone(new Date(5)).getTime(), 5);
    assertEqual(clone(new Date(NaN)).getTime(), NaN);

    const shared = { constructor: "data" }, value = { list: [shared, , shared], ["__proto__"]: 1, b: { c: "d" } };
    value.self = value;
    value.map = new Map([[shared, new Set([value])]]);
    const copy = clone(value);
    assertEqual(copy !== value && copy.self === copy, true);
    assertEqual(Object.keys(copy).join(), "list,__proto__,b,self,map");
    assertEqual(Object.getPrototypeOf(copy), Object.prototype);
    assertEqual(copy.list[0] !== shared && copy.list[0] === copy.list[2], true);
    assertEqual(copy.list.length + Object.keys(copy.list).join(), "30,2");
    assertEqual(copy.list[0].constructor, "data");
    assertEqual(copy.map.get(copy.list[0]).has(copy), true);

    const sparse = clone(Object.assign(new Array(4e9), { 3e9: "far", more: 1 }));
    assertEqual(sparse.length + Object.keys(sparse).join() + sparse[3e9], "40000000003000000000far");

    const error = clone(new TypeError("wrong"));
    assertEqual(error instanceof TypeError && Object.hasOwn(error, "name") && error.message, "wrong");
    assertEqual(clone(Object.assign(new Error("x"), { name: "Custom" })).name, "Error");
    assertEqual(clone(new DOMException("gone", "AbortError")).code, 20);

    const bytes = new Uint8Array([1, 2, 3, 4]);
    const views = clone({ part: bytes.subarray(1, 3), data: new DataView(bytes.buffer, 2) });
    assertEqual(views.part.join() + views.data.getUint8(1), "2,34");
    assertEqual(views.part.buffer === views.data.buffer && views.part.buffer !== bytes.buffer, true);
    assertEqual(clone(new BigInt64Array([-1n]))[0], -1n);
}

class Point {}
assertRefused(() => structuredClone(new Point()), "Point objects cannot be cloned");
assertRefused(() => structuredClone([() => 1]), "Function objects cannot be cloned");
assertRefused(() => structuredClone(Symbol()), "Symbol values cannot be cloned");
assertRefused(() => structuredClone(/a/), "RegExp objects are not yet supported for cloning in this runtime");
assertRefused(() => structuredClone({ get a() { throw 1; } }), "Failed to serialize value for cloning");

const buffer = new Uint8Array([7, 8]).buffer;
assertRefused(() => structuredClone(1, { transfer: [buffer, buffer] }), "Invalid or duplicate transferable");
assertRefused(() => structuredClone(1, { transfer: [{}] }), "Invalid or duplicate transferable");
assertRefused(() => structuredClone(() => 1, { transfer: [buffer] }), "Function objects cannot be cloned");
assertEqual(buffer.byteLength, 2, "a failed transfer takes nothing");
const moved = structuredClone({ buffer }, { transfer: [buffer] }).buffer;
assertEqual(buffer.detached && new Uint8Array(moved).join(), "7,8");
assertRefused(() => structuredClone(1, { transfer: [buffer] }), "Cannot transfer a detached ArrayBuffer");

const memory = new SharedArrayBuffer(1), other = structuredClone(memory);
new Uint8Array(other)[0] = 9;
assertEqual(other !== memory && new Uint8Array(memory)[0], 9);

assertEqual(__quillmere_structured_serialize({ a: -0, b: undefined }).json,
    '{"root":{"type":"Object","id":0,"properties":{"a":{"type":"number","value":"-0"},"b":{"type":"primitive"}}},' +
    '"transferList":0,"transfers":[]}');
for (const prototype of [Object.prototype, Array.prototype]) prototype.toJSON = () => "changed";
Object.freeze(Object.prototype);
assertEqual(viaPacket([{ toString: [1] }])[0].toString.join(), "1", "prototypes play no part");

assertEqual(__quillmere_structured_deserialize(""), undefined);
assertRefused(() => __quillmere_structured_deserialize('{"root":{"type":"reference","id":3}}'),
    "Invalid reference in serialized data");
