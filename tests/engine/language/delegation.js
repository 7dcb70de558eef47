// yield* between generators: who is asked, woken, told and closed, also when somebody else resumes the inner ones.

const text = (value) => (typeof value === "object" && !(value instanceof Error) ? JSON.stringify(value) : String(value));
const say = (...values) => print("    " + values.map(text).join(" "));
const next = (generator, times = 1) => {
  while (times--) say(generator.next());
};

function* leaf() {
  const got = yield 1;
  say("leaf got", got);
  try {
    yield 2;
  } catch (error) {
    say("leaf caught", error);
    yield "after";
  }
  return "leaf done";
}
function* failing() {
  yield "from failing";
  throw new Error("failed");
}
function* middle() {
  say("middle has", yield* leaf());
  try {
    yield* failing();
  } catch (error) {
    say("middle caught", error.message);
  }
  return "middle done";
}
function* outer() {
  say("outer has", yield* middle());
  yield* [7, 8];
  return 9;
}

print("next() and throw() reach the innermost");
{
  const generator = outer();
  next(generator);
  say(generator.next("hello"));
  say(generator.throw("thrown"));
  next(generator, 6);
}

print("return() ends all");
{
  const generator = outer();
  next(generator, 2);
  say(generator.return("returned"));
  next(generator);
}

print("somebody else resumes the inner one, which ends");
{
  const inner = leaf();
  function* around() {
    yield ["inner has answered", yield* inner];
  }
  const generator = around();
  next(generator);
  next(inner, 2);
  next(generator, 2);
}

// With one generator more in between, too.
for (const wrap of [(inner) => inner, (inner) => (function* () { yield* inner; })()]) {
  print("somebody else resumes the inner one, which resumes the outer one");
  let generator;
  const inner = wrap((function* () {
    yield 1;
    try {
      generator.next();
    } catch (error) {
      say("inner caught", error.constructor.name);
    }
    yield 2;
  })());
  function* around() {
    try {
      yield* inner;
    } catch (error) {
      say("outer caught", error.constructor.name);
      yield "after";
    }
  }
  generator = around();
  next(generator);
  next(inner, 2);
  next(generator, 2);
}

print("results of other iterators come through as they are; each generator reads `done` once");
{
  let reads = 0, count = 0;
  const iterator = {
    [Symbol.iterator]() { return this; },
    next() {
      const number = ++count;
      return {
        get done() { return ++reads, number > 3; },
        get value() { return say("value", number, "is read"), number; },
        extra: number,
      };
    },
  };
  function* first() { return yield* iterator; }
  function* second() { return yield* first(); }
  function* third() { say("third has", yield* second()); }
  const generator = third();
  for (let i = 0; i < 3; i++) say("extra", generator.next().extra, "reads", reads);
  next(generator);
  say("reads", reads);
}

print("a next() that replaces that of all generators counts from the next yield* on");
{
  const prototype = Object.getPrototypeOf(leaf.prototype), original = prototype.next;
  function* inner() { yield 1; yield 2; }
  function* around() { yield* inner(); yield* inner(); }
  const generator = around();
  say(original.call(generator));
  prototype.next = function (value) {
    say("the new next()");
    return original.call(this, value);
  };
  for (let i = 0; i < 3; i++) say(original.call(generator));
  prototype.next = original;
  next(generator);
}

print("deep chains");
{
  function* countdown(number) {
    yield number;
    if (number) yield* countdown(number - 1);
  }
  let sum = 0;
  for (const value of countdown(300)) sum += value;
  say("sum", sum);

  function* endless(number) {
    yield number;
    yield* endless(number + 1);
  }
  let last;
  try {
    for (last of endless(0)) {}
  } catch (error) {
    say(error.constructor.name, "behind more than 1000:", last > 1000);
  }
}

print("break runs each finally, the innermost first");
{
  function* nested(level) {
    try {
      if (level) yield* nested(level - 1);
      else yield 1;
    } finally {
      say("finally", level);
    }
  }
  for (const value of nested(3)) break;
}

print("who doesn't catch an inner error has ended");
{
  function* around() { yield* failing(); }
  const generator = around();
  next(generator);
  try {
    generator.next();
  } catch (error) {
    say(error.message);
  }
  next(generator);
}
