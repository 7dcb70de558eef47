// Byte streams, reads into a caller's buffer, and their tees.
import { assertEqual, assertRejects, assertThrows, collect, settle, stateOf } from "../fixtures/check.js";

const open = (source = {}) => {
    let controller;
    const stream = new ReadableStream({ type: "bytes", start(c) { controller = c; }, ...source });
    return { stream, controller };
};
const bytes = (...values) => new Uint8Array(values);

// Buffers change hands.
{
    const { stream, controller } = open();
    assertEqual(controller.desiredSize, 0);
    assertThrows(() => controller.enqueue("text"), "TypeError: Expected an ArrayBuffer view");
    assertThrows(() => controller.enqueue(bytes()), "TypeError: View must have a nonempty attached buffer");
    const chunk = bytes(1, 2, 3);
    controller.enqueue(chunk);
    assertEqual(chunk.byteLength, 0);
    const reader = stream.getReader({ mode: "byob" });
    const mine = bytes(9, 9, 9, 9, 9, 9);
    const { value, done } = await reader.read(mine.subarray(1, 5));
    assertEqual(`${value} ${done} ${value.byteOffset} ${mine.byteLength}`, "1,2,3 false 1 0");
    assertEqual(new Uint8Array(value.buffer).join(), "9,1,2,3,9,9");
    await assertRejects(reader.read(new Uint8Array(2), { min: 3 }), "RangeError: Minimum read size exceeds the view");
    await assertRejects(reader.read(new Uint8Array(2), { min: 0 }), "TypeError: Minimum read size must be positive");
    const shared = new Uint8Array(new SharedArrayBuffer(1));
    await assertRejects(reader.read(shared), "TypeError: Expected an ArrayBuffer view");
    const last = reader.read(new Uint16Array(2));
    controller.close();
    assertThrows(() => controller.byobRequest.respond(1), "TypeError: Invalid response for stream state");
    controller.byobRequest.respond(0);
    const end = await last;
    assertEqual(`${end.done} ${end.value.constructor.name} ${end.value.length}`, "true Uint16Array 0");
    assertEqual((await reader.read(new DataView(new ArrayBuffer(1)))).done, true);
}

// Elements arrive whole.
{
    const { stream, controller } = open();
    const reader = stream.getReader({ mode: "byob" });
    const read = reader.read(new Int32Array(4), { min: 2 });
    controller.enqueue(bytes(1, 0, 0, 0, 2));
    assertEqual(await stateOf(read), "pending");
    controller.enqueue(bytes(0, 0, 0, 7));
    assertEqual((await read).value.join(), "1,2");
    assertEqual((await reader.read(new Uint8Array(4))).value.join(), "7");

    const half = reader.read(new Uint16Array(1));
    controller.byobRequest.respond(1);
    assertThrows(() => controller.close(), "TypeError: Byte stream ended with an incomplete element");
    await assertRejects(half, "TypeError: Byte stream ended with an incomplete element");
}

// Requests
{
    const { stream, controller } = open({ autoAllocateChunkSize: 16 });
    assertEqual(controller.byobRequest, null);
    const reader = stream.getReader();
    const read = reader.read();
    const request = controller.byobRequest;
    assertEqual(request, controller.byobRequest);
    assertEqual(request.view.byteLength, 16);
    assertThrows(() => request.respond(0), "TypeError: Invalid response for stream state");
    assertThrows(() => request.respond(17), "RangeError: Response exceeds the request view");
    assertThrows(() => request.respondWithNewView(bytes(1)), "RangeError: Replacement view does not match the request");
    assertThrows(() => request.respondWithNewView(), "TypeError: A view is required");
    assertThrows(() => request.respondWithNewView(3), "TypeError: Invalid replacement view");
    request.view.set([5, 6, 7, 8]);
    request.respond(4);
    assertEqual((await read).value.join(), "5,6,7,8");
    assertEqual(request.view, null);
    assertThrows(() => request.respond(1), "TypeError: BYOB request is no longer active");

    // What arrives for a reader that has gone belongs to the next one.
    const lost = reader.read();
    const late = controller.byobRequest;
    reader.releaseLock();
    await assertRejects(lost, "TypeError: Reader lock was released");
    late.view[0] = 42;
    late.respond(1);
    assertEqual((await stream.getReader().read()).value.join(), "42");
}

// Tees: one branch gets the chunk, the other a copy.
{
    const { stream, controller } = open();
    const [left, right] = stream.tee();
    const reader = left.getReader({ mode: "byob" });
    const read = reader.read(new Uint8Array(3));
    controller.enqueue(bytes(1, 2, 3, 4));
    assertEqual((await read).value.join(), "1,2,3");
    assertEqual((await reader.read(new Uint8Array(3))).value.join(), "4");
    const end = reader.read(new Uint8Array(3));
    await settle();
    controller.close();
    controller.byobRequest.respond(0);  // as for every read into a buffer
    assertEqual((await end).done, true);
    assertEqual((await collect(right)).join(), "1,2,3,4");
}
