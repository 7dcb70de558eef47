// Generators: a chain of them, a tree walked by yield*, and one that is sent values.
function* numbers(count) {
  for (let i = 0; i < count; i++) yield i;
}
function* map(values, change) {
  for (const value of values) yield change(value);
}
function* walk(node) {
  if (!node) return;
  yield* walk(node.left);
  yield node.value;
  yield* walk(node.right);
}
function tree(from, to) {
  if (from >= to) return null;
  const value = (from + to) >> 1;
  return { value, left: tree(from, value), right: tree(value + 1, to) };
}
function* total() {
  let sum = 0;
  for (;;) sum += yield sum;
}
let sum = 0;
for (const value of map(map(numbers(400000), x => x + 1), x => x * 2)) sum += value;
for (let round = 0; round < 4; round++) for (const value of walk(tree(0, 20000))) sum += value;
const totals = total();
totals.next();
for (let i = 0; i < 300000; i++) sum += totals.next(1).value & 1;
console.log(sum);
