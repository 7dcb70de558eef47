// Ways out of loops, `finally` blocks, iterators and generators; each case lists what happened in order.
const cases = {
  "a call that is assigned to runs before the error": [(log) => {
    const f = () => log("called");
    try { (0, eval)("(f) => { f() = f() }")(f); } catch (error) { log(error.name); }
  }, "called,ReferenceError"],
  "a switch looks at the value that it began with": [(log) => {
    let x = 1;
    switch (x) { case ([x] = [5]).length: log("one"); break; default: log("other"); }
    switch (x) { case (x = 7, 7): log("seven"); break; case 5: log("five"); }
    switch (x) { case x++: log("old " + x); }
  }, "one,five,old 8"],
  "finally runs once on each way out": [(log) => {
    const f = (way) => {
      try {
        log("try");
        if (way) return "r";
        throw "x";
      } catch (error) {
        log("catch " + error);
      } finally {
        log("finally");
      }
      return "after";
    };
    log(f(0) + "|" + f(1));
  }, "try,catch x,finally,try,finally,after|r"],
  "the innermost finally comes first, a return in it wins": [(log) => {
    const f = () => {
      for (const value of [1, 2]) {
        try {
          try {
            return value;
          } finally {
            log("inner");
          }
        } finally {
          log("outer");
          if (value === 1) continue;
        }
      }
    };
    log(f());
  }, "inner,outer,inner,outer,2"],
  "break and continue with labels pass iterators": [(log) => {
    const loud = (name) => ({
      [Symbol.iterator]() {
        let i = 0;
        return { next: () => ({ value: i++, done: i > 3 }), return: () => (log("close " + name), {}) };
      },
    });
    outer: for (const a of loud("a")) {
      for (const b of loud("b")) {
        if (a === 0) continue outer;
        log(a + "" + b);
        if (b === 1) break outer;
      }
    }
  }, "close b,10,11,close b,close a"],
  "an error in next() closes nothing, one in the body does, and its own error wins": [(log) => {
    const run = (next, body) => {
      try {
        for (const value of { [Symbol.iterator]: () => ({ next, return() { log("return"); throw "late"; } }) }) body();
      } catch (error) {
        log(error);
      }
    };
    run(() => { throw "next"; });
    run(() => ({ done: false }), () => { throw "body"; });
  }, "next,return,body"],
  "a throwing return() at a break is not caught by a try inside the loop": [(log) => {
    const source = { [Symbol.iterator]: () => ({ next: () => ({ done: false }), return() { throw "return"; } }) };
    try {
      for (const value of source) {
        try {
          break;
        } catch {
          log("wrong");
        }
      }
    } catch (error) {
      log(error);
    }
  }, "return"],
  "closures see the variables of their turn": [(log) => {
    const all = [];
    for (let i = 0; i < 3; i++) all.push(() => i++, () => i);
    for (const key in { a: 1, b: 2 }) all.push(() => key);
    for (let value of [7, 8]) all.push(() => value);
    log(all[0](), all[1](), all[3](), all[6](), all[7](), all[8](), all[9]());
  }, "0 1 1 a b 7 8"],
  "switch falls through, and finds default last": [(log) => {
    const f = (x) => {
      switch (x) {
        case 1: log("one");
        default: log("default");
        case 2: log("two"); break;
        case "1": log("text");
      }
    };
    f(1), f(2), f("1"), f(9);
  }, "one,default,two,two,text,default,two"],
  "a generator runs its finally blocks when it is told to return": [(log) => {
    function* inner() {
      try {
        log(yield 1);
        yield 2;
      } finally {
        log("clean");
        yield 3;
      }
    }
    function* outer() {
      log("got " + (yield* inner()));
    }
    const g = outer();
    g.next();
    log(g.next("in").value, g.return(9).value, g.next().value, g.next().done);
  }, "in,clean,got 9,2 3  true"],
  "a let of another switch clause is not initialised": [(log) => {
    const f = (x) => {
      switch (x) {
        case 0: let a = 1; return a;
        case 1: return a;
      }
    };
    log(f(0));
    try { f(1); } catch (error) { log(error.name); }
  }, "1,ReferenceError"],
};

for (const name in cases) {
  const log = [];
  cases[name][0]((...items) => log.push(items.join(" ")));
  if (log.join() !== cases[name][1]) throw new Error(name + ": " + log.join());
}
