// Which iterator methods run, and when: every way out of a loop, a pattern or a spread.
let log = [];
function source(count, { next, closing } = {}) {
  let i = 0;
  return {
    [Symbol.iterator]() { log.push("start"); return this; },
    next() {
      log.push("next");
      if (i === count) return { done: true };
      if (next) next();
      return { value: i++, done: false };
    },
    return() { log.push("return"); if (closing) return closing(); return {}; },
  };
}
function show(name, body) {
  log = [];
  let outcome;
  try { outcome = body(); } catch (error) { outcome = "threw " + (error.message ?? error); }
  print(name + ": " + outcome + " | " + log.join(" "));
}
const fail = (what) => () => { throw what; };

show("to the end", () => { let sum = 0; for (const x of source(3)) sum += x; return sum; });
show("break", () => { for (const x of source(3)) if (x === 1) break; });
show("continue outer", () => { let n = 0; outer: for (const x of source(2)) for (const y of source(2)) { n++; continue outer; } return n; });
show("return", () => { for (const x of source(3)) return x; });
show("return through finally", () => { for (const x of source(3)) try { return "lost"; } finally { break; } return "kept"; });
show("throw", () => { for (const x of source(3)) throw "body"; });
show("throw, and closing throws", () => { for (const x of source(3, { closing: fail("closing") })) throw "body"; });
show("break, and closing throws", () => { for (const x of source(3, { closing: fail("closing") })) break; });
show("next throws", () => { for (const x of source(3, { next: fail("next") })); });
show("pattern", () => { const [a, b] = source(3); return a + b; });
show("pattern to the end", () => { const [a, b, c] = source(2); return [a, b, c].join(); });
show("pattern with rest", () => { const [a, ...rest] = source(3); return rest.join(); });
show("pattern, default throws", () => { const [a, b = fail("default")()] = source(1); });
show("pattern, target throws", () => { [{}.a.b] = source(2); });
show("spread", () => [...source(2), ...source(1)].join());
show("spread in a call", () => Math.max(...source(3), ...[7, 8]));

// An Array is walked as it is now, holes and all.
show("array grows", () => { const a = [1, 2]; for (const x of a) if (a.length < 5) a.push(x * 2); return a.join(); });
show("array shrinks", () => { const a = [1, 2, 3, 4], seen = []; for (const x of a) { seen.push(x); a.pop(); } return seen.join(); });
show("array with a hole", () => { const seen = []; for (const x of [1, , 3]) seen.push(x); return seen.join(); });
show("own iterator", () => { const a = [1]; a[Symbol.iterator] = function* () { yield 9; }; return [...a].join(); });

// The engine's own iterators step directly, until somebody replaces their next().
for (const [name, iterable] of Object.entries({ Array: [7, 8].values(), Map: new Map([[7, 8]]), Set: new Set([7, 8]), String: "7\u{1F600}", RegExp: "78".matchAll(/./g) })) {
  show("own iterator of " + name, () => [...iterable].join());
  const prototype = Object.getPrototypeOf(iterable[Symbol.iterator]()), { next } = prototype;
  prototype.next = () => { log.push("next"); return { done: true }; };
  show("the same with another next", () => { for (const x of iterable) return x; });
  prototype.next = next;
}

// for-in: each object's keys when the walk reaches it.
show("for-in", () => {
  const parent = { z: 1, b: 2 }, child = Object.create(parent, { hidden: { value: 1 } });
  Object.assign(child, { b: 1, a: 2, 1: 0, gone: 3 });
  const seen = [];
  for (const key in child) { seen.push(key); delete child.gone; parent.late = 1; child.added = 1; }
  return seen.join();
});
show("for-in over a string", () => { const seen = []; for (const key in "ab") seen.push(key); return seen.join(); });
show("for-in over nothing", () => { for (const key in null) return "no"; for (const key in undefined) return "no"; return "ok"; });

// A pattern that takes an Array literal apart needs no Array, unless scripts have changed how Arrays iterate.
const iterators = Object.getPrototypeOf([].values()), { next } = iterators, { values } = Array.prototype;
const takeApart = () => {
  let a = 1, b = 2, o = {};
  [a, b] = [b, a];
  [b, , o.c = 8, [a, o.d]] = [a, fail, undefined, [b, a]];
  const [x = 5, ...rest] = [undefined, a, b], [none, y] = [null], [...all] = [x, y];
  return JSON.stringify([a, b, o, x, rest, none, y, all]);
};
show("literal", takeApart);
show("literal, another iterator", () => {
  Array.prototype[Symbol.iterator] = function () { log.push(this.length); return values.call(this); };
  try { return takeApart(); } finally { Array.prototype[Symbol.iterator] = values; }
});
show("literal, another next", () => {
  iterators.next = function () { log.push("next"); return next.call(this); };
  try { return takeApart(); } finally { iterators.next = next; }
});
show("literal, closing means something", () => {
  iterators.return = () => { log.push("return"); return {}; };
  try { return takeApart(); } finally { delete iterators.return; }
});
show("literal, closing comes to mean something", () => {
  const target = { set a(value) { log.push(value); iterators.return = () => { log.push("return"); return {}; }; } };
  try { [target.a, target.b] = [1, 2, 3]; } finally { delete iterators.return; }
  return takeApart();
});
show("literal, target throws", () => { let a; [a, null.b] = [1, 2]; });
show("literal with yields", () => {
  function* g() { let a, b; [a, b = yield "default"] = [yield "first", yield "second"]; return [a, b]; }
  const steps = g();
  return [steps.next(), steps.next(1), steps.next(), steps.next(2)].map(step => step.value).join();
});

// Loops run generators themselves, as long as next() is the usual one.
show("generator runs already", () => { const g = function* () { yield 1; for (const x of g) yield x; }(); for (const x of g); });
show("generator throws", () => { const g = function* () { yield 1; throw "inside"; }(); try { for (const x of g); } catch (error) { return error + g.next().done; } });
show("generator, ended from its loop", () => { const g = function* () { yield 1; yield 2; }(); for (const x of g) log.push(x, g.return(7).value); });
show("generator in generator", () => {
  const count = function* (n) { try { for (let i = 0; i < n; i++) yield i; return "lost"; } finally { log.push("end" + n); } };
  const pairs = function* () { for (const x of count(3)) for (const y of count(x)) yield x + "" + y; };
  for (const pair of pairs()) if (pair === "21") return pair;
});
show("generator over an Array", () => { let sum = 0; for (const x of function* () { yield* [1, 2]; yield* new Set([3]); }()) sum += x; return sum; });
show("generators without end", () => {
  let levels = 0;
  const deep = function* () { ++levels; for (const x of deep()) yield x; };
  try { for (const x of deep()); } catch (error) { return error.constructor.name + (levels > 1000); }
});
