// What another realm makes is its own for ever, whoever looks at it.

const other = $262.createRealm().global;

function same(found, wanted, what) {
    if (!Object.is(found, wanted)) throw new Error(`${what}: ${String(found)}, not ${String(wanted)}`);
}

const made = {
    Array: ["[]", "new Array(3)", "[1].map(x => x)", "'a b'.split(' ')", "/a/.exec('a')", "JSON.parse('[1]')", "Reflect.ownKeys({})", "Object.keys({ a: 1 })"],
    Object: ["{}", "Object.getOwnPropertyDescriptor({ a: 1 }, 'a')", "function () { return arguments; }()"],
    Function: ["function () {}", "() => 1", "class {}", "Function('')", "function f() {}.bind(null)", "Object.getOwnPropertyDescriptor(Map.prototype, 'size').get"],
    TypeError: ["function () { try { null.x; } catch (error) { return error; } }()", "function () { try { new Map(1); } catch (error) { return error; } }()"],
    Number: ["Object(1)", "function () { return this; }.call(1)"],
    Map: ["new Map"], Date: ["new Date"], RegExp: ["/x/", "RegExp('x')"], Uint8Array: ["new Uint8Array(2)"], ArrayBuffer: ["new ArrayBuffer(2)", "new Int8Array(2).buffer"],
    Promise: ["Promise.resolve(1)", "async function () {}()"],
};
for (const [type, texts] of Object.entries(made))
    for (const text of texts) same(Object.getPrototypeOf(other.eval(`(${text})`)), other[type].prototype, text);

same(Object.getPrototypeOf(other.Array.of(1)), other.Array.prototype, "a method called from here");
same(Object.getPrototypeOf(Reflect.construct(Map, [], other.Map)), other.Map.prototype, "new.target of another realm");
try {
    other.Object.defineProperty(1);
} catch (error) {
    same(Object.getPrototypeOf(error), other.TypeError.prototype, "an error of a builtin");
}
for (const key of Reflect.ownKeys(other)) {
    const value = globalThis[key];
    if (Object(value) === value && value === other[key]) throw new Error(`${String(key)} is shared`);
}
