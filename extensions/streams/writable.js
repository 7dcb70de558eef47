// WritableStream with its writer and controller. One write or close is in flight at a time.

import {
    apply, call, defineClass, dictionary, failed, isObject, load, newPromise, reject, resolve, resolved, upon,
} from "quillmere:internal/kit";
import {
    checkInternal, checkSize, incompatible, internal, measure, method, Queue, readStrategy, replaceRejected,
    streamReceiver, toHighWaterMark, watchClosed,
} from "quillmere:internal/streams/common";

const released = () => new TypeError("Writer lock was released");
const closing = () => new TypeError("WritableStream is closing or closed");
const locked = () => new TypeError("WritableStream is locked");

// --- Streams

export const isErroneous = state => state.state === "erroring" || state.state === "errored";
export const desiredWrite = state => {
    if (isErroneous(state)) return null;
    return state.state === "closed" ? 0 : state.highWaterMark - state.queue.total;
};
const hasBackpressure = state => state.queue.total >= state.highWaterMark;

const updatePressure = (state, previous) => {
    const { writer } = state, pressure = hasBackpressure(state);
    if (!writer || pressure === previous || state.state !== "writable" || state.closeRequest) return;
    if (pressure) writer.ready = newPromise(true);
    else resolve(writer.ready);
};

const forgetCallbacks = state => { state.write = state.close = state.abort = undefined; };

const endEntry = state => {
    const entry = state.inFlight, previous = hasBackpressure(state);
    state.queue.shift();
    state.inFlight = undefined;
    resolve(entry.result);
    if (entry.close) {
        state.state = "closed";
        state.error = undefined;
        resolve(state.abortRequest?.result);
        state.abortRequest = undefined;
        resolve(state.writer?.closed);
    } else {
        updatePressure(state, previous);
        advanceWrite(state);
    }
};

const failEntry = (state, reason) => {
    const entry = state.inFlight;
    state.queue.shift();
    state.inFlight = undefined;
    reject(entry.result, reason);
    if (entry.close) {
        state.closeRequest = undefined;
        reject(state.abortRequest?.result, reason);
        state.abortRequest = undefined;
    }
    if (state.state === "writable") errorWrite(state, reason);
    else finishWriteError(state);
};

const advanceWrite = state => {
    if (!state.started || state.inFlight) return;
    if (state.state === "erroring") finishWriteError(state);
    if (state.state !== "writable" || !state.queue.entries.length) return;
    const entry = state.inFlight = state.queue.entries[0];
    const { write, close, sink } = state;
    if (entry.close) forgetCallbacks(state);
    const done = entry.close ? call(close, sink) : call(write, sink, entry.value, state.controller);
    upon(done, state.onWritten, state.onFailure);
};

export const errorWrite = (state, reason) => {
    if (state.state !== "writable") return;
    state.state = "erroring";
    state.error = reason;
    if (state.writer) replaceRejected(state.writer, "ready", reason);
    finishWriteError(state);
};

/// The stream is errored once nothing is in flight any more.
const finishWriteError = state => {
    if (!state.started || state.inFlight || state.state !== "erroring") return;
    state.state = "errored";
    const { abort, sink, abortRequest, error } = state;
    for (const entry of state.queue.clear()) if (!entry.close) reject(entry.result, error);
    forgetCallbacks(state);
    const finalise = () => {
        reject(state.closeRequest, error);
        state.closeRequest = undefined;
        reject(state.writer?.closed, error);
    };
    state.abortRequest = undefined;
    if (!abortRequest) {
        finalise();
    } else if (abortRequest.alreadyErroring) {
        reject(abortRequest.result, error);
        finalise();
    } else {
        upon(call(abort, sink, abortRequest.reason), () => {
            resolve(abortRequest.result);
            finalise();
        }, reason => {
            reject(abortRequest.result, reason);
            finalise();
        });
    }
};

export const isClosing = state => state.closeRequest !== undefined || state.state === "closed";

export const closeWrite = state => {
    if (isClosing(state) || state.state === "errored") return failed(closing());
    const pressure = hasBackpressure(state);
    const result = state.closeRequest = newPromise(false);
    state.queue.push({ value: undefined, size: 0, result, close: true });
    if (pressure && state.state === "writable") resolve(state.writer?.ready);
    advanceWrite(state);
    return result;
};

const abort = () => load("quillmere:internal/web/abort");
/// Made when it is first asked for, before or after the abort.
const signalOf = state => {
    if (!state.signal) {
        state.signal = new (abort().AbortSignal)();
        if (state.aborted) abort().abortSignal(state.signal, state.aborted.reason);
    }
    return state.signal;
};

export const abortWrite = (state, reason) => {
    const isOver = () => state.state === "closed" || state.state === "errored";
    if (isOver()) return resolved();
    if (state.abortRequest) return state.abortRequest.result;
    // Listeners of the signal run now. They may abort or close the stream.
    state.aborted = { reason };
    if (state.signal) abort().abortSignal(state.signal, reason);
    if (state.abortRequest) return state.abortRequest.result;
    if (isOver()) return resolved();
    const result = newPromise(false);
    state.abortRequest = { result, reason, alreadyErroring: state.state === "erroring" };
    if (state.state === "erroring") finishWriteError(state);
    else errorWrite(state, reason);
    return result;
};

// --- Writers

export const acquireWriter = state => {
    if (state.writer) throw locked();
    const writer = { stream: state, ready: newPromise(true), closed: newPromise(true) };
    state.writer = writer;
    if (isErroneous(state)) reject(writer.ready, state.error);
    else if (state.state === "closed" || state.closeRequest || !hasBackpressure(state)) resolve(writer.ready);
    if (state.state === "closed") resolve(writer.closed);
    if (state.state === "errored") reject(writer.closed, state.error);
    return writer;
};

export const releaseWriter = writer => {
    if (!writer.stream) return;
    const reason = released();
    replaceRejected(writer, "ready", reason);
    replaceRejected(writer, "closed", reason);
    writer.stream = writer.stream.writer = undefined;
};

export const writeChunk = (writer, chunk) => {
    const state = writer.stream;
    if (!state) return failed(released());
    let size = 1;
    try {
        size = measure(state.size, chunk);
    } catch (error) {
        errorWrite(state, error);
    }
    if (writer.stream !== state) return failed(released());
    if (isErroneous(state)) return failed(state.error);
    if (isClosing(state)) return failed(closing());
    try {
        checkSize(size);
    } catch (error) {
        errorWrite(state, error);
        return failed(error);
    }
    const previous = hasBackpressure(state);
    const result = newPromise(false);
    state.queue.push({ value: chunk, size, result, close: false });
    updatePressure(state, previous);
    advanceWrite(state);
    return result;
};

let writerRecord;
/// Runs an operation on the stream that a writer holds.
const withStream = (writer, operation) => call(() => {
    const { stream } = writerRecord(writer);
    return stream ? operation(stream) : failed(released());
});

const writeThrough = (writer, chunk) => writeChunk(writerRecord(writer), chunk);

export class WritableStreamDefaultWriter {
    #writer;
    static { writerRecord = streamReceiver(self => #writer in self && self.#writer); }
    constructor(stream) { this.#writer = acquireWriter(writeState(stream)); }
    get closed() { return call(() => watchClosed(writerRecord(this))); }
    get ready() { return call(() => writerRecord(this).ready); }
    get desiredSize() {
        const { stream } = writerRecord(this);
        if (!stream) throw released();
        return desiredWrite(stream);
    }
    write(chunk = undefined) { return call(writeThrough, undefined, this, chunk); }
    close() { return withStream(this, closeWrite); }
    abort(reason = undefined) { return withStream(this, stream => abortWrite(stream, reason)); }
    releaseLock() { releaseWriter(writerRecord(this)); }
}

// --- The controller

let controlledStream;

export class WritableStreamDefaultController {
    #stream;
    static { controlledStream = streamReceiver(self => #stream in self && self.#stream); }
    constructor(token, state) {
        checkInternal(token);
        this.#stream = state;
    }
    get signal() { return signalOf(controlledStream(this)); }
    error(reason = undefined) { errorWrite(controlledStream(this), reason); }
}

// --- The class

export let isWritable, writeState;

export class WritableStream {
    #state;
    static {
        isWritable = value => isObject(value) && #state in value;
        writeState = value => isWritable(value) ? value.#state : incompatible();
    }

    constructor(underlyingSink = undefined, strategy = undefined) {
        const { highWaterMark, size } = readStrategy(strategy);
        const sink = dictionary(underlyingSink);
        const abort = method(sink, "abort"), close = method(sink, "close"), start = method(sink, "start");
        const { type } = sink;
        const write = method(sink, "write");
        if (type !== undefined) throw new RangeError("WritableStream type must be undefined");
        const state = {
            state: "writable", error: undefined, started: false, inFlight: undefined,
            highWaterMark: toHighWaterMark(highWaterMark, 1), size, queue: new Queue(),
            sink, write, close, abort, controller: undefined, writer: undefined, closeRequest: undefined,
            signal: undefined, aborted: undefined, abortRequest: undefined,
            onWritten: () => endEntry(state), onFailure: reason => failEntry(state, reason),
        };
        state.controller = new WritableStreamDefaultController(internal, state);
        this.#state = state;
        const started = start && apply(start, sink, [state.controller]);
        upon(resolved(started), () => {
            state.started = true;
            advanceWrite(state);
        }, reason => {
            state.started = true;
            if (state.state === "writable") errorWrite(state, reason);
            else finishWriteError(state);
        });
    }

    get locked() { return writeState(this).writer !== undefined; }
    abort(reason = undefined) { return unlocked(this, state => abortWrite(state, reason)); }
    close() { return unlocked(this, closeWrite); }
    getWriter() {
        writeState(this);
        return new WritableStreamDefaultWriter(this);
    }
}

const unlocked = (stream, operation) => call(() => {
    const state = writeState(stream);
    return state.writer ? failed(locked()) : operation(state);
});

for (const Class of [WritableStream, WritableStreamDefaultWriter, WritableStreamDefaultController]) defineClass(Class);
