// Patterns, defaults, rests and spreads of arrays and objects.
const swap = ([a, b]) => [b, a];
const move = ({ x, y, step = 1, ...rest }) => ({ x: x + step, y, ...rest });
let pair = [1, 2], place = { x: 0, y: 1, name: "here" }, sum = 0;
for (let i = 0; i < 400000; i++) {
  pair = swap(pair);
  const [first, ...others] = [...pair, i];
  place = move(place);
  const { x, name: { length } } = place;
  sum += first + others.length + x + length;
}
console.log(sum);
