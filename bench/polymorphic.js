// One place that reads, writes and calls members of objects of twenty shapes.
const shapes = Array.from({ length: 20 }, (_, i) => {
  const Shape = class { area() { return this.size * i; } };
  return () => {
    const shape = new Shape();
    for (let k = 0; k < i; k++) shape["extra" + k] = k;
    shape.size = i + 1;
    return shape;
  };
});
const all = Array.from({ length: 2000 }, (_, i) => shapes[i % shapes.length]());
let sum = 0;
for (let round = 0; round < 1000; round++) {
  for (const shape of all) {
    sum += shape.area() + shape.size;
    shape.size ^= 1;
  }
}
console.log(sum);
