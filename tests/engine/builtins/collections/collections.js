// Map, Set and the weak collections: order, equality of keys, changes while walking, and what a collection does to them.
const equal = (actual, expected, what) => {
    if (String(actual) !== String(expected)) throw new Error(`${what}: ${actual}, expected ${expected}`);
};
const walk = iterable => {
    let text = "";
    for (const item of iterable) text += `${item};`;
    return text;
};

const map = new Map([[1, "one"], ["a".repeat(20), "long"], [NaN, "nan"], [-0, "zero"]]);
equal(map.get("a".repeat(20)), "long", "long text as key");
equal(map.get(0 / 0), "nan", "NaN as key");
equal(map.get(0), "zero", "-0 and 0 are one key");
equal(Object.is(map.has(0) && walk(map.keys()).includes("-0"), false), true, "-0 is stored as 0");
map.delete(1);
map.set(1, "again");
equal(walk(map.values()), "long;nan;zero;again;", "order of insertion");

// A loop sees what is added behind it and not what is deleted before it.
const set = new Set([1, 2, 3]);
let seen = "";
for (const value of set) {
    seen += value;
    if (value === 1) set.delete(2), set.add(4);
    if (value === 4) set.clear(), set.add(5);
}
equal(seen, "1345", "changes while walking");

// Objects as keys keep their entries when records move, and a table used as a queue stays small.
const objects = [];
for (let i = 0; i < 100; i++) objects[i] = { i };
const byObject = new Map();
for (const object of objects) byObject.set(object, object.i);
const queue = new Map();
const steps = 3000;
for (let i = 0; i < steps; i++) {
    queue.set(i, [i]);
    if (i >= 10) queue.delete(queue.keys().next().value);
}
equal(queue.size, 10, "queue");
equal(queue.keys().next().value, steps - 10, "first of the queue");
for (const object of objects) equal(byObject.get(object), object.i, "object as key");

// Entries of a WeakMap live while their keys do.
const weak = new WeakMap();
let key = {};
weak.set(key, { back: key });
equal(weak.get(key).back === key, true, "value that refers to its key");
equal(weak.has({}), false, "another object");
for (const wrong of [1, "text", Symbol.for("registered")]) {
    let message = "";
    try {
        weak.set(wrong, 1);
    } catch (error) {
        message = error.message;
    }
    equal(message.endsWith("is not a non-null object or unique symbol"), true, "key that cannot be weak");
}
equal(new WeakRef(key).deref() === key, true, "WeakRef");
equal(walk(Map.groupBy([1, 2, 3, 4], n => n % 2 ? "odd" : "even").get("odd")), "1;3;", "groupBy");

// A registry tells of what is gone, but for what was unregistered.
const told = [], tokens = [{}, {}, {}];
const registry = new FinalizationRegistry(held => told.push(held));
for (let i = 0; i < 6; i++) registry.register({}, i, i === 5 ? undefined : tokens[i % 3]);
equal([registry.unregister(tokens[0]), registry.unregister(tokens[0]), registry.unregister({})], "true,false,false", "unregister");
registry.register({}, 6, tokens[0]);
registry.register({}, 7, tokens[1]);
equal(registry.unregister(tokens[1]), true, "unregister after register");
(async () => {
    for (let i = 0; i < 5; i++) {
        $262.gc();
        await null;
    }
    equal(told.sort(), "2,5,6", "what the registry told");
})();
