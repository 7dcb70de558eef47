// How the console shows values.
console.log();
console.log("a%%b");
console.log("a%%b", 1);
console.log("%s and %s", "x");
console.log("%x", 1, "100%", "%");
console.log("%d|%i|%f|%d", "42px", 3.9, "abc", Symbol());
console.log("%cHi%c!", "COLOR: Red; font-weight: 700; background-color: rgb(1, 2, 3)", 5);
console.log("%cplain", "color: orange; font-weight: 699; color: rgb(256,0,0)");
console.log({ a: 1, b: true, c: "text", d: undefined, [Symbol("hidden")]: 1 }, [1, , "x"], -0, 10n, Symbol("s"));

class Point { x = 1; }
const cycle = { list: [] };
cycle.list.push(cycle, cycle);
console.log(new Point(), Point, () => 1, function named() {}, cycle);
console.log(new Map([["k", { v: 1 }]]), new Map(), new Set([1, "2"]), {}, Object.create(null), new Uint8Array([1, 2]));
console.log(new Date(0), new Date(NaN), new Error("plain"), Object.assign(new TypeError("more", { cause: 1 }), { code: 5 }));
console.log("%o %o %o", [1, 2, 3, 4, 5, 6], { a: 1, b: 2, c: 3, d: 4 }, Point);
console.log("%O %O", {}, "text");

console.table([{ a: 1, b: 2 }, { a: 3 }]);
console.table([1, 2]);
console.table([]);
console.table({ x: 1 });
console.table([{ a: 1, b: 2 }], ["b"]);
console.group("G");
console.log("inside");
console.group();
console.log("deeper");
console.groupEnd();
console.groupEnd();
console.groupEnd();
console.log("outside");
console.count();
console.count("other");
console.count();
console.countReset();
console.count();
console.assert(true, "not shown");
for (const fails of [() => console.count(Symbol()), () => console.table([], 5), () => console.log({ get x() { throw "getter" } })]) {
    try {
        fails();
    } catch (error) {
        console.log(error.message ?? error);
    }
}
