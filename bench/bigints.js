// BigInts of 64 bits and some of thousands: Fibonacci numbers, remainders, roots.
function gcd(a, b) {
  while (b) [a, b] = [b, a % b];
  return a;
}
let sum = 0n, a = 0n, b = 1n;
for (let i = 1n; i < 300000n; i++) sum += (i * i) % 1013n + gcd(i, 5040n);
for (let i = 0; i < 10000; i++) [a, b] = [b, a + b];
for (let i = 0n; i < 300000n; i++) if ((i & 3n) < 2n && i << 1n > 500n) sum -= i >> 2n;
console.log(String(sum), String(a).length, BigInt.asUintN(32, a));
