// Functions that are just a - b order numbers without being called. Nobody must notice.
const called = { ascending: 0, descending: 0 };
const pairs = {
  ascending: [(a, b) => a - b, (a, b) => (called.ascending++, a - b)],
  descending: [function (a, b) { return b - a; }, (a, b) => (called.descending++, b - a)],
};
let seed = 5;
const random = () => (seed = (seed * 48271) % 2147483647) / 1000;
const lists = [
  [], [1], [3, 1, 2], [NaN, 2, NaN, 1, 3, NaN, 0], [Infinity, 0, -Infinity, -0, Infinity],
  ["10", 9, null, undefined, true, "x", "9.5"], [2n, 3, 1n, "4"], [{ valueOf: () => 2 }, 3, 1],
  Array.from({ length: 500 }, random), Array.from({ length: 500 }, (_, i) => (i % 50 ? Math.floor(random()) % 100 : undefined)),
];
for (const [name, functions] of Object.entries(pairs)) {
  for (const list of lists) {
    const [found, wanted] = functions.map((compare) => {
      try {
        return list.toSorted(compare);
      } catch (error) {
        return [String(error)];
      }
    });
    if (found.length !== wanted.length || !found.every((value, i) => Object.is(value, wanted[i]))) {
      throw new Error(`${name} ${list}: ${found} instead of ${wanted}`);
    }
  }
  if (!called[name]) throw new Error("the twin was not called");
}
