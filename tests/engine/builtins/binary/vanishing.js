// In stress mode every 1009 instructions.
// Script that runs in the middle of an operation takes the memory away, or moves its end. Nothing outside is touched.
const constructors = [Int8Array, Uint8ClampedArray, Int16Array, Uint32Array, BigInt64Array, Float32Array, Float64Array];
const changes = {
  detach: buffer => $262.detachArrayBuffer(buffer),
  empty: buffer => buffer.resize(0),
  shrink: buffer => buffer.resize(24),
  grow: buffer => buffer.resize(4096),
  transfer: buffer => buffer.transfer(),
};
// `at` makes the change when it is called, or converted to a number.
const operations = [
  (a, at) => a.fill(a[0], at(1), 60),
  (a, at) => a.fill(at(1)),
  (a, at) => a.copyWithin(at(2), 1, 50),
  (a, at) => a.copyWithin(0, 30, at(60)),
  (a, at) => a.slice(1, at(60)),
  (a, at) => a.subarray(at(1), 60),
  (a, at) => a.set(a, at(0)),
  (a, at) => a.set([a[0], at(1), a[0], a[0]], 40),
  (a, at) => a.set({ length: 60, get 3() { return at.now(), a[0]; }, 59: a[0] }),
  (a, at) => a.with(at(60), a[0]),
  (a, at) => a.with(60, at(1)),
  (a, at) => a.at(at(60)),
  (a, at) => a.indexOf(a[0], at(5)),
  (a, at) => a.lastIndexOf(a[0], at(60)),
  (a, at) => a.includes(undefined, at(5)),
  (a, at) => a.join({ toString: () => (at.now(), ",") }),
  (a, at) => a.sort((x, y) => (at.now(), x < y ? -1 : 1)),
  (a, at) => a.toSorted((x, y) => (at.now(), x < y ? 1 : -1)),
  (a, at) => a.map(x => (at.now(), x)),
  (a, at) => a.filter(() => (at.now(), true)),
  (a, at) => a.reduce((sum, x) => (at.now(), x)),
  (a, at) => a.findLast(() => (at.now(), false)),
  (a, at) => { for (const x of a) at.now(); },
  (a, at) => (a[60] = at(1)),
  (a, at) => Reflect.defineProperty(a, 60, { value: at(1) }),
  (a, at) => Atomics.store(a, 60, at(1)),
  (a, at) => Atomics.compareExchange(a, at(60), a[0], a[0]),
  (a, at) => new DataView(a.buffer).setFloat64(400, at(1)),
  (a, at) => new DataView(a.buffer, at(400)),
  (a, at) => new a.constructor(a.buffer, 8, at(50)),
  (a, at) => a.buffer.slice(8, at(400)),
  (a, at) => a.buffer.resize(at(4000)),
  (a, at) => a.buffer.transfer(at(100)),
];

let done = 0;
const refused = {};
for (const C of constructors) {
  for (const length of [62, undefined]) {
    for (const [name, change] of Object.entries(changes)) {
      for (const operation of operations) {
        const buffer = new ArrayBuffer(8 + 62 * C.BYTES_PER_ELEMENT, { maxByteLength: 4096 });
        const array = new C(buffer, 8, length), big = C === BigInt64Array;
        array.fill(big ? 7n : 7);
        let left = 1;
        const now = () => { if (left-- > 0) change(buffer); };
        const at = Object.assign(value => ({
          valueOf: () => (now(), value),
          [Symbol.toPrimitive]: () => (now(), value),
        }), { now });
        try {
          operation(array, at);
          done++;
        } catch (error) {
          if (!(error instanceof TypeError || error instanceof RangeError)) throw error;
          if (!big) refused[error.message] = name;
        }
        for (let i = 0; i < array.length; i++) if (array[i] === undefined) throw new Error("a hole");
        if (buffer.detached) continue;
        const end = buffer.byteLength;
        buffer.resize(Math.min(end + 64, 4096));
        if (new Uint8Array(buffer, end).some(x => x !== 0)) throw new Error(`after ${name}, ${operation} writes behind the end`);
      }
    }
  }
}
if (done < 1000) throw new Error(`only ${done} operations were possible`);
for (const message of ["TypedArray out of bounds", "Index out of bounds", "DataView is out of bounds"])
  if (!refused[message]) throw new Error("never refused: " + message);

// A shrunk buffer forgets its tail.
const buffer = new ArrayBuffer(200000, { maxByteLength: 200000 });
new Uint8Array(buffer).fill(7);
buffer.resize(5000);
buffer.resize(200000);
const bytes = new Uint8Array(buffer);
if (bytes[4999] !== 7 || bytes.subarray(5000).some(x => x !== 0)) throw new Error("old bytes came back");

// What no memory can hold is refused, and changes nothing.
for (const attempt of [
  () => new Uint8Array(2 ** 52),
  () => new ArrayBuffer(0, { maxByteLength: 2 ** 52 }),
  () => Object.keys(new Uint8Array(2 ** 31)),
  () => new Uint8Array(1e9).join("a long separator"),
]) {
  try {
    attempt();
  } catch (error) {
    if (error instanceof RangeError) continue;
    throw error;
  }
  throw new Error(`possible: ${attempt}`);
}
