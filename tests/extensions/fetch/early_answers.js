// Servers that answer before they have taken the request. A fetch isn't over before they have, unless they take no more.
import { check } from "../fixtures/check.js";

const ops = __quillmere__, listener = JSON.parse(ops.tcp_listen("127.0.0.1", "0", "false"));
const { promise: pause, resolve: goOn } = Promise.withResolvers();
const { promise: answered, resolve: hasAnswered } = Promise.withResolvers();
const { promise: counted, resolve: count } = Promise.withResolvers();

const serveConnection = async id => {
    ops.tcp_set_nodelay(id, "true");  // each piece leaves at once
    let input = "";
    while (!input.includes("\r\n\r\n")) input += await ops.tcp_read_async(id, "4096");
    const [, status, parts, then] = /\/(\d+)-(\w+)-(\w+)/.exec(input) ?? [];
    const head = `HTTP/1.1 ${status ?? 200}\r\nLocation: /\r\nConnection: close\r\nContent-Length: 2\r\n\r\n`;
    for (const piece of parts === "two" ? [head, "ok"] : [`${head}ok`]) {
        await ops.tcp_write_async(id, piece);
        if (then === "first") hasAnswered();
        await ops.internal_sleep(100);
    }
    if (then === "deaf") return;
    if (then === "busy") await pause;
    let taken = input.length - input.indexOf("\r\n\r\n") - 4;
    for (let piece; (piece = await ops.tcp_read_async(id, "1000000").catch(() => "")); taken += piece.length);
    if (then === "count") count(taken);
    ops.tcp_close(id);
};
(async () => {
    while (true) serveConnection(`${JSON.parse(await ops.tcp_accept_async(`${listener.resourceId}`)).resourceId}`);
})().catch(() => {});  // until it is closed

// A stream that fails is no upload, though the answer has come by then.
const failing = ReadableStream.from((async function* () {
    await answered;
    throw new Error("spoilt");
})());
const spoilt = fetch(`http://${listener.localAddr}/200-one-first`, { method: "POST", duplex: "half", body: failing });
await check(() => spoilt.catch(error => error.cause.message), "spoilt");

const bytes = new Uint8Array(2e7), over = [];
/// Sends much, to all kinds of servers that do the same then.
const sendAll = then => Promise.all(["200-one", "200-two", "303-one", "303-two"].flatMap(kind => [bytes, new Blob([bytes]).stream()].map(async body => {
    const response = await fetch(`http://${listener.localAddr}/${kind}-${then}`, { method: "POST", duplex: "half", body });
    const text = await response.text();
    over.push(kind);
    return text;
})));
const busy = sendAll("busy");
await ops.internal_sleep(400);
check(() => over.join(), "");
goOn();
await check(async () => (await busy).join(), "ok,ok,ok,ok,ok,ok,ok,ok");
// What the system has taken is still on its way.
fetch(`http://${listener.localAddr}/303-two-count`, { method: "POST", body: bytes.subarray(0, 1e6) });
await check(() => counted, 1e6);
// Who sends the same request elsewhere needs none of its body.
over.length = 0;
fetch(`http://${listener.localAddr}/302-one-deaf`, { method: "PUT", body: bytes }).then(() => over.push("302"));
await check(async () => (await sendAll("deaf")).join(), "ok,ok,ok,ok,ok,ok,ok,ok");
check(() => over[0], "302");
ops.tcp_listener_close(`${listener.resourceId}`);
