// An object used as a dictionary of a million computed keys.
const count = 1000000;
const words = {};
for (let i = 0; i < count; i++) words["key" + i] = i;
let sum = 0;
for (let i = 0; i < count; i++) sum += words["key" + i];
for (let i = 0; i < count; i += 2) delete words["key" + i];
console.log(sum, Object.keys(words).length);
