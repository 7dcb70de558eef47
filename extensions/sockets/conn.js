// Connections and listeners: TCP, and TLS for clients.

import { call, defineProperty, parseJSON, report, toJSON } from "quillmere:internal/kit";
import { ReadableStream } from "quillmere:internal/streams/readable";
import { WritableStream } from "quillmere:internal/streams/writable";
import { disposable, errors, ioError } from "quillmere-internal:io";

const { connectSocket, encryptSocket, ops } = import.meta.native;

const run = async (operation, ...given) => {
    try {
        return await operation(...given);
    } catch (error) {
        throw ioError(error);
    }
};

const parseAddress = text => {
    const colon = text.lastIndexOf(":"), hostname = text.slice(0, Math.max(colon, 0));
    return { transport: "tcp", hostname: hostname.replace(/^\[(.*)\]$/, "$1"), port: Number(text.slice(colon + 1)) };
};
const checkPort = port => {
    if (!Number.isInteger(port) || port < 0 || port > 65535) throw new TypeError(`Invalid port: ${String(port)}`);
    return port;
};
const checkTransport = transport => {
    if (transport !== undefined && transport !== "tcp") throw new TypeError(`Unsupported transport: ${transport}`);
};
const tlsOptions = ({ serverName, alpnProtocols, caCerts }) =>
    ({ __proto__: null, serverName, alpn: alpnProtocols ?? [], caCerts: caCerts ?? [] });

const show = (object, name, value) => defineProperty(object, name, { __proto__: null, value, enumerable: true });

/// Only this module makes connections and listeners.
const own = Symbol("Conn");
let ridOf, detach;
/// The next bytes of a connection, or null at the end.
export let readNext;

export class Conn {
    #rid;
    #closed = false;
    #alpn;
    #tls;
    #readable = null;
    #writable = null;
    static {
        ridOf = conn => conn.#rid;
        detach = conn => { conn.#closed = true; };
        readNext = (conn, most) => conn.#next(most);
    }

    constructor(token, info, tls) {
        if (token !== own) throw new TypeError("Conn cannot be constructed; use connectConnection or listen");
        this.#rid = info.rid;
        this.#alpn = info.alpn;
        this.#tls = tls;
        show(this, "localAddr", parseAddress(info.localAddr));
        show(this, "remoteAddr", parseAddress(info.remoteAddr));
    }

    /// The next bytes, or null at the end. The streams use them as they come.
    async #next(most) {
        if (this.#closed) return null;
        try {
            const bytes = await ops.socket_read(this.#rid, most);
            return bytes.length ? bytes : null;
        } catch (error) {
            if (this.#closed) return null;
            throw ioError(error);
        }
    }
    /// Fills the beginning of `p`, and answers how much of it; null at the end.
    async read(p) {
        if (this.#closed) return null;
        if (p.length === 0) return 0;
        const bytes = await this.#next(p.length);
        if (bytes === null) return null;
        p.set(bytes);
        return bytes.length;
    }
    async write(p) {
        if (this.#closed) throw new errors.BadResource("The connection is closed");
        return p.length === 0 ? 0 : Number(await run(ops.socket_write, this.#rid, p));
    }
    async closeWrite() { await run(ops.socket_close_write, this.#rid); }
    close() {
        if (this.#closed) return;
        this.#closed = true;
        ops.socket_close(this.#rid);
    }
    setNoDelay(noDelay = true) { ops.socket_set_nodelay(this.#rid, noDelay); }
    handshake() {
        return call(() => {
            if (!this.#tls) throw new TypeError("Not a TLS connection");
            return { alpnProtocol: this.#alpn };
        });
    }

    get readable() {
        return this.#readable ??= new ReadableStream({
            __proto__: null,
            pull: async controller => {
                const bytes = await this.#next(65536);
                bytes === null ? controller.close() : controller.enqueue(bytes);
            },
            cancel: () => this.close(),
        });
    }
    get writable() {
        return this.#writable ??= new WritableStream({
            __proto__: null,
            write: async chunk => { await this.write(chunk); },
            close: () => this.close(),
            abort: () => this.close(),
        });
    }
}

export class Listener {
    #rid;
    #closed = false;

    constructor(token, rid, address) {
        if (token !== own) throw new TypeError("Listener cannot be constructed; use listen");
        this.#rid = rid;
        show(this, "addr", parseAddress(address));
    }

    async accept() {
        if (this.#closed) throw new errors.BadResource("Listener has been closed");
        return new Conn(own, parseJSON(await run(ops.socket_accept, this.#rid)), false);
    }
    close() {
        if (this.#closed) return;
        this.#closed = true;
        ops.socket_listener_close(this.#rid);
    }
    async *[Symbol.asyncIterator]() {
        while (!this.#closed) {
            let conn;
            try {
                conn = await this.accept();
            } catch (error) {
                if (error instanceof errors.BadResource) return;  // the listener is closed
                report("Error accepting connection:", error);
                await ops.internal_sleep(100);  // by then, there may be descriptors or memory again
                continue;
            }
            yield conn;
        }
    }
}
disposable(Conn);
disposable(Listener);

const connect = async (request, tls) => new Conn(own, parseJSON(await run(ops.socket_connect, toJSON(request))), tls);

const plain = ({ hostname = "127.0.0.1", port }) => ({ __proto__: null, transport: "tcp", hostname, port: checkPort(port) });
const encrypted = options => ({ ...plain(options), tls: true, ...tlsOptions(options) });

export const connectConnection = async options => {
    const { transport, path } = options;
    if (transport === "unix") return connect({ __proto__: null, transport, path }, false);
    checkTransport(transport);
    return connect(plain(options), false);
};
export const connectTls = async options => connect(encrypted(options), true);

const encrypt = async (conn, options, operation, ...begun) => {
    const rid = ridOf(conn);
    detach(conn);
    const info = await run(operation, ...begun, rid, options.hostname ?? "127.0.0.1", toJSON(tlsOptions(options)));
    return new Conn(own, parseJSON(info), true);
};
/// Encrypts a connection. The old object counts as closed.
export const startTls = async (conn, options = {}) => encrypt(conn, options, ops.socket_start_tls);

// The same for connections that can be given up meanwhile: by abandonSocket().
export const connectBegun = async (id, options, tls) =>
    new Conn(own, parseJSON(await run(connectSocket, id, toJSON(tls ? encrypted(options) : plain(options)))), tls);
export const encryptBegun = async (id, conn, options) => encrypt(conn, options, encryptSocket, id);

export const listen = options => {
    const { hostname = "0.0.0.0", port, transport, path, reusePort } = options;
    let request = { __proto__: null, transport, path };
    if (transport !== "unix") {
        checkTransport(transport);
        request = { __proto__: null, transport: "tcp", hostname, port: checkPort(port), reusePort: reusePort === true };
    }
    const result = parseJSON(ops.socket_listen(toJSON(request)));
    if (result.error) throw ioError(result.error);
    return new Listener(own, result.rid, result.addr);
};
