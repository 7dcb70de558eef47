// A text that grows by one character a million times, read in between.
let s = "";
for (let i = 0; i < 1000000; i++) s += "x";
console.log(s.length, s.charCodeAt(999999));
