// WritableStream, TransformStream and the queuing strategies.
import { check, collect, settle, stateOf } from "../fixtures/check.js";

/// A stream whose writes end when the test says so.
const open = (sink = {}, strategy) => {
    const log = [], writes = [];
    const stream = new WritableStream({
        write: chunk => new Promise((resolve, reject) => {
            log.push(`write ${chunk}`);
            writes.push({ resolve, reject });
        }),
        close() { log.push("close"); },
        abort(reason) { log.push(`abort ${reason}`); },
        ...sink,
    }, strategy);
    return { stream, writer: stream.getWriter(), log, writes };
};

for (const [make, message] of [
    [() => new WritableStream({ type: "bytes" }), "RangeError: WritableStream type must be undefined"],
    [() => new TransformStream({ readableType: "bytes" }), "RangeError: Transform stream types must be undefined"],
    [() => new WritableStreamDefaultController(), "TypeError: Illegal constructor"],
    [() => new CountQueuingStrategy({}), "TypeError: highWaterMark is required"],
    [() => CountQueuingStrategy.prototype.size, "TypeError: Incompatible strategy receiver"],
    [() => new WritableStream({}, { highWaterMark: -1 }), "RangeError: Invalid high water mark"],
]) check(make, message);
check(() => new CountQueuingStrategy({ highWaterMark: -1 }).highWaterMark, -1);
check(() => new ByteLengthQueuingStrategy({ highWaterMark: 1 }).size({ byteLength: 7 }), 7);

// Backpressure
{
    const { writer, log, writes } = open();
    check(() => writer.desiredSize, 1);
    const first = writer.write("a");
    check(() => writer.desiredSize, 0);
    await check(() => stateOf(writer.ready), "pending");
    writes[0].resolve();
    await first;
    await writer.ready;
    check(() => writer.desiredSize, 1);
    const closed = writer.close();
    await check(() => writer.write("b"), "TypeError: WritableStream is closing or closed");
    await closed;
    check(() => log.join(), "write a,close");
    check(() => writer.desiredSize, 0);
}

// An abort waits for the write in flight; queued ones are rejected.
{
    const { stream, writer, log, writes } = open();
    const first = writer.write("a"), second = writer.write("b");
    await settle();
    const aborted = writer.abort("stop");
    const closed = writer.close();
    await check(() => stateOf(aborted), "pending");
    writes[0].resolve();
    await first;
    await check(() => second, "stop");
    await aborted;
    await check(() => closed, "stop");
    await check(() => writer.closed, "stop");
    check(() => log.join(), "write a,abort stop");
    check(() => writer.desiredSize, null);
    await check(() => stream.close(), "TypeError: WritableStream is locked");
    writer.releaseLock();
    await check(() => writer.ready, "TypeError: Writer lock was released");
    check(() => stream.locked, false);
}

// Failing sinks and sizes
{
    const { writer, writes } = open();
    const write = writer.write("a");
    await settle();
    writes[0].reject("full");
    await check(() => write, "full");
    await check(() => writer.closed, "full");
    const sized = open({}, { size() { throw "unsized"; } }).writer;
    await check(() => sized.write("a"), "unsized");
    await check(() => open({}, { size: () => NaN }).writer.write("a"), "RangeError: Invalid chunk size");
}

// Transforms
{
    const { readable, writable } = new TransformStream();
    const writer = writable.getWriter(), object = {};
    const write = writer.write(object);
    await check(() => stateOf(write), "pending");
    const reader = readable.getReader();
    await check(async () => (await reader.read()).value, object);
    await write;

    // One chunk fills the readable side; the next waits until that is read.
    const seen = [], full = new TransformStream({
        transform(chunk, controller) {
            seen.push(chunk);
            controller.enqueue(chunk);
        },
    }, { highWaterMark: 3 }, { highWaterMark: 1 });
    const fullWriter = full.writable.getWriter();
    for (const chunk of "abc") fullWriter.write(chunk);
    await settle();
    check(() => seen.join(), "a");

    const log = [];
    const doubled = ReadableStream.from([1, 2, 3]).pipeThrough(new TransformStream({
        start(controller) { controller.enqueue("start"); },
        async transform(chunk, controller) {
            controller.enqueue(chunk);
            await settle();
            controller.enqueue(chunk * 2);
        },
        flush(controller) { controller.enqueue("flush"); },
        cancel() { log.push("cancel"); },
    }));
    await check(async () => (await collect(doubled)).join(), "start,1,2,2,4,3,6,flush");
    check(() => log.length, 0);

    const ended = new TransformStream({ transform(_, controller) { controller.terminate(); } });
    const endedWriter = ended.writable.getWriter();
    endedWriter.write("a").catch(() => {});
    await check(async () => (await collect(ended.readable)).length, 0);
    await check(() => endedWriter.write("b"), "TypeError: TransformStream was terminated");

    const failing = new TransformStream({ transform() { throw "broken"; } });
    const failingWriter = failing.writable.getWriter();
    failingWriter.write("a").catch(() => {});
    await check(() => failing.readable.getReader().read(), "broken");
    await check(() => failingWriter.closed, "broken");

    const reasons = [];
    const cancelled = new TransformStream({ cancel(reason) { reasons.push(reason); } });
    await cancelled.readable.cancel("enough");
    check(() => reasons.join(), "enough");
    await check(() => cancelled.writable.getWriter().write("a"), "enough");
}

// A sink's signal is the same before and after the abort.
for (const early of [true, false]) {
    let controller;
    const stream = new WritableStream({ start(c) { controller = c; } });
    const signal = early && controller.signal;
    await stream.abort("over");
    check(() => controller.signal.reason, "over");
    if (early) check(() => controller.signal, signal);
}
