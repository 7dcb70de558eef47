// Both ends of WebSockets, in one program.
import { readTextFileSync } from "quillmere:fs";
import { serve, upgradeWebSocket } from "quillmere:http";
import { check } from "../fixtures/check.js";

let listens;
const listening = new Promise(resolve => listens = resolve), served = [];
serve({
    port: 0,
    onListen: listens,
    handler(request) {
        if (new URL(request.url).search === "?plain") return new Response("no socket");
        const { socket, response } = upgradeWebSocket(request, {
            protocol: request.headers.has("sec-websocket-protocol") ? "chat" : "",
            idleTimeout: request.url.endsWith("/quiet") ? 1 : 0,
        });
        socket.binaryType = "arraybuffer";
        socket.onmessage = ({ data }) => {
            if (data === "leave") return socket.close(3001, "left");
            socket.send(data === "much" ? "x".repeat(much) : data);
        };
        socket.onclose = ({ code, reason, wasClean }) => served.push(`${code} ${reason} ${wasClean}`);
        return response;
    },
});
const much = 30_000_000;
const { port } = await listening, address = `ws://127.0.0.1:${port}`;

/// Who answers a server's pings may say nothing for as long as he likes.
const quiet = new WebSocket(`${address}/quiet`);
const answered = new Promise(resolve => {
    quiet.onmessage = quiet.onclose = ({ type }) => resolve(type);
    quiet.onopen = () => setTimeout(() => quiet.send("still there"), 1100);
});

/// So may who sends a long message slowly.
const slowly = (async () => {
    const ops = __quillmere__, id = `${JSON.parse(await ops.tcp_connect_async("127.0.0.1", `${port}`)).resourceId}`;
    const ask = "GET /quiet HTTP/1.1\r\nUpgrade: websocket\r\nConnection: upgrade\r\nSec-WebSocket-Key: x\r\n\r\n";
    await ops.tcp_write_async(id, ask);
    await ops.tcp_write_async_hex(id, "819900000000");
    for (let i = 0; i < 25; i++) {
        await ops.internal_sleep(100);
        await ops.tcp_write_async(id, "x");
    }
    let reply = "";
    while (!reply.endsWith("x".repeat(25))) {
        const more = await ops.tcp_read_async(id, "1000");
        if (!more) return "closed";
        reply += more;
    }
    ops.tcp_close(id);
    return "answered";
})();

/// Sends all, and tells what happens until the socket is closed.
const talk = (url, sent, protocols) => new Promise(resolve => {
    const socket = new WebSocket(url, protocols), events = [];
    let received = 0;
    socket.binaryType = "arraybuffer";
    socket.onopen = () => {
        events.push(`open ${socket.protocol}`);
        for (const data of sent) socket.send(data);
        if (sent.length === 0) socket.close();
    };
    socket.onmessage = ({ data }) => {
        events.push(typeof data === "string" ? `text ${data.length} ${data.slice(0, 5)}` : `bytes ${data.byteLength}`);
        if (++received === sent.length) socket.close(4000, "bye");
    };
    socket.onerror = ({ message }) => events.push(`error ${message}`);
    socket.onclose = ({ code, reason, wasClean }) => {
        events.push(`close ${code} ${reason} ${wasClean}`);
        resolve(events.join("; "));
    };
});

const sizes = [0, 125, 126, 65535, 65536, 1000000];
await check(() => talk(address, sizes.map(size => "x".repeat(size))),
    `open ; ${sizes.map(size => `text ${size} ${"x".repeat(Math.min(size, 5))}`).join("; ")}; close 4000 bye true`);
await check(() => talk(`${address}/a?b`, ["\uFEFFhé", new Uint8Array([1, 2, 3]).subarray(1), new Blob(["blob"]), 5], ["other", "chat"]),
    "open chat; text 3 \uFEFFhé; bytes 2; bytes 4; text 1 5; close 4000 bye true");
await check(() => talk(address, ["leave"]), "open ; close 3001 left true");
await check(() => talk(address, []), "open ; close 1000  true");
await check(() => talk(`${address}?plain`, []), "error WebSocket handshake rejected (HTTP 200); close 1006  false");
await check(() => talk(address, [], ["other"]), "error Connection closed during WebSocket handshake; close 1006  false");
check(() => served.join("; "), "4000 bye true; 4000 bye true; 3001 left true; 1005  true");

// A client goes on only with a server that has understood it, and never in the clear instead of by TLS.
for (const [scheme, answer, wanted] of [
    ["ws", "Sec-WebSocket-Accept: KEY", "open ; close 1006  false"],
    ["ws", "Sec-WebSocket-Accept: KEy", "error WebSocket handshake rejected (HTTP 101); close 1006  false"],
    ["ws", "Sec-WebSocket-Accept: KEY\r\nSec-WebSocket-Protocol: other",
        "error Server selected unexpected subprotocol 'other'; close 1006  false"],
    ["wss", "", "error TLS handshake failed: wrong version number; close 1006  false"],
]) {
    const ops = __quillmere__, { localAddr, resourceId } = JSON.parse(ops.tcp_listen("127.0.0.1", "0", "false"));
    const met = talk(`${scheme}://${localAddr}`, [], ["chat"]);
    const id = `${JSON.parse(await ops.tcp_accept_async(`${resourceId}`)).resourceId}`;
    const [, key] = /Key: (.*)/.exec(await ops.tcp_read_async(id, "1000")) ?? [];
    const accept = ops.internal_subtle_digest("SHA-1", new TextEncoder().encode(`${key}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`));
    await ops.tcp_write_async(id, `HTTP/1.1 101 X\r\n${answer.replace("KEY", accept)}\r\n\r\n`);
    ops.tcp_close(id);
    ops.tcp_listener_close(`${resourceId}`);
    await check(() => met, wanted, answer);
}

check(() => new WebSocket("http://a/"), "SyntaxError: The URL's scheme must be either 'ws' or 'wss'. 'http:' is not allowed.");
check(() => new WebSocket(address, "a b"), "SyntaxError: The subprotocol 'a b' is invalid.");
check(() => new WebSocket(address, ["a", "A"]), "SyntaxError: The subprotocol 'A' is invalid.");
const socket = new WebSocket(address);
check(() => socket.send(""), "InvalidStateError: WebSocket is still in CONNECTING state.");
check(() => socket.close(1001),
    "InvalidAccessError: The close code must be either 1000, or between 3000 and 4999. 1001 is neither.");
check(() => socket.close(3000, "x".repeat(124)), "SyntaxError: Close reason must not exceed 123 bytes.");
socket.close();
check(() => socket.readyState, WebSocket.CLOSED);

/// Frames as they stand on the wire, against a server's socket.
const speakTo = async (path, frames, readsAtOnce = true) => {
    const ops = __quillmere__, { resourceId, localAddr } = JSON.parse(await ops.tcp_connect_async("127.0.0.1", `${port}`));
    const id = `${resourceId}`;
    const ask = `GET ${path} HTTP/1.1\r\nUpgrade: WebSocket\r\nConnection: x, upgrade\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n\r\n`;
    await ops.tcp_write_async(id, ask);
    let head = "";
    while (!head.endsWith("\r\n\r\n")) head += await ops.tcp_read_async(id, "1");
    check(() => head, "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
        + "Sec-WebSocket-Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=\r\n\r\n");
    for (const byte of frames.join("").match(/../g)) await ops.tcp_write_async_hex(id, byte);
    const hex = number => `0100007F:${(+number).toString(16).toUpperCase().padStart(4, "0")}`;
    const end = ` ${hex(port)} ${hex(localAddr.split(":")[1])} `;  // the server's, as the system lists it
    while (!readsAtOnce && readTextFileSync("/proc/net/tcp").includes(end)) await ops.internal_sleep(50);
    let reply = "";
    for (let more; (more = await ops.tcp_read_async_hex(id, "100000").catch(() => ""));) reply += more;
    ops.tcp_close(id);
    return reply;
};
const speak = (...frames) => speakTo("/", frames);
const mask = "00000000", close = `8880${mask}`;
const masked = "Client frames must be masked", tooLong = "The message is too long";
const closing = (code, reason) => `88${(reason.length + 2).toString(16).padStart(2, "0")}${code.toString(16).padStart(4, "0")}`
    + [...reason].map(letter => letter.charCodeAt().toString(16)).join("");
await check(() => speak(`0181${mask}61`, `8981${mask}70`, `0081${mask}62`, `8081${mask}63`, close), "8a0170" + "8103616263" + "880203e8");
await check(() => speak("8101" + "61"), closing(1002, masked));
await check(() => speak(`82ff${"00".repeat(3)}01${"00".repeat(4)}${mask}`), closing(1009, tooLong));
await check(() => answered, "message");
await check(() => slowly, "answered");
// Nobody keeps a connection by not answering a close frame, or by not reading.
await check(() => speakTo("/quiet", [`8185${mask}6c65617665`]), closing(3001, "left"));
await check(async () => (await speakTo("/quiet", [`8184${mask}6d756368`], false)).length / 2 < much, true);
quiet.close();
const sender = new WebSocket(address);
await new Promise(resolve => sender.onopen = resolve);
sender.send("x");
check(() => sender.bufferedAmount > 0, true);
sender.close();
__quillmere__.tcp_listener_close("0");  // so serve() ends
