// Workers: what they are told, what they tell, and how they end.
import { check, collect, settle } from "../fixtures/check.js";
import { readTextFileSync } from "quillmere:fs";
import { env } from "quillmere:process";

const start = (file = "echo.js", options = {}) =>
    new Worker(new URL(`./fixtures/${file}`, import.meta.url), { type: "module", ...options });
const next = (worker, type = "message") =>
    new Promise(resolve => worker.addEventListener(type, resolve, { once: true }));
const ask = async (worker, question, data, transfer) => {
    const answer = next(worker);
    worker.postMessage({ ask: question, data }, transfer);
    return (await answer).data;
};

check(() => new Worker(), "TypeError: Failed to construct 'Worker': 1 argument required, but only 0 present.");
check(() => new Worker("a.js"), 'TypeError: Quillmere only supports module workers. Pass { type: "module" }.');
check(() => new Worker("http://127.0.0.1/a.js", { type: "module" }),
    "TypeError: Quillmere workers do not support HTTP(S) script URLs yet - use a local file path or file:// URL");

const worker = start("%65cho.js", { name: "Ada" });  // in a URL, any letter may be written so
await check(() => ask(worker, "who"), ["Ada", true, true]);

// Values arrive as structuredClone copies them, whichever way they take.
const echo = (data, transfer) => ask(worker, "echo", data, transfer);
const wide = Object.fromEntries(Array.from({ length: 200 }, (_, i) => [`key${i}`, { i }]));
for (const data of [
    undefined, null, -0, 1e300, 12345678901234567890n, "text \u{1F600} that is longer", { a: [{ b: 1 }, { b: 2 }], 7: "c", "": {} },
    wide,
]) await check(() => echo(data), data);
{
    const shared = { list: [] }, data = { shared, again: [shared, new Map([[1, shared]]), new Set([shared]), new Date(5)] };
    data.self = data;
    const copy = await echo(data);
    check(() => copy.self === copy && copy.again[0] === copy.shared && copy.again[1].get(1) === copy.shared, true);
    check(() => [copy.again[2].has(copy.shared), +copy.again[3]], [true, 5]);
}
check(() => worker.postMessage(() => 1), "DataCloneError: Function objects cannot be cloned");
Object.prototype.records = "mine";  // no part of a message
await check(() => ask(worker, "echo", [1]), [1]);
delete Object.prototype.records;

// A worker can do all but open windows.
{
    const here = Object.getOwnPropertyNames(__quillmere__), there = await ask(worker, "operations");
    check(() => here.filter(name => there.includes(name) === name.startsWith("internal_window_")), []);
}

// Events of messages tell what nobody can change.
{
    const answer = next(worker);
    worker.postMessage({ ask: "echo", data: 1 });
    const event = await answer;
    check(() => Object.entries(event), [["data", 1], ["ports", []], ["origin", ""], ["lastEventId", ""]]);
    check(() => event instanceof MessageEvent && Object.isExtensible(event), true);
    check(() => Object.getOwnPropertyDescriptor(event, "data"),
        { value: 1, writable: false, enumerable: true, configurable: false });
}

// What is transferred is gone here.
{
    const { buffer } = new Uint8Array([1, 2, 3]);
    const copy = await echo({ part: new Uint8Array(buffer, 1), data: new DataView(buffer, 2) }, [buffer]);
    check(() => buffer.detached && copy.part.join() + copy.data.getUint8(0), "2,33");
    check(() => copy.part.buffer === copy.data.buffer, true);
    check(() => worker.postMessage(1, { transfer: [buffer] }), "DataCloneError: Cannot transfer a detached ArrayBuffer");

    const other = new ArrayBuffer(8);
    check(() => other.byteLength, 8);
    await echo(new Set([other]), [other]);
    check(() => other.byteLength, 0);

    const words = ReadableStream.from([{ text: "tea" }, { text: "cup", more: new Map() }]);
    await check(async () => (await collect(await ask(worker, "shout", words, [words]))).join(), "TEA,CUP");
}

// Shared memory is the same everywhere.
{
    const memory = new SharedArrayBuffer(4), workers = Array.from({ length: 4 }, () => start());
    await Promise.all(workers.map(worker => ask(worker, "count", memory)));
    check(() => new Int32Array(memory)[0], 40000);
    for (const worker of workers) worker.terminate();
}

// A text is well-formed also when others write to its bytes while it is made.
{
    const bytes = new Uint8Array(new SharedArrayBuffer(10_000)).fill(97), writer = start(), decoder = new TextDecoder();
    await ask(writer, "who");
    const written = ask(writer, "flicker", bytes.buffer);
    for (let i = 0; i < 5000; i++) encodeURIComponent(decoder.decode(bytes));
    bytes[0] = 0;
    await written;
    writer.terminate();
}

// Errors are told at once.
for (const [file, text] of [
    ["missing.js", "Failed to read worker script PATH: No such file or directory"],
    ["wrong.js", "Parse error in worker module PATH: "],
    ["throwing.js", "TypeError: at once"],
]) {
    const { message, filename, lineno, colno } = await next(start(file), "error");
    check(() => [message.replace(filename, "PATH").slice(0, text.length), lineno, colno], [text, 0, 0]);
}
{
    const rejecting = start();
    rejecting.postMessage({ ask: "reject" });
    check(() => rejecting.onerror, null);
    await check(() => new Promise(resolve => rejecting.onerror = event => resolve(event.message)),
        "Runtime error: Unhandled promise rejection");
}

// What was posted before the end is handled, and no more.
{
    const told = [];
    worker.onmessage = ({ data }) => told.push(data);
    const posted = new Int32Array(new SharedArrayBuffer(4));
    worker.postMessage({ ask: "close", data: posted.buffer });
    worker.postMessage({ ask: "echo", data: "queued" });
    Atomics.store(posted, 0, 1);
    Atomics.notify(posted, 0);
    while (told.length < 2) await settle();
    check(() => told, [undefined, "queued"]);

    const memory = new SharedArrayBuffer(4), counting = start();
    await ask(counting, "who");
    counting.postMessage({ ask: "count", data: memory });
    counting.terminate();
    counting.postMessage({ ask: "count", data: memory });
    while (new Int32Array(memory)[0] < 10000) await settle();

    const endless = start("endless.js");
    await next(endless);
    endless.terminate();
}

// A worker also ends when its parent waits for what it holds.
{
    const locking = start("locking.js");
    await next(locking);
    locking.terminate();
    const database = new DatabaseSync(`${env.get("TMPDIR")}/locked.db`);
    check(() => database.prepare("INSERT INTO locked VALUES (1)").run().changes, 1);
}

// Once terminated it leaves no thread behind: else a program that starts one after another would soon get no more.
{
    const threads = () => Number(/Threads:\s*(\d+)/.exec(readTextFileSync("/proc/self/status"))[1]);
    const before = threads();
    for (let i = 0; i < 20; i++) {
        const short = start();
        await ask(short, "who");
        short.terminate();
    }
    await check(async () => { while (threads() >= before + 10) await settle(); }, undefined);
}
