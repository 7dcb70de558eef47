// Byte streams: their chunks are bytes, which may be read straight into a buffer that the reader brings along. Buffers
// that change hands are transferred, so nobody can write into what another is reading.

import { defineClass, dictionary, isObject, List, newPromise } from "quillmere:internal/kit";
import { checkInternal, internal, streamReceiver, toByteCount } from "quillmere:internal/streams/common";
import {
    checkReadable, closeRead, desiredRead, errorRead, finishRead, fulfilRead, pullRead, released,
} from "quillmere:internal/streams/readable";

const typedArrays = List.from([
    Int8Array, Uint8Array, Uint8ClampedArray, Int16Array, Uint16Array, Int32Array, Uint32Array, Float32Array,
    Float64Array, BigInt64Array, BigUint64Array,
]);
const bytesOf = (buffer, offset, length) => new Uint8Array(buffer, offset, length);
const isPlainView = value => ArrayBuffer.isView(value) && !(value.buffer instanceof SharedArrayBuffer);
const transfer = buffer => buffer.transferToFixedLength();

const checkView = view => {
    if (!isPlainView(view)) throw new TypeError("Expected an ArrayBuffer view");
    if (view.buffer.detached || view.byteLength === 0 || view.buffer.byteLength === 0) {
        throw new TypeError("View must have a nonempty attached buffer");
    }
};

const pushBytes = (state, bytes) => state.queue.push({ value: bytes, size: bytes.byteLength });
const returnBytes = (state, bytes) => state.queue.unshift({ value: bytes, size: bytes.byteLength });

// --- Reads into buffers: what a stream lists in `into`

export const autoAllocate = (state, request) => ({
    buffer: new ArrayBuffer(state.autoAllocate), bufferLength: state.autoAllocate, offset: 0,
    capacity: state.autoAllocate, filled: 0, minimum: 1, element: 1, construct: bytesOf, request, kind: "default",
});

export const readBYOB = (reader, view, options) => {
    checkView(view);
    const ViewKind = typedArrays.find(kind => view instanceof kind) ?? DataView;
    const element = ViewKind.BYTES_PER_ELEMENT ?? 1;
    const { min } = dictionary(options);
    const minimum = (min === undefined ? 1 : toByteCount(min)) * element;
    if (minimum === 0) throw new TypeError("Minimum read size must be positive");
    if (minimum > view.byteLength) throw new RangeError("Minimum read size exceeds the view");
    const state = reader.stream;
    if (!state) throw released();
    state.disturbed = true;
    if (state.state === "errored") throw state.error;
    const { byteOffset: offset, byteLength: capacity } = view, bufferLength = view.buffer.byteLength;
    const buffer = transfer(view.buffer);
    const construct = (buffer, offset, bytes) => new ViewKind(buffer, offset, bytes / element);
    const request = newPromise(false);
    if (state.state === "closed") {
        fulfilRead(state, request, construct(buffer, offset, 0), true);
        return request;
    }
    const isFirst = state.into.length === 0;
    reader.requests.push(request);
    state.into.push({
        buffer, bufferLength, offset, capacity, filled: 0, minimum, element, construct, request, kind: "byob",
    });
    processBytes(state);
    if (isFirst) pullRead(state);  // else the source may still be writing into the first buffer
    return request;
};

/// Ends a read: whole elements go to who asked for them, bytes beyond them back to the queue.
const commit = (state, into, done) => {
    invalidateBYOB(state);
    if (state.into[0] === into) state.into.shift();
    const rest = into.filled % into.element, whole = into.filled - rest;
    if (rest) returnBytes(state, bytesOf(into.buffer, into.offset + whole, rest).slice());
    if (into.kind === "none") {
        if (whole) returnBytes(state, bytesOf(into.buffer, into.offset, whole));
        return;
    }
    const requests = state.reader.requests;
    requests.splice(requests.indexOf(into.request), 1);
    fulfilRead(state, into.request, into.construct(into.buffer, into.offset, whole), done);
};

const endReads = state => { while (state.into.length) commit(state, state.into[0], true); };

/// Hands chunks to the waiting reads of a default reader.
const serveReads = state => {
    const { reader, queue, into } = state;
    if (!reader || reader.byob) return;
    while (queue.entries.length && reader.requests.length) {
        if (into[0]?.kind === "default") {
            into.shift();
            invalidateBYOB(state);
        }
        fulfilRead(state, reader.requests.shift(), queue.shift().value, false);
    }
};

/// Fills a read from the queue: with whole elements only, if these reach its minimum.
const fill = (into, queue) => {
    const available = into.filled + Math.min(queue.total, into.capacity - into.filled);
    const aligned = available - available % into.element;
    const target = aligned >= into.minimum ? aligned : available;
    while (into.filled < target) {
        const first = queue.entries[0], count = Math.min(first.size, target - into.filled);
        const { buffer, byteOffset } = first.value;
        bytesOf(into.buffer, into.offset, into.capacity).set(bytesOf(buffer, byteOffset, count), into.filled);
        into.filled += count;
        if (count === first.size) {
            queue.shift();
        } else {
            first.value = bytesOf(buffer, byteOffset + count, first.size - count);
            first.size -= count;
            queue.shrink(count);
        }
    }
};

const spread = state => {
    serveReads(state);
    while (state.into.length && state.queue.entries.length) {
        const [into] = state.into;
        if (into.buffer.detached) {
            errorRead(state, new TypeError("Pending BYOB buffer is detached"));
            return;
        }
        invalidateBYOB(state);
        fill(into, state.queue);
        if (into.filled < into.minimum) break;
        commit(state, into, false);
    }
    if (!state.into.length) serveReads(state);
    const ends = state.closeRequested && !state.queue.entries.length && state.state === "readable";
    if (!ends || !endsWhole(state)) return;
    finishRead(state);
    endReads(state);  // with less than their minimum: the source has closed before, and answers none any more
};

/// Spreads the queued bytes over the waiting reads. These are fulfilled at the end: an object's `then` may run script.
const processBytes = state => {
    if (state.settlements) return spread(state);
    const settlements = state.settlements = new List();
    try {
        spread(state);
    } finally {
        state.settlements = null;
        for (const settle of settlements) settle();
    }
};

/// Errors a stream that would end in the midst of an element, and answers false.
export const endsWhole = state => {
    const [into] = state.into;
    if (!into || into.filled % into.element === 0) return true;
    errorRead(state, new TypeError("Byte stream ended with an incomplete element"));
    return false;
};

export const enqueueBytes = (state, chunk) => {
    checkView(chunk);
    checkReadable(state);
    if (state.into[0]?.buffer.detached) throw new TypeError("Pending BYOB buffer is detached");
    const { byteOffset, byteLength } = chunk;
    const buffer = transfer(chunk.buffer);
    invalidateBYOB(state);
    if (state.into[0]?.kind === "none") {
        const into = state.into.shift();
        if (into.filled) pushBytes(state, bytesOf(into.buffer, into.offset, into.filled).slice());
    }
    // A source that still has the view of an old request can't write into the buffer any more.
    if (state.into.length) state.into[0].buffer = transfer(state.into[0].buffer);
    pushBytes(state, bytesOf(buffer, byteOffset, byteLength));
    processBytes(state);
    pullRead(state);
};

// --- Requests: how a source writes into the reader's buffer

/// The request for the first waiting read, or null. It stays the same until it is invalidated.
export const currentRequest = state => {
    const [into] = state.into;
    if (!into) return null;
    return state.byobRequest ??= new ReadableStreamBYOBRequest(internal, {
        state, view: bytesOf(into.buffer, into.offset + into.filled, into.capacity - into.filled),
    });
};
export const invalidateBYOB = state => {
    if (!state.byobRequest) return;
    requestRecord(state.byobRequest).view = null;
    state.byobRequest = null;
};

const checkActive = request => {
    if (request.view === null) throw new TypeError("BYOB request is no longer active");
};

const checkReplacement = (state, into, view) => {
    if (!isPlainView(view) || view.buffer.detached) throw new TypeError("Invalid replacement view");
    if (state.state === "readable" && view.byteLength === 0) throw new TypeError("Replacement view is empty");
    if (view.byteOffset !== into.offset + into.filled || view.buffer.byteLength !== into.bufferLength ||
        view.byteLength > into.capacity - into.filled) {
        throw new RangeError("Replacement view does not match the request");
    }
};

/// The source has written so many bytes into the request's view, or into the replacement.
export const respond = (request, bytesWritten, replacement) => {
    checkActive(request);
    const count = replacement === undefined ? toByteCount(bytesWritten) : replacement?.byteLength;
    checkActive(request);
    const { state } = request, [into] = state.into;
    if (replacement !== undefined) checkReplacement(state, into, replacement);
    else if (into.buffer.detached) throw new TypeError("BYOB buffer is detached");
    if ((state.state === "readable") === (count === 0)) throw new TypeError("Invalid response for stream state");
    if (count > into.capacity - into.filled) throw new RangeError("Response exceeds the request view");
    into.buffer = transfer(replacement === undefined ? into.buffer : replacement.buffer);
    into.filled += count;
    invalidateBYOB(state);
    if (state.state === "closed") {
        endReads(state);
    } else if (into.filled >= into.minimum || into.kind === "none") {
        commit(state, into, false);
        processBytes(state);
    }
    pullRead(state);
};

export let requestRecord;

export class ReadableStreamBYOBRequest {
    #request;
    static { requestRecord = streamReceiver(self => #request in self && self.#request); }
    constructor(token, request) {
        checkInternal(token);
        this.#request = request;
    }
    get view() { return requestRecord(this).view; }
    respond(bytesWritten) { respond(requestRecord(this), bytesWritten); }
    respondWithNewView(view) {
        const request = requestRecord(this);
        if (arguments.length === 0) throw new TypeError("A view is required");
        respond(request, 0, isObject(view) ? view : null);
    }
}

let controlledStream;

export class ReadableByteStreamController {
    #stream;
    static { controlledStream = streamReceiver(self => #stream in self && self.#stream); }
    constructor(token, state) {
        checkInternal(token);
        this.#stream = state;
    }
    get desiredSize() { return desiredRead(controlledStream(this)); }
    get byobRequest() { return currentRequest(controlledStream(this)); }
    close() { closeRead(controlledStream(this)); }
    enqueue(chunk) { enqueueBytes(controlledStream(this), chunk); }
    error(reason = undefined) { errorRead(controlledStream(this), reason); }
}

defineClass(ReadableStreamBYOBRequest);
defineClass(ReadableByteStreamController);
