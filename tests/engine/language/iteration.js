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
