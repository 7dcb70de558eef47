// In stress mode every 5003 instructions.
// What proxies must not say about their targets, and how they are told off.

function messageOf(action) {
    try {
        action();
    } catch (error) {
        return `${error.name}: ${error.message}`;
    }
    return "nothing was thrown";
}
function same(found, wanted, what) {
    if (!Object.is(found, wanted)) throw new Error(`${what}: ${found}, not ${wanted}`);
}

const fixed = Object.defineProperty({ free: 1 }, "fixed", { value: 1 });
const writable = Object.defineProperty({}, "fixed", { value: 1, writable: true });
const mute = Object.defineProperty({}, "fixed", { set: undefined, get: undefined });
const closed = Object.preventExtensions({ own: 1 });
const prototype = {};

const operations = {
    getPrototypeOf: (proxy) => Object.getPrototypeOf(proxy),
    setPrototypeOf: (proxy) => Object.setPrototypeOf(proxy, prototype),
    isExtensible: (proxy) => Object.isExtensible(proxy),
    preventExtensions: (proxy) => Reflect.preventExtensions(proxy),
    getOwnPropertyDescriptor: (proxy, key) => Object.getOwnPropertyDescriptor(proxy, key),
    defineProperty: (proxy, key, descriptor) => Reflect.defineProperty(proxy, key, descriptor),
    has: (proxy, key) => key in proxy,
    get: (proxy, key) => proxy[key],
    set: (proxy, key) => Reflect.set(proxy, key, 2),
    deleteProperty: (proxy, key) => Reflect.deleteProperty(proxy, key),
    ownKeys: (proxy) => Reflect.ownKeys(proxy),
};

// [trap, target, its answer, message, key, descriptor]
const refused = [
    ["getPrototypeOf", {}, undefined, "Handler prototype must be an object or null"],
    ["getPrototypeOf", closed, null, "handlerProto and targetProto are not the same value"],
    ["setPrototypeOf", closed, true, "'setPrototypeOf' on proxy: trap returned truish for setting a new prototype on the non-extensible proxy target"],
    ["isExtensible", {}, false, "proxy must report same extensiblitity as target"],
    ["preventExtensions", {}, true, "proxy can't report an extensible object as non-extensible"],
    ["getOwnPropertyDescriptor", {}, 1, "proxy [[GetOwnProperty]] must return an object or undefined", "x"],
    ["getOwnPropertyDescriptor", fixed, undefined, "proxy can't report a non-configurable own property 'fixed' as non-existent.", "fixed"],
    ["getOwnPropertyDescriptor", closed, undefined, "proxy can't report a extensibleTarget own property 'own' as non-existent.", "own"],
    ["getOwnPropertyDescriptor", fixed, { value: 2, configurable: true }, "valid", "fixed"],
    ["getOwnPropertyDescriptor", {}, { value: 2 }, "proxy can't report a non-existent property 'x' as non-configurable", "x"],
    ["getOwnPropertyDescriptor", writable, { value: 1 }, "proxy can't report existing writable property 'fixed' as non-writable", "fixed"],
    ["defineProperty", closed, true, "proxy can't define a new property 'x' on a non-extensible object", "x", { value: 1 }],
    ["defineProperty", {}, true, "proxy can't define a non-existent 'x' property as non-configurable", "x", { configurable: false }],
    ["defineProperty", fixed, true, "proxy can't define an incompatible property descriptor ('fixed', proxy can't report an existing non-configurable property as configurable)", "fixed", { configurable: true }],
    ["defineProperty", fixed, true, "proxy can't define an incompatible property descriptor ('free', proxy can't define an existing configurable property as non-configurable)", "free", { configurable: false }],
    ["defineProperty", writable, true, "proxy can't define an incompatible property descriptor ('fixed', proxy can't define an existing non-configurable writable property as non-writable)", "fixed", { writable: false }],
    ["has", fixed, false, "proxy can't report a non-configurable own property 'fixed' as non-existent", "fixed"],
    ["has", closed, false, "proxy can't report an extensible object as non-extensible", "own"],
    ["get", fixed, 2, "Invalid Proxy [[Get]] method", "fixed"],
    ["get", mute, 2, "Invalid Proxy [[Get]] method", "fixed"],
    ["set", fixed, true, "Invalid Proxy [[Set]] method", "fixed"],
    ["set", mute, true, "Invalid Proxy [[Set]] method", "fixed"],
    ["deleteProperty", fixed, true, "property 'fixed' is non-configurable and can't be deleted", "fixed"],
    ["deleteProperty", closed, true, "proxy can't delete property 'own' on a non-extensible object", "own"],
    ["ownKeys", {}, 1, "Not an object"],
    ["ownKeys", {}, [1], "proxy [[OwnPropertyKeys]] must return an array with only string and symbol elements"],
    ["ownKeys", {}, ["a", "01", "a"], "proxy [[OwnPropertyKeys]] can't report property 'a' more than once"],
    ["ownKeys", fixed, ["free"], "proxy can't skip a non-configurable property 'fixed'"],
    ["ownKeys", closed, [], "proxy can't report an existing own property 'own' as non-existent on a non-extensible object"],
    ["ownKeys", closed, ["own", "more"], "trap returned extra keys but proxy target is non-extensible"],
];
for (const [trap, target, answer, message, key, descriptor] of refused) {
    const proxy = new Proxy(target, { [trap]: () => answer });
    same(messageOf(() => operations[trap](proxy, key, descriptor)), `TypeError: ${message}`, trap);
}

// Every trap gets the handler as `this`, the target, and integer keys as strings.
const log = [];
const handler = new Proxy({}, {
    get: (_, trap) => function (...given) {
        log.push(`${trap} ${this === handler} ${given.slice(1).map((value) => typeof value)}`);
        return Reflect[trap](...given);
    },
});
const watched = new Proxy(function target() {}, handler);
watched[0] = 1;
delete watched[0];
watched(1);
new watched(1);
0 in watched;
same(log.join("; "), [
    "set true string,number,function",
    "getOwnPropertyDescriptor true string",
    "defineProperty true string,object",
    "deleteProperty true string",
    "apply true undefined,object",
    "construct true object,function",
    "get true string,function",  // the new object's prototype
    "has true string",
].join("; "), "traps");

// A proxy of a function is one; revoked ones stay what they were.
const { proxy, revoke } = Proxy.revocable(function () { return 5; }, {});
same(proxy(), 5, "call");
revoke();
revoke();
same(typeof proxy, "function", "typeof a revoked proxy");
for (const [name, operation] of Object.entries(operations))
    same(messageOf(() => operation(proxy, "x", {})), "TypeError: Proxy target is missing", name);
same(messageOf(() => proxy()), "TypeError: Proxy target is missing", "call");
same(messageOf(() => new Proxy({}, { get: 1 }).x), "TypeError: Not a callable object", "no trap");
same(messageOf(() => new Proxy({}, {})()), "TypeError: Not a callable object", "calling a plain proxy");

// Circles and long chains end.
const overflow = "RangeError: Maximum call stack size exceeded";
const circle = {};
Object.setPrototypeOf(circle, new Proxy(circle, {}));
same(messageOf(() => circle.x), overflow, "a circle");
same(messageOf(() => "x" in circle), overflow, "a circle");
same(messageOf(() => { circle.x = 1; }), overflow, "a circle");
same(messageOf(() => { for (const key in circle); }), overflow, "a circle");
same(messageOf(() => circle instanceof Map), overflow, "a circle");
same(messageOf(() => Map.prototype.isPrototypeOf(circle)), overflow, "a circle");
const own = {};
const inherits = new Proxy({}, own);
Object.setPrototypeOf(own, inherits);
same(messageOf(() => inherits.x), overflow, "a handler that inherits from its proxy");
let chain = { x: 1 };
for (let i = 0; i < 100000; ++i) chain = new Proxy(chain, {});
const end = messageOf(() => { if (chain.x !== 1) throw new Error("lost"); });
if (end !== overflow) same(end, "nothing was thrown", "a long chain");
