// What serve() makes of raw requests, in pieces of any size, and what it sends back.
import { Command } from "quillmere:command";
import { serve } from "quillmere:http";
import { connectConnection } from "quillmere:sockets";
import { check } from "../fixtures/check.js";

const ops = __quillmere__;
let cancelled = 0, unanswered = 0;
const endless = () => new ReadableStream({
    pull: controller => controller.enqueue(new Uint8Array(100000)),
    cancel() { cancelled++; },
});
const stream = (...parts) => new ReadableStream({
    start(controller) {
        for (const part of parts) controller.enqueue(new TextEncoder().encode(part));
        controller.close();
    },
});
const answers = {
    "/": () => new Response("hi"),
    "/echo": async request => new Response(`${request.method} ${request.headers.get("x")} ${await request.text()}`),
    "/url": request => new Response(new URL(request.url).search),
    "/none": () => new Response(null, { status: 204 }),
    "/last": () => new Response("hi", { headers: { Connection: "Close" } }),
    "/missing": () => new Response(null, { status: 404 }),
    "/chunks": () => new Response(stream("ab", "", "c")),
    "/promised": () => new Response(stream("abc"), { headers: { "Content-Length": "3" } }),
    "/broken": () => new Response(stream("abc"), { headers: { "Content-Length": "5" } }),
    "/more": () => new Response(stream("ab", "c"), { headers: { "Content-Length": "2" } }),
    "/upstream": () => new Response("hello", { headers: { "Content-Length": "99", "Transfer-Encoding": "gzip" } }),
    "/endless": () => new Response(endless()),
    "/events": () => new Response(new ReadableStream({ cancel() { cancelled++; } }), { headers: { "Content-Type": "text/event-stream" } }),
    "/slow": () => new Response(new ReadableStream({
        async start(controller) {
            await ops.internal_sleep(2500);
            controller.enqueue(new TextEncoder().encode("late"));
            controller.close();
        },
    })),
    "/moved": () => new Response(null, { status: 307, headers: { Location: "/echo" } }),
    "/never": () => new Promise(() => unanswered++),
    "/late": async () => {
        await ops.internal_sleep(500);
        return new Response(endless());
    },
    "/error": () => Response.error(),
    "/breaks": () => new Response(new ReadableStream({
        pull(controller) {
            if (this.begun) return controller.error("broken");
            this.begun = true;
            controller.enqueue(new TextEncoder().encode("abc"));
        },
    })),
    "/cleared": () => {
        const response = new Response("hi", { headers: { a: "b" } });
        response.headers.clear();
        return response;
    },
};
const { promise: listening, resolve: listens } = Promise.withResolvers();
serve({ port: 0, onListen: listens, handler: request => answers[new URL(request.url).pathname](request) });
const { port } = await listening;
await check(() => serve({ port: "80a", handler: answers["/"] }), "TypeError: Invalid port: 80a");
// Unless told otherwise, it listens at one address that only this computer has.
await check(() => ops.tcp_connect_async("127.0.0.2", port).then(() => "reached", () => "refused"), "refused");

/// Sends the pieces, one turn apart, and answers all that comes until the server closes, or the reply ends with `end`.
const exchange = async (pieces, end, failure = "") => {
    const { resourceId } = JSON.parse(await ops.tcp_connect_async("127.0.0.1", `${port}`)), id = `${resourceId}`;
    try {
        for (const piece of pieces) {
            await ops.tcp_write_async(id, piece);
            await ops.internal_sleep(0);
        }
    } catch {}  // refused before it was whole
    let reply = "";
    while (end === undefined || !reply.endsWith(end)) {
        const more = await ops.tcp_read_async(id, "65536").catch(() => end = failure);
        if (!more) break;
        reply += more;
    }
    ops.tcp_close(id);
    return reply;
};
const head = (status, ...lines) => `HTTP/1.1 ${status}\r\n${lines.map(line => `${line}\r\n`).join("")}\r\n`;
const type = "Content-Type: text/plain;charset=UTF-8";
const keep = "Connection: keep-alive", close = "Connection: close";
const last = "GET / HTTP/1.1\r\nConnection: close\r\n\r\n", lastAnswer = `${head("200 OK", type, "Content-Length: 2", close)}hi`;

for (const [request, answer] of [
    [last, lastAnswer],
    ["\r\nGET /url?a=1 HTTP/1.1\r\n\r\n", `${head("200 OK", type, "Content-Length: 4", keep)}?a=1`],
    ["GET http://elsewhere/url?b HTTP/1.1\r\n\r\n", `${head("200 OK", type, "Content-Length: 2", keep)}?b`],
    ["POST /echo HTTP/1.1\r\nX: y\r\nContent-Length: 5\r\n\r\nhello", `${head("200 OK", type, "Content-Length: 12", keep)}POST y hello`],
    ["PUT /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n4;x\r\nabcd\r\n1\r\ne\r\n0\r\nT: u\r\n\r\n",
        `${head("200 OK", type, "Content-Length: 14", keep)}PUT null abcde`],
    // Others may have seen the other length, and another request behind it.
    ["PUT /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\nContent-Length: 3\r\n\r\n1\r\na\r\n0\r\n\r\n",
        `${head("200 OK", type, "Content-Length: 10", close)}PUT null a`],
    ["post /echo HTTP/1.1\r\n\r\n", `${head("200 OK", type, "Content-Length: 10", keep)}POST null `],
    ["GET /none HTTP/1.1\r\n\r\n", head("204 OK", keep)],
    ["GET /last HTTP/1.1\r\n\r\n", `${head("200 OK", "Connection: Close", type, "Content-Length: 2")}hi`],
    ["GET /missing HTTP/1.1\r\n\r\n", head("404 OK", "Content-Length: 0", keep)],
    ["GET /cleared HTTP/1.1\r\n\r\n", `${head("200 OK", "Content-Length: 2", keep)}hi`],
    ["HEAD / HTTP/1.1\r\n\r\n", head("200 OK", type, "Content-Length: 2", keep)],
    ["GET /chunks HTTP/1.1\r\n\r\n", `${head("200 OK", "Transfer-Encoding: chunked", keep)}2\r\nab\r\n1\r\nc\r\n0\r\n\r\n`],
    ["GET /promised HTTP/1.1\r\n\r\n", `${head("200 OK", "Content-Length: 3", keep)}abc`],
    ["GET /upstream HTTP/1.1\r\n\r\n", `${head("200 OK", type, "Content-Length: 5", keep)}hello`],
    ["GET /chunks HTTP/1.0\r\n\r\n", `${head("200 OK", close)}abc`],
    ["GET / HTTP/1.0\r\n\r\n", `${head("200 OK", type, "Content-Length: 2", close)}hi`],
    ["GET / HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n", `${head("200 OK", type, "Content-Length: 2", keep)}hi`],
    // Refused, or given up: the connection closes without an answer.
    ["GET / HTTP/1.1\r\nContent-Length: 1\r\n\r\nx", ""],
    ["POST / HTTP/1.1\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nxy", ""],
    ["POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nabc\r\n0\r\n\r\n", ""],
    ["TRACE / HTTP/1.1\r\n\r\n", ""],
    ["GET /error HTTP/1.1\r\n\r\n", ""],
]) {
    const stays = answer.includes(keep);
    const whole = stays ? answer + lastAnswer : answer;
    await check(() => exchange([stays ? request + last : request]), whole, request);
    if (!request.includes("\r\n\r\n0")) await check(() => exchange([...request, ...stays ? last : ""]), whole, `split ${request}`);
}

await check(() => exchange([`GET / HTTP/1.1\r\n${"a: b\r\n".repeat(2000)}\r\n`]), "", "too many lines");
const expecting = await exchange(["POST /echo HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n"], "\r\n\r\n");
check(() => expecting, "HTTP/1.1 100 Continue\r\n\r\n");
const unended = await exchange(["GET /breaks HTTP/1.0\r\n\r\n"], undefined, " reset");  // the end would look like that of the body
check(() => unended, `${head("200 OK", close)}abc reset`);
const short = await exchange(["GET /broken HTTP/1.1\r\n\r\n"]);
check(() => short, `${head("200 OK", "Content-Length: 5", keep)}abc`);
const cut = await exchange(["GET /more HTTP/1.1\r\n\r\n"]);  // the client would take the rest for another answer
check(() => cut, `${head("200 OK", "Content-Length: 2", keep)}ab`);

// A body that nobody receives any more is told so.
await exchange(["GET /endless HTTP/1.1\r\n\r\n"], "\0");
await exchange(["HEAD /endless HTTP/1.1\r\n\r\n"], "\r\n\r\n");
while (cancelled < 2) await ops.internal_sleep(5);

// Also one that has nothing to send. But who has only ended his own direction gets what comes late.
const endAfter = async path => {
    const connection = await connectConnection({ hostname: "127.0.0.1", port });
    await connection.write(new TextEncoder().encode(`GET ${path} HTTP/1.0\r\n\r\n`));
    await connection.closeWrite();
    let reply = "";
    for await (const bytes of connection.readable) reply += new TextDecoder().decode(bytes);
    return reply;
};
await check(async () => (await Promise.all([endAfter("/events"), endAfter("/slow")]))[1], `${head("200 OK", close)}late`);
check(() => cancelled, 3);
// Nor does a client that has gone keep a descriptor while its handler waits, or a body that comes too late for it. With an
// answer unread, it resets the connection. (`env`: the shell's own printf sends line by line, and the last may get lost.)
const bash = async script => (await new Command("bash", { args: ["-c", script] }).output()).stdout;
const descriptors = async () => +await bash("ls /proc/$PPID/fd | wc -l"), usual = await descriptors();
await bash(`for path in never late; do exec {connection}<>/dev/tcp/127.0.0.1/${port}
    env printf 'GET / HTTP/1.1\\r\\n\\r\\nGET /%s HTTP/1.1\\r\\n\\r\\n' $path >&$connection; read -rN1 -u $connection; done`);
while (unanswered < 1 || cancelled < 4 || await descriptors() > usual) await ops.internal_sleep(50);

// A request's stream is sent again where it was copied from another that still has it.
const upload = new Request(`http://127.0.0.1:${port}/moved`, { method: "POST", duplex: "half", body: stream("ab", "c") });
await check(async () => await (await fetch(upload)).text(), "POST null abc");
await check(() => upload.text(), "abc");

// With its listener, a server ends, and so do the connections that wait for another request.
const waiting = await connectConnection({ hostname: "127.0.0.1", port }), bytes = new Uint8Array(1000);
await waiting.write(new TextEncoder().encode("GET / HTTP/1.1\r\n\r\n"));
await waiting.read(bytes);
ops.tcp_listener_close("0");
await check(() => waiting.read(bytes), null);
