// In stress mode every 997 instructions.
// Prints every object that a new realm has: kind, prototype, own keys in order. "key(1)" is a method of that name and
// length, "get key" an accessor with a function of that name, "key = other" what another name says, too. Attributes
// (writable, enumerable, configurable) are told where they aren't the usual ones: WC for data, C for accessors.

const prototypeOf = Object.getPrototypeOf;
const shown = key => typeof key === "symbol" ? `[${key.description}]` : key;
const pathOf = (object, key) =>
    object === globalThis ? shown(key) : names.get(object) + (typeof key === "symbol" ? "" : ".") + shown(key);

function attributesOf({writable, enumerable, configurable}) {
    return (writable ? "W" : "-") + (enumerable ? "E" : "-") + (configurable ? "C" : "-");
}
function isConstructor(value) {
    try {
        Reflect.construct(Object, [], value);
        return true;
    } catch {
        return false;
    }
}
/// Whether a function has the usual length and name, and nothing else.
function isPlain(value) {
    const {length, name, ...more} = Object.getOwnPropertyDescriptors(value);
    return attributesOf(length) === "--C" && attributesOf(name) === "--C" && !Reflect.ownKeys(more).length &&
        prototypeOf(value) === Function.prototype && !isConstructor(value) && Object.isExtensible(value);
}
function kindOf(object) {
    if (typeof object === "function") return isConstructor(object) ? "constructor" : "function";
    if (Array.isArray(object)) return "array";
    for (const type of [Boolean, Number, String]) {
        try {
            return `${type.name} object of ${JSON.stringify(type.prototype.valueOf.call(object))}`;
        } catch {}
    }
    return "object";
}
function ownKeys(object) {
    const keys = Reflect.ownKeys(object);
    return object === globalThis ? keys.slice(0, keys.indexOf("Temporal") + 1) : keys;  // the host's own follow
}

/// The objects, each with the path where it was met first; functions only where they stand under their own name.
const names = new Map();
function meet(value, path) {
    if (Object(value) !== value || names.has(value)) return;
    names.set(value, path);
    for (const key of ownKeys(value)) {
        const inner = Object.getOwnPropertyDescriptor(value, key).value;
        if (typeof inner !== "function" || inner.name === shown(key) || !isPlain(inner)) meet(inner, pathOf(value, key));
    }
}
const iteratorPrototype = value => prototypeOf(value[Symbol.iterator]());
meet(globalThis, "globalThis");
meet(Object.getOwnPropertyDescriptor(Function.prototype, "caller").get, "ThrowTypeError");
meet(prototypeOf(Int8Array), "TypedArray");
meet(prototypeOf(function* () {}).constructor, "GeneratorFunction");
meet(prototypeOf(async function () {}).constructor, "AsyncFunction");
meet(prototypeOf(async function* () {}).constructor, "AsyncGeneratorFunction");
meet(prototypeOf(prototypeOf(async function* () {}.prototype)), "AsyncIteratorPrototype");
meet(iteratorPrototype([]), "ArrayIteratorPrototype");
meet(iteratorPrototype(""), "StringIteratorPrototype");
meet(iteratorPrototype(new Map), "MapIteratorPrototype");
meet(iteratorPrototype(new Set), "SetIteratorPrototype");
meet(prototypeOf("".matchAll(/a/g)), "RegExpStringIteratorPrototype");

function describe(object, key) {
    const {value, get, set, ...rest} = Object.getOwnPropertyDescriptor(object, key);
    const name = shown(key), attributes = attributesOf(rest), path = pathOf(object, key);
    const told = name + (attributes === (get || set ? "--C" : "W-C") ? "" : " " + attributes);
    if (get || set) {
        const usual = (code, word, length) => !code || isPlain(code) && code.name === `${word} ${name}` && code.length === length;
        return usual(get, "get", 0) && usual(set, "set", 1) ? `get ${set ? "set " : ""}${told}` :
            `${told} = get ${names.get(get)} set ${names.get(set)}`;
    }
    if (Object(value) === value) {
        if (names.get(value) !== path) return `${told} = ${names.get(value)}`;
        return typeof value === "function" && isPlain(value) ? told.replace(name, `${name}(${value.length})`) : told;
    }
    return `${told} = ${typeof value === "string" ? JSON.stringify(value) : String(value)}`;
}

const sections = new Map();
for (const [object, name] of names) {
    if (typeof object === "function" && isPlain(object)) continue;
    const extensible = Object.isExtensible(object) ? "" : ", not extensible";
    let text = `${name}: ${kindOf(object)}${extensible}, inherits ${names.get(prototypeOf(object)) ?? null}\n`, line = "   ";
    for (const key of ownKeys(object)) {
        const word = " " + describe(object, key) + ",";
        if (line.length + word.length > 120) text += line + "\n", line = "   ";
        line += word;
    }
    sections.set(name, text + line.slice(0, -1));
}
for (const name of [...sections.keys()].sort()) print(sections.get(name));
