// Sorting numbers, texts and records, with and without a function that compares.
let seed = 1;
const random = () => (seed = seed * 48271 % 2147483647);
const numbers = Array.from({ length: 100000 }, random);
const records = numbers.map(n => ({ n, name: "name " + n % 5000 }));
let sum = 0;
for (let round = 0; round < 2; round++) {
  sum += [...numbers].sort((a, b) => a - b)[500];
  sum += [...numbers].sort()[500];
  sum += records.toSorted((a, b) => a.name < b.name ? -1 : a.name > b.name ? 1 : a.n - b.n)[500].n;
  sum += Float64Array.from(numbers).sort()[500];
}
console.log(sum);
