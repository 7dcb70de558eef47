// serve(): an HTTP/1.1 server. Heads and framing are read natively; what a request is and which bytes answer it is said
// here.

import { bytesBody, piecesOf, staticSource } from "quillmere:internal/fetch/body";
import { takeBody } from "quillmere:internal/fetch/mixin";
import { receivedRequest } from "quillmere:internal/fetch/request";
import { Response } from "quillmere:internal/fetch/response";
import { transportOver } from "quillmere:internal/http/transport";
import { parseJSON, report } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";
import { WS_UPGRADE_SYMBOL } from "quillmere-internal:websocket";

export { upgradeWebSocket } from "quillmere-internal:websocket";

const { httpClose, httpNextRequest, httpSend, httpSendChunk, httpUnread, streamAccept } = import.meta.native;
const { getResponse } = Response;
const ops = __quillmere__;

const mostRequests = 1000;  // on one connection

// --- Answers

/// The lines of a response's head up to where its length belongs, and what they say of the body and the connection.
const writeHead = ({ status, statusText, headersList }) => {
    let text = `HTTP/1.1 ${status} ${statusText || "OK"}\r\n`, length, connection;
    for (let i = 0; i < headersList.length; i++) {
        const name = headersList[i][0], value = headersList[i][1];
        // Only names of these lengths matter here.
        if (name.length === 14 && name.toLowerCase() === "content-length") {
            length = value;
            continue;
        }
        if (name.length === 17 && name.toLowerCase() === "transfer-encoding") continue;
        if (name.length === 10 && name.toLowerCase() === "connection") {
            connection = `${connection ?? ""},${value.toLowerCase()}`;
        }
        text += `${name}: ${value}\r\n`;
    }
    return { text, length, connection };
};

/// Sends a body as it comes, and tells whether it came whole. `length`: what the head has promised; undefined: nothing.
const sendPieces = async (id, body, length, chunked) => {
    const pieces = piecesOf(body);
    let sent = 0;
    try {
        for (let bytes; (bytes = await pieces.pull()) !== undefined;) {
            sent += bytes.length;
            if (sent > length) throw new Error("The body is longer than its Content-Length");
            const sending = chunked ? httpSendChunk(id, bytes) : httpSend(id, "", bytes);
            if (sending) await sending;
        }
        if (chunked) await httpSendChunk(id);
        return length === undefined || sent === length;
    } catch (error) {
        pieces.cancel(error);
        return false;
    }
};

/// Answers a request, and tells whether the connection can take another one.
const answer = async (id, method, version, response, stays) => {
    const record = getResponse(response), { status } = record;
    if (status === 0) return false;
    const body = takeBody(response), head = writeHead(record);
    if (head.connection?.includes("close")) stays = false;
    const tail = head.connection === undefined ? `Connection: ${stays ? "keep-alive" : "close"}\r\n\r\n` : "\r\n";
    const source = body === null ? "" : staticSource(body);

    const isBodiless = status < 200 || status === 204 || status === 304;
    if (isBodiless || method === "HEAD") {
        const length = head.length ?? (isBodiless ? null : body === null ? 0 : body.length);
        if (source === undefined) piecesOf(body).cancel();
        await httpSend(id, head.text + (length === null ? "" : `Content-Length: ${length}\r\n`) + tail);
        return stays;
    }
    if (source !== undefined) {
        const sending = httpSend(id, head.text, source, tail);
        if (sending) await sending;
        return stays;
    }
    if (/^\d+$/.test(head.length)) {
        await httpSend(id, `${head.text}Content-Length: ${head.length}\r\n${tail}`);
        return await sendPieces(id, body, +head.length, false) && stays;
    }
    if (version === "HTTP/1.0") {  // which knows no chunks: the body ends with the connection
        await httpSend(id, `${head.text}Connection: close\r\n\r\n`);
        await sendPieces(id, body, undefined, false);
        return false;
    }
    await httpSend(id, `${head.text}Transfer-Encoding: chunked\r\n${tail}`);
    return await sendPieces(id, body, undefined, true) && stays;
};

/// Hands the connection to a WebSocket, which closes it.
const upgrade = async (id, response, socket) => {
    await httpSend(id, `${writeHead(getResponse(response)).text}\r\n`);
    const unread = httpUnread(id);
    socket.__attachServerTransport(transportOver(id), unread.length ? unread : null);
};

// --- Connections

const serveConnection = async (id, { handler, origin }) => {
    let answered = false, handling = false;
    try {
        for (let count = 1, stays = true; stays; count++) {
            const received = await httpNextRequest(id);
            answered = false;
            if (!received) break;
            const { 0: method, 1: path, 2: version, 3: lines, 4: body } = received;
            const request = receivedRequest(method, origin + path, lines, body && bytesBody(body));
            handling = true;
            const response = await handler(request);
            if (!(response instanceof Response)) throw new TypeError("A handler has to answer a Response");
            handling = false;
            const socket = response[WS_UPGRADE_SYMBOL];
            if (typeof socket?.__attachServerTransport === "function") return await upgrade(id, response, socket);
            stays = await answer(id, method, version, response, received[5] && count < mostRequests);
            answered = true;
        }
    } catch (error) {
        // Connections fail with a text: the client has gone, which is no fault of the program.
        if (handling || typeof error !== "string") report("Error in request handler:", error);
    }
    httpClose(id, answered);
};

const wait = milliseconds => ops.internal_sleep(milliseconds);

const acceptConnections = async (listener, options) => {
    while (true) {
        try {
            const { id } = await streamAccept(listener);
            serveConnection(id, options);
        } catch (error) {
            if (`${error}`.includes("(os error 125)")) return;  // somebody has closed the listener
            report("Error accepting connection:", error);
            await wait(100);
        }
    }
};

const startWorkers = (count, entry) => {
    if (typeof Worker !== "function") throw new Error("Parallel serving requires the Worker extension");
    if (!entry) {
        throw new Error("serve({ parallel }) requires an `entry` URL. "
            + "Pass `entry: import.meta.url` so workers can re-run the script.");
    }
    const url = entry instanceof URL ? entry : new URL(`${entry}`);
    for (let i = 1; i < count; i++) new Worker(url, { type: "module", name: `serve-worker-${i}` });
};

export async function serve(handlerOrOptions, maybeOptions) {
    const given = typeof handlerOrOptions === "function";
    const options = (given ? maybeOptions : handlerOrOptions) ?? {};
    const handler = given ? handlerOrOptions : options.handler;
    if (!handler) {
        throw new Error("Handler function is required. Provide either serve(handler) or serve({ handler, ... })");
    }
    const hostname = options.hostname ?? "127.0.0.1", parallel = options.parallel ?? 1;
    const isWorker = ops.op_worker_is_worker?.() ?? false;
    if (!isWorker && parallel > 1) startWorkers(parallel, options.entry);

    const shares = parallel > 1 || options.reusePort === true || isWorker;
    const listener = parseJSON(ops.tcp_listen(hostname, `${options.port ?? 8080}`, `${shares}`));
    if (!listener.success) return report("Failed to create listener:", listener.error);
    const port = +/\d+$/.exec(listener.localAddr)[0];
    try {
        options.onListen?.({ hostname, port });
    } catch (error) {
        report("onListen callback threw:", error);
    }
    const host = hostname.includes(":") ? `[${hostname}]` : hostname;
    await acceptConnections(`${listener.resourceId}`, { handler, origin: `http://${host}:${port}` });
}
