// The bodies of requests and responses. A body is what it was made from: a text, bytes, a stream, or something that has
// yet to arrive. Its stream is made when somebody asks for it, and most never do.

import { findHeader } from "quillmere:internal/fetch/headers";
import { append, call, defineClass, given, isObject, List, load, receiver, toText, upon } from "quillmere:internal/kit";
import { URLSearchParams } from "quillmere:internal/url";

const { encodeText, joinParts } = import.meta.native;

const streams = () => load("quillmere:internal/streams/readable");
const isBlob = value => load("quillmere:internal/file/blob").isBlob(value);
const isForm = value => value instanceof load("quillmere:internal/file/form_data").FormData;

/// What can be read once, piece by piece or whole. An origin has
///     pull()          a promise of the next bytes, or of undefined at the end
///     whole()         a promise of all bytes that are left
///     cancel(reason)  nobody wants the rest
const streamFrom = origin => {
    const { ReadableStream } = streams();
    return new ReadableStream({
        __proto__: null,
        type: "bytes",
        pull(controller) {
            return upon(origin.pull(), bytes => {
                if (bytes !== undefined) return controller.enqueue(bytes);
                controller.close();
                controller.byobRequest?.respond(0);  // tells a BYOB reader of the end
            }, reason => { throw reason; });
        },
        cancel: reason => origin.cancel(reason),
    }, { __proto__: null, highWaterMark: 0 });
};

/// The origin of bytes in memory. They are copied when they are read, not before.
class Bytes {
    #source;
    constructor(source) { this.#source = source; }
    pull() {
        return call(() => {
            const bytes = this.#source;
            this.#source = undefined;
            return bytes?.length ? bytes.slice() : undefined;
        });
    }
    cancel() { this.#source = undefined; }
}

const toBytes = chunk => {
    if (chunk instanceof Uint8Array) return chunk;
    return encodeText(typeof chunk === "string" ? chunk : `${chunk}`);
};
/// All bytes that a stream still has, in an array of their own.
const readAll = async stream => {
    const { acquireReader, readDefault, readState, releaseReader } = streams();
    const reader = acquireReader(readState(stream), false), chunks = new List();
    try {
        while (true) {
            const { value, done } = await readDefault(reader);
            if (done) return joinParts(chunks);
            chunks.push(toBytes(value));
        }
    } finally {
        releaseReader(reader);
    }
};

/// See the fields of InnerBody.
const newState = (text, bytes, origin, stream, length) =>
    ({ text, bytes, source: undefined, origin, stream, length, spent: false });
export const textBody = text => new InnerBody(given, newState(text));
export const bytesBody = bytes => new InnerBody(given, newState(undefined, bytes));
export const originBody = origin => new InnerBody(given, newState(undefined, undefined, origin, undefined, null));
const emptyStream = () => {
    const { ReadableStream } = streams();
    return new ReadableStream({ __proto__: null, start(controller) { controller.close(); } });
};

let stateOf;
/// The text or the bytes of a body that nobody has begun to read; undefined for all others.
export const staticSource = body => {
    const state = stateOf(body);
    return state.stream === undefined && !state.spent ? state.text ?? state.bytes : undefined;
};
/// Marks a static body as read to its end, without making a stream.
export const spend = body => { stateOf(body).spent = true; };
const bytesIn = state => state.bytes ??= state.text === undefined ? undefined : encodeText(state.text);
/// Whether anything was read from its stream.
export const isDisturbed = body => {
    const { stream, spent } = stateOf(body);
    return spent || stream !== undefined && streams().readState(stream).disturbed;
};

export class InnerBody {
    /// `text` or `bytes` of a static body, and what a script named as its `source`; else the `origin` of its bytes. The
    /// `stream` once it was asked for.
    #state;
    static { stateOf = receiver(self => #state in self && self.#state); }

    constructor(source, state = newState()) {
        this.#state = state;
        if (source === given) return;
        if (streams().isReadable(source)) {
            state.stream = source;
            state.length = null;
        } else if (source.consumed) {
            state.stream = emptyStream();
        } else {
            state[typeof source.body === "string" ? "text" : "bytes"] = state.source = source.body;
        }
    }

    get stream() {
        const state = stateOf(this);
        if (state.stream !== undefined) return state.stream;
        if (state.spent) return state.stream = emptyStream();
        const bytes = bytesIn(state);
        if (bytes?.length === 0) {
            const { ReadableStream } = streams();
            return state.stream = new ReadableStream({
                __proto__: null,
                start(controller) {
                    controller.enqueue(bytes);
                    controller.close();
                },
            });
        }
        return state.stream = streamFrom(state.origin ?? new Bytes(bytes));
    }
    get source() {
        const state = stateOf(this);
        return state.source ?? bytesIn(state) ?? null;
    }
    get length() {
        const state = stateOf(this);
        return state.length !== undefined ? state.length : bytesIn(state)?.length;
    }

    unusable() {
        const { stream } = stateOf(this);
        return stream !== undefined && streams().readState(stream).reader !== undefined;
    }
    consumed() { return this.unusable(); }

    /// A promise of all bytes, which belong to the caller.
    consume() {
        return call(() => {
            const state = stateOf(this);
            if (state.stream !== undefined) {
                if (streams().readState(state.stream).reader) throw new TypeError("Body is unusable");
                return readAll(state.stream);
            }
            if (state.spent) return new Uint8Array(0);
            state.spent = true;
            const bytes = bytesIn(state);
            return bytes ? bytes.slice() : state.origin.whole();
        });
    }
    cancel(reason = undefined) {
        return call(() => {
            const state = stateOf(this);
            const cancelled = state.stream === undefined && state.origin ? state.origin.cancel(reason)
                : streams().cancelRead(streams().readState(this.stream), reason);
            return upon(call(() => cancelled));
        });
    }
    error(reason) { this.cancel(reason); }

    clone() {
        const state = stateOf(this);
        if (this.unusable()) throw new TypeError("Cannot clone an unusable body");
        if (state.source !== undefined) return InnerBody.from(state.source);
        const bytes = bytesIn(state);
        if (bytes) return bytesBody(bytes);
        const { tee } = load("quillmere:internal/streams/pipe");
        const branches = tee(streams().readState(this.stream));
        state.stream = branches[0];
        return new InnerBody(given, newState(undefined, undefined, undefined, branches[1], state.length));
    }
    createProxy() { return this.clone(); }

    static from(source) {
        if (isObject(source) && source instanceof InnerBody) return source;
        if (isStream(source)) return new InnerBody(source);
        return new InnerBody({ __proto__: null, body: source ?? new Uint8Array(0), consumed: false });
    }
}
defineClass(InnerBody);

// --- What scripts give as a body

/// A blob is an origin, though its bytes are in memory: the `length` of its body is null.
const blobOrigin = blob => {
    const bytes = load("quillmere:internal/file/blob").bytesOf(blob), pieces = new Bytes(bytes);
    return { __proto__: null, pull: () => pieces.pull(), whole: () => bytes.slice(), cancel: () => pieces.cancel() };
};
const viewOf = value => value instanceof Uint8Array ? value
    : ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : new Uint8Array(value);
const isBuffer = value => ArrayBuffer.isView(value) || value instanceof ArrayBuffer;

const textType = "text/plain;charset=UTF-8";

/// The body that a script's value makes, and the type that it has unless somebody names another.
export const extractBody = value => {
    if (value instanceof String) value = toText(value);  // frameworks mark a text as safe HTML on such an object
    let body, contentType = null;
    if (typeof value === "string") {
        body = textBody(value);
        contentType = textType;
    } else if (!isObject(value)) {
        throw new TypeError("Invalid BodyInit type");
    } else if (isBuffer(value)) {
        body = bytesBody(viewOf(value));
    } else if (isBlob(value)) {
        body = originBody(blobOrigin(value));
        contentType = value.type || null;
    } else if (isForm(value)) {
        const [bytes, boundary] = load("quillmere:internal/fetch/multipart").encodeForm(value);
        body = bytesBody(bytes);
        contentType = `multipart/form-data; boundary=${boundary}`;
    } else if (value instanceof URLSearchParams) {
        body = textBody(value.toString());
        contentType = "application/x-www-form-urlencoded;charset=UTF-8";
    } else if (isStream(value)) {
        const { disturbed, reader } = streams().readState(value);
        if (disturbed || reader) throw new TypeError("Body is unusable");
        body = new InnerBody(value);
    } else {
        throw new TypeError("Invalid BodyInit type");
    }
    return { body, contentType };
};

/// Native functions reject with a text about the connection, streams of scripts with anything.
export const toError = reason => typeof reason === "string" ? new Error(reason) : reason;

/// Takes a body piece by piece: an origin, see streamFrom(). Empty pieces are left out.
export const piecesOf = body => {
    const state = stateOf(body);
    if (state.stream === undefined && state.origin) {
        state.spent = true;
        return state.origin;
    }
    const { acquireReader, cancelRead, readDefault, readState } = streams();
    const stream = readState(body.stream), reader = acquireReader(stream, false);
    return {
        __proto__: null,
        async pull() {
            try {
                while (true) {
                    const { value, done } = await readDefault(reader);
                    if (done) return undefined;
                    const bytes = value ? toBytes(value) : undefined;
                    if (bytes?.length) return bytes;
                }
            } catch (reason) {
                throw toError(reason);
            }
        },
        cancel: reason => upon(cancelRead(stream, reason)),
    };
};

export const isStream = value => isObject(value) && streams().isReadable(value);

/// The body of a message. Its headers get the type of the body, unless they name one. A text stays a text.
export const readBody = (value, headerList) => {
    const { body, contentType } = typeof value === "string" ? { body: value, contentType: textType } : extractBody(value);
    if (contentType === null) return body;
    const named = findHeader(headerList, "content-type");
    if (!named) append(headerList, ["Content-Type", contentType]);
    // The boundary is that of another form, from the request that this one is a copy of.
    else if (typeof value !== "string" && /boundary=/i.test(named[1]) && isForm(value)) named[1] = contentType;
    return body;
};

/// A copy that shares nothing with the value.
export const cloneBodyInit = value => {
    if (typeof value === "string") return value;
    if (isObject(value)) {
        if (isBuffer(value)) return value instanceof ArrayBuffer ? value.slice(0) : viewOf(value).slice();
        if (isBlob(value)) return value.slice(0, value.size, value.type);
        if (value instanceof URLSearchParams) return new URLSearchParams(value);
        if (isForm(value)) {
            const { FormData } = load("quillmere:internal/file/form_data"), form = new FormData();
            for (const [name, entry] of value) form.append(name, entry);
            return form;
        }
        if (isStream(value)) throw new TypeError("Cannot clone a ReadableStream");
    }
    throw new TypeError("Invalid BodyInit type");
};
