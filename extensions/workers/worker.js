// Workers as their parent sees them, and what the global scope of a worker has for its parent.

import {
    builtin, define, defineClass, defineProperty, freeze, isObject, List, load, report, SafeMap,
} from "quillmere:internal/kit";
import { defineHandlers, ErrorEvent, Event, EventTarget, isHeard, MessageEvent } from "quillmere:internal/web/events";

const { addConstants, ops, sendPacket, takePacket } = import.meta.native;
const { construct } = builtin("reflect");

// --- Events

const makeEvent = (Class, type, members) => addConstants(construct(Event, [type], Class), members);
const ports = freeze([]);
export const __quillmere_make_message_event = (type, data) =>
    makeEvent(MessageEvent, type, { __proto__: null, data, ports, origin: "", lastEventId: "" });
export const __quillmere_make_error_event = (message, filename, lineno, colno) =>
    makeEvent(ErrorEvent, "error", { __proto__: null, message, filename, lineno, colno, error: null });

// --- Messages, the same from both sides. `peer`: the other end, and the transport of transferred streams.
//
// A packet is a "value" for the other script, or what a "stream" sends. Plain data travels as it is; of all else clone.js
// makes "records".

const nothing = new List();
const makePeer = (prefix, id) => {
    const send = (address, value) => post(peer, "stream", { address, value }, nothing);
    const peer = { prefix, id, hasStreams: false, send };
    return peer;
};
const disconnect = peer => {
    if (peer?.hasStreams) load("quillmere:internal/streams/transfer").streamTransfer.disconnect(peer);
};

const post = (peer, kind, value, transfer) => {
    if (sendPacket(peer.id, kind, value, transfer)) return;
    load("quillmere:internal/web/clone").writePacket(value, transfer, peer, (records, shared) => {
        peer.hasStreams ||= records.transfers.length > 0;
        if (!sendPacket(peer.id, "records", { kind, records, shared }, nothing))
            throw new RangeError("The message is nested too deep");
    });
};

/// The second argument of postMessage: the list itself, or an object that has it.
const readTransfer = argument => {
    if (argument === undefined) return nothing;
    if (typeof argument?.[Symbol.iterator] === "function") return List.from(argument);
    return isObject(argument) && argument.transfer !== undefined ? List.from(argument.transfer) : nothing;
};

const readRecords = (peer, { kind, records, shared }) => {
    peer.hasStreams ||= records.transfers.length > 0;
    return { kind, data: load("quillmere:internal/web/clone").readPacket(records, [], shared, peer) };
};

/// `text` and `shared`: of messages that scripts send by the op object.
const receive = (target, peer, kind, text, shared) => {
    let event;
    try {
        let data;
        switch (kind) {
            case "value":
            case "stream": data = takePacket(); break;
            case "records": ({ kind, data } = readRecords(peer, takePacket())); break;
            case "message": data = load("quillmere:internal/web/clone").deserialize(text, [], shared, peer); break;
            case "messageerror": break;
            default: return;
        }
        if (kind === "stream")
            return load("quillmere:internal/streams/transfer").streamTransfer.dispatch(data.address, data.value, peer);
        if (kind !== "messageerror") event = __quillmere_make_message_event("message", data);
    } catch {}  // whatever was wrong with the message, memory perhaps: the script learns that it is lost
    target.dispatchEvent(event ?? __quillmere_make_message_event("messageerror", null));
};

// --- The parent's side

const workers = new SafeMap();  // by number, until they end

/// The path that a file URL stands for; anything else as it is.
const toPath = url => {
    if (!url.startsWith("file://")) return url;
    const path = decodeURIComponent(url.slice(7));
    return /^\/[A-Za-z]:\//.test(path) ? path.slice(1) : path;
};

let peerOf;
export class Worker extends EventTarget {
    #peer;
    static { peerOf = worker => worker.#peer; }

    constructor(scriptURL, options = {}) {
        super();
        if (arguments.length === 0)
            throw new TypeError("Failed to construct 'Worker': 1 argument required, but only 0 present.");
        const type = options?.type ?? "classic";
        if (type !== "module") throw new TypeError('Quillmere only supports module workers. Pass { type: "module" }.');
        this.#peer = makePeer("child", ops.op_worker_spawn(toPath(`${scriptURL}`), options.name ?? "", type));
        workers.set(this.#peer.id, this);
    }

    postMessage(message, transfer) {
        if (workers.has(this.#peer.id)) post(this.#peer, "value", message, readTransfer(transfer));
    }
    terminate() {
        const { id } = this.#peer;
        if (!workers.has(id)) return;
        ops.op_worker_terminate(id);  // throws when memory is missing: the next call may end it then
        workers.delete(id);
        disconnect(this.#peer);
    }
}
defineHandlers(Worker.prototype, ["message", "messageerror", "error"]);
defineClass(Worker);

export const __quillmere_dispatch_worker_event = (id, kind, ...details) => {
    const worker = workers.get(+id);
    if (!worker) return;
    if (kind === "__cleanup__") {
        workers.delete(+id);
        disconnect(peerOf(worker));
    } else if (kind === "error") {
        const { 0: message = "", 1: filename = "", 2: line, 3: column, 4: described = message } = details;
        if (!isHeard(worker, "error")) report(described);
        worker.dispatchEvent(__quillmere_make_error_event(message, filename, line | 0, column | 0));
    } else {
        receive(worker, peerOf(worker), kind, details[0], details[1]);
    }
};

// --- The worker's side

const scope = new EventTarget(), parent = makePeer("parent", undefined);

export const __quillmere_dispatch_self_event = (kind, text, shared) => receive(scope, parent, kind, text, shared);

export const __quillmere_init_worker_globals = name => {
    const members = {
        addEventListener: (...given) => scope.addEventListener(...given),
        removeEventListener: (...given) => scope.removeEventListener(...given),
        dispatchEvent: event => scope.dispatchEvent(event),
        postMessage: (message, transfer) => post(parent, "value", message, readTransfer(transfer)),
        close() {
            disconnect(parent);
            ops.op_worker_close_self();
        },
        name,
    };
    for (const key in members) define(globalThis, key, members[key], true);
    defineHandlers(globalThis, ["message", "messageerror"], { __proto__: null, targetOf: () => scope });
    defineProperty(globalThis, "self", { __proto__: null, get: () => globalThis, enumerable: true, configurable: true });
};
