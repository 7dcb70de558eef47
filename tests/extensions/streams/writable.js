// WritableStream, TransformStream and the queuing strategies.
import { assertEqual, assertRejects, assertThrows, collect, settle, stateOf } from "../fixtures/check.js";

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
]) assertThrows(make, message);
assertEqual(new CountQueuingStrategy({ highWaterMark: -1 }).highWaterMark, -1);
assertEqual(new ByteLengthQueuingStrategy({ highWaterMark: 1 }).size({ byteLength: 7 }), 7);

// Backpressure
{
    const { writer, log, writes } = open();
    assertEqual(writer.desiredSize, 1);
    const first = writer.write("a");
    assertEqual(writer.desiredSize, 0);
    assertEqual(await stateOf(writer.ready), "pending");
    writes[0].resolve();
    await first;
    await writer.ready;
    assertEqual(writer.desiredSize, 1);
    const closed = writer.close();
    await assertRejects(writer.write("b"), "TypeError: WritableStream is closing or closed");
    await closed;
    assertEqual(log.join(), "write a,close");
    assertEqual(writer.desiredSize, 0);
}

// An abort waits for the write in flight; queued ones are rejected.
{
    const { stream, writer, log, writes } = open();
    const first = writer.write("a"), second = writer.write("b");
    await settle();
    const aborted = writer.abort("stop");
    const closed = writer.close();
    assertEqual(await stateOf(aborted), "pending");
    writes[0].resolve();
    await first;
    await assertRejects(second, "stop");
    await aborted;
    await assertRejects(closed, "stop");
    await assertRejects(writer.closed, "stop");
    assertEqual(log.join(), "write a,abort stop");
    assertEqual(writer.desiredSize, null);
    await assertRejects(stream.close(), "TypeError: WritableStream is locked");
    writer.releaseLock();
    await assertRejects(writer.ready, "TypeError: Writer lock was released");
    assertEqual(stream.locked, false);
}

// Failing sinks and sizes
{
    const { writer, writes } = open();
    const write = writer.write("a");
    await settle();
    writes[0].reject("full");
    await assertRejects(write, "full");
    await assertRejects(writer.closed, "full");
    const sized = open({}, { size() { throw "unsized"; } }).writer;
    await assertRejects(sized.write("a"), "unsized");
    await assertRejects(open({}, { size: () => NaN }).writer.write("a"), "RangeError: Invalid chunk size");
}

// Transforms
{
    const { readable, writable } = new TransformStream();
    const writer = writable.getWriter(), object = {};
    const write = writer.write(object);
    assertEqual(await stateOf(write), "pending");
    const reader = readable.getReader();
    assertEqual((await reader.read()).value, object);
    await write;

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
    assertEqual((await collect(doubled)).join(), "start,1,2,2,4,3,6,flush");
    assertEqual(log.length, 0);

    const ended = new TransformStream({ transform(_, controller) { controller.terminate(); } });
    const endedWriter = ended.writable.getWriter();
    endedWriter.write("a").catch(() => {});
    assertEqual((await collect(ended.readable)).length, 0);
    await assertRejects(endedWriter.write("b"), "TypeError: TransformStream was terminated");

    const failing = new TransformStream({ transform() { throw "broken"; } });
    const failingWriter = failing.writable.getWriter();
    failingWriter.write("a").catch(() => {});
    await assertRejects(failing.readable.getReader().read(), "broken");
    await assertRejects(failingWriter.closed, "broken");

    const reasons = [];
    const cancelled = new TransformStream({ cancel(reason) { reasons.push(reason); } });
    await cancelled.readable.cancel("enough");
    assertEqual(reasons.join(), "enough");
    await assertRejects(cancelled.writable.getWriter().write("a"), "enough");
}

// A sink's signal is the same before and after the abort.
for (const early of [true, false]) {
    let controller;
    const stream = new WritableStream({ start(c) { controller = c; } });
    const signal = early && controller.signal;
    await stream.abort("over");
    assertEqual(controller.signal.reason, "over");
    if (early) assertEqual(controller.signal, signal);
}
