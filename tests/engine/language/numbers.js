// Operators on numbers of all encodings, against the same operators on wrappers, which take the long way. Every result must
// be the same value as its copy in a Float64Array, also as a key.
const two53 = 2 ** 53;
const edges = [0, -0, 1, -1, 7, 0.5, -0.5, 0.1, 1 / 3, 1.25, 2 ** 24 + 0.5, 2 ** 25 + 0.5, 2 ** 31, -(2 ** 31), 2 ** 32 + 0.5, two53 - 1, two53,
  -two53, 1 - two53, two53 + 2, 1e21, 2 ** 256, 2 ** 257, -(2 ** 257) * 1.1, 2 ** -255, 2 ** -256 * 1.1, 5e-324, 1.7976931348623157e308, Infinity, -Infinity, NaN];
const operators = [(a, b) => a + b, (a, b) => a - b, (a, b) => a * b, (a, b) => a / b, (a, b) => a % b, (a, b) => a | b, (a, b) => a << b,
  (a, b) => a >>> b, (a, b) => a < b, (a, b) => a <= b, (a, b) => a > b, (a, b) => a >= b, (a, b) => (a < b ? 1 : 2), (a, b) => (a >= b ? 1 : 2), (a) => -a, (a) => a + 1, (a) => a - 1, (a) => ++a, (a) => --a];
const copy = new Float64Array(1);

for (const a of edges) {
  for (const b of edges) {
    for (const operator of operators) {
      const result = operator(a, b), expected = operator(Object(a), Object(b));
      if (!Object.is(result, expected)) throw new Error(`${operator} of ${a} and ${b}: ${result}, not ${expected}`);
      if (typeof result === "boolean") continue;
      copy[0] = result;
      if (!Object.is(copy[0], result) || !new Set([result]).has(copy[0]) || !({ [result]: 1 })[copy[0]] || !({ [result]: 1 })[String(result)])
        throw new Error(`${operator} of ${a} and ${b}: ${result} has two encodings`);
    }
    copy[0] = a;
    const equal = Object.is(a, b) ? a === a : a === 0 && b === 0;
    if ((a === b) !== equal || (a !== b) === equal || (copy[0] == b) !== equal) throw new Error(`${a} === ${b}`);
  }
}
for (const [a, b] of [["abcdefgh", "abcdefg"], ["abcdefgh", 1], [0, ""], [{}, {}], [null, undefined], [1n, 1], [1n << 70n, 2], [0.5, "0.5"]])
  if (a === b || b === a) throw new Error(`${String(a)} === ${String(b)}`);
if ("abcdefgh" !== "abcd" + "efgh" || 1n << 70n !== 2n ** 70n) throw new Error("equal values differ");
for (let i = 1; i < 3000; i++)
  if ((i / 7) ** 2 !== i / 7 * (i / 7)) throw new Error(`the square of ${i} / 7`);

// BigInts below 2^127 take a short way: the same bits 192 places further up take the long one.
const powers = [0n, 54n, 55n, 63n, 64n, 126n, 127n].map((bits) => 2n ** bits);
const bigints = powers.flatMap((power) => [power - 1n, power, power + 1n]).flatMap((number) => [number, -number]);
const shared = [(a, b) => a & b, (a, b) => a | b, (a, b) => a ^ b];
for (const a of bigints) {
  for (const b of bigints) {
    for (const operator of shared)
      if (operator(a, b) !== operator(a * 2n ** 192n, b * 2n ** 192n) / 2n ** 192n) throw new Error(`${operator} of ${a} and ${b}`);
  }
  for (const count of [0, 1, 55, 63, 64, 126, 127, 128]) {
    const power = 2n ** BigInt(count), rest = ((a % power) + power) % power;
    const right = a << BigInt(count) === a * power && (a >> BigInt(count)) * power + rest === a &&
      BigInt.asUintN(count, a) === rest && BigInt.asIntN(count, a) === (rest * 2n < power ? rest : rest - power);
    if (!right) throw new Error(`${a} by ${count} bits`);
  }
}
if (5n >> 2n ** 70n !== 0n || -5n << -(2n ** 50n) !== -1n || 0n << 2n ** 70n !== 0n) throw new Error("shifts out of all bits");
