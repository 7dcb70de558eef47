// Random operations on an Array, which take the direct ways, and on an array-like twin, which takes the standard's steps.
let seed = 1;
const random = (limit) => (seed = (seed * 48271) % 2147483647) % limit;
const element = (value, index) => (value ^ index) & 3;
const operations = {
  push: (x, y, z) => [x, y, z].slice(random(4)),
  pop: () => [],
  shift: () => [],
  unshift: (x, y, z) => [x, y, z].slice(random(4)),
  splice: (x, y, z) => [x, y, z, z + 1, z + 2].slice(0, random(6)),
  reverse: () => [],
  fill: (x, y, z) => [y, x, x + z],
  copyWithin: (x, y, z) => [y, x, x + z],
  sort: () => [],
  slice: (x, y) => [x, x + y],
  concat: () => [[1, , 2]],
  indexOf: (x, y) => [y, x].slice(random(2)),
  lastIndexOf: (x, y) => [y, x].slice(random(2)),
  includes: (x, y) => [y, x].slice(random(2)),
  flat: () => [],
  with: (x, y) => [x, y],
  toSpliced: (x, y, z) => [x, y, z, z + 1].slice(0, random(5)),
  toReversed: () => [],
  map: () => [element],
  filter: () => [element],
  join: () => [],
};
const changes = {
  length(list, x, y) {
    for (let i = y; i < list.length; i++) delete list[i];
    list.length = y;
  },
  remove: (list, x, y) => delete list[y],
  write(list, x, y) {
    list[y + 3] = x;
    list.length = Math.max(list.length, y + 4);
  },
  hide(list, x, y) {  // an element with attributes of its own makes the Array a dictionary; here it stands alone
    for (let i = list.length; i-- > 0;) delete list[i];
    Object.defineProperty(list, y, { value: x, writable: true, configurable: true });
    list.length = Math.max(list.length, y + 1);
  },
  inherit(list, x, y) {  // shows through holes: no step may take these for absent
    Object.prototype[y] = x;
  },
  disinherit() {
    for (let i = 0; i < 10; i++) delete Object.prototype[i];
  },
};
const names = [...Object.keys(operations), ...Object.keys(changes)];

function text(value) {
  if (typeof value !== "object") return value;
  let shown = value.length + ":";
  for (let i = 0; i < value.length; i++) shown += (i in value ? value[i] : "") + ",";
  return shown;
}
function run(name, list, given) {
  try {
    return text(Array.prototype[name].apply(list, given));
  } catch (error) {
    return error.name;
  }
}

for (let round = 0; round < 30; round++) {
  const list = [], twin = { length: 0, [Symbol.isConcatSpreadable]: true };
  for (let step = 0; step < 40; step++) {
    const name = names[random(names.length)], x = random(12) - 3, y = random(10), z = random(8);
    const before = text(list);
    let given = [x, y];
    if (name in changes) {
      changes[name](list, x, y);
      changes[name](twin, x, y);
    } else {
      given = operations[name](x, y, z);
      const results = [run(name, list, given), run(name, twin, given)];
      if (results[0] !== results[1]) throw new Error(`${name}(${given}) of ${before} answers ${results.join(" | ")}`);
    }
    if (text(list) !== text(twin)) throw new Error(`${name}(${given}) of ${before} leaves ${text(list)} | ${text(twin)}`);
  }
}
