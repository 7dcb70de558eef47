// In stress mode every 1009 instructions.
// An Array that grows and shrinks at both ends, beside a Map that does the same.
let seed = 77;
function random(limit) {
  seed ^= seed << 13, seed ^= seed >>> 17, seed ^= seed << 5;
  return (seed >>> 0) % limit;
}
const array = [], twin = new Map();
let first = 0, end = 0;
function take(index) {
  const value = twin.get(index);
  twin.delete(index);
  return value;
}
for (let i = 0; i < 60000; i++) {
  const action = random(i % 20000 < 10000 ? 6 : 9);
  let got, expected;
  if (action < 2) array.unshift(i, -i), twin.set(--first, -i).set(--first, i);
  else if (action < 4) array.push(i), twin.set(end++, i);
  else if (action % 2) got = array.pop(), expected = end > first ? take(--end) : undefined;
  else got = array.shift(), expected = end > first ? take(first++) : undefined;
  if (got !== expected || array.length !== end - first) throw new Error(`step ${i}: ${got}, expected ${expected}`);
  if (i % 5000 === 0 && array.some((value, at) => value !== twin.get(first + at))) throw new Error(`step ${i}`);
}

// One that is filled from a far end has few elements for its length at first. The second one keeps a read-only one.
for (const fixed of [undefined, 69999]) {
  const far = [], length = 70001;
  if (fixed) Object.defineProperty(far, fixed, { value: fixed, enumerable: true });
  for (let i = length; i-- > 0;) {
    if (i % 3) far[i] = i;
    if (i % 500 === 0) delete far[i], far["name" + i] = i;
  }
  for (let i = 0; i < length; i++) {
    const expected = i === fixed || (i % 3 && i % 500) ? i : undefined;
    if (far[i] !== expected) throw new Error(`element ${i}: ${far[i]}, expected ${expected}`);
  }
  const names = Object.keys(far).filter((key) => far[key] !== Number(key));
  if (far.length !== length || names.length !== 141 || names[0] !== "name70000") throw new Error(names.join());
}
