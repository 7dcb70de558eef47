// Fractions need no memory.
let x = 0.5;
for (let i = 0; i < 30000000; i++) x = x * 1.0000001 + 0.1;
console.log(x > 0);
