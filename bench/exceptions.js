// Errors thrown through a few calls, caught, and finally blocks passed.
class Refusal extends Error {}
function refuse(i) {
  if (i % 3 === 0) throw new Refusal("number " + i);
  if (i % 3 === 1) throw i;
  return i;
}
function attempt(i) {
  try { return refuse(i); } finally { passed++; }
}
let passed = 0, sum = 0;
for (let i = 0; i < 400000; i++) {
  try { sum += attempt(i); } catch (error) { sum += error instanceof Refusal ? error.message.length : 1; }
}
console.log(passed, sum);
