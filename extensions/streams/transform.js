// TransformStream: what is written to one side comes out of the other, changed by a transformer.

import {
    apply, call, defineClass, dictionary, isObject, newPromise, reject, resolve, resolved, upon,
} from "quillmere:internal/kit";
import {
    checkInternal, incompatible, internal, method, readStrategy, streamReceiver,
} from "quillmere:internal/streams/common";
import {
    checkReadable, closeRead, desiredRead, enqueueRead, errorRead, ReadableStream, readState,
} from "quillmere:internal/streams/readable";
import { errorWrite, isErroneous, WritableStream, writeState } from "quillmere:internal/streams/writable";

const setPressure = (state, pressure) => {
    if (state.pressure === pressure) return;
    state.pressure = pressure;
    resolve(state.pressureChange);
    state.pressureChange = newPromise(true);
};

const forgetCallbacks = state => { state.transform = state.flush = undefined; };

const endTransform = (state, reason) => {
    errorWrite(state.write, reason);
    setPressure(state, false);
    forgetCallbacks(state);
};
const errorTransform = (state, reason) => {
    errorRead(state.read, reason);
    endTransform(state, reason);
};

const isOpen = read => read.state === "readable" && !read.closeRequested;

const enqueueTransform = (state, chunk) => {
    const { read } = state;
    checkReadable(read);
    try {
        enqueueRead(read, chunk);
    } catch (error) {
        errorTransform(state, error);
        throw read.state === "errored" ? read.error : error;
    }
    if (desiredRead(read) <= 0) setPressure(state, true);
};

const transformChunk = async (state, chunk) => {
    if (state.pressure) await state.pressureChange;
    if (isErroneous(state.write)) throw state.write.error;
    try {
        if (state.transform) await apply(state.transform, state.transformer, [chunk, state.controller]);
        else enqueueTransform(state, chunk);
    } catch (error) {
        errorTransform(state, error);
        throw error;
    }
};

const closeTransform = async state => {
    if (state.finished) return state.finished.result;
    const { result } = state.finished = { kind: "close", result: newPromise(true) };
    try {
        await call(state.flush, state.transformer, state.controller);
        forgetCallbacks(state);
        if (state.read.state === "errored") throw state.read.error;
        if (isOpen(state.read)) closeRead(state.read);
        resolve(result);
    } catch (error) {
        errorTransform(state, error);
        reject(result, error);
        throw error;
    }
};

/// One side was cancelled or aborted.
const cancelTransform = (state, reason, fromReadable) => {
    if (state.finished) return state.finished.kind === "close" ? resolved() : state.finished.result;
    const { result } = state.finished = { kind: "cancel", result: newPromise(true) };
    const { cancel, transformer, read, write } = state;
    forgetCallbacks(state);
    state.cancel = undefined;
    upon(call(cancel, transformer, reason), () => {
        const failure = fromReadable ? isErroneous(write) && write : read.state === "errored" && read;
        if (cancel && failure) {
            reject(result, failure.error);
        } else {
            errorTransform(state, reason);
            resolve(result);
        }
    }, error => {
        errorTransform(state, error);
        reject(result, error);
    });
    return result;
};

let controlledTransform;

export class TransformStreamDefaultController {
    #transform;
    static { controlledTransform = streamReceiver(self => #transform in self && self.#transform); }
    constructor(token, state) {
        checkInternal(token);
        this.#transform = state;
    }
    get desiredSize() { return desiredRead(controlledTransform(this).read); }
    enqueue(chunk = undefined) { enqueueTransform(controlledTransform(this), chunk); }
    error(reason = undefined) { errorTransform(controlledTransform(this), reason); }
    terminate() {
        const state = controlledTransform(this);
        if (isOpen(state.read)) closeRead(state.read);
        endTransform(state, new TypeError("TransformStream was terminated"));
    }
}

export let isTransform, joinStreams;
let transformState;

export class TransformStream {
    #state;
    static {
        isTransform = value => isObject(value) && #state in value;
        transformState = value => isTransform(value) ? value.#state : incompatible();
        /// A transform stream whose sides exist already.
        joinStreams = (readable, writable) => {
            const stream = new TransformStream();
            stream.#state = { readable, writable };
            return stream;
        };
    }

    constructor(transformer = undefined, writableStrategy = undefined, readableStrategy = undefined) {
        const writing = readStrategy(writableStrategy), reading = readStrategy(readableStrategy);
        const source = dictionary(transformer);
        const cancel = method(source, "cancel"), flush = method(source, "flush");
        const { readableType } = source;
        const start = method(source, "start"), transform = method(source, "transform");
        if (readableType !== undefined || source.writableType !== undefined) {
            throw new RangeError("Transform stream types must be undefined");
        }
        const started = newPromise(true);
        const state = {
            transformer: source, transform, flush, cancel, controller: undefined,
            readable: undefined, writable: undefined, read: undefined, write: undefined,
            pressure: true, pressureChange: newPromise(true), finished: undefined,
        };
        state.controller = new TransformStreamDefaultController(internal, state);
        state.readable = new ReadableStream({
            __proto__: null,
            start: () => started,
            pull() {
                setPressure(state, false);
                return state.pressureChange;
            },
            cancel: reason => cancelTransform(state, reason, true),
        }, { __proto__: null, highWaterMark: reading.highWaterMark ?? 0, size: reading.size });
        state.writable = new WritableStream({
            __proto__: null,
            start: () => started,
            write: chunk => transformChunk(state, chunk),
            close: () => closeTransform(state),
            abort: reason => cancelTransform(state, reason, false),
        }, { __proto__: null, highWaterMark: writing.highWaterMark, size: writing.size });
        state.read = readState(state.readable);
        state.write = writeState(state.writable);
        this.#state = state;
        resolve(started, start && apply(start, source, [state.controller]));
    }

    get readable() { return transformState(this).readable; }
    get writable() { return transformState(this).writable; }
}

defineClass(TransformStream);
defineClass(TransformStreamDefaultController);
