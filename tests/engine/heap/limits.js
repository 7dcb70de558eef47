// Not in stress mode: too long for it.
// Whatever asks for too much memory gets a RangeError, and the script goes on.
limitMemory(64000000);

// A buffer that is larger than all that may live fails where it is made, not behind that.
try { new ArrayBuffer(80000000); } catch {}

const half = "x".repeat(2 ** 24), long = new Array(2 ** 22).fill(65);
const requests = {
    "s += s": () => { let s = "x"; for (;;) s += s; },
    "s = 'y' + s": () => { let s = half; for (;;) s = half + s; },
    "texts that nobody has read yet": () => {
        const start = "x".repeat(2 ** 20) + "y", texts = [];
        for (let i = 0; i < 1000; i++) texts.push(start + i);
        texts.sort();
    },
    "two such texts": () => {
        const a = half + "a", b = half + "b";
        try { Object(a); } catch { return; }  // not the handler of what comes behind it
        return a === b;
    },
    template: () => { let s = half; for (;;) s = `${s}${s}${s}`; },
    repeat: () => half.repeat(2 ** 40),
    padStart: () => "x".padStart(2 ** 31, "xy"),
    replaceAll: () => half.replaceAll("x", half.slice(0, 2 ** 10)),
    toUpperCase: () => "ß".repeat(2 ** 25).toUpperCase().repeat(9),
    split: () => half.split(""),
    matchAll: () => [...half.matchAll(/./g)],
    join: () => Array(2 ** 32 - 1).join(),
    push: () => { for (const a = []; ;) a.push(1); },
    "push objects": () => { for (const a = []; ;) a.push({ a }); },
    "linked list": () => { for (let a; ;) a = { a }; },
    closures: () => { for (let f; ;) { const g = f; f = () => g; } },
    fill: () => new Array(2 ** 32 - 1).fill(0),
    flatMap: () => long.flatMap(() => long),
    from: () => Array.from({ length: 2 ** 32 - 1 }),
    "concat in circles": () => { for (let a = [1]; ;) a = a.concat(a); },
    "array of spreads": () => { for (let a = [1]; ;) a = [...a, ...a]; },
    "spread call": () => Math.max(...long, ...long, ...long),
    apply: () => String.fromCharCode.apply(null, { length: 2 ** 32 }),
    ArrayBuffer: () => new ArrayBuffer(2 ** 40),
    resize: () => new ArrayBuffer(1, { maxByteLength: 2 ** 27 }).resize(2 ** 27),
    "buffers that are kept": () => { for (const a = []; ;) a.push(new Uint8Array(2 ** 20)); },
    "typed array": () => new Float64Array({ length: 2 ** 50 }),
    "typed array of endless values": () => new Float64Array(function* () { for (;;) yield 1; }()),
    Map: () => { const map = new Map; for (let i = 0; ; i++) map.set(i, i); },
    Set: () => { const set = new Set; for (let i = 0; ; i++) set.add({}); },
    WeakMap: () => { const map = new WeakMap; for (let key = {}; ;) map.set(key, key = { key }); },
    dictionary: () => { const object = {}; for (let i = 0; ; i++) object["key " + i] = i; },
    "BigInt <<": () => 1n << 2n ** 40n,
    "BigInt **": () => 3n ** 2n ** 40n,
    "BigInts that are kept": () => { for (const a = []; ;) a.push(1n << 10000000n); },
    "JSON.stringify": () => JSON.stringify(Array(200).fill(half)),
    "JSON.parse": () => JSON.parse("[" + "[],".repeat(2 ** 21) + "1]"),
    eval: () => eval("1" + "+1".repeat(2 ** 22)),
    promises: () => { for (const a = []; ;) a.push(Promise.resolve()); },
    generators: () => { for (const a = []; ;) { const g = function* () { yield 1; }(); g.next(); a.push(g); } },
};
for (const [name, request] of Object.entries(requests)) {
    try {
        request();
        throw new Error("no error");
    } catch (error) {
        if (!(error instanceof RangeError)) throw new Error(`${name}: ${error}`);
    }
}

// What the aborted block held is free at once, its variables in the same function included.
try {
    const numbers = [];
    for (;;) numbers.push(numbers.length);
} catch {}
const more = [];
for (let i = 0; i < 300000; i++) more.push({ i });
if (more.length !== 300000) throw new Error("no memory came back");
