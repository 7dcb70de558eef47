// Object, Function, Boolean, Symbol, Reflect, Proxy and the global functions: expressions, and what they give or throw.
// Arrays and objects are compared as JSON.
const cases = [
    // Object
    [`Object.getOwnPropertyNames(Object)`, ["length", "name", "assign", "create", "defineProperties", "defineProperty",
        "entries", "freeze", "fromEntries", "getOwnPropertyDescriptor", "getOwnPropertyDescriptors",
        "getOwnPropertyNames", "getOwnPropertySymbols", "getPrototypeOf", "groupBy", "hasOwn", "is", "isExtensible",
        "isFrozen", "isSealed", "keys", "preventExtensions", "prototype", "seal", "setPrototypeOf", "values"]],
    [`class A extends Object { constructor() { super(5); } } const a = new A(); typeof a.valueOf() + (a instanceof A)`, "objecttrue"],
    [`Object.defineProperty(1, "a", {})`, "throws 1 is not an object"],
    [`Object.defineProperty({}, "a", 42)`, "throws Property descriptor must be an object"],
    [`Object.defineProperties({}, { a: 42 })`, "throws Property descriptor must be an object, got '42'."],
    [`Object.create()`, "throws undefined is not an object or null"],
    [`Object.setPrototypeOf({}, 1)`, "throws 1 is not an object or null"],
    [`Object.setPrototypeOf(undefined, null)`, "throws Argument cannot be converted into an object"],
    [`Object.setPrototypeOf(Object.freeze({}), {})`, "throws Could not set prototype"],
    [`const o = {}; try { Object.defineProperties(o, { a: { value: 1 }, b: 5 }) } catch { } Object.hasOwn(o, "a")`, false],
    [`Object.assign({ a: 0 }, null, "xy", { a: 1, get b() { return this.a + 1; } }, [7])`, { 0: 7, 1: "y", a: 1, b: 2 }],
    [`let seen; Object.defineProperty(Object.prototype, "x", { set(value) { seen = value; }, configurable: true });
      const made = [Object.assign({}, { x: 1, y: 2 }), { ...{ x: 1, y: 2 } }]; delete Object.prototype.x; [made, seen]`,
        [[{ y: 2 }, { x: 1, y: 2 }], 1]],
    [`const a = { x: 1 }, b = Object.assign({}, a), c = { ...a }; b.x = 2; c.x = 3; [a, b, c]`, [{ x: 1 }, { x: 2 }, { x: 3 }]],
    [`Object.assign(Object.freeze({ a: 1 }), { a: 2 })`, "throws Could not set property 'a'."],
    [`const seen = [], to = Object.create({ set x(value) { seen.push(value); } }, { y: { value: 1, writable: true } });
      Object.assign(to, { y: 2, x: 3, z: 4 }, { z: 5, w: 6 }); [seen, to.y, { ...to }]`, [[3], 2, { z: 5, w: 6 }]],
    [`Object.getOwnPropertyNames(["x", "y"])`, ["0", "1", "length"]],
    [`Object.keys({ b: 1, 2: 1, a: 1, 1: 1, [Symbol()]: 1 })`, ["1", "2", "b", "a"]],
    [`const o = { a: 1, get b() { delete o.c; return 2; }, c: 3, d: 4 }; Object.values(o)`, [1, 2, 4]],
    [`const o = { a: 1, get b() { delete o.c; return 2; }, c: 3, d: 4 }; Object.entries(o)`, [["a", 1], ["b", 2], ["d", 4]]],
    [`Object.fromEntries([["a", 1], ["b", 2], ["a", 3]])`, { a: 3, b: 2 }],
    [`let closed = 0; const entries = { [Symbol.iterator]: () => ({ next: () => ({ value: 5 }), return: () => ({ n: ++closed }) }) };
      try { Object.fromEntries(entries) } catch (error) { error.message + closed }`,
        "Invalid iterator next return value: 5 is not an object1"],
    [`const groups = Object.groupBy([1, 2, 3], (value, index) => value + index & 2 ? 1 : "1"); groups`, { 1: [1, 2, 3] }],
    [`Object.getPrototypeOf(Object.groupBy([], () => 1))`, null],
    [`Object.groupBy(null, 5)`, "throws Argument cannot be converted into an object"],
    [`Object.groupBy([], 5)`, "throws Callback is not callable"],
    [`const o = Object.freeze({ a: 1, get b() { return 2; } }); [Object.isFrozen(o), Object.getOwnPropertyDescriptors(o)]`,
        [true, { a: { value: 1, writable: false, enumerable: true, configurable: false }, b: { enumerable: true, configurable: false } }]],
    [`const o = Object.preventExtensions(Object.defineProperty({}, "a", { value: 1, writable: true }));
      [Object.isSealed(o), Object.isFrozen(o)]`, [true, false]],
    [`Object.freeze(new Proxy({ a: 1 }, { defineProperty: () => false }))`, "throws Failed to defined property 'a' on object"],
    // a dictionary of many keys keeps their order
    [`const o = {}; for (let i = 0; i < 500; i++) o["k" + i] = i; for (let i = 0; i < 500; i += 2) delete o["k" + i];
      [Object.keys(o).length, Object.keys(o)[10], Object.values(o)[249]]`, [250, "k21", 499]],
    // Function
    [`function f() { "use strict"; return [this, ...arguments]; }
      function pass() { arguments.length = 1; return f.apply(0, arguments); }
      [f.call(), f.call(1, 2), f.apply(1), f.apply(1, null), f.apply(1, [2, , 3]), f.apply(1, { length: 1 }), pass(2, 3), f(...new Set([4]))]`,
        [[null], [1, 2], [1], [1], [1, 2, null, 3], [1, null], [0, 2], [null, 4]]],
    [`class A { } class B extends A { } const before = {} instanceof B;
      Object.defineProperty(A, Symbol.hasInstance, { value: () => true }); [before, {} instanceof B]`, [false, true]],
    [`const make = value => class extends function (object) { return object; } { plain = value; #own = value; static read = object => object.#own; };
      const classes = [1, 2, 3].map(make), objects = classes.map(type => new type({}));
      [objects, classes.map((type, i) => type.read(objects[i])), classes[0].read(objects[1])]`,
        "throws can't access private field or method: object is not the right class"],
    [`class A extends function (object) { return object; } { x = 1; }
      const changed = new A({ get x() { return 5; } }), made = new A({}); [changed, made, new A(Object.freeze({}))]`,
        "throws Could not create property 'x'."],
    [`class Own extends Array { } const usual = Object.getOwnPropertyDescriptor(Array, Symbol.species);
      const results = [[1].slice() instanceof Own]; Object.defineProperty(Array, Symbol.species, { value: Own });
      results.push([1].slice() instanceof Own); Object.defineProperty(Array, Symbol.species, usual); results`, [false, true]],
    [`String(new Function("a", "b", "return a + b"))`, "function anonymous(a,b\n) {\nreturn a + b\n}"],
    [`new Function("a // ", "return a")(4)`, 4],
    [`Function("return typeof anonymous")()`, "undefined"],
    [`Function("}, function() {")`, "throws Invalid function source text."],
    [`Function(Array.from({ length: 256 }, (_, i) => "a" + i).join(), "")`, "throws Too many arguments in function call"],
    [`let order = ""; try { Function({ toString() { order += 1; throw 1; } }, { toString() { order += 2; } }) } catch { } order`, "1"],
    [`[parseInt, Map, (() => 1).bind(), class A {}, class A { constructor() {} }].map(String)`,
        ["function parseInt() { [ native code ] }", "function Map() { [ native code ] }", "function () { [ native code ] }",
            "class A {}", "class A { constructor() {} }"]],
    [`const f = (a, b, c) => 1; const length = value => Object.defineProperty(() => 1, "length", { value }).bind().length;
      [f.bind(0, 1, 2).length, f.bind(0, 1, 2, 3, 4, 5).length, length(Infinity), length(-Infinity), length(2.7), length("3")]`,
        [1, 0, 255, 0, 2, 0]],
    [`class A {} class B extends A {} Object.setPrototypeOf(B, parseInt); new B()`, "throws Expected callable function"],
    [`const thrower = Object.getOwnPropertyDescriptor(Function.prototype, "caller").get; Object.isFrozen(thrower) + thrower.name`, "true"],
    // Boolean, Symbol
    [`Boolean.prototype.valueOf.call(1)`, "throws Not a Boolean or Boolean object"],
    [`[new Boolean(0).valueOf(), Boolean(""), new Boolean(1).toString()]`, [false, false, "true"]],
    [`Symbol.for("a long description") === Symbol.for("a long " + "description")`, true],
    [`[Symbol.keyFor(Symbol.for("x")), Symbol("x").toString(), Symbol().toString(), Symbol("").description]`,
        ["x", "Symbol(x)", "Symbol()", ""]],
    [`Symbol.keyFor("x")`, "throws Symbol.keyFor argument is not a symbol"],
    [`new Symbol()`, "throws Symbol is not a constructor"],
    // Reflect, Proxy
    [`Reflect.setPrototypeOf(1, {})`, "throws Value is not an object"],
    [`Reflect.setPrototypeOf({}, 1)`, "throws Prototype must be an object or null"],
    [`Reflect.construct(Boolean, [], undefined)`, "throws Value is not a constructor"],
    [`const o = { get x() { "use strict"; return this; } }; [Reflect.get(o, "x") === o, Reflect.get(o, "x", 42), Reflect.get(o, "x", undefined) === undefined]`,
        [true, 42, true]],
    [`Reflect.ownKeys({ b: 1, 1: 2, [Symbol.iterator]: 3 }).length + Reflect.ownKeys({ 1: 2 })[0]`, "31"],
    [`Proxy({}, {})`, "throws calling a builtin Proxy constructor without new is forbidden"],
    [`new Proxy(1, 1)`, "throws Proxy target must be an object"],
    [`const { proxy, revoke } = Proxy.revocable(() => 1, {}); const before = proxy(); revoke(); revoke(); proxy.x`, "throws Proxy target is missing"],
    // eval
    [`(0, eval)("'use strict'; 'second'")`, "second"],
    [`(0, eval)("var indirect = 1; function indirectFunction() { return 2; }"); [delete globalThis.indirect, indirectFunction()]`, [true, 2]],
    [`{ let w; eval("var w"); }`, "throws Redeclaration of variable 'w'"],
    [`(0, eval)("new.target")`, "throws new.target only allowed within functions"],
    [`(function () { eval("super.x") })()`, "throws use of super property accesses only valid within methods"],
    [`({ m() { eval("super()") } }).m()`, "throws super() is only valid in derived class constructors"],
    [`eval("(")`, "throws Invalid eval source text: "],
    [`(0, eval)("function first() {} function second() {} function first() { return 1 }");
      const names = Object.keys(globalThis); [names.indexOf("first") < names.indexOf("second"), first()]`, [true, 1]],
    [`globalThis.again = "eval(again)"; eval(again)`, "throws Maximum call stack size exceeded"],
    // numbers
    [`[parseInt("  -0x1F"), parseInt("0x1F", 10), parseInt("12", 4294967312), parseInt(null, 36), parseInt(0.0000005)]`,
        [-31, 0, 18, 1112745, 5]],
    [`[parseFloat(".5"), parseFloat("-.5e-3x"), parseFloat("1e+"), parseFloat("Infinityx") > 1, isNaN(parseFloat("infinity"))]`,
        [0.5, -0.0005, 1, true, true]],
    [`isNaN(1n)`, "throws "],
    // URI coding
    [`decodeURI("%23%41%2f") + decodeURIComponent("%23%F0%9F%98%80")`, "%23A%2f#\u{1f600}"],
    [`decodeURIComponent("%C3%A")`, "throws non-terminated escape character found"],
    [`decodeURIComponent("%4")`, "throws invalid escape character found"],
    [`decodeURIComponent("%C3x41")`, "throws escape characters must be preceded with a % sign"],
    [`decodeURIComponent("%ED%A0%80")`, "throws invalid UTF-8 encoding found"],
    [`decodeURIComponent("%80")`, "throws invalid escaped character found"],
    [`decodeURIComponent("%C\u{1f600}")`, "throws invalid hexadecimal digit found"],
    [`encodeURI("a b/\xe9") + encodeURIComponent("/\u{1f600}")`, "a%20b/%C3%A9%2F%F0%9F%98%80"],
    [`encodeURI("\\ud800")`, "throws ill-formed Unicode string"],
    [`escape("\xe4\u20ac\u{1f600}-") + unescape("%u0041%41%4%u12%uD83D%uDE00")`, "%E4%u20AC%uD83D%uDE00-AA%4%u12\u{1f600}"],
];

for (const [source, expected] of cases) {
    let result;
    try {
        result = eval(source);
    } catch (error) {
        result = "throws " + error.message.slice(0, String(expected).length - 7);
    }
    if (JSON.stringify(result) !== JSON.stringify(expected)) throw new Error(`${source}\ngives ${JSON.stringify(result)}`);
}
