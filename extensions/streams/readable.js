// ReadableStream with its default reader and controller. What a stream consists of is a plain record; functions on
// these records do the work, and pipes and tees use them directly.

import {
    apply, call, define, defineClass, dictionary, failed, isObject, isSettled, List, newPromise, reject, resolve, resolved,
    upon,
} from "quillmere:internal/kit";
import {
    checkInternal, checkSize, incompatible, internal, measure, method, Queue, readStrategy, replaceRejected, rethrow,
    streamReceiver, toByteCount, toEnum, toHighWaterMark, watchClosed,
} from "quillmere:internal/streams/common";
import {
    autoAllocate, endsWhole, invalidateBYOB, ReadableByteStreamController, readBYOB,
} from "quillmere:internal/streams/bytes";
import { pipe, tee } from "quillmere:internal/streams/pipe";
import { writeState } from "quillmere:internal/streams/writable";

// --- Streams

export const desiredRead = state => {
    if (state.state === "errored") return null;
    return state.state === "closed" ? 0 : state.highWaterMark - state.queue.total;
};

export const pullRead = state => {
    if (!state.started || state.state !== "readable" || state.closeRequested) return;
    if (!state.reader?.requests.length && desiredRead(state) <= 0) return;
    if (state.pulling) {
        state.pullAgain = true;
        return;
    }
    state.pulling = true;
    upon(call(state.pull, state.source, state.controller), state.onPulled, state.onFailure);
};
const endPull = state => {
    state.pulling = false;
    if (!state.pullAgain) return;
    state.pullAgain = false;
    pullRead(state);
};

export const checkReadable = state => {
    if (state.state !== "readable" || state.closeRequested) throw new TypeError("Stream cannot accept data");
};

export const enqueueRead = (state, chunk) => {
    checkReadable(state);
    if (state.reader?.requests.length) {
        fulfilRead(state, state.reader.requests.shift(), chunk, false);
    } else {
        try {
            state.queue.push({ value: chunk, size: checkSize(measure(state.size, chunk)) });
        } catch (error) {
            errorRead(state, error);
            throw error;
        }
    }
    pullRead(state);
};

const forgetCallbacks = state => { state.pull = state.cancel = undefined; };

export const finishRead = state => {
    state.state = "closed";
    forgetCallbacks(state);
    const { reader } = state;
    if (!reader) return;
    resolve(reader.closed);
    if (!reader.byob) for (const request of reader.requests.splice(0)) fulfilRead(state, request, undefined, true);
};

export const closeRead = state => {
    checkReadable(state);
    state.closeRequested = true;
    if (state.queue.entries.length) return;
    if (!endsWhole(state)) throw state.error;
    finishRead(state);
};

const dropBytes = state => {
    state.queue.clear();
    state.into = new List();
    invalidateBYOB(state);
};

export const errorRead = (state, reason) => {
    if (state.state !== "readable") return;
    state.state = "errored";
    state.error = reason;
    dropBytes(state);
    forgetCallbacks(state);
    const { reader } = state;
    if (!reader) return;
    reject(reader.closed, reason);
    for (const request of reader.requests.splice(0)) reject(request, reason);
};

export const cancelRead = (state, reason) => {
    state.disturbed = true;
    if (state.state === "closed") return resolved();
    if (state.state === "errored") return failed(state.error);
    const { cancel, reader } = state;
    state.queue.clear();
    finishRead(state);
    if (reader) for (const request of reader.requests.splice(0)) fulfilRead(state, request, undefined, true);
    dropBytes(state);
    return upon(call(cancel, state.source, reason), () => undefined, rethrow);
};

// --- Readers

export const released = () => new TypeError("Reader lock was released");

/// `isPublic`: its results go to scripts.
export const acquireReader = (state, byob, isPublic = false) => {
    if (state.reader) throw new TypeError("ReadableStream is locked");
    if (byob && !state.byte) throw new TypeError("BYOB requires a byte stream");
    const reader = { stream: state, byob, isPublic, requests: new List(), closed: newPromise(true) };
    state.reader = reader;
    if (state.state === "closed") resolve(reader.closed);
    if (state.state === "errored") reject(reader.closed, state.error);
    return reader;
};

export const releaseReader = reader => {
    const state = reader.stream;
    if (!state) return;
    state.reader = reader.stream = undefined;
    // The source may still be writing into the first buffer: its bytes will go to the queue.
    state.into.splice(1);
    if (state.into.length) state.into[0].kind = "none";
    const reason = released();
    replaceRejected(reader, "closed", reason);
    for (const request of reader.requests.splice(0)) reject(request, reason);
};

/// Scripts get ordinary objects. Records for streams themselves inherit nothing that could act on the result.
const toResult = (value, done, isPublic) => isPublic ? { value, done } : { __proto__: null, value, done };

export const fulfilRead = (state, request, value, done) => {
    const result = toResult(value, done, state.reader.isPublic);
    if (state.settlements) state.settlements.push(() => resolve(request, result));
    else resolve(request, result);
};

export const readDefault = reader => {
    const state = reader.stream;
    if (!state) return failed(released());
    state.disturbed = true;
    if (state.state === "closed") return resolved(toResult(undefined, true, reader.isPublic));
    if (state.state === "errored") return failed(state.error);
    if (state.queue.entries.length) {
        const { value } = state.queue.shift();
        if (state.closeRequested && !state.queue.entries.length) finishRead(state);
        else pullRead(state);
        return resolved(toResult(value, false, reader.isPublic));
    }
    const request = newPromise(false);
    if (state.autoAllocate !== undefined) {
        try {
            state.into.push(autoAllocate(state, request));
        } catch (error) {
            return failed(error);
        }
    }
    reader.requests.push(request);
    pullRead(state);
    return request;
};

const cancelReader = (reader, reason) => reader.stream ? cancelRead(reader.stream, reason) : failed(released());

let defaultReader, byobReader;
const findReader = (value, byob) => {
    const reader = isObject(value) && (defaultReader(value) ?? byobReader(value)) || incompatible();
    if (reader.byob !== byob) throw new TypeError("Incompatible reader type");
    return reader;
};

const readChunk = reader => readDefault(findReader(reader, false));

export class ReadableStreamDefaultReader {
    #reader;
    static { defaultReader = value => #reader in value ? value.#reader : undefined; }
    constructor(stream) { this.#reader = acquireReader(readState(stream), false, true); }
    get closed() { return call(() => watchClosed(findReader(this, false))); }
    read() { return call(readChunk, undefined, this); }
    cancel(reason = undefined) { return call(() => cancelReader(findReader(this, false), reason)); }
    releaseLock() { releaseReader(findReader(this, false)); }
}

export class ReadableStreamBYOBReader {
    #reader;
    static { byobReader = value => #reader in value ? value.#reader : undefined; }
    constructor(stream) { this.#reader = acquireReader(readState(stream), true, true); }
    get closed() { return call(() => watchClosed(findReader(this, true))); }
    read(view, options = undefined) { return call(() => readBYOB(findReader(this, true), view, options)); }
    cancel(reason = undefined) { return call(() => cancelReader(findReader(this, true), reason)); }
    releaseLock() { releaseReader(findReader(this, true)); }
}

// --- The controller

/// The stream behind a default controller.
let controlledStream;

export class ReadableStreamDefaultController {
    #stream;
    static { controlledStream = streamReceiver(self => #stream in self && self.#stream); }
    constructor(token, state) {
        checkInternal(token);
        this.#stream = state;
    }
    get desiredSize() { return desiredRead(controlledStream(this)); }
    close() { closeRead(controlledStream(this)); }
    enqueue(chunk = undefined) { enqueueRead(controlledStream(this), chunk); }
    error(reason = undefined) { errorRead(controlledStream(this), reason); }
}

// --- Iteration

const asyncIteratorPrototype = Object.getPrototypeOf(Object.getPrototypeOf(async function* () {}.prototype));

/// One operation runs at a time; those called meanwhile wait for it.
class StreamIterator {
    #reader;
    #preventCancel;
    #last;
    #finished = false;

    static {
        Object.setPrototypeOf(this.prototype, asyncIteratorPrototype);
        delete this.prototype.constructor;
    }
    constructor(reader, preventCancel) {
        this.#reader = reader;
        this.#preventCancel = preventCancel;
    }

    next() { return call(() => isObject(this) && #reader in this ? this.#run(() => this.#next()) : incompatible()); }
    return(value) {
        return call(() => isObject(this) && #reader in this ? this.#run(() => this.#return(value)) : incompatible());
    }

    #run(operation) {
        const last = this.#last;
        return this.#last = last && !isSettled(last) ? upon(last, operation, operation) : operation();
    }
    #finish() {
        this.#finished = true;
        releaseReader(this.#reader);
    }
    #next() {
        if (this.#finished) return resolved({ value: undefined, done: true });
        return upon(readDefault(this.#reader), ({ value, done }) => {
            if (done) this.#finish();
            return { value, done };
        }, reason => {
            this.#finish();
            throw reason;
        });
    }
    #return(value) {
        if (this.#finished) return resolved({ value, done: true });
        const cancelled = this.#preventCancel ? resolved() : cancelRead(this.#reader.stream, value);
        this.#finish();
        return upon(cancelled, () => ({ value, done: true }), rethrow);
    }
}

/// The source of a stream that takes its chunks from an iterator.
const sourceFrom = iterable => {
    if (!isObject(iterable)) throw new TypeError("Expected an iterable object");
    const makeAsync = method({ value: iterable[Symbol.asyncIterator] ?? undefined }, "value");
    const make = makeAsync ?? method(iterable, Symbol.iterator);
    if (make === undefined) throw new TypeError("Expected an iterable");
    const iterator = apply(make, iterable, []);
    if (!isObject(iterator)) throw new TypeError("Iterator must be an object");
    const { next } = iterator;
    const check = result => {
        if (!isObject(result)) throw new TypeError("Iterator result must be an object");
        return result;
    };
    return {
        __proto__: null,
        async pull(controller) {
            const result = check(await apply(next, iterator, []));
            const stream = controlledStream(controller);
            if (result.done) closeRead(stream);
            else enqueueRead(stream, makeAsync ? result.value : await result.value);
        },
        async cancel(reason) {
            const finish = method({ return: iterator.return ?? undefined }, "return");
            if (finish) check(await apply(finish, iterator, [reason]));
        },
    };
};

// --- The class

export let isReadable, readState;

export class ReadableStream {
    #state;
    static {
        isReadable = value => isObject(value) && #state in value;
        readState = value => isReadable(value) ? value.#state : incompatible();
    }

    constructor(underlyingSource = undefined, strategy = undefined) {
        const { highWaterMark, size } = readStrategy(strategy);
        if (underlyingSource === null) throw new TypeError("Underlying source cannot be null");
        const source = dictionary(underlyingSource);
        let { autoAllocateChunkSize } = source;
        const cancel = method(source, "cancel"), pull = method(source, "pull"), start = method(source, "start");
        const { type } = source;
        const byte = type !== undefined && toEnum(type, "bytes") === "bytes";
        if (byte && size) throw new RangeError("Byte streams cannot have a size algorithm");
        if (autoAllocateChunkSize !== undefined) {
            autoAllocateChunkSize = toByteCount(autoAllocateChunkSize);
            if (autoAllocateChunkSize === 0) throw new TypeError("Auto allocation size must be positive");
        }
        const state = {
            state: "readable", error: undefined, disturbed: false, closeRequested: false,
            started: false, pulling: false, pullAgain: false,
            highWaterMark: toHighWaterMark(highWaterMark, byte ? 0 : 1), size, queue: new Queue(),
            source, pull, cancel, controller: undefined, reader: undefined,
            // Of byte streams: reads into buffers, and reads that are fulfilled once the bytes are spread.
            byte, autoAllocate: byte ? autoAllocateChunkSize : undefined, into: new List(),
            byobRequest: null, settlements: null,
            onPulled: () => endPull(state), onFailure: reason => errorRead(state, reason),
        };
        const Controller = byte ? ReadableByteStreamController : ReadableStreamDefaultController;
        state.controller = new Controller(internal, state);
        this.#state = state;
        const started = start && apply(start, source, [state.controller]);
        upon(resolved(started), () => {
            state.started = true;
            pullRead(state);
        }, state.onFailure);
    }

    get locked() { return readState(this).reader !== undefined; }

    cancel(reason = undefined) {
        return call(() => {
            const state = readState(this);
            if (state.reader) throw new TypeError("ReadableStream is locked");
            return cancelRead(state, reason);
        });
    }

    getReader(options = undefined) {
        readState(this);
        const { mode } = dictionary(options);
        if (mode === undefined) return new ReadableStreamDefaultReader(this);
        toEnum(mode, "byob");
        return new ReadableStreamBYOBReader(this);
    }

    pipeTo(destination, options = undefined) {
        return call(() => pipe(readState(this), writeState(destination), options));
    }

    pipeThrough(pair, options = undefined) {
        const source = readState(this);
        if (!isObject(pair)) throw new TypeError("Expected a readable/writable pair");
        const { readable, writable } = pair;
        readState(readable);
        upon(pipe(source, writeState(writable), options));
        return readable;
    }

    tee() { return tee(readState(this)); }

    values(options = undefined) {
        const state = readState(this);
        const preventCancel = Boolean(dictionary(options).preventCancel);
        return new StreamIterator(acquireReader(state, false), preventCancel);
    }

    static from(iterable) { return new ReadableStream(sourceFrom(iterable), { __proto__: null, highWaterMark: 0 }); }
}

for (const Class of [
    ReadableStream, ReadableStreamDefaultReader, ReadableStreamBYOBReader, ReadableStreamDefaultController,
]) defineClass(Class);
define(ReadableStream.prototype, Symbol.asyncIterator, ReadableStream.prototype.values, true);
define(ReadableStream, "from", ReadableStream.from);  // not enumerable, unlike other members
