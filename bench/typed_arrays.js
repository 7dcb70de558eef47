// Typed arrays: a sieve, a blur and a histogram.
const size = 2000000, sieve = new Uint8Array(size);
let primes = 0;
for (let i = 2; i < size; i++) {
  if (sieve[i]) continue;
  primes++;
  for (let k = i * 2; k < size; k += i) sieve[k] = 1;
}
let picture = Float32Array.from({ length: 65536 }, (_, i) => i * 7919 % 256);
for (let round = 0; round < 10; round++) {
  const blurred = new Float32Array(picture.length);
  for (let i = 1; i < picture.length - 1; i++) blurred[i] = (picture[i - 1] + picture[i] + picture[i + 1]) / 3;
  picture = blurred;
}
const counts = new Uint32Array(256);
for (let round = 0; round < 20; round++) for (let i = 0; i < picture.length; i++) counts[picture[i] | 0]++;
console.log(primes, counts[127]);
