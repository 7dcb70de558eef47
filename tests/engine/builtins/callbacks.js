// Every kind of function as a callback, called as a loop of script would call it, also while getters run in between.
const receiver = { unit: 10 }, log = [];
const kinds = {
  arrow: (x, i, all) => x + i + all.length,
  missing: (x, i, all, more) => typeof more,
  sloppy() { return this.unit; },
  strict: function () { "use strict"; return this.unit; },
  arguments() { arguments[0]++; return [...arguments].length + arguments[0]; },
  rest: (...values) => values.length,
  bound: function (...values) { return this + values.join(); }.bind("b", 1),
  builtin: Number.prototype.toString.call.bind(Number.prototype.toString),
  constructor: String,
  proxy: new Proxy(x => -x, {}),
  overwriting(x, i, all) { x = i = all = undefined; let a = 1, b = 2, c = 3; return a + b + c; },
  capturing: x => () => x,
  nested: (x, i, all) => all.map(y => all.reduce((sum, z) => sum + z * y, x)).join(),
  generator: function* (x, i) { yield x; yield i; },
  async: async (x, i) => { log.push(i); await x; log.push(x); return x; },
  throwing(x) { if (x === 3) throw "three"; return x; },
  class: class { },
};
const show = value => typeof value === "function" ? show(value()) : value?.next ? [...value].join() : String(value);
const answers = run => { try { return run().map(show).join("; "); } catch (error) { return "threw " + error; } };
const source = () => Object.defineProperty([1, 2, 3, 4], 2, { get: () => [2, 1].map(x => x + 1)[0] });

for (const [name, callback] of Object.entries(kinds)) {
  const wanted = answers(() => {
    const all = source(), results = [];
    for (let i = 0; i < all.length; i++) results.push(callback.call(receiver, all[i], i, all));
    return results;
  });
  const results = [], keep = function (...values) { results.push(callback.apply(this, values)); };
  const found = {
    map: answers(() => source().map(callback, receiver)),
    flatMap: answers(() => source().flatMap(callback, receiver)),
    forEach: answers(() => { source().forEach(keep, receiver); return results; }),
  };
  for (const [method, text] of Object.entries(found)) {
    if (text !== wanted) throw new Error(`${method}, ${name}: ${text} instead of ${wanted}`);
  }
}
// Functions of these kinds begin at once and go on later.
if (log.join() !== "0,1,2,3,0,1,2,3,0,1,2,3,0,1,2,3") throw new Error(log.join());
