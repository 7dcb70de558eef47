// quillmere:sockets. connect() answers a Socket at once, whose streams wait for the connection. What connection.js has is
// exported, too.

import { define, isObject, newPromise, reject, resolve, upon } from "quillmere:internal/kit";
import { ReadableStream } from "quillmere:internal/streams/readable";
import { WritableStream } from "quillmere:internal/streams/writable";
import { connectBegun, encryptBegun, readNext } from "quillmere:internal/sockets/conn";

export { Conn, connectConnection, connectTls, listen, Listener, startTls } from "quillmere-internal:connection";
export { errors } from "quillmere-internal:io";

const { abandonSocket, beginSocket, encodeText } = import.meta.native;

export class SocketError extends TypeError {
    constructor(message) {
        super(`SocketError: ${message}`);
        define(this, "name", "SocketError");
    }
}
const toSocketError = error =>
    error instanceof SocketError ? error : new SocketError(isObject(error) && error.message || String(error));

const parseTarget = address => {
    let hostname, port;
    if (typeof address === "string") {
        const colon = address.lastIndexOf(":");
        if (colon <= 0) throw new SocketError(`invalid address "${address}", expected "host:port"`);
        hostname = address.slice(0, colon).replace(/^\[(.*)\]$/, "$1");
        port = Number(address.slice(colon + 1));
    } else if (isObject(address)) {
        ({ hostname, port } = address);
    } else {
        throw new SocketError("address must be a string or a SocketAddress");
    }
    if (typeof hostname !== "string" || hostname === "") throw new SocketError("hostname is required");
    if (!Number.isInteger(port) || port < 0 || port > 65535) throw new SocketError(`invalid port ${port}`);
    return { hostname, port };
};

const readOptions = ({ secureTransport = "off", allowHalfOpen, sni = null, alpn = [] } = {}) => {
    if (!/^(off|on|starttls)$/.test(secureTransport)) throw new SocketError(`invalid secureTransport "${secureTransport}"`);
    if (typeof alpn === "string") throw new SocketError(`alpn must be a list: ["${alpn}"]`);
    if (secureTransport === "off" && (sni !== null || alpn.length > 0)) {
        throw new SocketError('sni and alpn need secureTransport "on" or "starttls"');
    }
    return { secureTransport, allowHalfOpen: allowHalfOpen === true, sni, alpn: [...alpn] };
};
const tlsOptions = ({ sni, alpn }) => ({ serverName: sni ?? undefined, alpnProtocols: alpn });

const toBytes = chunk => {
    if (chunk instanceof Uint8Array) return chunk;
    if (chunk instanceof ArrayBuffer) return new Uint8Array(chunk);
    if (ArrayBuffer.isView(chunk)) return new Uint8Array(chunk.buffer, chunk.byteOffset, chunk.byteLength);
    if (typeof chunk === "string") return encodeText(chunk);
    throw new TypeError("Socket writable chunks must be a BufferSource or a string");
};
const formatAddress = ({ hostname, port }) => hostname.includes(":") ? `[${hostname}]:${port}` : `${hostname}:${port}`;

/// For a stream that may have ended before.
const quietly = action => {
    try {
        action();
    } catch {}
};

const own = Symbol("Socket");

export class Socket {
    #target;
    #options;
    #conn;   // a promise
    #begun;  // the id for abandonSocket(), which gives up connecting
    #opened = newPromise(true);
    #closed = newPromise(true);
    #settled = false;
    #upgraded = false;
    #readEnded = false;
    #writeEnded = false;
    #readController;
    #writeController;
    #readable;
    #writable;

    constructor(token, target, options, conn, begun) {
        if (token !== own) throw new TypeError("Illegal constructor; use connect()");
        this.#target = target;
        this.#options = options;
        this.#conn = conn;
        this.#begun = begun;
        upon(conn, async connected => {
            connected.setNoDelay();  // a Socket has no way to ask for it
            const alpn = await upon(connected.handshake(), ({ alpnProtocol }) => alpnProtocol, () => null);
            const { remoteAddr, localAddr } = connected;
            resolve(this.#opened,
                { remoteAddress: formatAddress(remoteAddr), localAddress: formatAddress(localAddr), alpn: alpn ?? null });
        }, error => this.#fail(toSocketError(error)));
        this.#readable = new ReadableStream({
            __proto__: null,
            start: controller => { this.#readController = controller; },
            pull: () => this.#pull(),
            cancel: () => this.#endReading(),
        });
        this.#writable = new WritableStream({
            __proto__: null,
            start: controller => { this.#writeController = controller; },
            write: chunk => this.#write(chunk),
            close: () => this.#endWriting(),
            abort: () => this.#endWriting(),
        });
    }

    async #pull() {
        let bytes;
        try {
            bytes = await readNext(await this.#conn, 65536);
        } catch (error) {
            return this.#fail(toSocketError(error));
        }
        if (this.#settled) return;
        if (bytes !== null) return this.#readController.enqueue(bytes);
        this.#readController.close();
        this.#readEnded = true;
        if (this.#writeEnded || !this.#options.allowHalfOpen) this.#finish();
    }
    async #write(chunk) {
        try {
            await (await this.#conn).write(toBytes(chunk));
        } catch (error) {
            throw toSocketError(error);
        }
    }
    /// Whichever direction ends second finishes the socket.
    #endReading() {
        this.#readEnded = true;
        if (this.#writeEnded) this.#finish();
    }
    async #endWriting() {
        this.#writeEnded = true;
        const conn = await upon(this.#conn, each => each, () => undefined);
        if (conn && !this.#settled) await upon(conn.closeWrite());
        if (this.#readEnded) this.#finish();
    }

    #endStreams(reason) {
        quietly(() => reason === undefined ? this.#readController.close() : this.#readController.error(reason));
        quietly(() => this.#writeController.error(reason ?? new SocketError("socket is closed")));
    }
    #closeConnection() {
        abandonSocket(this.#begun);
        upon(this.#conn, conn => conn.close());
    }
    #finish() {
        if (this.#settled) return;
        this.#settled = true;
        this.#closeConnection();
        resolve(this.#closed);
    }
    #fail(error) {
        if (this.#settled) return;
        this.#settled = true;
        reject(this.#opened, error);
        reject(this.#closed, error);
        this.#endStreams(error);
        this.#closeConnection();
    }

    get readable() { return this.#readable; }
    get writable() { return this.#writable; }
    get opened() { return this.#opened; }
    get closed() { return this.#closed; }
    get upgraded() { return this.#upgraded; }

    close(reason = undefined) {
        if (!this.#settled) {
            reject(this.#opened, reason ?? new SocketError("socket was closed before it opened"));
            this.#endStreams(reason);
            this.#finish();
        }
        return this.#closed;
    }

    /// Hands the connection to a new socket, which encrypts it.
    startTls() {
        if (this.#options.secureTransport !== "starttls") {
            throw new SocketError('startTls() needs secureTransport: "starttls"');
        }
        if (this.#settled) throw new SocketError("this socket can no longer be upgraded");
        this.#upgraded = this.#settled = true;
        this.#endStreams();
        resolve(this.#closed);
        const { hostname } = this.#target, options = { ...this.#options, secureTransport: "on" };
        const conn = upon(this.#conn, each => {
            if (!socket.#settled) return encryptBegun(this.#begun, each, { hostname, ...tlsOptions(options) });
            each.close();
            throw new SocketError("socket is closed");
        }, error => { throw error; });
        const socket = new Socket(own, this.#target, options, conn, this.#begun);
        return socket;
    }
}

export const connect = (address, options = undefined) => {
    const target = parseTarget(address), settings = readOptions(options);
    const begun = beginSocket(), secure = settings.secureTransport === "on";
    return new Socket(own, target, settings, connectBegun(begun, { ...target, ...tlsOptions(settings) }, secure), begun);
};
