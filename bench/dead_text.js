// 10 GB of text that nobody keeps: the memory must stay small.
const megabyte = "x".repeat(1 << 20);
let length = 0;
for (let i = 0; i < 10000; i++) length += (megabyte + i).lastIndexOf("x");
console.log(length);
