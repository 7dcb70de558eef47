// 10,000 buffers of 1 MB that nobody keeps: the memory must stay small.
let sum = 0;
for (let i = 0; i < 10000; i++) sum += new Uint8Array(1 << 20).fill(i)[i];
console.log(sum);
