// What scripts make of arrays, of what all objects inherit, and of globals changes nothing for the web's interfaces.
import { check } from "./fixtures/check.js";

const broken = () => { throw new Error("broken"); };
const { defineProperty } = Object;
const names = Object.getOwnPropertyNames(globalThis);
const own = names.slice(names.indexOf("Temporal") + 1).filter(name => name !== "__quillmere__");

// Before any of their sources runs
const changed = ["push", "shift", "unshift", "pop", "splice", "indexOf", "includes", "map", "filter", "find", "some", "forEach", "join"];
const { prototype } = Array, kept = changed.map(name => prototype[name]);
const restore = () => { for (let i = 0; i < changed.length; i++) prototype[changed[i]] = kept[i]; };
const spoil = () => { for (let i = 0; i < changed.length; i++) prototype[changed[i]] = broken; };
spoil();
for (const name of ["hasOwnProperty", "isPrototypeOf", "get", "set", "value", "writable", "enumerable", "configurable"])
    defineProperty(Object.prototype, name, { __proto__: null, value: broken, writable: true, configurable: true });

const {
    AbortController, Blob, CompressionStream, Event, EventTarget, FormData, ReadableStream, TransformStream, URL,
    URLPattern, URLSearchParams, WritableStream, console, queueMicrotask, structuredClone,
} = globalThis;
for (const name of own) try { globalThis[name] = undefined; } catch {}  // some are read-only
const { Date, Int16Array } = globalThis;
globalThis.Date = class extends Date {};  // as fake timers do
globalThis.Int16Array = undefined;

/// Runs something while all is changed; what it gives is compared with everything in its place.
const results = [];
const run = async (name, operation) => {
    let result;
    try {
        result = await operation();
    } catch (error) {
        result = `${error}`;
    }
    results[results.length] = [name, result];
};

await run("streams", async () => {
    const seen = { __proto__: null, text: "" };
    const source = new ReadableStream({
        __proto__: null,
        start(controller) { for (const chunk of ["a", "b", "c"]) controller.enqueue(chunk); controller.close(); },
    });
    const [one, two] = source.tee();
    const upper = new TransformStream({ __proto__: null, transform(chunk, controller) { controller.enqueue(chunk.toUpperCase()); } });
    await one.pipeThrough(upper).pipeTo(new WritableStream({ __proto__: null, write(chunk) { seen.text += chunk; } }),
        { __proto__: null, signal: new AbortController().signal });
    for await (const chunk of two) seen.text += chunk;
    return seen.text;
});
await run("bytes", async () => {
    const stream = new ReadableStream({ __proto__: null, type: "bytes", pull(controller) {
        controller.byobRequest.view[0] = 7;
        controller.byobRequest.respond(1);
    } });
    const reader = stream.getReader({ __proto__: null, mode: "byob" });
    return `${(await reader.read(new Uint8Array(2))).value}`;
});
await run("compression", async () => {
    let size = 0;
    for await (const chunk of new Blob(["tea"]).stream().pipeThrough(new CompressionStream("gzip"))) size += chunk.length;
    return size > 3;
});
await run("structuredClone", () => {
    const buffer = new ArrayBuffer(8), map = new Map([["key", new Set([1, [2, , 3]])]]);
    const numbers = new Int16Array([6]);
    const clone = structuredClone({ buffer, map, date: new Date(5), numbers }, { __proto__: null, transfer: [buffer] });
    return `${clone.buffer.byteLength} ${buffer.byteLength} ${[...clone.map.get("key")][1].length} ${+clone.date} ${clone.numbers}`;
});
await run("transferred stream", async () => {
    const stream = new ReadableStream({ __proto__: null, start(controller) { controller.enqueue("x"); controller.close(); } });
    let text = "";
    for await (const chunk of structuredClone(stream, { __proto__: null, transfer: [stream] })) text += chunk;
    return text;
});
await run("events", () => {
    const target = new EventTarget(), controller = new AbortController();
    let count = 0;
    target.addEventListener("a", () => { ++count; }, { __proto__: null, once: true });
    target.addEventListener("a", () => { count += 10; }, { __proto__: null, signal: controller.signal });
    target.dispatchEvent(new Event("a"));
    controller.abort();
    target.dispatchEvent(new Event("a"));
    return `${count} ${controller.signal.reason.name}`;
});
await run("URL", () => {
    const url = new URL("../b?x=1&y=2&x=3", "http://host/a/c/");
    url.searchParams.append("z", "ä");
    url.searchParams.delete("y");
    return `${url} ${url.searchParams.getAll("x")[1]} ${new URLSearchParams({ __proto__: null, q: "1" })} ` +
        `${new URLPattern({ __proto__: null, pathname: "/:name" }).exec("http://a/b").pathname.groups.name}`;
});
await run("FormData", () => {
    const form = new FormData();
    form.append("a", 1);
    form.set("a", 2);
    return `${[...form][0][1]} ${[...form.keys()][0]}`;
});
await run("console", () => {
    console.log("%s and %o", "text", [1, { __proto__: null, a: [new Map([[1, 2]])] }], new Set([1]), [1, , "x"], () => 1);
    console.table([{ __proto__: null, a: 1 }]);
    console.count(5);
    console.assert(true);
    return "printed";
});
await run("microtask", () => new Promise(queueMicrotask));

restore();
for (const name of ["get", "set", "value", "writable", "enumerable", "configurable"]) delete Object.prototype[name];
for (const [name, expected] of Object.entries({
    streams: "ABCabc",
    bytes: "7",
    compression: true,
    structuredClone: "8 0 3 5 6",
    "transferred stream": "x",
    events: "11 AbortError",
    URL: "http://host/a/b?x=1&x=3&z=%C3%A4 3 q=1 b",
    FormData: "2 a",
    console: "printed",
    microtask: undefined,
})) check(() => [name, results.find(([each]) => each === name)[1]], [name, expected]);
