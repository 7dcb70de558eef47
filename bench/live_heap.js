// A heap of a million living objects beside much that dies.
const keep = [];
for (let i = 0; i < 1000000; i++) keep.push({ i, next: keep[i >> 1] });
let sum = 0;
for (let i = 0; i < 10000000; i++) sum += { value: i & 7 }.value;
console.log(keep.length, sum);
