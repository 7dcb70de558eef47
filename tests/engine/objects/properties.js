// What objects of all kinds say about their properties. The expected output is in properties.out.

function show(what, action) {
    let result;
    try {
        result = action();
        if (typeof result === "object" && result !== null) result = JSON.stringify(result);
    } catch (error) {
        result = `threw ${error.name}`;
    }
    print(`${what}: ${result}`);
}
const nameOf = (key) => (typeof key === "symbol" ? "@" : key);
const keys = (object) => Reflect.ownKeys(object).map(nameOf).join();
/// Each key with the attributes that it has: writable, enumerable, configurable, accessor.
const describe = (object) => Reflect.ownKeys(object).map((key) => {
    const found = Object.getOwnPropertyDescriptor(object, key);
    return nameOf(key) + ":" + (found.writable ? "w" : "-") + (found.enumerable ? "e" : "-") +
        (found.configurable ? "c" : "-") + ("get" in found ? "a" : "");
}).join(" ");

// --- Functions
class Base { static name = "x"; static m() {} }
class Derived extends Base { get g() { return 1; } static z = 1; }
function plain(a, b = 1, c) {}
show("class", () => describe(Base));
show("derived class", () => describe(Derived));
show("its prototype", () => describe(Derived.prototype));
show("function", () => describe(plain));
show("generator function", () => describe(function* () {}));
show("arrow function", () => describe(() => 1));
show("bound function", () => describe(plain.bind(null, 1)));
show("a class's prototype", () => { "use strict"; Base.prototype = 1; });
plain.more = 1;
delete plain.length;
show("without length", () => keys(plain) + plain.length);
Object.defineProperty(plain, "length", { value: 7 });
show("with another length", () => describe(plain));
Object.defineProperty(plain, "prototype", { writable: false });
plain.prototype = 1;
show("with a fixed prototype", () => typeof plain.prototype + " " + describe(plain));
show("configurable again", () => Reflect.defineProperty(plain, "prototype", { configurable: true }));

// --- Errors and String objects
const error = new Error("one", { cause: 1 });
show("error", () => describe(error));
error.message = "two";
error.more = 3;
show("changed error", () => error.message + " " + describe(error));
delete error.message;
show("error without message", () => error.message === "");
show("empty error", () => describe(new Error()));
const letters = Object("abc");
letters[5] = letters.x = 1;
show("string object", () => describe(letters));
show("deleting", () => [Reflect.deleteProperty(letters, 1), Reflect.deleteProperty(letters, 5)]);
show("assigning", () => [Reflect.set(letters, 0, "a"), Reflect.defineProperty(letters, 0, { value: "a" }), Reflect.defineProperty(letters, 0, { value: "b" })]);

// --- Arrays
show("array", () => describe([1, , 3]));
const frozen = Object.freeze([1, 2]);
show("frozen", () => [describe(frozen), Object.isFrozen(frozen), Object.isSealed(frozen)]);
show("push to frozen", () => frozen.push(1));
show("write to frozen", () => { "use strict"; frozen[0] = 5; });
show("shorten frozen", () => { "use strict"; frozen.length = 0; });
const sealed = Object.seal([1, 2]);
sealed[0] = 9;
sealed.length = 1;
show("sealed", () => [describe(sealed), sealed[0]]);
show("pop from sealed", () => sealed.pop());
const closed = Object.preventExtensions([1, 2, 3]);
show("push to closed", () => closed.push(1));
show("pop from closed", () => [closed.pop(), closed.length]);
closed.length = 0;
show("closed", () => [describe(closed), Object.isFrozen(closed)]);
const mixed = [1, 2, 3];
Object.defineProperty(mixed, 1, { get: () => "got", configurable: true });
mixed.push(4);
show("with a getter", () => [mixed.join(), describe(mixed)]);
mixed.length = 1;
show("shortened", () => describe(mixed));
const stuck = [0, 1, 2, 3, 4];
Object.defineProperty(stuck, 2, { configurable: false });
stuck.length = 0;
show("with a fixed element", () => describe(stuck));
const odd = [];
odd["01"] = odd["-0"] = odd[4294967295] = odd[-1] = odd[1.5] = 1;
show("keys that are no indexes", () => odd.length + " " + keys(odd));
show("length from an object", () => {
    let asked = 0;
    const array = [1, 2, 3];
    array.length = { valueOf: () => (++asked, 1) };
    return [array.length, asked];
});
show("without a prototype", () => {
    const array = Object.setPrototypeOf([], null);
    array[3] = array.more = 1;
    return array.length + " " + Reflect.ownKeys(array).join();
});
show("inherited elements", () => {
    let seen = "";
    Object.defineProperty(Array.prototype, 0, { set(value) { seen += value; }, configurable: true });
    Array.prototype[1] = "inherited";
    const array = [];
    array[0] = 5;
    array.push(6);
    const hole = [0, , 2][1];
    delete Array.prototype[0];
    delete Array.prototype[1];
    return [seen, array.length, keys(array), hole];
});

// --- Plain objects
const many = { b: 1, 10: 2, a: 3, 2: 4, 4294967295: 5, "-1": 6, "01": 7, [Symbol()]: 1 };
show("order", () => keys(many));
const large = {};
for (let i = 0; i < 100; ++i) large["key" + i] = i;
for (let i = 0; i < 100; ++i) if (i % 9) delete large["key" + i];
large.key1 = large[7] = 1;
show("after many deletions", () => keys(large));
show("values and entries", () => [Object.values(many), Object.entries({ x: 1, get y() { return 2; } })]);
show("spread", () => ({ ...{ a: 1, b: 2 }, b: 3, ..."hi" }));
const bare = Object.create(null, { x: { value: 1, enumerable: true }, y: { get: () => 2 } });
show("created", () => describe(bare));
const heir = Object.create(bare);
show("inherited refusals", () => [Reflect.set(heir, "x", 2), Reflect.set(heir, "y", 2), keys(heir)]);
show("other receivers", () => {
    const receiver = {};
    return [Reflect.set({ a: 1 }, "a", 2, receiver), receiver, Reflect.set({ a: 1 }, "a", 2, 5)];
});
show("a circle", () => { const above = {}; Object.setPrototypeOf(above, Object.create(above)); });
show("Object.prototype's own prototype", () => [Reflect.setPrototypeOf(Object.prototype, {}), Reflect.setPrototypeOf(Object.prototype, null)]);
show("another prototype for a closed object", () => Reflect.setPrototypeOf(Object.preventExtensions({}), {}));

// --- Private elements are no properties
class Secret {
    #field = 1;
    static #shared = 2;
    #method() { return this.#field; }
    get #getter() { return 7; }
    sum() { return this.#field++ + this.#method() + this.#getter + Secret.#shared; }
    has(object) { return #field in object; }
    of(object) { return object.#field; }
    overwrite() { this.#method = 1; }
}
const secret = Object.freeze(new Secret());
show("private elements", () => [secret.sum(), secret.sum(), secret.has(secret), secret.has({}), keys(secret)]);
show("of another class", () => secret.of({}));
show("private methods", () => secret.overwrite());
