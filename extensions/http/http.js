// serve(): an HTTP/1.1 server. Native code reads heads and framing; here they become Requests, and Responses become bytes.

import { piecesOf, staticSource, textBody } from "quillmere:internal/fetch/body";
import { takeBody } from "quillmere:internal/fetch/mixin";
import { receivedRequest } from "quillmere:internal/fetch/request";
import { findResponse, headerListOf } from "quillmere:internal/fetch/response";
import { transportOver } from "quillmere:internal/http/transport";
import { parseJSON, report, SafeSet, upon } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";
import { WS_UPGRADE_SYMBOL } from "quillmere-internal:websocket";

export { upgradeWebSocket } from "quillmere-internal:websocket";

const {
    httpClose, httpCloseIdle, httpIsGone, httpNextRequest, httpReset, httpSend, httpSendChunk, httpUnread, ops,
    streamAccept,
} = import.meta.native;

const mostRequests = 1000;  // on one connection
const moment = 1000;        // milliseconds

let crowdedAt = 0;  // when somebody last had to wait outside, since no descriptor was free

// --- Clients that wait for an answer. Nothing is read from them meanwhile, so they have to be asked whether they are gone.

/// {id, isLate}, and {head, pieces} of an answer that is being sent. `isLate`: nothing was sent since the last look.
const attended = new SafeSet();
let isWatching = false;
const watchClients = async () => {
    isWatching = true;
    while (attended.size > 0) {
        await wait(moment);
        const isCrowded = Date.now() - crowdedAt < moment;
        for (const client of attended) {
            // A client that has only ended its own direction may still read. One that listens to events has gone then, and
            // there is no room to wait for the others.
            const countsEnd = isCrowded || /^content-type: *text\/event-stream/im.test(client.head);
            const isGone = client.isLate && httpIsGone(client.id, countsEnd);
            client.isLate = true;
            if (!isGone) continue;
            attended.delete(client);
            httpClose(client.id);
            client.pieces?.cancel(new Error("The client has gone"));
        }
    }
    isWatching = false;
};
const attend = client => {
    client.isLate = false;
    attended.add(client);
    if (!isWatching) watchClients();
};

// --- Answers

/// The lines of a response's head up to where its length belongs, and what they say of the body and the connection.
const writeHead = (state, status, reason) => {
    const list = headerListOf(state);
    let text = `HTTP/1.1 ${status} ${state.record.statusText || reason}\r\n`, length, connection;
    for (let i = 0; i < list.length; i++) {
        const name = list[i][0], value = list[i][1];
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

/// Sends a head, then a body as it comes, and tells whether that came whole. `length`: the head's Content-Length, if any.
const sendPieces = async (client, head, body, length, chunked) => {
    const { id } = client, pieces = client.pieces = piecesOf(body);
    let sent = 0;
    client.head = head;
    attend(client);
    try {
        await httpSend(id, head);
        for (let bytes; (bytes = await pieces.pull()) !== undefined;) {
            client.isLate = false;
            sent += bytes.length;
            if (sent > length) throw new Error("The body is longer than its Content-Length");
            const sending = chunked ? httpSendChunk(id, bytes) : httpSend(id, "", bytes);
            if (sending) await sending;
        }
        if (chunked) await httpSendChunk(id);
        return length === undefined || sent === length;
    } catch (error) {
        if (typeof error !== "string") report("Error in response body:", error);  // a text: the client has gone
        pieces.cancel(error);
        return false;
    } finally {
        attended.delete(client);
        client.pieces = client.head = undefined;
    }
};

/// Answers with a body whose length is not known here. HTTP/1.0 knows no chunks: there, the body ends with the connection.
const answerPieces = async (client, version, body, { text, length }, tail, stays) => {
    if (/^\d+$/.test(length)) {
        return await sendPieces(client, `${text}Content-Length: ${length}\r\n${tail}`, body, +length, false) && stays;
    }
    if (version === "HTTP/1.0") {
        const isWhole = await sendPieces(client, `${text}Connection: close\r\n\r\n`, body, undefined, false);
        if (!isWhole) httpReset(client.id);  // else the client would take the part for the whole
        return false;
    }
    return await sendPieces(client, `${text}Transfer-Encoding: chunked\r\n${tail}`, body, undefined, true) && stays;
};

const lengthOf = body => body === null ? 0 : typeof body === "string" ? textBody(body).length : body.length;

/// Answers a request. Tells whether the connection can take another one; a promise of that when sending takes time.
const answer = (client, { 0: method, 2: version }, response, stays) => {
    const { id } = client, { status } = response.record;
    if (status === 0) throw new TypeError("A response with status 0 can't be sent");
    const body = takeBody(response), head = writeHead(response, status, "OK");
    if (body !== null) response.body = "";  // an idle client's last response stays in memory
    if (head.connection?.includes("close")) stays = false;
    const tail = head.connection === undefined ? `Connection: ${stays ? "keep-alive" : "close"}\r\n\r\n` : "\r\n";
    const source = body === null ? "" : typeof body === "string" ? body : staticSource(body);

    const isBodiless = status < 200 || status === 204 || status === 304;
    let sending;
    if (isBodiless || method === "HEAD") {
        const length = head.length ?? (isBodiless ? null : lengthOf(body));
        if (source === undefined) piecesOf(body).cancel();
        sending = httpSend(id, head.text + (length === null ? "" : `Content-Length: ${length}\r\n`) + tail);
    } else if (source === undefined) {
        return answerPieces(client, version, body, head, tail, stays);
    } else {
        sending = httpSend(id, head.text, source, tail);
    }
    return sending ? upon(sending, () => stays, error => { throw error; }) : stays;
};

/// Hands the connection to a WebSocket, which closes it.
const upgrade = async (id, response, socket) => {
    await httpSend(id, `${writeHead(response, response.record.status || 101, "Switching Protocols").text}\r\n`);
    const unread = httpUnread(id);
    socket.__attachServerTransport(transportOver(id), unread.length ? unread : null);
};

// --- Connections

/// `server`: {handler, origin, idle, closed}. `idle`: the connections that were answered and may ask again.
const serveConnection = async (id, server) => {
    const { handler, origin, idle } = server;
    const client = { __proto__: null, id, isLate: false, head: undefined, pieces: undefined };
    const since = Date.now();
    let answered = false, handling = false;
    try {
        for (let count = 1, stays = true; stays && !server.closed; count++) {
            if (answered) idle.add(id);
            const received = await httpNextRequest(id);
            idle.delete(id);
            answered = false;
            if (!received) break;
            handling = true;
            let result = handler(receivedRequest(received, origin)), response = findResponse(result);
            if (!response) {
                attend(client);
                response = findResponse(result = await result);
                attended.delete(client);
            }
            if (!response) throw new TypeError("A handler has to answer a Response");
            handling = false;
            const socket = result[WS_UPGRADE_SYMBOL];
            if (typeof socket?.__attachServerTransport === "function") return await upgrade(id, response, socket);
            // Who had been here for a moment when others had to wait makes room.
            const mayStay = count < mostRequests && crowdedAt - since < moment;
            const answering = answer(client, received, response, received[5] && mayStay);
            stays = typeof answering === "boolean" ? answering : await answering;
            answered = true;
        }
    } catch (error) {
        // Connections fail with a text: the client has gone, which is no fault of the program.
        if (handling || typeof error !== "string") report("Error in request handler:", error);
    }
    attended.delete(client);
    httpClose(id, answered);
};

const wait = milliseconds => ops.internal_sleep(milliseconds);

const acceptConnections = async (listener, server) => {
    while (true) {
        try {
            const id = await streamAccept(listener);
            if (id === undefined) break;  // somebody has closed the listener
            serveConnection(id, server);
        } catch (error) {
            report("Error accepting connection:", error);  // descriptors or memory are missing
            const hasRoom = httpCloseIdle();
            if (!hasRoom) crowdedAt = Date.now();
            await wait(hasRoom ? 10 : 100);
        }
    }
    server.closed = true;
    for (const id of server.idle) httpClose(id);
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
    const wanted = `${options.port ?? 8080}`, answer = ops.tcp_listen(hostname, wanted, `${shares}`);
    if (answer[0] !== "{") throw new TypeError(`Invalid port: ${wanted}`);
    const listener = parseJSON(answer);
    if (!listener.success) {
        report("Failed to create listener:", listener.error);
        return;
    }
    const port = +/\d+$/.exec(listener.localAddr)[0];
    try {
        options.onListen?.({ hostname, port });
    } catch (error) {
        report("onListen callback threw:", error);
    }
    const { origin } = new URL(`http://${hostname.includes(":") ? `[${hostname}]` : hostname}:${port}`);
    await acceptConnections(`${listener.resourceId}`, { handler, origin, idle: new SafeSet(), closed: false });
}
