// What only some Arrays show: limits, holes that meet prototypes, subclasses, messages.
function attempt(work) {
  try {
    const result = work();
    return Array.isArray(result) ? "[" + result + "]" + result.length : String(result);
  } catch (error) {
    return error.name + ": " + error.message;
  }
}
const fixed = (list) => Object.defineProperty(list, "length", { writable: false });
const far = 2 ** 53 - 1;
class Sub extends Array {}
class Odd extends Array {
  static get [Symbol.species]() {
    return function () { return { odd: true }; };
  }
}
const cases = [
  () => new Array(3), () => new Array("3"), () => Array(1, 2), () => new Array(-1), () => new Array(1.5), () => new Array(2 ** 32),
  () => Array.from({ length: 2, 0: "a", 1: "b" }), () => Array.from("a\u{1F600}"), () => Array.from([], 5), () => Array.from([1, 2], (x, i) => x * i),
  () => Array.from({ [Symbol.iterator]: () => ({ next: 1 }) }), () => Array.of.call(Object, 7).length, () => Array.isArray(new Proxy([], {})),
  () => { const { proxy, revoke } = Proxy.revocable([], {}); revoke(); return Array.isArray(proxy); },
  () => fixed([]).pop(), () => fixed([1]).pop(), () => fixed([1]).shift(), () => fixed([1]).push(2), () => Object.freeze([1]).unshift(2),
  () => [].push.call({ length: far }, 1), () => [].unshift.call({ length: far }, 1), () => [].splice.call({ length: far }, 0, 0, 1),
  () => [].concat.call([0], { length: far, [Symbol.isConcatSpreadable]: true }, 1, 2), () => [].toSpliced.call({ length: 2 ** 32 }, 0, 0),
  () => [1].with(1, 0), () => [1].with(-2, 0), () => [1].every(5), () => [1].some(5), () => [1].map(5), () => [1].find(5), () => [1].flatMap(5),
  () => [].reduce((a) => a), () => [,].reduceRight((a) => a), () => [].reduce((a) => a, undefined),
  () => [1].sort(null), () => [1].toSorted(1), () => [Symbol("s"), 1].sort(), () => [Symbol("s")].sort().length, () => Object.freeze([2, 1]).sort(),
  () => [10, 9, 1, undefined, , "b", -0].sort(), () => ["\u{10000}", "\uFFFF", "long text b", "long text a"].sort().map((text) => text.codePointAt(0).toString(16) + text.at(-1).length),
  () => [1n, 10, "1", true, null].sort(), () => [2, 1].sort(() => "-1"), () => [2, 1].sort(() => ({ valueOf: () => NaN })),
  () => [[2, 3], { toString: () => "1" }].sort(), () => { const a = [1]; a.push(a); return a.join() + a; },
  () => [null, undefined, 1].join("-"), () => ["\uD83D", "\uDE00"].join("").length, () => [].join(Symbol()), () => [[1, [2]], 3].toLocaleString(),
  () => [NaN].includes(NaN) + " " + [NaN].indexOf(NaN) + " " + [-0].indexOf(0) + " " + [0.5, 2 ** 300].indexOf(2 ** 300) + " " + ["a long text"].indexOf("a long" + " text"),
  () => [1, 2, 1].lastIndexOf(1, undefined) + " " + [5].lastIndexOf(5, -3) + " " + [, 1].includes(undefined) + " " + [, 1].indexOf(undefined),
  () => new Sub(1, 2, 3).filter((x) => x > 1) instanceof Sub, () => new Odd(1, 2).map((x) => x).odd, () => Sub.from([1]) instanceof Sub,
  () => [1, [2, [3, [4]]]].flat(Infinity), () => { const a = []; a.push(a); return a.flat(Infinity); },
  () => [].values.call("ab"), () => [].values().next.call({}), () => Array.prototype[Symbol.iterator] === Array.prototype.values,
  () => { const a = [1], i = a.values(); i.next(); i.next(); a.push(2); return i.next().done; },
  () => new Array(4e9).indexOf(1) + new Array(4e9).fill(1, 0, 2).lastIndexOf(1, 5), () => { const a = []; a[4e9] = 1; return a.length + " " + a.indexOf(1, -1); },
  () => { const a = new Array(4e9); a[1] = "b"; return [a.splice(0, 1).length, a.splice(0, 0, 1, 2).length, a.lastIndexOf("b"), a.length]; },
  () => { const a = new Array(4e9); a[1] = "b"; return [a.shift(), a.unshift(1, 2), a.reduceRight((x, y) => x + y), a.reverse().at(-3)]; },
  () => { const a = new Array(4e9); a[1] = "b"; return Object.keys(a.copyWithin(3e9, 0, 5)); },
  () => { const a = [1, 2, 3, 4]; return [a.map((x, i) => (a.length = 2, x)).length, a.length]; },
  () => { const a = [1, 2, 3]; a.forEach(() => a.push(0)); return a; },
  () => { const a = [3, 1, 2]; a.sort((x, y) => (a.length = 0, x - y)); return a; },
  () => { const a = [1, 2, 3]; return a.splice({ valueOf: () => (a.length = 1, 0) }, 2).length; },
];
for (const each of cases) print(String(each).slice(6) + " → " + attempt(each));

// Elements of prototypes show through holes, and setters there get what is written to them.
Array.prototype[1] = "p";
print([0, , 2].indexOf("p"), [0, , 2].map((x) => x), [0, ,].pop(), [0, , 2].slice(), [...[0, , 2].values()], [0, , 2].sort(),
  [0, , 2].copyWithin(2, 1));
delete Array.prototype[1];
const got = [];
Object.defineProperty(Array.prototype, 2, { set: (value) => got.push(value), configurable: true });
const list = [0, 1];
list.push("set");
print(list.length, 2 in list, got, [0, 1].concat(["own"]).length);
delete Array.prototype[2];
print(Object.getOwnPropertyNames(Array).join(), Object.getOwnPropertyNames(Array.prototype).join(), Object.keys(Array.prototype[Symbol.unscopables]).join());
