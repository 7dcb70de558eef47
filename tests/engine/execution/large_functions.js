// Not in stress mode: too large for it.
// Functions of a size that only programs write: they run, or say that they are too large.
const list = (count, item, between = "") => Array.from({ length: count }, (_, i) => item(i)).join(between);
const tooLarge = "RangeError: Too many variables in one function";
const cases = {
  "locals": [`${list(60000, (i) => `let v${i} = ${i};`)} return v59999`, 59999],
  "more locals": [`${list(70000, (i) => `let v${i} = ${i};`)} return v69999`, tooLarge],
  "captured variables": [`${list(65000, (i) => `let v${i} = ${i};`)} return (() => v64999)()`, 64999],
  "more captured variables": [`${list(66000, (i) => `let v${i} = ${i};`)} return () => [${list(66000, (i) => "v" + i, ",")}]`, tooLarge],
  "private fields": [`return new class { ${list(66000, (i) => `#f${i} = ${i};`)} }`, tooLarge],
  "private accessors": [`return new class { ${list(30000, (i) => `get #a${i}() { return ${i}; } set #a${i}(v) {}`)} last = this.#a29999 }().last`, 29999],
  "constants": [`let sum = 0; ${list(70000, (i) => `sum += ${i}.5;`)} return sum`, 2450000000],
  "property names": [`const o = {}; ${list(70000, (i) => `o.p${i} = ${i};`)} return o.p69999`, 69999],
  "a long loop": [`let n = 0; for (let i = 0; i < 3; i++) { if (i === 1) continue; ${"n++;".repeat(100000)} } return n`, 200000],
  "cases": [`switch (99999) { ${list(100000, (i) => `case ${i}: return ${i};`)} }`, 99999],
  "arguments": [`return (function () { return arguments.length })(${list(100000, () => "1", ",")})`, 100000],
  "a template": ["return `" + "${1}a".repeat(100000) + "`.length", 200000],
  "ways through finally": [`let x = 5; for (;;) { try { ${list(20000, (i) => `if (x === -${i}) return ${i};`)} return "end" } finally { x++ } }`, "end"],
};
for (const [name, [body, wanted]] of Object.entries(cases)) {
  let got;
  try { got = new Function(body)(); } catch (error) { got = String(error); }
  if (got !== wanted) throw new Error(name + ": " + got);
}
