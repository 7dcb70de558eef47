// Generators, async functions and async generators: what runs when, and how each can be left.
function* inner() {
  try {
    const told = yield "inner 1";
    print("  inner told", told);
    yield "inner 2";
    return "inner result";
  } catch (error) {
    print("  inner caught", error);
    yield "after the throw";
  } finally {
    print("  inner finally");
  }
}
function* outer() {
  const result = yield* inner();
  print("  result", result);
  try { yield "last"; } finally { yield "on the way out"; }
}
function drive(name, steps) {
  const generator = outer();
  for (const [method, value] of steps) {
    let answer;
    try { const { value: given, done } = generator[method](value); answer = given + (done ? " (done)" : ""); } catch (error) { answer = "threw " + error; }
    print(name, method, "->", answer);
  }
}
drive("run", [["next"], ["next", 5], ["next"], ["next"], ["next"], ["next"]]);
drive("throw", [["next"], ["throw", "x"], ["next"], ["return", 7], ["next"]]);
drive("return", [["next"], ["return", 7], ["next"]]);
drive("not begun", [["return", 7], ["next"]]);
drive("not begun", [["throw", "y"], ["next"]]);

function* running() { try { self.next(); } catch (error) { yield error instanceof TypeError; } }
const self = running();
print("runs already:", self.next().value);

const later = (value) => new Promise((resolve) => resolve(value));
async function counter(name, count) {
  for (let i = 0; i < count; i++) { print(name, i); await null; }
  return name + " done";
}
async function failing() { await null; throw "failure"; }
async function* numbers() {
  try { yield 1; yield later(2); yield* numbersAgain(); yield 5; } finally { print("numbers closed"); }
}
async function* numbersAgain() { yield 3; return "ignored"; }
const thenable = { then(resolve) { print("then called"); resolve("thenable"); } };

/// A request made while the queue gets its answers stands behind those that wait already.
async function requestInBetween() {
  const queue = async function* () {}(), order = [], asked = [];
  const ask = (name) => asked.push(queue.next().then(() => order.push(name)));
  Object.defineProperty(Object.prototype, "then", {
    get() { if (this.done && asked.length === 2) ask("in between"); }, configurable: true,
  });
  const first = queue.return();
  ask("second");
  ask("third");
  await first;
  await Promise.all(asked);
  delete Object.prototype.then;
  print(order.join(", "));
}

/// How many turns an async function takes.
async function turns(work) {
  let count = 0, over = false;
  work().then(() => over = true);
  while (!over) { await null; count++; }
  return count;
}

counter("a", 3).then(print);
counter("b", 2).then(print);
(async () => {
  try { await failing(); } catch (error) { print("caught", error); } finally { print("finally"); }
  print(await thenable);
  for await (const number of numbers()) { print("number", number); if (number === 3) break; }
  for await (const value of [later("from"), "an array"]) print(value);
  const closing = (async function* () { yield* { [Symbol.asyncIterator]: () => ({ next: () => ({}), return: () => failing() }) }; })();
  await closing.next();
  await closing.throw("lost").catch((error) => print("without throw():", error));
  const queue = numbers();
  const answers = await Promise.all([queue.next(), queue.next(), queue.return("stop"), queue.next()]);
  for (const { value, done } of answers) print(value, done);
  await requestInBetween();
  print(await turns(async () => { for await (const value of [1]) break; }),
    await turns(async () => { for await (const value of [1]); }));
  const inner = async function* () { yield 1; };
  const bare = { [Symbol.asyncIterator]: () => ({ next: () => ({}) }) };
  for (const delegate of [inner(), [1, 2], bare]) {
    const outer = (async function* () { yield* delegate; })();
    await outer.next();
    print("return through yield*:", await turns(async () => print((await outer.return(later("value"))).value)));
  }
})().then(() => print("end"));
print("synchronous part done");
