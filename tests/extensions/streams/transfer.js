// Streams that structuredClone transfers.
import { check, collect, settle } from "../fixtures/check.js";

const transfer = stream => structuredClone(stream, { transfer: [stream] });
/// Lets messages go back and forth: each takes a turn.
const turns = async () => { for (let i = 0; i < 20; i++) await settle(); };

// Each read lets one chunk cross; the pipe holds at most one more.
{
    let pulls = 0, cancelled;
    const sent = new ReadableStream({
        pull(controller) { controller.enqueue({ number: ++pulls }); },
        cancel(reason) { cancelled = reason; },
    }, { highWaterMark: 0 });
    const received = transfer(sent);
    check(() => `${sent.locked} ${received.locked} ${received}`, "true false [object ReadableStream]");
    await turns();
    check(() => pulls, 1);
    const reader = received.getReader();
    await check(async () => (await reader.read()).value.number, 1);
    await turns();
    check(() => pulls, 2);
    await reader.cancel(new RangeError("enough"));
    await turns();
    check(() => `${cancelled}`, "RangeError: enough");
}

// Nobody but the pending read holds the received stream.
await check(async () => (await collect(transfer(ReadableStream.from(["a", [1, 2], "c"])))).join("|"), "a|1,2|c");

// What nobody reads any more ends at its source. A stream stays while somebody waits for its end.
{
    let cancelled = 0, end;
    const closed = transfer(new ReadableStream({ start(controller) { end = () => controller.close(); } })).getReader().closed
        .then(() => "closed");
    for (let i = 0; cancelled < 10 && i < 1000; i++) {
        transfer(new ReadableStream({ cancel() { cancelled++; } }));
        Array.from({ length: 10000 }, () => ({}));
        await new Promise(resolve => setTimeout(resolve));
    }
    check(() => cancelled >= 10, true);
    end();
    await check(() => closed, "closed");
}

const failing = new ReadableStream({ start(controller) { controller.error(new TypeError("broken")); } });
await check(() => transfer(failing).getReader().read(), "TypeError: broken");

{
    const log = [];
    const makeSink = () => new WritableStream({
        write(chunk) { log.push(chunk); },
        close() { log.push("close"); },
        abort(reason) { log.push(`abort ${reason}`); },
    });
    const writer = transfer(makeSink()).getWriter();
    writer.write(1);
    await writer.write([2]);
    await writer.close();
    await turns();
    check(() => log.splice(0).join(), "1,2,close");

    const refused = transfer(makeSink()).getWriter();
    await check(() => refused.write(() => 1), "DataCloneError: Function objects cannot be cloned");
    await turns();
    check(() => log.join(), "abort DataCloneError: Function objects cannot be cloned");
}
{
    const doubling = transfer(new TransformStream({ transform(chunk, controller) { controller.enqueue(chunk * 2); } }));
    const writer = doubling.writable.getWriter();
    writer.write(4);
    writer.close();
    await check(async () => (await collect(doubling.readable)).join(), "8");
}
{
    const locked = "DataCloneError: Cannot transfer a locked or duplicate stream";
    const stream = new TransformStream(), { readable, writable } = stream;
    check(() => structuredClone(1, { transfer: [stream, readable] }), locked);
    check(() => structuredClone(stream), "DataCloneError: Streams must be transferred");
    writable.getWriter();
    check(() => transfer(stream), locked);
}

// The other end may be in another realm, reached through any transport.
{
    const { dispatch, disconnect, export: exportStream, import: importStream } = __quillmere_stream_transfer;
    const messages = [], transport = { prefix: "child", send(address) { messages.push(address); } };
    const { kind, id } = exportStream(ReadableStream.from([1]), transport, []);
    check(() => `${kind} ${id.split("/")[0]}`, "readable child");
    const reader = importStream({ kind: "readable", id: "parent/1" }, transport).getReader(), first = reader.read();
    await turns();
    check(() => messages[0], { id: "parent/1", side: "writable", op: "pull" });
    dispatch({ id: "parent/1", side: "readable", op: "chunk" }, "tea", transport);
    await check(() => first, { value: "tea", done: false });
    const second = reader.read();
    disconnect(transport);
    await check(() => second, "TypeError: Stream transfer worker stopped");
}
