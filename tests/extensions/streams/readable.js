// ReadableStream with default readers, iteration and `from`.
import { assertEqual, assertRejects, assertThrows, collect, settle, stateOf } from "../fixtures/check.js";

const open = (source = {}, strategy) => {
    let controller;
    const stream = new ReadableStream({ ...source, start(c) { controller = c; } }, strategy);
    return { stream, controller };
};

// Construction
assertEqual(open().controller.desiredSize, 1);
assertEqual(String(new ReadableStream()), "[object ReadableStream]");
assertEqual(Object.keys(ReadableStream.prototype).join(), "locked,cancel,getReader,pipeTo,pipeThrough,tee,values");
assertEqual(ReadableStream.prototype.values, ReadableStream.prototype[Symbol.asyncIterator]);
const order = [];
new ReadableStream(new Proxy({}, { get: (_, name) => { order.push(name); } }));
assertEqual(order.join(), "autoAllocateChunkSize,cancel,pull,start,type");
for (const [make, message] of [
    [() => new ReadableStream(null), "TypeError: Underlying source cannot be null"],
    [() => new ReadableStream(1), "TypeError: Expected a dictionary"],
    [() => new ReadableStream({ pull: 1 }), "TypeError: pull must be callable"],
    [() => new ReadableStream({ type: "text" }), "TypeError: Invalid enumeration value"],
    [() => new ReadableStream({}, { highWaterMark: -1 }), "RangeError: Invalid high water mark"],
    [() => new ReadableStream({ type: "bytes" }, { size() {} }),
        "RangeError: Byte streams cannot have a size algorithm"],
    [() => new ReadableStream().getReader({ mode: "bytes" }), "TypeError: Invalid enumeration value"],
    [() => new ReadableStream().getReader({ mode: "byob" }), "TypeError: BYOB requires a byte stream"],
    [() => new ReadableStreamDefaultController(), "TypeError: Illegal constructor"],
    [() => new ReadableStreamDefaultReader({}), "TypeError: Incompatible stream receiver"],
    [() => ReadableStream.from("text"), "TypeError: Expected an iterable object"],
    [() => ReadableStream.from({}), "TypeError: Expected an iterable"],
]) assertThrows(make, message);

// Chunks reach a waiting read without a look at their size; queued ones are measured.
{
    const sizes = [];
    const { stream, controller } = open({}, { highWaterMark: 5, size: chunk => sizes.push(chunk) && chunk });
    const reader = stream.getReader();
    assertThrows(() => stream.getReader(), "TypeError: ReadableStream is locked");
    const read = reader.read();
    controller.enqueue(3);
    assertEqual(JSON.stringify(await read), '{"value":3,"done":false}');
    controller.enqueue(4);
    assertEqual(sizes.join(), "4");
    assertEqual(controller.desiredSize, 1);
    controller.close();
    assertThrows(() => controller.enqueue(5), "TypeError: Stream cannot accept data");
    assertEqual(await stateOf(reader.closed), "pending");
    assertEqual((await reader.read()).value, 4);
    assertEqual((await reader.read()).done, true);
    assertEqual(await stateOf(reader.closed), "fulfilled");
    reader.releaseLock();
    await assertRejects(reader.closed, "TypeError: Reader lock was released");
    await assertRejects(reader.read(), "TypeError: Reader lock was released");
}

// A size that is none errors the stream.
{
    const { stream, controller } = open({}, { size: () => -1 });
    assertThrows(() => controller.enqueue("a"), "RangeError: Invalid chunk size");
    await assertRejects(stream.getReader().read(), "RangeError: Invalid chunk size");
}

// Pulls don't overlap, and stop at the high water mark.
{
    let running = 0, count = 0;
    const stream = new ReadableStream({
        async pull(controller) {
            assertEqual(++running, 1);
            await settle();
            controller.enqueue(count++);
            running--;
        },
    }, { highWaterMark: 3 });
    for (let i = 0; i < 8; i++) await settle();
    assertEqual(count, 3);
    const reader = stream.getReader();
    const reads = await Promise.all([1, 2, 3, 4, 5].map(() => reader.read()));
    assertEqual(reads.map(({ value }) => value).join(), "0,1,2,3,4");
    const pending = reader.read();
    reader.releaseLock();
    await (count === 5 ? assertRejects(pending, "TypeError: Reader lock was released") : pending);
    await stream.cancel();
}

// Cancelling, and failing sources
{
    const reasons = [];
    const { stream } = open({ cancel(reason) { reasons.push(reason); return "ignored"; } });
    assertEqual(await stream.cancel("why"), undefined);
    await stream.cancel("again");
    assertEqual(reasons.join(), "why");
    await assertRejects(new ReadableStream({ cancel() { throw "no"; } }).cancel(), "no");
    await assertRejects(new ReadableStream({ pull() { throw "dry"; } }).getReader().read(), "dry");
    const locked = new ReadableStream();
    locked.getReader();
    await assertRejects(locked.cancel(), "TypeError: ReadableStream is locked");
    await assertRejects(ReadableStream.prototype.cancel.call({}), "TypeError: Incompatible stream receiver");
}

// Iteration and `from`
{
    assertEqual((await collect(ReadableStream.from([1, Promise.resolve(2), 3]))).join(), "1,2,3");
    let ended = false;
    async function* count() {
        try {
            for (let i = 0; ; i++) yield i;
        } finally {
            ended = true;
        }
    }
    const kept = ReadableStream.from(count());
    for await (const value of kept.values({ preventCancel: true })) if (value === 2) break;
    assertEqual(ended || kept.locked, false);
    for await (const value of kept) {
        assertEqual(value, 3);
        break;
    }
    assertEqual(ended, true);
    const iterator = ReadableStream.from(["a", "b"]).values();
    const steps = await Promise.all([iterator.next(), iterator.next(), iterator.next(), iterator.return("end")]);
    assertEqual(JSON.stringify(steps), '[{"value":"a","done":false},{"value":"b","done":false},{"done":true},' +
        '{"value":"end","done":true}]');
    const failing = ReadableStream.from({ [Symbol.iterator]: () => ({ next: () => 1 }) });
    await assertRejects(failing.getReader().read(), "TypeError: Iterator result must be an object");
}

// Many queued chunks cost no more each than few.
{
    const { stream, controller } = open();
    for (let i = 0; i < 100000; i++) controller.enqueue(i);
    controller.close();
    let sum = 0;
    for await (const value of stream) sum += value;
    assertEqual(sum, 4999950000);
}
