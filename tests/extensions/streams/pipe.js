// Piping, also with abort signals, and teeing.
import { check, collect, settle, stateOf } from "../fixtures/check.js";

const sink = (log, more = {}) => new WritableStream({
    write(chunk) { log.push(chunk); },
    close() { log.push("close"); },
    abort(reason) { log.push(`abort ${reason}`); },
    ...more,
});
const endless = log => new ReadableStream({
    async pull(controller) {
        await settle();
        controller.enqueue("x");
    },
    cancel(reason) { log.push(`cancel ${reason}`); },
});

{
    const log = [];
    await check(async () => await ReadableStream.from([1, 2]).pipeTo(sink(log)), undefined);
    const open = sink(log);
    await ReadableStream.from([3]).pipeTo(open, { preventClose: true });
    check(() => log.join(), "1,2,close,3");
    check(() => open.locked, false);
}

// A failing end tells the other.
{
    const log = [];
    const full = { write() { throw "full"; } };
    await check(() => endless(log).pipeTo(sink(log, full)), "full");
    const kept = endless(log);
    await check(() => kept.pipeTo(sink(log, full), { preventCancel: true }), "full");
    check(() => kept.locked, false);
    await check(() => new ReadableStream({ pull() { throw "dry"; } }).pipeTo(sink(log)), "dry");
    for (const preventClose of [true, false])
        await check(() => new Blob(["x"]).stream().pipeTo(sink([], full), { preventClose }), "full");
    const closed = sink(log);
    await closed.close();
    await check(() => endless(log).pipeTo(closed), "TypeError: Destination is closing");
    check(() => log.join(), "cancel full,abort dry,close,cancel TypeError: Destination is closing");
}

// An end that has failed already is told to the other at once, though that is about to close.
{
    const log = [], closing = sink(log), broken = new ReadableStream({ start(controller) { controller.error("broken"); } });
    const closed = closing.close();
    await Promise.all([check(() => broken.pipeTo(closing), "broken"), check(() => closed, "broken")]);
    check(() => log.join(), "abort broken");
}

// Begun while the first chunk is being measured
{
    const log = [];
    let piped;
    const source = new ReadableStream({
        pull(controller) {
            controller.enqueue(1);
            controller.close();
        },
    }, { highWaterMark: 1, size() { return piped = source.pipeTo(sink(log)), 1; } });
    await settle();
    await piped;
    check(() => log.join(), "1,close");
}

// Locks
{
    const locked = new ReadableStream();
    locked.getReader();
    await check(() => locked.pipeTo(new WritableStream()), "TypeError: Cannot pipe locked streams");
    check(() => locked.pipeThrough(new TransformStream()), "TypeError: Cannot pipe locked streams");
    check(() => new ReadableStream().pipeThrough(1), "TypeError: Expected a readable/writable pair");
    check(() => new ReadableStream().pipeThrough({}), "TypeError: Incompatible stream receiver");
}

// Tees
{
    const object = {};
    const [left, right] = ReadableStream.from([object, 2, 3]).tee();
    const [lefts, rights] = await Promise.all([collect(left), collect(right)]);
    check(() => lefts[0] === object && rights[0] === object, true);
    check(() => lefts.length + rights.length, 6);

    const log = [];
    const branches = endless(log).tee();
    const first = branches[0].cancel("a");
    await settle();
    check(() => log.length, 0);
    await Promise.all([first, branches[1].cancel("b")]);
    check(() => log.join(), "cancel a,b");

    const failing = new ReadableStream({ pull() { throw "dry"; } }).tee();
    for (const branch of failing) await check(() => branch.getReader().read(), "dry");
}

// A signal stops both ends.
{
    const log = [], controller = new AbortController();
    const piped = endless(log).pipeTo(sink(log, { write() { controller.abort("stop"); } }), controller);
    await check(() => piped, "stop");
    await check(() => ReadableStream.from([1]).pipeTo(sink(log), { signal: AbortSignal.abort("early") }), "early");
    check(() => log.join(), "abort stop,cancel stop,abort early");
    await check(() => endless(log).pipeTo(sink(log), { signal: {} }), "TypeError: Expected an AbortSignal");
}

// A chunk that has been read is written, whatever ends the pipe meanwhile. One that comes later stays in the source.
for (const end of ["abort", "early abort", "error"]) {
    const log = [], stop = new AbortController(), kept = { preventAbort: true, preventCancel: true };
    let source, written;
    const readable = new ReadableStream({ start(controller) { source = controller; } });
    const writable = sink(log, { write: chunk => new Promise(resolve => { written = () => resolve(log.push(chunk)); }) });
    const piped = check(() => readable.pipeTo(writable, { ...kept, signal: stop.signal }), "end");
    await settle();
    if (end === "early abort") stop.abort("end");
    source.enqueue(1);
    end === "error" ? source.error("end") : stop.abort("end");
    await settle();
    if (end !== "error") source.enqueue(2);
    await check(() => stateOf(piped), "pending");
    written();
    await piped;
    check(() => log.join(), "1", end);
    if (end !== "error") await check(async () => (await readable.getReader().read()).value, 2);
}
{
    const stop = new AbortController();
    const source = new ReadableStream({ pull() { stop.abort("stop"); } }, { highWaterMark: 0 });
    await check(() => source.pipeTo(new WritableStream(), stop), "stop");
}
