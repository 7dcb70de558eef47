// Two agents add to one cell, then wake each other in turns; asynchronous waits settle either way.
const cells = new Int32Array(new SharedArrayBuffer(16));
$262.agent.start(`
  $262.agent.receiveBroadcast(buffer => {
    const cells = new Int32Array(buffer);
    for (let i = 0; i < 200000; i++) Atomics.add(cells, 0, 1);
    for (let turn = 1; turn < 100; turn += 2) {
      while (Atomics.load(cells, 1) < turn) Atomics.wait(cells, 1, turn - 1);
      Atomics.store(cells, 1, turn + 1);
      Atomics.notify(cells, 1);
    }
    while (Atomics.notify(cells, 2) === 0) $262.agent.sleep(1);
    $262.agent.leaving();
  });
`);
$262.agent.broadcast(cells.buffer);
for (let i = 0; i < 200000; i++) Atomics.add(cells, 0, 1);
for (let turn = 0; turn < 100; turn += 2) {
  while (Atomics.load(cells, 1) < turn) Atomics.wait(cells, 1, turn - 1);
  Atomics.store(cells, 1, turn + 1);
  Atomics.notify(cells, 1);
}
while (Atomics.load(cells, 1) < 100) Atomics.wait(cells, 1, 99);
print(cells[0], cells[1]);

Atomics.waitAsync(cells, 2, 0, 60000).value.then(result => {
  print(result);
  return Atomics.waitAsync(cells, 3, 0, 10).value;
}).then(print);
print(Atomics.waitAsync(cells, 3, 1).value, Atomics.wait(cells, 3, 0, 0.5));
