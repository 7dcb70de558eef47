// The methods that consume an iterator: what they call, when they close it, and what wins when closing fails.
let log;
function iterator(values, given = {}) {
  log = [];
  return {
    __proto__: Iterator.prototype,
    next() {
      log.push("next");
      return values.length ? { value: values.shift(), done: false } : { done: true };
    },
    return() {
      log.push("return");
      return {};
    },
    ...given,
  };
}
function attempt(name, work) {
  log = [];
  let result;
  try {
    result = work();
  } catch (error) {
    result = error.name ? error.name + ": " + error.message : "threw " + error;
  }
  print(name + " → " + result + " | " + log.join(" "));
}
const boom = () => { throw "boom"; };
const cases = {
  find: [(x) => x === 2], some: [(x) => x === 2], every: [(x) => x < 2], forEach: [() => {}], reduce: [(sum, x, i) => sum + x * i], toArray: [],
};
for (const name in cases) {
  attempt(name, () => iterator([1, 2, 3])[name](...cases[name]));
  attempt(name + " of nothing", () => iterator([])[name](...cases[name]));
  attempt(name + " of a primitive", () => Iterator.prototype[name].call(1, ...cases[name]));
  attempt(name + " without next", () => iterator([], { next: 1 })[name](...cases[name]));
  attempt(name + " with a next that throws", () => iterator([], { next: boom })[name](...cases[name]));
  if (name === "toArray") continue;
  attempt(name + " without callback", () => iterator([1], { return: boom })[name]());
  attempt(name + " with a callback that throws", () => iterator([1, 2], { return: boom })[name](boom));
}
attempt("find with a bad return", () => iterator([1], { return: () => 1 }).find(() => true));
attempt("find with a return that throws", () => iterator([1], { return: boom }).find(() => true));
attempt("reduce with undefined", () => iterator([1, 2]).reduce((sum, x) => sum + "," + x, undefined));

class Mine extends Iterator {}
attempt("Iterator()", () => Iterator());
attempt("new Iterator", () => new Iterator());
attempt("subclass", () => new Mine() instanceof Iterator && new Mine()[Symbol.iterator]() instanceof Mine);
attempt("tag", () => {
  const own = iterator([]);
  own[Symbol.toStringTag] = "own";
  return own[Symbol.toStringTag] + Iterator.prototype[Symbol.toStringTag];
});
attempt("tag of the prototype", () => {
  "use strict";
  Iterator.prototype[Symbol.toStringTag] = "new";
});
print(Object.getOwnPropertyNames(Iterator.prototype).join(), Object.getOwnPropertyNames(Iterator).join());
