// WebSocket (RFC 6455), for both ends: `new WebSocket(url)` connects, and upgradeWebSocket() makes the one of a server.

import { isToken } from "quillmere:internal/fetch/headers";
import { Response } from "quillmere:internal/fetch/response";
import { Blob, bytesOf, isBlob } from "quillmere:internal/file/blob";
import { acceptValue, messageOf, shakeHands } from "quillmere:internal/http/handshake";
import { transportOver } from "quillmere:internal/http/transport";
import {
    apply, assign, call, define, defineClass, defineProperty, given, isArray, List, receiver, SafeSet, toText, upon,
} from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";
import { DOMException } from "quillmere:internal/web/dom_exception";
import { CloseEvent, defineHandlers, ErrorEvent, Event, EventTarget, MessageEvent } from "quillmere:internal/web/events";
import { queueMicrotask } from "quillmere:internal/web/microtask";

const {
    clearInterval, decodeText, encodeText, setInterval, setTimeout, streamClose, streamConnect, streamOpen,
    webSocketBytes, webSocketFrame,
} = import.meta.native;
const { dispatchEvent } = EventTarget.prototype;

const CONNECTING = 0, OPEN = 1, CLOSING = 2, CLOSED = 3;
const opcodes = { __proto__: null, more: 0, text: 1, binary: 2, close: 8, ping: 9, pong: 10 };
const mostBytes = 64 * 1024 * 1024;  // of a message
const mostPongs = 1024 * 1024;       // bytes that wait for a peer
const longBuffer = 128 * 1024;       // too much to keep for each socket

/// How many milliseconds a peer has to take what is left and to answer a close frame: else it could keep a connection that
/// is closed for us.
const patienceOf = ({ idle }) => idle > 0 ? Math.min(Math.max(1000, idle * 1000), 30_000) : 30_000;

export const WS_UPGRADE_SYMBOL = Symbol.for("quillmere.ws.upgrade");

const text = bytes => decodeText(bytes, "utf-8", false, true);

// --- Connecting

const connect = async (socket, state, url, protocols) => {
    const id = state.connection = streamOpen(), secure = url.protocol === "wss:";
    const host = url.hostname.replace(/^\[|\]$/g, "");
    try {
        await streamConnect(id, host, +url.port || (secure ? 443 : 80), secure ? { serverName: host } : undefined);
        const [protocol, unread] = state.readyState === CONNECTING ? await shakeHands(id, url, protocols) : [];
        if (state.readyState !== CONNECTING) return streamClose(id);
        state.protocol = protocol;
        open(socket, state, transportOver(id));
        fire(socket, new Event("open"));
        readMessages(socket, state, unread);
    } catch (error) {
        streamClose(id);
        fail(socket, state, messageOf(error, "WebSocket connection failed"));
    }
};

// --- Both ends. What a socket keeps is its `state`.

const newState = (url, isServer) => ({
    url, isServer, readyState: CONNECTING, protocol: "", binaryType: "blob", bufferedAmount: 0,
    connection: undefined, transport: null, writes: upon(call(() => {})), closeSent: false, pongs: 0,
    idle: 0, idleTimer: undefined, lastActivity: Date.now(),
});

const fire = (socket, event) => apply(dispatchEvent, socket, [event]);
const fireError = (socket, message) => fire(socket, new ErrorEvent("error", { message }));

const open = (socket, state, transport) => {
    state.transport = transport;
    state.readyState = OPEN;
    if (!(state.idle > 0)) return;
    let asked = state.lastActivity = Date.now();
    const isIdle = () => state.lastActivity < asked && Date.now() - state.lastActivity >= state.idle * 1000;
    const judge = () => { if (state.readyState === OPEN && isIdle()) finish(socket, state, 1001, "Idle timeout", false); };
    state.idleTimer = setInterval(() => {
        if (isIdle()) return setTimeout(judge, 1000);  // where the script was busy, an answer may lie there unread
        asked = Date.now();
        sendFrame(socket, state, opcodes.ping);
    }, Math.max(1000, Math.floor(state.idle * 500)));
};

/// Ends the socket and tells its listeners, once. The transport is closed after the last write, or when the peer takes no
/// more.
const finish = (socket, state, code, reason, wasClean) => {
    if (state.readyState === CLOSED) return;
    state.readyState = CLOSED;
    clearInterval(state.idleTimer);
    const { connection, transport } = state;
    state.transport = null;
    transport?.limitPatience?.(patienceOf(state));
    if (transport) upon(state.writes, () => transport.close());
    else if (connection !== undefined) streamClose(connection);  // ends the connecting, too
    fire(socket, new CloseEvent("close", { code, reason, wasClean }));
};
const fail = (socket, state, message) => {
    if (state.readyState !== CLOSED) fireError(socket, message);
    finish(socket, state, 1006, "", false);
};

/// Frames go out in their order, one after the other.
const sendFrame = (socket, state, opcode, payload = "") => {
    const { transport } = state;
    if (!transport) return;
    const frame = webSocketBytes(opcode, payload, !state.isServer);
    state.bufferedAmount += frame.length;
    const sent = () => { state.bufferedAmount = Math.max(0, state.bufferedAmount - frame.length); };
    state.writes = upon(upon(state.writes, () => transport.write(frame)), sent, error => {
        sent();
        fail(socket, state, messageOf(error, "WebSocket write failed"));
    });
};
/// Answers a ping. A peer that sends many but reads no answers gets no more: they would pile up here.
const answerPing = (socket, state, payload) => {
    if (state.pongs > mostPongs) return;
    const size = payload.length + 100;
    state.pongs += size;
    sendFrame(socket, state, opcodes.pong, payload);
    upon(state.writes, () => { state.pongs -= size; });
};
const sendClose = (socket, state, code, reason = "") => {
    if (state.closeSent || !state.transport) return;
    state.closeSent = true;
    const bytes = encodeText(code === undefined ? "" : `  ${reason}`);
    if (code !== undefined) {
        bytes[0] = code >> 8;
        bytes[1] = code & 255;
    }
    sendFrame(socket, state, opcodes.close, bytes);
    const patience = patienceOf(state);
    state.transport.limitPatience?.(patience);
    clearInterval(state.idleTimer);
    upon(state.writes, () => {
        if (state.readyState !== CLOSED) state.idleTimer = setTimeout(() => finish(socket, state, 1006, "", false), patience);
    });
};
/// Ends a connection whose peer breaks the protocol.
const refuse = (socket, state, code, reason) => {
    sendClose(socket, state, code, reason);
    finish(socket, state, code, reason, false);
};

const deliver = (socket, state, opcode, payload) => {
    const data = opcode === opcodes.text ? text(payload)
        : state.binaryType === "arraybuffer" ? payload.buffer : new Blob([payload]);
    fire(socket, new MessageEvent("message", { data, origin: state.url }));
};

const peerCloses = (socket, state, payload) => {
    const code = payload.length < 2 ? 1005 : payload[0] << 8 | payload[1];
    const reason = payload.length < 2 ? "" : text(payload.subarray(2));
    if (!state.closeSent) {
        state.readyState = CLOSING;
        sendClose(socket, state, code === 1005 ? 1000 : code, reason);
    }
    finish(socket, state, code, reason, true);
};

/// Bytes that come in pieces. The buffer grows by doubling, since a long message comes in a thousand of them.
class Gathered {
    buffer = new Uint8Array(0);
    start = 0;
    end = 0;
    get size() { return this.end - this.start; }
    add(bytes) {
        const { size } = this;
        if (size === 0) this.start = this.end = 0;
        if (this.end + bytes.length > this.buffer.length) {
            const buffer = size * 2 + bytes.length > this.buffer.length
                ? new Uint8Array(Math.max(1024, size * 2 + bytes.length)) : this.buffer;
            buffer.set(this.buffer.subarray(this.start, this.end));
            this.buffer = buffer;
            this.start = 0;
            this.end = size;
        }
        this.buffer.set(bytes, this.end);
        this.end += bytes.length;
    }
}
class Frames extends Gathered {
    /// {opcode, last, masked, payload}, or undefined. A frame without payload is too long.
    next() {
        const frame = webSocketFrame(this.buffer, this.start, this.end, mostBytes);
        if (frame) this.start = frame.end;
        else if (this.size === 0 && this.buffer.length > longBuffer) this.buffer = new Uint8Array(0);  // a long one took it
        return frame;
    }
}

/// Handles the frames that are there. False: the connection has ended.
const handleFrames = (socket, state, frames, message) => {
    for (let frame; (frame = frames.next()) !== undefined;) {
        const { opcode, last, masked, payload } = frame;
        if (masked !== state.isServer) {
            const reason = state.isServer ? "Client frames must be masked" : "Server frames must not be masked";
            return refuse(socket, state, 1002, reason), false;
        }
        if (payload === undefined || message.size + payload.length > mostBytes) {
            return refuse(socket, state, 1009, "The message is too long"), false;
        }
        if (opcode === opcodes.ping) {
            answerPing(socket, state, payload);
        } else if (opcode === opcodes.close) {
            return peerCloses(socket, state, payload), false;
        } else if (opcode === opcodes.text || opcode === opcodes.binary) {
            if (last) deliver(socket, state, opcode, payload);
            else message.begin(opcode, payload);
        } else if (opcode === opcodes.more && message.opcode) {
            message.add(payload);
            if (last) deliver(socket, state, message.opcode, message.take());
        }
        if (state.readyState === CLOSED) return false;
    }
    return true;
};

/// A message that comes in several frames.
class Fragments extends Gathered {
    opcode = 0;
    begin(opcode, payload) {
        this.take();
        this.opcode = opcode;
        this.add(payload);
    }
    take() {
        const whole = this.buffer.slice(this.start, this.end);
        this.buffer = new Uint8Array(0);
        this.opcode = this.start = this.end = 0;
        return whole;
    }
}

const readMessages = async (socket, state, unread) => {
    const frames = new Frames(), message = new Fragments();
    try {
        for (let bytes = unread; ; bytes = await state.transport.read()) {
            if (bytes === null) return finish(socket, state, 1006, "", false);
            state.lastActivity = Date.now();  // a long message may take its time
            frames.add(bytes);
            if (!handleFrames(socket, state, frames, message) || !state.transport) return;
        }
    } catch (error) {
        if (state.readyState !== CLOSED) fail(socket, state, messageOf(error, "WebSocket read error"));
    }
};

// --- The class

let stateOf;

const readProtocols = wanted => {
    const protocols = new List();
    if (typeof wanted === "string") protocols.push(wanted);
    if (isArray(wanted)) for (const protocol of wanted) protocols.push(toText(protocol));
    const known = new SafeSet();
    for (const protocol of protocols) {
        const name = protocol.toLowerCase();
        if (!isToken(protocol) || known.has(name)) {
            throw new DOMException(`The subprotocol '${protocol}' is invalid.`, "SyntaxError");
        }
        known.add(name);
    }
    return protocols;
};

export class WebSocket extends EventTarget {
    #state;
    static { stateOf = receiver(self => #state in self && self.#state); }

    constructor(url, protocols = undefined) {
        super();
        if (url === given) {  // the socket of a server, whose state comes next
            this.#state = protocols;
            return;
        }
        const address = url instanceof URL ? url : new URL(toText(url));
        if (address.protocol !== "ws:" && address.protocol !== "wss:") {
            throw new SyntaxError(
                `The URL's scheme must be either 'ws' or 'wss'. '${address.protocol}' is not allowed.`);
        }
        const offered = readProtocols(protocols);
        this.#state = newState(address.href, false);
        connect(this, this.#state, address, offered);
    }

    get url() { return stateOf(this).url; }
    get readyState() { return stateOf(this).readyState; }
    get protocol() { return stateOf(this).protocol; }
    get extensions() { return stateOf(this) && ""; }
    get bufferedAmount() { return stateOf(this).bufferedAmount; }
    get binaryType() { return stateOf(this).binaryType; }
    set binaryType(type) { if (type === "blob" || type === "arraybuffer") stateOf(this).binaryType = type; }

    send(data) {
        const state = stateOf(this);
        if (state.readyState === CONNECTING) {
            throw new DOMException("WebSocket is still in CONNECTING state.", "InvalidStateError");
        }
        if (state.readyState !== OPEN) return;
        if (isBlob(data)) return sendFrame(this, state, opcodes.binary, bytesOf(data));
        const isBuffer = ArrayBuffer.isView(data) || data instanceof ArrayBuffer;
        sendFrame(this, state, isBuffer ? opcodes.binary : opcodes.text, isBuffer ? data : toText(data));
    }

    close(code = undefined, reason = undefined) {
        const state = stateOf(this);
        if (state.readyState >= CLOSING) return;
        if (code !== undefined && code !== 1000 && !(Number.isInteger(code) && code >= 3000 && code <= 4999)) {
            throw new DOMException(
                `The close code must be either 1000, or between 3000 and 4999. ${code} is neither.`, "InvalidAccessError");
        }
        reason = reason === undefined ? "" : toText(reason);
        if (encodeText(reason).length > 123) {
            throw new DOMException("Close reason must not exceed 123 bytes.", "SyntaxError");
        }
        const { transport } = state;
        state.readyState = CLOSING;
        transport ? sendClose(this, state, code, reason) : finish(this, state, code ?? 1005, reason, false);
    }

    /// Begins a server's side of the connection. `unread`: what has arrived behind the request, or null.
    __attachServerTransport(transport, unread) {
        const state = stateOf(this);
        if (state.readyState !== CONNECTING) return transport.close();
        open(this, state, transport);
        queueMicrotask(() => {  // listeners that are added right behind upgradeWebSocket() still learn of it
            if (state.readyState === OPEN) fire(this, new Event("open"));
            if (state.transport) readMessages(this, state, unread ?? new Uint8Array(0));
        });
    }
}
defineHandlers(WebSocket.prototype, ["open", "message", "error", "close"], {
    __proto__: null, accepts: handler => typeof handler === "function",
});
defineClass(WebSocket);
for (const [name, value] of [["CONNECTING", CONNECTING], ["OPEN", OPEN], ["CLOSING", CLOSING], ["CLOSED", CLOSED]]) {
    for (const holder of [WebSocket, WebSocket.prototype]) {
        defineProperty(holder, name, { __proto__: null, value, enumerable: true });
    }
}

const lists = (value, wanted) => (value ?? "").split(",").some(item => item.trim() === wanted);

/// Accepts a client's handshake: {socket, response}. The handler of serve() returns the response.
export const upgradeWebSocket = (request, options = undefined) => {
    const { headers } = request;
    const refuse = header => {
        throw new TypeError(`Invalid WebSocket upgrade request, missing '${header}' header.`);
    };
    if (headers.get("upgrade")?.toLowerCase() !== "websocket") refuse("Upgrade: websocket");
    if (!lists(headers.get("connection")?.toLowerCase(), "upgrade")) refuse("Connection: Upgrade");
    const key = headers.get("sec-websocket-key")?.trim();
    if (!key) refuse("Sec-WebSocket-Key");
    const protocol = options?.protocol ? toText(options.protocol) : "";
    if (protocol && !lists(headers.get("sec-websocket-protocol"), protocol)) {
        throw new TypeError(`Client did not request WebSocket protocol '${protocol}'.`);
    }
    const response = new Response(null), record = Response.getResponse(response);
    record.status = 101;
    record.statusText = "Switching Protocols";
    response.headers.set("Upgrade", "websocket");
    response.headers.set("Connection", "Upgrade");
    response.headers.set("Sec-WebSocket-Accept", acceptValue(key));
    if (protocol) response.headers.set("Sec-WebSocket-Protocol", protocol);
    const socket = new WebSocket(given, assign(newState(request.url, true), { protocol, idle: options?.idleTimeout ?? 0 }));
    define(response, WS_UPGRADE_SYMBOL, socket);
    return { socket, response };
};
