// In stress mode every 1009 instructions.
// Objects with many computed keys, asked in the order of the keys and in any other, must agree with Maps.
let seed = 11;
const random = count => (seed = seed * 48271 % 2147483647) % count;
const key = n => (n % 3 ? "a longer name " : "k") + n;

for (const size of [12, 400]) {
  const object = {}, map = new Map;
  const check = n => {
    const k = key(n), wanted = map.get(k);
    if (object[k] !== wanted || k in object !== map.has(k)) throw new Error(`${size}: ${k} is ${object[k]}, not ${wanted}`);
  };
  for (let round = 0; round < 12; round++) {
    const from = random(size), step = 1 + random(3), kind = random(4);
    for (let i = 0, n = from; i < size; i++, n = kind ? (n + step) % size : random(size)) {
      if (kind === 1) {
        delete object[key(n)], map.delete(key(n));
      } else if (kind === 2 || round === 0) {
        object[key(n)] = i, map.set(key(n), i);
      }
      check(n);
      if ("no key of any object " + n in object) throw new Error("a key that was never written");
    }
    const names = Object.keys(object), wanted = [...map.keys()];
    if (names.join() !== wanted.join()) throw new Error(`${size}: ${names} instead of ${wanted}`);
  }
  // The last key comes and goes.
  for (let i = 0; i < 300; i++) {
    object["the last one " + i % 7] = i;
    if (object["the last one " + i % 7] !== i || !delete object["the last one " + i % 7]) throw new Error("the last one");
  }
  for (let n = 0; n < size; n++) check(n);
}
