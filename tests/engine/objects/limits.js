// Not in stress mode: too deep and too long for it.
// Sizes that cost memory by use, and work that must not grow faster than they do.

function same(found, wanted, what) {
    if (!Object.is(found, wanted)) throw new Error(`${what}: ${found}, not ${wanted}`);
}

let object = { x: 1 };
for (let i = 0; i < 1000000; ++i) object = Object.create(object);
same(object.x, 1, "a long chain of prototypes");
same("y" in object, false, "a long chain of prototypes");
const met = [];
for (const key in object) met.push(key);
same(met.join(), "x", "a long chain of prototypes");
object.x = 2;
same(Object.keys(object).join(), "x", "a long chain of prototypes");

const arrays = [];
for (let i = 0; i < 100; ++i) {
    const array = [];
    array.length = 4294967295;
    array[4294967294] = i;
    arrays.push(array);
}
same(Object.keys(arrays[7]).join(), "4294967294", "a huge array");
same(arrays[99][4294967294], 99, "a huge array");
arrays[3].length = 2;
same(Object.keys(arrays[3]).length, 0, "a huge array");
let message;
try { arrays[4].length = -1; } catch (error) { message = `${error.name}: ${error.message}`; }
same(message, "RangeError: invalid array length", "a wrong length");

const words = {};
for (let i = 0; i < 200000; ++i) words["word " + i] = i;
for (let i = 0; i < 200000; ++i) if (words["word " + i] !== i) throw new Error("a dictionary");
for (let i = 0; i < 200000; ++i) delete words["word " + i];
same(Object.keys(words).length, 0, "a dictionary");

const queue = [];
for (let i = 0; i < 200000; ++i) queue.push(i);
for (let i = 0; i < 200000; i += 3) delete queue[i];
queue.length += 1000;
let sum = 0;
while (queue.length) sum += queue.shift() ?? 0;
same(sum, 13333266667, "a queue with holes");
