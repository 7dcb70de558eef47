// The opening handshake of WebSockets (RFC 6455, 4), as a client does it.

import { List, upon } from "quillmere:internal/kit";

const {
    decodeText, digest, encodeText, fillRandom, findBytes, httpFields, joinParts, streamRead, streamWrite, toBase64,
} = import.meta.native;

const longestHead = 64 * 1024;

const text = bytes => decodeText(bytes, "utf-8", false, true);

/// What a server answers to a key.
export const acceptValue = key => toBase64(digest("SHA-1", encodeText(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`)));

/// Its message goes to the "error" event.
class Failure extends Error {}
export const messageOf = (error, otherwise) => (typeof error === "string" ? error : error?.message) || otherwise;

const readHead = async id => {
    let bytes = new Uint8Array(0);
    while (true) {
        const end = findBytes(bytes, "\r\n\r\n", 0);
        if (end >= 0) return [text(bytes.subarray(0, end + 2)), bytes.subarray(end + 4)];
        if (bytes.length > longestHead) throw new Failure("WebSocket handshake response headers too large");
        const more = await streamRead(id, 8192);
        if (more.length === 0) throw new Failure("Connection closed during WebSocket handshake");
        const both = new List();
        both.push(bytes);
        both.push(more);
        bytes = joinParts(both);
    }
};

/// Answers the protocol that the server chose and what it sent behind its answer.
export const shakeHands = async (id, url, protocols) => {
    const random = new Uint8Array(16);
    fillRandom(random);
    const key = toBase64(random);
    const offer = protocols.length ? `Sec-WebSocket-Protocol: ${protocols.join(", ")}\r\n` : "";
    const request = `GET ${url.pathname || "/"}${url.search} HTTP/1.1\r\nHost: ${url.host}\r\nUpgrade: websocket\r\n`
        + `Connection: Upgrade\r\nSec-WebSocket-Key: ${key}\r\nSec-WebSocket-Version: 13\r\n${offer}\r\n`;
    await upon(streamWrite(id, encodeText(request)), undefined, error => {
        throw new Failure(messageOf(error, "WebSocket handshake write failed"));
    });
    const [head, unread] = await readHead(id);
    const status = Number(head.split(" ", 2)[1]?.trim());
    const values = { __proto__: null };
    for (const [name, value] of httpFields(head.slice(head.indexOf("\r\n") + 2))) values[name.toLowerCase()] = value;
    if (status !== 101 || values["sec-websocket-accept"] !== acceptValue(key)) {
        throw new Failure(`WebSocket handshake rejected (HTTP ${status || "invalid"})`);
    }
    const protocol = values["sec-websocket-protocol"] ?? "";
    if (protocol && protocols.length && !protocols.includes(protocol)) {
        throw new Failure(`Server selected unexpected subprotocol '${protocol}'`);
    }
    return [protocol, unread];
};
