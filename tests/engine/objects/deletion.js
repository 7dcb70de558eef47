// An object whose keys are deleted is like one that never had them, wherever the key stood, and takes new ones at the end.
const rows = {
  a: { value: 1, writable: true, enumerable: true, configurable: true },
  b: { get() { return 2; }, enumerable: true, configurable: true },
  1: { value: 3, writable: true, enumerable: true, configurable: true },
  c: { value: 4, writable: false, enumerable: false, configurable: true },
  d: { value: 5, writable: true, enumerable: true, configurable: true },
};
const keys = Object.keys(rows);
const look = object => JSON.stringify([Object.entries(Object.getOwnPropertyDescriptors(object)), keys.map(key => [key in object, object[key], object.x])]);
const build = wanted => Object.defineProperties({}, Object.fromEntries(Object.entries(rows).filter(([key]) => wanted.includes(key))));
for (let round = 0; round < 2; round++) {
  for (const first of keys) {
    for (const second of keys) {
      const object = build(keys);
      delete object[first];
      delete object[second];
      const expected = build(keys.filter(key => key !== first && key !== second));
      object.x = expected.x = 6;
      object[second] = expected[second] = 7;
      if (look(object) !== look(expected)) throw new Error(`without ${first} and ${second}: ${look(object)}, not ${look(expected)}`);
    }
  }
}
