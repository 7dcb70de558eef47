// structuredClone, and packets between realms.
import { check } from "../fixtures/check.js";

const assertRefused = (action, message) => {
    try {
        action();
    } catch (error) {
        check(() => error instanceof DOMException && `${error.name} ${error.code}`, "DataCloneError 25");
        check(() => error.message, message);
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
        check(() => clone(value), value);
        if (value !== undefined && value !== null) check(() => clone(Object(value)).valueOf(), value);
    }
    check(() => clone(new Date(5)).getTime(), 5);
    check(() => clone(new Date(NaN)).getTime(), NaN);

    const shared = { constructor: "data" }, value = { list: [shared, , shared], ["__proto__"]: 1, b: { c: "d" } };
    value.self = value;
    value.map = new Map([[shared, new Set([value])]]);
    const copy = clone(value);
    check(() => copy !== value && copy.self === copy, true);
    check(() => Object.keys(copy).join(), "list,__proto__,b,self,map");
    check(() => Object.getPrototypeOf(copy), Object.prototype);
    check(() => copy.list[0] !== shared && copy.list[0] === copy.list[2], true);
    check(() => copy.list.length + Object.keys(copy.list).join(), "30,2");
    check(() => clone([Object.assign([1], { length: 3 }), "behind"])[1], "behind");
    check(() => copy.list[0].constructor, "data");
    check(() => copy.map.get(copy.list[0]).has(copy), true);

    const sparse = clone(Object.assign(new Array(4e9), { 3e9: "far", more: 1 }));
    check(() => sparse.length + Object.keys(sparse).join() + sparse[3e9], "40000000003000000000far");

    const error = clone(new TypeError("wrong"));
    check(() => error instanceof TypeError && Object.hasOwn(error, "name") && error.message, "wrong");
    check(() => clone(Object.assign(new Error("x"), { name: "Custom" })).name, "Error");
    check(() => clone(new DOMException("gone", "AbortError")).code, 20);

    const bytes = new Uint8Array([1, 2, 3, 4]);
    const views = clone({ part: bytes.subarray(1, 3), data: new DataView(bytes.buffer, 2) });
    check(() => views.part.join() + views.data.getUint8(1), "2,34");
    check(() => views.part.buffer === views.data.buffer && views.part.buffer !== bytes.buffer, true);
    check(() => clone(new BigInt64Array([-1n]))[0], -1n);
}

check(() => structuredClone({ get a() { delete this.b; return 1; }, b: 2 }), { a: 1 });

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
check(() => buffer.byteLength, 2);
const moved = structuredClone({ buffer }, { transfer: [buffer] }).buffer;
check(() => buffer.detached && new Uint8Array(moved).join(), "7,8");
assertRefused(() => structuredClone(1, { transfer: [buffer] }), "Cannot transfer a detached ArrayBuffer");

// No object gets through uncopied: a worker would write to this side's memory.
{
    const hidden = new ArrayBuffer(1);
    const list = new Proxy([], { get: (array, key) => key === "length" ? hidden : array[key] });
    for (const [value, key] of [
        [Object.assign(new Error(), { stack: hidden }), "stack"], [list, 0],
        [Object.defineProperty(new DOMException(), "name", { value: hidden }), "name"],
        [[Object.defineProperty(new ArrayBuffer(1), "byteLength", { value: hidden }), new Error()], 0],
    ]) check(() => structuredClone(value)[key] === hidden, false, key);
}

const memory = new SharedArrayBuffer(1), other = structuredClone(memory);
new Uint8Array(other)[0] = 9;
check(() => other !== memory && new Uint8Array(memory)[0], 9);

check(() => __quillmere_structured_serialize({ a: -0, b: undefined }).json, '{"root":{"type":"Object","id":0,"properties":{"a":{"type":"number","value":"-0"},"b":{"type":"primitive"}}},' +
    '"transferList":0,"transfers":[]}');
for (const prototype of [Object.prototype, Array.prototype]) prototype.toJSON = () => "changed";
for (const { prototype } of [Object, Error]) Object.freeze(prototype);
check(() => viaPacket([{ toString: [1] }])[0].toString.join(), "1");

check(() => __quillmere_structured_deserialize(""), undefined);
assertRefused(() => __quillmere_structured_deserialize('{"root":{"type":"reference","id":3}}'),
    "Invalid reference in serialized data");
