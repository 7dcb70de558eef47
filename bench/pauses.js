// The longest pauses of the collector with 100 and 500 MB of small records alive.
function* records(count) {
  for (let i = 0; i < count; i++) yield { id: i, name: "record " + i, place: [i, i + 1], next: null };
}
for (const megabytes of [100, 500]) {
  const alive = [...records(megabytes * 5000)];
  let longest = 0, last = performance.now();
  for (let i = 0; i < megabytes * 40000; i++) {
    alive[i % alive.length].next = { i };
    const now = performance.now();
    if (now - last > longest) longest = now - last;
    last = now;
  }
  console.log(`${megabytes} MB: ${longest.toFixed()} ms`);
}
