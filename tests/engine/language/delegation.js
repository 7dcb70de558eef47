// yield* between generators: who is asked, woken, told and closed, also when somebody else resumes the inner ones.
const log = [];
const say = (...x) => log.push(x.map(v => typeof v === "object" && v !== null && !(v instanceof Error) ? JSON.stringify(v) : String(v)).join(" "));
function* leaf() { const got = yield 1; say("leaf got", got); try { yield 2; } catch (e) { say("leaf caught", e); yield "after"; } return "leaf done"; }
function* middle() { const r = yield* leaf(); say("middle has", r); try { yield* bad(); } catch (e) { say("middle caught", e.message); } return "m"; }
function* bad() { yield "b1"; throw new Error("from bad"); }
function* outer() { const r = yield* middle(); say("outer has", r); yield* [7, 8]; return 9; }
{ const g = outer(); say(g.next()); say(g.next("hello")); say(g.throw("T")); say(g.next()); say(g.next()); say(g.next()); say(g.next()); say(g.next()); say(g.next()); }
{ const g = outer(); g.next(); g.next(); say(g.return("R")); say(g.next()); }
// The inner one is resumed by others, ends, or runs.
{ const inner = leaf(); function* o() { const r = yield* inner; yield ["r", r]; } const g = o(); say(g.next()); say(inner.next()); say(inner.next()); say(g.next()); say(g.next()); }
{ let g; function* i() { yield 1; try { g.next(); } catch (e) { say(e.constructor.name); } yield 2; }
  const inner = i(); function* o() { try { yield* inner; } catch (e) { say("o", e.constructor.name); yield "x"; } } g = o(); say(g.next()); say(inner.next()); say(g.next()); say(g.next()); }
{ let g; function* i() { yield 1; try { g.next(); } catch (e) { say(e.constructor.name); } yield 2; } function* m() { yield* i(); } const mid = m();
  function* o() { try { yield* mid; } catch (e) { say("o", e.constructor.name); yield "x"; } } g = o(); say(g.next()); say(mid.next()); say(mid.next()); say(g.next()); }
// Result objects of foreign iterators come through as they are, `done` read once a level.
{ let reads = 0; const foreign = { [Symbol.iterator]() { return this; }, n: 0, next(v) { const n = ++this.n; return { get done() { ++reads; return n > 3; }, get value() { say("value of", n); return n; }, extra: n }; } };
  function* a() { yield 0; return yield* foreign; } function* b() { return yield* a(); } function* c() { say("c", yield* b()); }
  const g = c(); say(g.next()); const r = g.next(); say(Object.keys(r)); say(g.next().extra, reads); say(g.next().extra, reads); say(g.next(), reads); }
// A replaced next() counts from the next yield* on.
{ const proto = Object.getPrototypeOf(Object.getPrototypeOf((function* () {})())); const next = proto.next;
  function* i() { yield 1; yield 2; } function* o() { yield* i(); yield* i(); } const g = o(); say(next.call(g));
  proto.next = function (v) { say("mine"); return next.call(this, v); }; say(next.call(g)); say(next.call(g)); say(next.call(g)); proto.next = next; say(g.next()); }
// Deep chains
{ function* endless(n) { yield n; yield* endless(n + 1); } let last; try { for (const n of endless(0)) last = n; } catch (error) { say(error.constructor.name, last > 1000); } }
{ function* deep(n) { yield n; if (n) yield* deep(n - 1); } let sum = 0; for (const v of deep(300)) sum += v; say(sum); }
{ function* f(n) { try { if (n) yield* f(n - 1); else { yield 1; yield 2; } } finally { say("finally", n); } } for (const v of f(3)) { if (v == 2) break; } }
{ function* f() { yield 1; throw new TypeError("deep"); } function* o() { yield* f(); } const g = o(); g.next(); try { g.next(); } catch (e) { say(e.message); } say(g.next()); }
print(log.join("\n"));
