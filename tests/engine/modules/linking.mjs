// What a graph of modules does as a whole: order, failures that stay, ambiguous names, names that are not there yet.
import * as self from "./linking.mjs";
export function receiver() {
    return this;
}
if (self.receiver() !== self || typeof self.log !== "undefined") throw new Error("a namespace and its functions");

const log = [];
globalThis.note = text => log.push(text);
const outcome = async name => {
    try {
        const module = await import(`./fixtures/${name}.mjs`);
        return Reflect.ownKeys(module).map(String).join();
    } catch (error) {
        return `${error.name}: ${error.message}`;
    }
};
const cases = [
    // A failed module fails again with the same error, without running again; so does what imports it.
    ["throws", "Error: thrown once"],
    ["throws", "Error: thrown once"],
    ["imports_throwing", "Error: thrown once"],
    // Linking is tried again.
    ["imports_missing", "SyntaxError: resolution is null or ambiguous"],
    ["imports_missing", "SyntaxError: resolution is null or ambiguous"],
    // `x` comes from two modules; `default` never comes through `*`.
    ["stars", "all,y,z,Symbol(Symbol.toStringTag)"],
    // Both wait for one module that awaits, and go on in the order in which they were imported.
    ["wait_both", "Symbol(Symbol.toStringTag)"],
    // The other module that it waits for ends later and must not run it.
    ["waits_for_throwing", "Error: thrown later"],
    ["barrel", "first,second,value,Symbol(Symbol.toStringTag)"],
];
for (const [name, expected] of cases) {
    const found = await outcome(name);
    if (found !== expected) throw new Error(`${name}: ${found}`);
}
while (!log.includes("awaited again")) await 0;
const expected =
    "throws,awaited,one,two,both,attempted to access uninitialized binding value,called: second,awaited again";
if (log.join() !== expected) throw new Error(log.join());
