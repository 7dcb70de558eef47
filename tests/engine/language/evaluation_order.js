// The order of evaluation where registers hold the operands, and values that instructions fold away.
const results = [
  [() => { let x = 1; return x + (x = 5) + x; }, 11],
  [() => { let x = 1; return (x = 2) * x - x++ + x; }, 5],
  [() => { let a = [1, 2], i = 0; a[i] = a[(i = 1)]; return a.join(); }, "2,2"],
  [() => { let a = [0, 0], i = 0; a[i++] += i; return a.join() + i; }, "1,01"],
  [() => { let a = { v: 1 }, b = a; a.v = a = 3; return b.v + a; }, 6],
  [() => { let f = (x, y, z) => x * 100 + y * 10 + z, n = 1; return f(n, n = 2, n++); }, 122],
  [() => { let x = "a"; x += (x = "b", "c"); return x; }, "ac"],
  [() => { let n = 0; const key = { toString: () => "k" + n++ }, o = {}; o[key] ??= 1; o[key]++; return n + " " + o.k0; }, "2 1"],
  [() => { let x = 1; x = x++; return x; }, 1],
  [() => { let b = 5; switch (b) { case 1: return "one"; case b++: return "old"; default: return "none"; } }, "old"],
  [() => { var seen = typeof later; var later = 1; return seen; }, "undefined"],
  [() => { for (var i = 0; i < 2; i++) { var again; if (i === 1) return again; again = 7; } }, 7],
  [(a) => { var x = 3 || 0, y = x ?? 1, z = x && y; var v = true ? x : 1; return x * 1000 + y * 100 + z * 10 + v; }, 3333],
  [() => { var x = (1, 2) || x; var y = y || 4, z = typeof z && 5; return x * 100 + y * 10 + z; }, 245],
  [() => { var x = 1; { try { throw 0; } catch { var y = x; } } return y; }, 1],
  [() => NaN < 1 || NaN >= 1 ? 1 : !(NaN < 1) && !(1 > NaN) ? 2 : 3, 2],
  [() => { let n = 0; while (!(n >= 70000)) n += 35000; do n--; while (n > 69998); return n; }, 69998],
  [() => null ?? (0 || "") ?? 1, ""],
  [() => { const o = { a: { b() { return this.c; }, c: 4 } }; return [(o?.a.b)(), o.a?.["b"](), o.x?.y.z(), delete o?.a.c, o.a.c].join(); }, "4,4,,true,"],
  [() => { let t = ""; const v = (x) => ({ toString: () => (t += x, x) }); `${v(1)}${(t += "-")}${v(2)}`; return t; }, "1-2"],
  [(a = 1, b = () => a) => { var a = 2; return b() + a; }, 3],
  [(...rest) => rest.length, 0],
  [function () { "use strict"; return arguments.length + typeof this; }, "0undefined"],
  [() => { const { a = 1, ["b" + 1]: b, ...rest } = { b1: 2, c: 3, d: 4 }; return a + b + Object.keys(rest).join(); }, "3c,d"],
  [() => { let log = ""; const o = new Proxy({ x: 1 }, { has: (o, key) => key === "x" && (log += "?", true) });
    with (o) { x++; x += 2; } return log + o.x; }, "??????4"],
  [() => { "use strict"; try { notThere = globalThis.notThere = 1; } catch (error) { return error.name; } }, "ReferenceError"],
  [() => { try { class A extends (Object.freeze([]).x = 1, Object) {} } catch (error) { return error.name; } }, "TypeError"],
  [() => { try { class A { [delete Object.freeze({ a: 1 }).a]() {} } } catch (error) { return error.name; } }, "TypeError"],
  [() => { let log = ""; const key = { toString: () => log += "k" }; ({ [key]: log += "v", [key]() {} }); return log; }, "vkk"],
  [() => { Object.defineProperty(Number.prototype, "kind", { get() { "use strict"; return typeof this; }, configurable: true });
    const { kind } = 1, { ["kind"]: again } = 1; return kind + again + (1).kind; }, "objectobjectnumber"],
  [() => { class A extends null {} return Object.getPrototypeOf(new A()) === A.prototype; }, true],
  [() => { const parts = Array.from({ length: 2500 }, (_, i) => "${f(" + i + ")}"); return new Function("f", "return `" + parts.join("-") + "`")((x) => x).length; }, 11389],
  [() => { const name = "outer"; return (function (a = name, b = () => name) { var name = 1; eval(""); return a + b() + name; })(); }, "outerouter1"],
  [() => { const name = "outer"; with ({}) return (function (a = name) { let name = 1; with ({}) return a + name; })(); }, "outer1"],
  [() => { let [a, , b = a, ...c] = "xyzuv"; [a, b] = [b, a]; return a + b + c.length; }, "zx2"],
];

for (const [run, wanted] of results) {
  const got = run();
  if (got !== wanted) throw new Error(`${run} gives ${got}, not ${wanted}`);
}
