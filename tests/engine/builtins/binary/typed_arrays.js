// In stress mode every 5003 instructions.
// Every method of typed arrays against the same method of an ordinary Array, for all element types, over private and
// shared memory, with views that have a length and views that follow their buffer.
const constructors = [
  Int8Array, Uint8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array, BigInt64Array,
  BigUint64Array, Float32Array, Float64Array,
];
const isBig = C => C === BigInt64Array || C === BigUint64Array;

function expect(actual, expected, what) {
  const text = list => Array.from(list, x => (Object.is(x, -0) ? "-0" : String(x))).join();
  if (typeof actual === "object" ? text(actual) !== text(expected) : !Object.is(actual, expected))
    throw new Error(`${what}: ${text([actual])}, not ${text([expected])}`);
}

const views = [
  ["private", (C, n) => new C(n)],
  ["shared", (C, n) => new C(new SharedArrayBuffer(n * C.BYTES_PER_ELEMENT + 8), 8, n)],
  ["resizable", (C, n) => {
    const buffer = new ArrayBuffer(8, { maxByteLength: 4096 });
    const array = new C(buffer, 8);
    buffer.resize(8 + n * C.BYTES_PER_ELEMENT);
    return array;
  }],
  ["growable", (C, n) => {
    const buffer = new SharedArrayBuffer(8, { maxByteLength: 4096 });
    const array = new C(buffer, 8);
    buffer.grow(8 + n * C.BYTES_PER_ELEMENT);
    return array;
  }],
];

const steps = [
  a => a.fill(a[3], 1, 2),
  a => a.copyWithin(0, 3, 9),
  a => a.copyWithin(4, 1),
  a => a.reverse(),
  a => a.sort((x, y) => (x < y ? -1 : x > y ? 1 : 0)),
  a => a.slice(2, -1),
  a => a.toReversed(),
  a => a.with(-1, a[0]),
  a => a.map((x, i) => a[a.length - 1 - i]),
  a => a.filter((x, i) => i % 3),
  a => a.indexOf(a[5]),
  a => a.indexOf(a[70], 6),
  a => a.lastIndexOf(a[5]),
  a => a.lastIndexOf(a[5], -90),
  a => a.includes(a[80], 3),
  a => a.includes(undefined),
  a => a.at(-2),
  a => a.join("; "),
  a => a.find(x => x > 5),
  a => a.findLastIndex(x => x > 5),
  a => a.reduceRight((sum, x) => sum + String(x), ""),
  a => [...a.entries()].join(),
];

for (const C of constructors) {
  const value = i => (isBig(C) ? BigInt((i * 37) % 101) : (i * 37) % 101);
  for (const [kind, make] of views) {
    const typed = make(C, 100), plain = [];
    expect(typed.length, 100, "length");
    for (let i = 0; i < 100; i++) typed[i] = plain[i] = value(i);
    for (const step of steps) expect(step(typed), step(plain), `${C.name}, ${kind}, ${step}`);
    expect(typed, plain, "afterwards");
  }
}

// Copies between all types convert as single elements do, also where source and target share their bytes.
const numbers = [0, 1, -1, 127.5, 128.5, 255, 256, -129, 65536, 2 ** 31, 2 ** 32 + 5, 2 ** 53, 1e300, -1e19, NaN, Infinity];
for (const From of constructors) {
  for (const To of constructors.filter(C => isBig(C) === isBig(From))) {
    const source = From.from(numbers, x => (isBig(From) ? BigInt(Number.isInteger(x) ? x : 7) : x));
    const single = new To(source.length);
    for (let i = 0; i < source.length; i++) single[i] = source[i];
    expect(new To(source), single, `${To.name} of ${From.name}`);
    for (const Buffer of [ArrayBuffer, SharedArrayBuffer]) {
      for (const offset of [0, 8, 24]) {
        const buffer = new Buffer(200);
        const inside = new From(buffer, 8, source.length), target = new To(buffer, offset, source.length);
        inside.set(source);
        target.set(inside);
        expect(target, single, `${To.name} over ${From.name}`);
      }
    }
  }
}

// Default order: numbers, -0 before 0, NaN last; and as many as take another way.
expect(new Float32Array([3, NaN, 0, -0, -Infinity, 1e9, -2.5]).sort(), [-Infinity, -2.5, -0, 0, 3, 1e9, NaN], "sort");
for (const C of constructors) {
  const many = new C(5000).map((x, i) => (isBig(C) ? BigInt((i * 7919) % 5003) - 99n : ((i * 7919) % 5003) - 99));
  const sorted = many.toSorted();
  for (let i = 1; i < sorted.length; i++) if (sorted[i - 1] > sorted[i]) throw new Error(`${C.name} is out of order`);
  expect(sorted, Array.from(many).sort((x, y) => (x < y ? -1 : x > y ? 1 : 0)), C.name);
}
