// Recursion without end is a RangeError wherever it goes through, and the program goes on.
const recursions = {
  "function": function f() { return f() + 1; },
  "constructor": function F() { new F(); },
  "getter": () => { const o = { get x() { return this.x; } }; return o.x; },
  "setter": () => { const o = { set x(v) { this.x = v; } }; o.x = 1; },
  "toString": () => { const o = { toString() { return "" + this; } }; return `${o}`; },
  "bound function": () => { const f = (() => g()).bind(), g = () => f(); return f(); },
  "proxy trap": () => { const p = new Proxy({}, { get: (target, key) => p[key] }); return p.x; },
  "array callback": function f() { [1].forEach(f); },
  "generator": function f() { for (const x of (function* () { yield f(); })()); },
  "super": () => { class A { constructor() { new B(); } } class B extends A { } new B(); },
  "eval": () => { globalThis.code = "eval(code)"; eval(code); },
};
for (const [name, body] of Object.entries(recursions)) {
  for (let i = 0; i < 3; i++) {
    let caught;
    try { body(); } catch (error) { caught = error; }
    if (!(caught instanceof RangeError) || caught.message !== "Maximum call stack size exceeded") throw new Error(name + ": " + caught);
  }
}
// How deep it goes does not depend on what was caught before.
let depth = 0;
function down() { depth++; down(); }
try { down(); } catch { }
const first = depth;
depth = 0;
try { down(); } catch { }
if (first !== depth || depth < 3000) throw new Error("depth " + first + ", then " + depth);
