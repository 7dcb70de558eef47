// Names that only a running program can resolve: direct eval, `with`, globals of several scripts.
function show(name, body) {
  let outcome;
  try { outcome = body(); } catch (error) { outcome = error.name; }
  print(name + ": " + String(outcome));
}
var global = "global";
let lexical = "lexical";

show("eval sees locals", () => { const x = 1; return eval("x + 1"); });
show("eval declares a variable", function () { eval("var made = 5"); return made; });
show("strict eval keeps its own", function () { "use strict"; eval("var made2 = 5"); return typeof made2; });
show("eval in a parameter", (a = eval("1 + 1"), b = a) => a + b);
show("eval's function", function () { eval("function f() { return 3 }"); return f(); });
show("deleted again", function () { eval("var gone = 1"); delete gone; return typeof gone; });
show("clash with let", function () { let x; { eval("var x"); } });
show("indirect eval", () => { const x = 1; return (0, eval)("typeof x + typeof global"); });
show("completion value", () => eval("1; if (true) { 2; } else { 3; } var y = 4;"));
show("completion of a loop", () => eval("for (var i = 0; i < 3; i++) { i; if (i == 1) continue; }"));
show("this in eval", function () { return eval("this") === this; }.bind({}));
show("new.target in eval", () => new (function F() { this.ok = eval("new.target") === F; })().ok);
show("no new.target outside", () => (0, eval)("new.target"));
show("super in eval", () => ({ __proto__: { m: () => "parent" }, m() { return eval("super.m()"); } }).m());
show("private name in eval", () => new (class { #x = 7; get() { return eval("this.#x"); } })().get());
show("unknown private name", () => eval("this.#nope"));

const scope = { inner: 1, hidden: 2, method() { return this === scope; }, [Symbol.unscopables]: { hidden: true } };
const hidden = "outside";
function reader(code) { eval(code); return () => String(global); }
show("one function in two scopes", () => { const [plain, own] = ["", "var global = 'own', String = (x) => [x]"].map(reader); return [plain(), own(), plain()].join(); });
function* shadowing() { yield () => global; yield eval("var global = 'late'"); }
show("shadowed later", () => { const steps = shadowing(), read = steps.next().value, before = [read(), read()]; steps.next(); return [...before, read()].join(); });
function further(code) { let near = "out"; return (() => (function () { const read = () => near, before = read(); eval(code); return before + read(); })())(); }
show("a variable further out", () => ["", "var other", "var near = 'own'", "near = 'set'"].map(further).join());
function writer(code) { let near = 0; return (() => (function () { const add = () => (near += 1, near = near * 2), before = add() + add(); eval(code); return [before, add(), near]; })())(); }
show("written further out", () => ["", "var other", "var near = 5"].map(writer).join(" "));
show("constants written in eval", () => { const fixed = 1; return eval("[1, 2].map(() => { try { fixed += 1; } catch (error) { return error.name + fixed; } })"); });
show("own name written in eval", function self() { for (let i = 0; i < 2; i++) eval("self = 1; self += 1"); return typeof self; });
show("own name hidden by eval", () => ["", "var self = 1", "function self() { }"].map(function self(code) { const read = () => typeof self, before = read(); eval(code); self = 5; return before + " " + read(); }).join());
show("own name and a variable", () => (function self(a = 1) { var self; eval(""); return [typeof self, a].join(); })());
show("own name hidden among parameters", () => (function self(a = eval("var self = 1; self"), read = () => self) { var self; return [typeof self, a, read()].join(); })());
show("arguments in default values", () => (function (read = () => typeof arguments) { var before = typeof arguments, arguments = 1; return [before, typeof arguments, read()].join(); })());
show("a variable arguments", () => (function (a = 1, read = () => a) { var arguments; return typeof arguments; })());
var counter = 0;
show("globals written in eval", () => { const add = eval("() => { counter += 1; counter = counter * 2; }"); add(), add(); Object.defineProperty(globalThis, "counter", { writable: false }); add(); return counter; });
show("with", () => { with (scope) { inner = 5; return [inner, hidden, method(), lexical].join(); } });
show("with and closures", () => { const all = []; for (let i = 0; i < 2; i++) with ({ i }) all.push(() => i); return all.map((f) => f()).join(); });
show("with a proxy that runs script", () => {
  let countedOutside = 0;
  const empty = new Proxy({}, { has() { for (let i = 0; i < 9; i++) ({ i, text: "text" + i }); return false; } });
  with (empty) { for (let i = 0; i < 9; i++) countedOutside += i, countedOutside = countedOutside + 1; }
  return countedOutside;
});
show("with over null", () => { with (null) { } });

show("undeclared", () => nowhere);
show("typeof undeclared", () => typeof nowhere);
show("sloppy assignment", () => { created = 1; return globalThis.created; });
show("strict assignment", () => { "use strict"; createdToo = 1; });
show("before let", () => { const early = () => late; const value = early(); let late; return value; });
show("typeof before let", () => { const kind = typeof late; let late; return kind; });
show("assigned constant", () => { const fixed = 1; fixed = 2; });
show("own name stays", function self() { self = 1; return typeof self; });
show("global let is no property", () => "lexical" in globalThis);
show("global var is one", () => Object.getOwnPropertyDescriptor(globalThis, "global").configurable);

// Undeclared names where a proxy stands among the prototypes of the global object.
const asked = [];
const above = Object.getPrototypeOf(globalThis);
Object.setPrototypeOf(globalThis, new Proxy(above, {
  has(target, key) { asked.push(key); return key === "offered" || key in target; },
  get: (target, key) => key === "offered" ? "a gift" : target[key],
}));
const answers = [() => offered, () => nowhere, () => typeof nowhere, () => { "use strict"; nowhere = 1; }].map((ask) => {
  try { return ask(); } catch (error) { return error.name; }
});
Object.setPrototypeOf(globalThis, above);
show("under a proxy", () => answers.join() + " " + asked.filter((key) => key === "nowhere").length);
