// Not in stress mode: too long for it.
// What a script has let go of is given back, whoever held on to it for a while.
limitMemory(64000000);

const kept = [];
const rounds = {
    "keys of a WeakMap": () => {
        const map = new WeakMap, keys = Array.from({ length: 200000 }, () => ({}));
        for (const key of keys) map.set(key, 1);
        kept.push(map);
    },
    "entries of a Map": () => {
        const map = new Map;
        for (let i = 0; i < 200000; i++) map.set(i, i);
        for (let i = 0; i < 200000; i++) map.delete(i);
        kept.push(map);
    },
    "targets of a FinalizationRegistry": () => {
        const registry = new FinalizationRegistry(() => {});
        for (let i = 0; i < 200000; i++) registry.register({}, 1);
        kept.push(registry);
    },
    "attributes that change back and forth": () => {
        const name = "a" + kept.length, object = { [name]: 1 };
        for (let i = 0; i < 40000; i++) Object.defineProperty(object, name, { writable: i % 2 === 1 });
        kept.push(object);
    },
    "what lay where a function begins that waits, and what it has called left behind": () => {
        const fill = () => { const a = 1, b = 2, c = 3, list = new Array(100000).fill(a); return list.length + b + c; };
        const wait = async promise => { fill(); await promise; const a = fill(), b = a; return Math.max(a, b, 1, 2, 3, 4); };
        const walk = function* () { yield; const a = fill(), b = fill(), c = fill(), d = fill(); return a + b + c + d; };
        const never = new Promise(() => {});
        for (let i = 0; i < 10; i++) fill(), wait(never), fill(), kept.push(walk());
        kept.push(never);
    },
};
for (const [name, round] of Object.entries(rounds)) {
    try {
        for (let i = 0; i < 20; i++) round();
    } catch (error) {
        throw new Error(`${name}: ${error}`);
    }
}

// A new WeakRef keeps its target until the job ends.
const jobs = async () => { await 0; await 0; };
async function forget() {
    let object = {};
    const reference = new WeakRef(object);
    await jobs();
    object = null;
    $262.gc();
    return reference.deref();
}
forget().then(held => print(held ? "the copy of a function that waited held on" : "all given back"));
