// The comparison function of sort sees a fixed sequence of calls, and is asked no more once it threw.
function calls(list) {
  const seen = [];
  list.sort((a, b) => (seen.push(a + ":" + b), a - b));
  return seen.join(" ");
}
print(calls([]), calls([1]), calls([2, 1]), calls([3, 1, 2]), calls([1, undefined, 0]));

const list = [3, 1, 2, 5, 4];
let asked = 0;
try {
  list.sort(() => { if (++asked === 3) throw "enough"; return -1; });
} catch (error) {
  print(error, asked, list);
}

// Equal elements keep their order, also in long lists; wild answers leave a permutation.
const records = [];
for (let i = 0; i < 500; i++) records.push({ key: (i * 7919) % 10, i });
records.sort((a, b) => a.key - b.key);
let stable = true;
for (let i = 1; i < 500; i++) {
  if (records[i - 1].key > records[i].key || (records[i - 1].key === records[i].key && records[i - 1].i > records[i].i)) stable = false;
}
let seed = 1;
records.sort(() => (seed = (seed * 48271) % 2147483647) % 3 - 1);
// A comparison function that contradicts itself gives some order, not the old one.
const shuffled = Array.from({ length: 50 }, (_, i) => i).sort(() => (seed = (seed * 48271) % 2147483647) % 2 - 0.5);
print(shuffled.some((each, i) => each !== i), shuffled.sort((a, b) => a - b).every((each, i) => each === i));
print(stable, records.reduce((sum, record) => sum + record.i, 0));
