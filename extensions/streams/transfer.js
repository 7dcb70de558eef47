// Streams that structuredClone or a worker's message transfers. The sender's stream is piped into a bridge, and messages
// carry its chunks, its end and its errors to the other end, a new stream at the receiver. The reader drives the flow: each
// "pull" lets one chunk cross.
//
// Messages go through a transport: an object with a `prefix` for the bridges' names and `send(address, value)`, which copies the
// value. The other end hands both to `dispatch`.

import { List, newPromise, resolve, SafeMap, SafeSet, setTimeout, upon } from "quillmere:internal/kit";
import { pipe } from "quillmere:internal/streams/pipe";
import {
    closeRead, enqueueRead, errorRead, isReadable, ReadableStream, readState,
} from "quillmere:internal/streams/readable";
import { isTransform, joinStreams } from "quillmere:internal/streams/transform";
import { structuredClone } from "quillmere:internal/web/clone";
import { DOMException } from "quillmere:internal/web/dom_exception";
import { errorWrite, isWritable, WritableStream, writeState } from "quillmere:internal/streams/writable";

const opposite = { readable: "writable", writable: "readable" };

// --- Bridges. Those of the sender live until they end; those of the receiver go with their streams.

const tables = new SafeMap();  // by transport: from "id/side" to a function that answers the bridge, if it is still there
const collected = new FinalizationRegistry(address => {
    if (removeBridge(address)) tryPost(address, "error", new TypeError("Transferred stream was collected"));
});
/// Ends that wait for their peer. They must stay, though scripts may hold no more than a promise.
const waiting = new SafeSet();
/// Ends whose `closed` somebody has asked for.
const watched = new SafeSet();

const removeBridge = ({ transport, id, side }) => {
    const table = tables.get(transport), removed = table?.delete(`${id}/${side}`);
    if (table?.size === 0) tables.delete(transport);
    return removed;
};

const post = ({ transport, id, side }, op, value) => transport.send({ id, side: opposite[side], op }, value);

const tryPost = (address, op, value) => {
    try {
        post(address, op, value);
        return true;
    } catch {
        return false;
    }
};

const endBridge = bridge => {
    bridge.ended = true;
    waiting.delete(bridge);
    watched.delete(bridge);
    collected.unregister(bridge);
    removeBridge(bridge);
};

const failBridge = (bridge, reason, notify) => {
    if (bridge.ended) return;
    endBridge(bridge);
    if (notify && !tryPost(bridge, "error", reason)) {
        tryPost(bridge, "error", new DOMException("Stream value could not be cloned", "DataCloneError"));
    }
    bridge.failure = { reason };
    if (bridge.side === "readable") errorRead(readState(bridge.stream), reason);
    else errorWrite(writeState(bridge.stream), reason);
    resolve(bridge.gate);
};

/// Posts. When that fails, so does the bridge.
const postOrFail = (bridge, op, value) => {
    try {
        post(bridge, op, value);
    } catch (error) {
        failBridge(bridge, error, true);
        throw error;
    }
};

const cancelBridge = (bridge, reason) => {
    if (bridge.ended) return;
    postOrFail(bridge, "error", reason);
    failBridge(bridge, reason, false);
};

const stateOf = ({ side, stream }) => side === "readable" ? readState(stream) : writeState(stream);

const makeReadableEnd = bridge => new ReadableStream({
    __proto__: null,
    pull() {
        waiting.add(bridge);
        postOrFail(bridge, "pull");
    },
    cancel: reason => cancelBridge(bridge, reason),
}, { __proto__: null, highWaterMark: 0 });

const makeWritableEnd = bridge => new WritableStream({
    __proto__: null,
    async write(chunk) {
        waiting.add(bridge);
        await bridge.gate;
        waiting.delete(bridge);
        if (bridge.failure) throw bridge.failure.reason;
        bridge.gate = newPromise(false);
        postOrFail(bridge, "chunk", chunk);
    },
    close() {
        try {
            post(bridge, "close");
        } finally {
            endBridge(bridge);
        }
    },
    abort: reason => cancelBridge(bridge, reason),
});

// Not within createBridge(): functions that are made there keep the bridge alive.
const holding = bridge => () => bridge;
const notHolding = reference => () => reference.deref();

const createBridge = (transport, id, side, isReceiver) => {
    const bridge = { transport, id, side, stream: undefined, gate: newPromise(false), ended: false, failure: undefined };
    bridge.stream = side === "readable" ? makeReadableEnd(bridge) : makeWritableEnd(bridge);
    if (!tables.has(transport)) tables.set(transport, new SafeMap());
    tables.get(transport).set(`${id}/${side}`, isReceiver ? notHolding(new WeakRef(bridge)) : holding(bridge));
    if (isReceiver) {
        collected.register(bridge, { transport, id, side }, bridge);
        stateOf(bridge).onWatched = () => { if (!bridge.ended) watched.add(bridge); };
    }
    return bridge;
};

// --- Export and import

const kind = value =>
    isReadable(value) ? "readable" : isWritable(value) ? "writable" : isTransform(value) ? "transform" : undefined;

const validate = list => {
    const seen = new SafeSet();
    for (const item of list) {
        const sides = isTransform(item) ? [item.readable, item.writable] : kind(item) ? [item] : [];
        for (const side of sides) {
            const isLocked = isReadable(side) ? readState(side).reader : writeState(side).writer;
            if (isLocked || seen.has(side)) {
                throw new DOMException("Cannot transfer a locked or duplicate stream", "DataCloneError");
            }
            seen.add(side);
        }
    }
};

let lastId = 0;

/// Chunks begin to move when the caller runs what is added to `startActions`.
const exportStream = (stream, transport, startActions) => {
    if (isTransform(stream)) {
        const readable = exportStream(stream.readable, transport, startActions);
        return { kind: "transform", readable, writable: exportStream(stream.writable, transport, startActions) };
    }
    const ownKind = kind(stream), id = `${transport.prefix}/${++lastId}`, start = newPromise(false);
    const bridge = createBridge(transport, id, opposite[ownKind], false);
    const [source, destination] = ownKind === "readable" ? [stream, bridge.stream] : [bridge.stream, stream];
    startActions.push(() => resolve(start));
    upon(pipe(readState(source), writeState(destination), undefined, start), undefined,
        reason => failBridge(bridge, reason, true));
    return { kind: ownKind, id };
};

const importStream = (descriptor, transport) => descriptor.kind === "transform"
    ? joinStreams(importStream(descriptor.readable, transport), importStream(descriptor.writable, transport))
    : createBridge(transport, descriptor.id, descriptor.kind, true).stream;

// --- Messages

const receive = (bridge, op, value) => {
    if (op === "error") {
        failBridge(bridge, value, false);
    } else if (bridge.side === "writable") {
        if (op === "pull") resolve(bridge.gate);
    } else if (op === "chunk") {
        waiting.delete(bridge);
        enqueueRead(readState(bridge.stream), value);
    } else if (op === "close") {
        closeRead(readState(bridge.stream));
        endBridge(bridge);
    }
};

const dispatch = ({ id, side, op }, value, transport) => {
    const bridge = tables.get(transport)?.get(`${id}/${side}`)?.();
    if (bridge) receive(bridge, op, value);
};

const disconnect = transport => {
    for (const find of List.from(tables.get(transport)?.values() ?? [])) {
        const bridge = find();
        if (bridge) failBridge(bridge, new TypeError("Stream transfer worker stopped"), false);
    }
    tables.delete(transport);
};

/// Within one realm, each message takes a turn of the event loop.
const local = {
    prefix: "local",
    send(address, value) {
        const copy = structuredClone(value);
        setTimeout(() => dispatch(address, copy, local), 0);
    },
};

export const streamTransfer = { kind, validate, export: exportStream, import: importStream, local, dispatch, disconnect };
export { streamTransfer as __quillmere_stream_transfer };
