// In stress mode every 5003 instructions.
// What the sites of hot functions remember must agree with a walk that remembers nothing, while objects of all kinds gain,
// lose and change properties, are frozen, and get other prototypes.

let seed = 7;
const random = count => (seed = seed * 48271 % 2147483647) % count;
const pick = list => list[random(list.length)];

const keys = ["a", "b", "a_longer_name"], shared = [Object, Array, Function, String].map(type => type.prototype).concat(globalThis);
const site = (parameters, body) => new Function(...parameters, body);
const sites = new Map(keys.map(key => [key, {
    get: site(["o"], `return o.${key}`),
    has: site(["o"], `return "${key}" in o`),
    call: site(["o"], `return o.${key}()`),
    put: site(["o", "value"], `"use strict"; o.${key} = value`),
    global: site([], `return typeof ${key} === "undefined" ? undefined : ${key}`),
    inherited: site([], `return { read() { return super.${key} } }`)(),
    make: site(["value"], `"use strict"; this.first = value; this.${key} = value`),
    literal: site(["value"], `return { first: value, ${key}: value }`),
}]));

/// Puts a private field on any object. `fields` holds the same values.
class Hidden extends function (object) { return object; } {
    #value = 0;
    static has(object) { return #value in object; }
    static read(object) { return object.#value; }
    static write(object, value) { object.#value = value; }
}
const fields = new WeakMap;

let objects, target, proxy;
let step = 0, told = "", asked, written;
function same(found, wanted, what) {
    if (!Object.is(found, wanted)) throw new Error(`step ${step}, after ${told}: ${what} is ${String(found)}, not ${String(wanted)}`);
}

function find(object, key) {
    for (; object !== null; object = Object.getPrototypeOf(object)) {
        const own = Object.getOwnPropertyDescriptor(object, key);
        if (own) return own;
    }
}
/// Whether a prototype would close a circle, also one through the proxy, which objects allow.
function isAbove(object, start) {
    const plain = object => object === proxy ? target : object;
    for (; start !== null; start = Object.getPrototypeOf(start)) if (plain(start) === plain(object)) return true;
    return false;
}
function read(base, key, start = Object(base)) {
    const found = find(start, key);
    return found?.get ? Reflect.apply(found.get, base, []) : found?.value;
}
/// What for-in visits, as ECMA-262 tells it.
function* enumerate(object) {
    const visited = new Set;
    for (; object !== null; object = Object.getPrototypeOf(object)) {
        for (const key of Object.getOwnPropertyNames(object)) {
            if (!visited.has(key) && Object.getOwnPropertyDescriptor(object, key).enumerable) yield key;
            visited.add(key);
        }
    }
}
function accessor() {
    const id = ++step;
    return {
        get: random(5) ? function () { "use strict"; return this === asked ? id : "asked with another this"; } : undefined,
        set: random(3) ? function (value) { "use strict"; written = asked === null || this === asked ? value : "written with another this"; } : undefined,
    };
}
/// What `object.key = value` must do: "refused", "set" or "stored".
function outcome(object, key) {
    const found = find(object, key);
    if (found && !("value" in found)) return found.set ? "set" : "refused";
    if (found && !found.writable) return "refused";
    return Object.hasOwn(object, key) || Object.isExtensible(object) ? "stored" : "refused";
}
function checkWrite(object, key, value, write) {
    const wanted = outcome(object, key);
    asked = object, written = undefined;
    let done = "refused";
    try {
        const made = write(object, value);
        done = written === undefined ? "stored" : "set";
    } catch (error) {
        if (!(error instanceof TypeError)) throw error;
    }
    same(done, wanted, `writing ${key}`);
    if (done === "set") same(written, value, `what the setter of ${key} got`);
    if (done === "stored") same(Object.getOwnPropertyDescriptor(object, key)?.value, value, `the written ${key}`);
}

function change(object, key) {
    const common = shared.includes(object), what = random(18);
    told = `change ${what} of ${key}`;
    if (what < 6) {
        checkWrite(object, key, random(2) ? ++step : () => step, sites.get(key).put);
    } else if (what < 8) {
        same(Reflect.deleteProperty(object, key), Object.getOwnPropertyDescriptor(object, key)?.configurable ?? true, "a delete");
    } else if (what < 10) {
        const descriptor = { value: random(2) ? ++step : () => key, writable: !!random(3), enumerable: !!random(2), configurable: common || !!random(4) };
        Reflect.defineProperty(object, key, descriptor);
    } else if (what < 12) {
        Reflect.defineProperty(object, key, { ...accessor(), configurable: common || !!random(4) });
    } else if (what > 15) {
        if (object === proxy) return;
        if (!fields.has(object)) new Hidden(object);
        Hidden.write(object, ++step);
        fields.set(object, step);
    } else if (common) {
        return;
    } else if (what < 15) {
        const dictionary = { [key]: 2 };  // with so many keys, its shape is its own already
        for (let i = 0; i < 70; ++i) dictionary[`many ${i}`] = i;
        const prototype = random(4) ? pick(objects) : pick([null, dictionary]);
        if (isAbove(object, prototype)) return;
        if (prototype) checkWrite(prototype, key, () => 1, sites.get(key).put);
        Reflect.setPrototypeOf(object, prototype);
        check(object, key);
        if (prototype) checkWrite(prototype, key, () => 2, sites.get(key).put);
    } else if (random(3)) {
        for (let i = 0; i < 70; ++i) Reflect.defineProperty(object, `many ${i}`, { value: i, configurable: true });
    } else {
        (ArrayBuffer.isView(object) ? Object.preventExtensions : pick([Object.preventExtensions, Object.seal, Object.freeze]))(object);
    }
}

function check(base, key) {
    const { get, has, call } = sites.get(key);
    asked = base;
    const wanted = read(base, key);
    same(get(base), wanted, `${typeof base}.${key}`);
    if (typeof wanted === "function") same(call(base), wanted(), `${typeof base}.${key}()`);
    if (Object(base) !== base) return;
    same(has(base), find(base, key) !== undefined, `"${key}" in ${typeof base}`);
    same(Hidden.has(base), fields.has(base), "a private field");
    if (fields.has(base)) same(Hidden.read(base), fields.get(base), "a private field");
}

for (let round = 0; round < 200; ++round) {
    target = {}, proxy = new Proxy(target, {});
    objects = [target, Object.create(target), Object.create(null), [1, 2], function () {}, class {}, new Error("x"), new Map, /x/,
        new Uint8Array(2), new String("ab"), proxy, (function () { return arguments; })(), function* () {}(), ...shared];
    const bases = [...objects, "text", 5, 0.1, true, Symbol("s"), 7n];
    for (const turn of Array(40).keys()) {
        const object = pick(objects), key = pick(keys);
        change(object, key);
        for (const base of bases) check(base, key);
        const visited = [], loop = pick(objects);
        for (const key in loop) visited.push(key);
        same(visited.join(), [...enumerate(loop)].join(), "for-in");
        const { global, inherited, make, literal } = sites.get(key);
        asked = globalThis;
        same(global(), read(globalThis, key), `the global ${key}`);
        if (turn % 8 === 0) Object.setPrototypeOf(inherited, pick(objects));
        asked = inherited;
        same(inherited.read(), read(inherited, key, Object.getPrototypeOf(inherited)), `super.${key}`);
        if (turn % 8 === 1) make.prototype = pick(objects);
        const made = Object.create(make.prototype);
        checkWrite(made, key, turn, (_, value) => {
            asked = null;  // not known yet
            const object = new make(value);
            if (Object.hasOwn(object, key)) made[key] = object[key];
        });
        same(Object.keys(literal(turn)).join(), `first,${key}`, "an object literal");
    }
    for (const object of shared) for (const key of keys) delete object[key];
}
