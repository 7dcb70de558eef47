// Functions that arrays call: map, filter, reduce and their like, on small and large arrays.
const numbers = Array.from({ length: 1000 }, (_, i) => i * 7 % 1000);
let sum = 0;
for (let round = 0; round < 500; round++) {
  sum += numbers.map(x => x + round).filter(x => x % 3 === 0).reduce((a, b) => a + b, 0);
  numbers.forEach((x, i) => { sum += x === i ? 1 : 0; });
  if (numbers.some(x => x < 0) || !numbers.every(x => x >= 0)) sum = 0;
  sum += numbers.findIndex(x => x === 993) + numbers.flatMap(x => x % 100 ? [] : [x]).length;
}
for (let i = 0; i < 200000; i++) sum += [i, 1, 2].map(x => x & 3).indexOf(2);
console.log(sum);
