// Byte streams, reads into a caller's buffer, and their tees.
import { check, collect, settle, stateOf } from "../fixtures/check.js";

const open = (source = {}) => {
    let controller;
    const stream = new ReadableStream({ type: "bytes", start(c) { controller = c; }, ...source });
    return { stream, controller };
};
const bytes = (...values) => new Uint8Array(values);

// Buffers change hands.
{
    const { stream, controller } = open();
    check(() => controller.desiredSize, 0);
    check(() => controller.enqueue("text"), "TypeError: Expected an ArrayBuffer view");
    check(() => controller.enqueue(bytes()), "TypeError: View must have a nonempty attached buffer");
    const chunk = bytes(1, 2, 3);
    controller.enqueue(chunk);
    check(() => chunk.byteLength, 0);
    const reader = stream.getReader({ mode: "byob" });
    const mine = bytes(9, 9, 9, 9, 9, 9);
    const { value, done } = await reader.read(mine.subarray(1, 5));
    check(() => `${value} ${done} ${value.byteOffset} ${mine.byteLength}`, "1,2,3 false 1 0");
    check(() => new Uint8Array(value.buffer).join(), "9,1,2,3,9,9");
    await check(() => reader.read(new Uint8Array(2), { min: 3 }), "RangeError: Minimum read size exceeds the view");
    await check(() => reader.read(new Uint8Array(2), { min: 0 }), "TypeError: Minimum read size must be positive");
    const shared = new Uint8Array(new SharedArrayBuffer(1));
    await check(() => reader.read(shared), "TypeError: Expected an ArrayBuffer view");
    const last = reader.read(new Uint16Array(2));
    controller.close();
    check(() => controller.byobRequest.respond(1), "TypeError: Invalid response for stream state");
    controller.byobRequest.respond(0);
    const end = await last;
    check(() => `${end.done} ${end.value.constructor.name} ${end.value.length}`, "true Uint16Array 0");
    await check(async () => (await reader.read(new DataView(new ArrayBuffer(1)))).done, true);
}

// No byte gets lost: neither what is left of an element, nor what a read has got that was given up.
{
    const { stream, controller } = open(), reader = stream.getReader({ mode: "byob" });
    const first = reader.read(new Uint16Array(2));
    controller.byobRequest.view.set([1, 0, 2]);
    controller.byobRequest.respond(3);
    await check(async () => (await first).value.join(), "1");
    controller.enqueue(bytes(0));
    await check(async () => (await reader.read(new Uint16Array(1))).value.join(), "2");
    const given = check(() => reader.read(new Uint8Array(4), { min: 4 }), "TypeError: Reader lock was released");
    controller.enqueue(bytes(3));
    reader.releaseLock();
    await given;
    controller.enqueue(bytes(4));
    controller.close();
    await check(async () => (await collect(stream)).join(), "3,4");
}

// Elements arrive whole.
{
    const { stream, controller } = open();
    const reader = stream.getReader({ mode: "byob" });
    const read = reader.read(new Int32Array(4), { min: 2 });
    controller.enqueue(bytes(1, 0, 0, 0, 2));
    await check(() => stateOf(read), "pending");
    controller.enqueue(bytes(0, 0, 0, 7));
    await check(async () => (await read).value.join(), "1,2");
    await check(async () => (await reader.read(new Uint8Array(4))).value.join(), "7");

    const half = reader.read(new Uint16Array(1));
    controller.byobRequest.respond(1);
    check(() => controller.close(), "TypeError: Byte stream ended with an incomplete element");
    await check(() => half, "TypeError: Byte stream ended with an incomplete element");
}

// Requests
{
    const { stream, controller } = open({ autoAllocateChunkSize: 16 });
    check(() => controller.byobRequest, null);
    const reader = stream.getReader();
    const read = reader.read();
    const request = controller.byobRequest;
    check(() => request, controller.byobRequest);
    check(() => request.view.byteLength, 16);
    check(() => request.respond(0), "TypeError: Invalid response for stream state");
    check(() => request.respond(17), "RangeError: Response exceeds the request view");
    check(() => request.respondWithNewView(bytes(1)), "RangeError: Replacement view does not match the request");
    check(() => request.respondWithNewView(), "TypeError: A view is required");
    check(() => request.respondWithNewView(3), "TypeError: Invalid replacement view");
    request.view.set([5, 6, 7, 8]);
    request.respond(4);
    await check(async () => (await read).value.join(), "5,6,7,8");
    check(() => request.view, null);
    check(() => request.respond(1), "TypeError: BYOB request is no longer active");

    // What arrives for a reader that has gone belongs to the next one.
    const lost = reader.read();
    const late = controller.byobRequest;
    reader.releaseLock();
    await check(() => lost, "TypeError: Reader lock was released");
    late.view[0] = 42;
    late.respond(1);
    await check(async () => (await stream.getReader().read()).value.join(), "42");
}

// Tees: one branch gets the chunk, the other a copy.
{
    const { stream, controller } = open();
    const [left, right] = stream.tee();
    const reader = left.getReader({ mode: "byob" });
    const read = reader.read(new Uint8Array(3));
    controller.enqueue(bytes(1, 2, 3, 4));
    await check(async () => (await read).value.join(), "1,2,3");
    await check(async () => (await reader.read(new Uint8Array(3))).value.join(), "4");
    const end = reader.read(new Uint8Array(3));
    await settle();
    controller.close();
    controller.byobRequest.respond(0);  // as for every read into a buffer
    await check(async () => (await end).done, true);
    await check(async () => (await collect(right)).join(), "1,2,3,4");
}

// A source is asked once for each buffer, though it answers later without a promise.
{
    let asked = 0;
    const { stream, controller } = open({ pull() { asked++; } }), reader = stream.getReader({ mode: "byob" });
    await settle();
    const reads = [reader.read(bytes(0)), reader.read(bytes(0))];
    await settle();
    check(() => asked, 1);
    controller.byobRequest.respond(1);
    await settle();
    check(() => asked, 2);
    controller.byobRequest.respond(1);
    await Promise.all(reads);
}

// What is left of a closed stream answers a read that wanted more.
{
    const { stream, controller } = open();
    controller.enqueue(bytes(1, 2));
    controller.close();
    const { value, done } = await stream.getReader({ mode: "byob" }).read(new Uint8Array(5), { min: 3 });
    check(() => `${value} ${done}`, "1,2 true");
}
