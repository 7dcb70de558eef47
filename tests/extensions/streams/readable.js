// ReadableStream with default readers, iteration and `from`.
import { check, collect, settle, stateOf } from "../fixtures/check.js";

const open = (source = {}, strategy) => {
    let controller;
    const stream = new ReadableStream({ ...source, start(c) { controller = c; } }, strategy);
    return { stream, controller };
};

// Construction
check(() => open().controller.desiredSize, 1);
check(() => String(new ReadableStream()), "[object ReadableStream]");
check(() => Object.keys(ReadableStream.prototype).join(), "locked,cancel,getReader,pipeTo,pipeThrough,tee,values");
check(() => ReadableStream.prototype.values, ReadableStream.prototype[Symbol.asyncIterator]);
const order = [];
new ReadableStream(new Proxy({}, { get: (_, name) => { order.push(name); } }));
check(() => order.join(), "autoAllocateChunkSize,cancel,pull,start,type");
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
]) check(make, message);

// Chunks reach a waiting read without a look at their size; queued ones are measured.
{
    const sizes = [];
    const { stream, controller } = open({}, { highWaterMark: 5, size: chunk => sizes.push(chunk) && chunk });
    const reader = stream.getReader();
    check(() => stream.getReader(), "TypeError: ReadableStream is locked");
    const read = reader.read();
    controller.enqueue(3);
    await check(async () => JSON.stringify(await read), '{"value":3,"done":false}');
    controller.enqueue(4);
    check(() => sizes.join(), "4");
    check(() => controller.desiredSize, 1);
    controller.close();
    check(() => controller.enqueue(5), "TypeError: Stream cannot accept data");
    await check(() => stateOf(reader.closed), "pending");
    await check(async () => (await reader.read()).value, 4);
    await check(async () => (await reader.read()).done, true);
    await check(() => stateOf(reader.closed), "fulfilled");
    reader.releaseLock();
    await check(() => reader.closed, "TypeError: Reader lock was released");
    await check(() => reader.read(), "TypeError: Reader lock was released");
}

// A size that is none errors the stream.
{
    const { stream, controller } = open({}, { size: () => -1 });
    check(() => controller.enqueue("a"), "RangeError: Invalid chunk size");
    await check(() => stream.getReader().read(), "RangeError: Invalid chunk size");
}

// Pulls don't overlap, and stop at the high water mark.
{
    let running = 0, count = 0;
    const stream = new ReadableStream({
        async pull(controller) {
            check(() => ++running, 1);
            await settle();
            controller.enqueue(count++);
            running--;
        },
    }, { highWaterMark: 3 });
    for (let i = 0; i < 8; i++) await settle();
    check(() => count, 3);
    const reader = stream.getReader();
    const reads = await Promise.all([1, 2, 3, 4, 5].map(() => reader.read()));
    check(() => reads.map(({ value }) => value).join(), "0,1,2,3,4");
    const pending = reader.read();
    reader.releaseLock();
    await (count === 5 ? check(() => pending, "TypeError: Reader lock was released") : pending);
    await stream.cancel();
}

// Cancelling, and failing sources
{
    const reasons = [];
    const { stream } = open({ cancel(reason) { reasons.push(reason); return "ignored"; } });
    await check(() => stream.cancel("why"), undefined);
    await stream.cancel("again");
    check(() => reasons.join(), "why");
    await check(() => new ReadableStream({ cancel() { throw "no"; } }).cancel(), "no");
    await check(() => new ReadableStream({ pull() { throw "dry"; } }).getReader().read(), "dry");
    const locked = new ReadableStream();
    locked.getReader();
    await check(() => locked.cancel(), "TypeError: ReadableStream is locked");
    await check(() => ReadableStream.prototype.cancel.call({}), "TypeError: Incompatible stream receiver");
}

// Iteration and `from`
{
    await check(async () => (await collect(ReadableStream.from([1, Promise.resolve(2), 3]))).join(), "1,2,3");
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
    check(() => ended || kept.locked, false);
    for await (const value of kept) {
        check(() => value, 3);
        break;
    }
    check(() => ended, true);
    const iterator = ReadableStream.from(["a", "b"]).values();
    const steps = await Promise.all([iterator.next(), iterator.next(), iterator.next(), iterator.return("end")]);
    check(() => JSON.stringify(steps), '[{"value":"a","done":false},{"value":"b","done":false},{"done":true},' +
        '{"value":"end","done":true}]');
    const failing = ReadableStream.from({ [Symbol.iterator]: () => ({ next: () => 1 }) });
    await check(() => failing.getReader().read(), "TypeError: Iterator result must be an object");
}

// Streams end though a script has changed promises.
{
    const { then } = Promise.prototype, chunks = [];
    delete Promise.prototype.then;
    for await (const chunk of ReadableStream.from(["a", "b"])) if (chunks.push(chunk) > 2) break;
    Promise.prototype.constructor = undefined;  // now `await` doesn't wait for promises here
    const text = new Response(new Blob(["tea"]).stream().pipeThrough(new TransformStream())).text();
    for (let i = 0; i < 100; i++) await i;
    Object.assign(Promise.prototype, { then, constructor: Promise });
    check(() => chunks.join(), "a,b");
    await check(() => text, "tea");
}

// Many queued chunks cost no more each than few.
{
    const { stream, controller } = open();
    for (let i = 0; i < 100000; i++) controller.enqueue(i);
    controller.close();
    let sum = 0;
    for await (const value of stream) sum += value;
    check(() => sum, 4999950000);
}
