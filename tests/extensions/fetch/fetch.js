// fetch() against a server that sends just the given bytes, and what it asks for.
import { env } from "quillmere:process";
import { check } from "../fixtures/check.js";

const ops = __quillmere__, listen = () => JSON.parse(ops.tcp_listen("127.0.0.1", "0", "false"));
const listener = listen(), neighbour = listen();  // two ports of one host
const address = `http://${listener.localAddr}`;

const hello = new Uint8Array([  // packed by gzip
    31, 139, 8, 0, 0, 0, 0, 0, 0, 3, 203, 72, 205, 201, 201, 7, 0, 134, 166, 16, 54, 5, 0, 0, 0,
]);
/// By path: what is sent, in pieces. The connection closes behind the last one, unless that is `stay`.
const stay = Symbol("stay");
const pages = {
    "/": ["HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", stay],
    "/again": ["HTTP/1.1 200\r\ncontent-length: 1\r\n\r\n", "2", stay],
    "/none": ["HTTP/1.1 204 No Content\r\n\r\n", stay],
    "/early": ["HTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\n", "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok"],
    "/chunked": ["HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\nContent-Length: 3\r\n\r\n5\r\n0\r", "\n\r\n\r\n3\r\nabc\r\n0\r\n\r\n"],
    "/end": ["HTTP/1.0 200 OK\r\n\r\nto the", " end"],
    "/gzip": ["HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 25\r\n\r\n",
        hello],
    "/coded": ["HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 0\r\n\r\n"],
    "/chunked-kept": ["HTTP/1.1 200 OK\r\nETag: e\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nhi\r\n0\r\n\r\n"],
    "/gzip-kept": ["HTTP/1.1 200 OK\r\nETag: e\r\nContent-Encoding: gzip\r\nContent-Length: 25\r\n\r\n", hello],
    "/gzip-bad": ["HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 3\r\n\r\nabc"],
    "/gzip-bad-kept": ["HTTP/1.1 200 OK\r\nETag: e\r\nContent-Encoding: gzip\r\nContent-Length: 3\r\n\r\nabc"],
    "/cut": ["HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhello"],
    "/cut-chunk": ["HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n"],
    "/bad-chunk": ["HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhelloworld\r\n0\r\n\r\n"],
    "/cut-gzip": ["HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 12\r\n\r\n",
        new Uint8Array([31, 139, 8, 0, 0, 0, 0, 0, 0, 3, 203, 72])],
    "/kept": ["HTTP/1.1 200 OK\r\nCache-Control: max-age=60\r\nContent-Length: 2\r\n\r\nhi"],
    "/cut-cached": ["HTTP/1.1 200 OK\r\nCache-Control: max-age=60\r\nContent-Length: 10\r\n\r\nhello"],
    "/nonsense": ["SSH-2.0\r\n\r\n"],
    "/many-lines": [`HTTP/1.1 200 OK\r\n${"A: b\r\n".repeat(2000)}Content-Length: 0\r\n\r\n`, stay],
    "/nothing": [],
    "/moved": ["HTTP/1.1 302 Found\r\nLocation: /again#x\r\nContent-Length: 4\r\n\r\ngone"],
    "/to-silence": ["HTTP/1.1 302 Found\r\nLocation: /silent\r\nContent-Length: 4\r\n\r\ngone"],
    "/long-to-silence": ["HTTP/1.1 302 Found\r\nLocation: /silent\r\nContent-Length: 4\r\n\r\n", "gone"],
    "/circle": ["HTTP/1.1 302 Found\r\nLocation: /circle\r\n\r\n"],
    "/see-other": ["HTTP/1.1 303 See Other\r\nLocation: /\r\n\r\n"],
    "/see-other-slowly": ["HTTP/1.1 303 See Other\r\nLocation: /\r\nContent-Length: 4\r\n\r\n", "gone", stay],
    "/repeat": ["HTTP/1.1 307 Repeat\r\nLocation: /again\r\n\r\n"],
    "/repeat-kept": ["HTTP/1.1 307 Repeat\r\nLocation: /again\r\nContent-Length: 0\r\n\r\n", stay],
    "/refused": ["HTTP/1.1 413 Too Large\r\nContent-Length: 2\r\n\r\nno"],
    "/refused-slowly": ["HTTP/1.1 413 Too Large\r\nContent-Length: 2\r\n\r\n", "no", stay],
    "/long": ["HTTP/1.1 200 OK\r\nContent-Length: 20000000\r\n\r\n", "x".repeat(2e7)],
    "/events": ["HTTP/1.1 200 OK\r\nCache-Control: no-cache\r\n\r\ndata: 1", stay],
    "/two-lines": ["HTTP/1.1 200 OK\r\nX-A: a\nX-B: b\r\nX-C: c\r\nContent-Length: 0\r\n\r\n"],
    "/two-reasons": ["HTTP/1.1 200 OK\nX-B: b\r\nContent-Length: 0\r\n\r\n"],
    "/cookie": ["HTTP/1.1 200 OK\r\nSet-Cookie: a=1\r\nContent-Length: 0\r\n\r\n"],
    "/silent": [stay],
    "/too-much": ["HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nokHTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil", stay],
    "/too-late": ["HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok", "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nevil", stay],
    "http://no.test/": ["HTTP/1.1 200 OK\r\nContent-Length: 7\r\n\r\nproxied"],
    "no.test:443": ["HTTP/1.1 407 Login\r\n\r\n"],
    "/login": [`HTTP/1.1 302 Found\r\nLocation: http://me:secret@${neighbour.localAddr}/end\r\n\r\n`],
    "/elsewhere": [`HTTP/1.1 307 Repeat\r\nLocation: http://${neighbour.localAddr}/end\r\n\r\n`],
};
const requests = [];
let longestRest = 0;  // of what came behind an answer
const serveConnection = async id => {
    ops.tcp_set_nodelay(id, "true");  // each piece leaves at once
    for (let input = ""; ;) {
        while (!input.includes("\r\n\r\n")) {
            const more = await ops.tcp_read_async(id, "65536").catch(() => "");
            if (!more) return ops.tcp_close(id);
            input += more;
            longestRest = Math.max(longestRest, input.length);
        }
        requests.push(input.replaceAll("\r\n", "|"));
        const pieces = pages[/ (\S*)/.exec(input)[1]];
        input = "";
        for (const piece of pieces) {
            if (piece === stay) break;
            if (typeof piece === "string") await ops.tcp_write_async(id, piece);
            else await ops.tcp_write_async_bytes(id, piece);
            await ops.internal_sleep(1);
        }
        if (pieces.at(-1) !== stay) return ops.tcp_close(id);
    }
};
let connections = 0, open = 0;
for (const { resourceId } of [listener, neighbour]) (async () => {
    for (; ; ++connections) {
        const id = JSON.parse(await ops.tcp_accept_async(`${resourceId}`)).resourceId;
        ++open;
        serveConnection(`${id}`).finally(() => --open);
    }
})().catch(() => {});  // until it is closed

const read = async (path, init) => {
    const response = await fetch(address + path, init);
    return `${response.status} ${await response.text()}`;
};
for (const [path, wanted] of [
    ["/", "200 hello"],
    ["/again", "200 2"],
    ["/early", "200 ok"],
    ["/chunked", "200 0\r\n\r\nabc"],
    ["/end", "200 to the end"],
    ["/gzip", "200 hello"],
    ["/coded", "200 "],
    ["/moved", "200 2"],
]) await check(() => read(path), wanted, path);

// One connection serves them all that leave it open, also if their answers have no body.
connections = 0;
for (const path of ["/none", "/", "/none", "/again"]) await read(path);
check(() => connections <= 1, true);
for (let i = 0; i < 3; i++) await Promise.all(Array.from({ length: 20 }, () => read("/")));
check(() => connections <= 20, true);

// Of more than a hundred that wait, the one goes that has waited longest at the server that was asked longest ago.
for (let i = 0; i < 102; i++) __poolRelease(`server ${i % 17}`, 1e6 + i);
__poolRelease("server 0", __poolAcquire("server 0"));
await read("/");
check(() => Array.from({ length: 6 }, () => (__poolAcquire("server 1") ?? 1e6) - 1e6), [86, 69, 52, 35, 18, 0]);
for (let i = 0; i < 102; i++) __poolEvict(`server ${i % 17}`, 1e6 + i);

// What a server sends beyond its answer is nobody's.
for (const path of ["/too-much", "/too-late"]) {
    await check(() => read(path), "200 ok");
    await ops.internal_sleep(20);
    await check(() => read("/"), "200 hello", path);
}

// Headers that speak of the bytes on the wire don't depend on how those arrive: they stay until the body is read and
// decoded, and what the cache wants is read at once.
for (const [path, wanted, method] of [
    ["/chunked", "Transfer-Encoding,chunked"],
    ["/chunked-kept", "ETag,e|Content-Length,2"],
    ["/gzip", ""],
    ["/gzip-kept", "ETag,e|Content-Length,5"],
    ["/gzip", "Content-Encoding,gzip|Content-Length,25", "HEAD"],
]) {
    const { headers, body } = await fetch(address + path, { method });
    check(() => [...headers].join("|"), wanted, path);
    check(() => body === null, method === "HEAD", path);
}

/// The messages of an error and of what caused it.
const reasonOf = async promise => {
    try {
        return `gave ${await promise}`;
    } catch (error) {
        return error.cause ? `${error} < ${error.cause}` : `${error}`;
    }
};
for (const [path, wanted] of [
    ["/cut", "Error: Unexpected end of response body"],
    ["/cut-chunk", "Error: Unexpected end of chunked body"],
    ["/bad-chunk", "Error: Invalid chunk in the response body"],
    ["/cut-gzip", "Error: content decode failed: unexpected end of the compressed data"],
    ["/gzip-bad", "Error: content decode failed: corrupt compressed data"],
    ["/gzip-bad-kept", "TypeError: Network error < Error: Failed to decode Content-Encoding"],
    ["/nonsense", "TypeError: Network error < Error: Invalid or empty HTTP response (no status line)"],
    ["/two-reasons", "TypeError: Network error < Error: Invalid or empty HTTP response (no status line)"],
    ["/many-lines", "TypeError: Network error < Error: Too many HTTP headers"],
    ["/nothing", "TypeError: Network error < Error: Invalid or empty HTTP response (no status line)"],
    ["/login", "TypeError: Network error"],
    ["/circle", "TypeError: Network error < Error: Too many redirects"],
]) await check(() => reasonOf(read(path)), wanted, path);
// With a cache, the body is read before fetch() ends.
await check(async () => (await reasonOf(read("/cut-cached"))).endsWith("Error: Unexpected end of response body"), true);

// Line ends within a line would be written by whoever passes the headers on.
await check(async () => [...(await fetch(`${address}/two-lines`)).headers].join("|"), "X-C,c|Content-Length,0");

// An answer that never ends is there with its head, whatever it says of caches.
const events = (await fetch(`${address}/events`)).body.getReader();
await check(async () => new TextDecoder().decode((await events.read()).value), "data: 1");
await events.cancel();
// Who cancels an answer behind its end doesn't meet the next one on the connection.
const done = (await fetch(`${address}/again`)).getBody();
await done.consume();
const following = await fetch(`${address}/again`);
done.cancel();
await check(() => following.text(), "2");
// Those that the script forgets don't pile up, though a signal lives on that could end them. An upload goes on.
let cancelled;
const sending = new AbortController(), { signal } = new AbortController();
const endless = new ReadableStream({ cancel(reason) { cancelled = reason; } });
await fetch(`${address}/events`, { method: "POST", duplex: "half", body: endless, signal: sending.signal });
for (let i = 0; i < 500; i++) await fetch(`${address}/events`, { signal });
check(() => open < 400, true);
sending.abort("enough");
check(() => cancelled, "enough");

// What goes over the wire.
const agent = `User-Agent: Quillmere/${ops.internal_get_version?.() ?? "0.0.0"}`, host = `Host: ${listener.localAddr}`;
const ask = async (path, init) => {
    requests.length = 0;
    await read(path, init);
    return requests.join(" & ");
};
await check(() => ask("/", { headers: { "X-A": "b" } }), `GET / HTTP/1.1|${host}|X-A: b|Accept: */*|${agent}|Connection: keep-alive||`);
// A length that doesn't fit would let the server take what follows for another request.
await check(() => ask("/", { mode: "no-cors", headers: { "Content-Length": "9", "Transfer-Encoding": "chunked", Host: "other" } }),
    `GET / HTTP/1.1|${host}|Accept: */*|${agent}|Connection: keep-alive||`);
await check(() => ask("/see-other", { method: "POST", body: "abc" }),
    `POST /see-other HTTP/1.1|${host}|Content-Type: text/plain;charset=UTF-8|Accept: */*|${agent}|Content-Length: 3|Connection: close||abc`
    + ` & GET / HTTP/1.1|${host}|Accept: */*|${agent}|Connection: keep-alive||`);
await check(async () => (await ask("/see-other", { method: "DELETE" })).match(/[A-Z]+ \/\S*/g).join(), "DELETE /see-other,GET /");
await ask("/kept");
await check(() => ask("/kept"), "");
for (const name of ["Range", "If-None-Match"])
    await check(async () => (await ask("/kept", { headers: { [name]: "x" } })).includes(`${name}: x`), true);
await ask("/kept", { method: "POST" });  // may have changed it
await check(async () => (await ask("/kept")).startsWith("GET /kept"), true);
await check(async () => (await ask("/repeat", { method: "PUT", body: "abc" })).match(/PUT \S+|abc/g).join(), "PUT /repeat,abc,PUT /again,abc");
const upload = { method: "POST", duplex: "half", body: new Blob(["abc"]).stream() };
await check(() => reasonOf(read("/repeat", upload)), "TypeError: Network error < Error: A body from a stream cannot be sent again");
// A stream goes out as it comes, from a Request too: this one waits until the server has seen the head.
requests.length = 0;
const slow = new ReadableStream({
    async pull(controller) {
        while (requests.length === 0) await ops.internal_sleep(1);
        controller.close();
    },
});
await check(async () => (await fetch(new Request(`${address}/end`, { ...upload, body: slow }))).status, 200);
// The server's refusal is heard though it takes no more. It needs no more, either.
await check(() => read("/refused", { method: "POST", body: new Uint8Array(2e7) }), "413 no");
for (const path of ["/refused", "/refused-slowly"]) {
    let stopped = false;
    const body = new ReadableStream({ cancel() { stopped = true; } });
    await check(async () => `${await read(path, { ...upload, body })} ${stopped}`, "413 no true", path);
}
// This one takes no more until its answer is read.
await check(async () => (await read("/long", { method: "POST", body: new Uint8Array(2e7) })).length, 20_000_004);
// This one sends the client elsewhere before it has taken all.
for (const redirect of ["follow", "manual"]) {
    longestRest = 0;
    await read("/see-other-slowly", { method: "POST", body: new Uint8Array(1e7), redirect });
    await check(async () => { while (longestRest < 9.9e6) await ops.internal_sleep(10); }, undefined, redirect);
}
// Who shall send the same elsewhere needn't end it here.
const unending = new ReadableStream();
await check(() => reasonOf(read("/repeat-kept", { ...upload, body: unending })),
    "TypeError: Network error < Error: A body from a stream cannot be sent again");
// A stream that fails ends the request, whatever it fails with.
const broken = new ReadableStream({ pull(controller) { controller.error("broken"); } });
await check(() => reasonOf(read("/silent", { ...upload, body: broken })), "TypeError: Network error < Error: broken");
await check(async () => (await ask("/again", { method: "PATCH" })).includes("Content-Length: 0|"), true);

// An answer that isn't what was promised is refused.
const integrity = "sha256-LPJNul+wow4m6DsqxbninhsWHlwfp0JecwQzYpOLmCQ=";
await check(() => read("/", { integrity }), "200 hello");
for (const path of ["/end", "/none"]) await check(() => read(path, { integrity }), "TypeError: Network error", path);

// Secrets stay with the server that they were meant for.
await check(async () => (await ask("/elsewhere", { headers: { Authorization: "secret" } })).match(/GET \S+|secret/g).join(),
    "GET /elsewhere,secret,GET /end");
// Cookies are neither kept nor sent where the script wants none.
const cookieIn = async init => /Cookie: [^|]*/.exec(await ask("/", init))?.[0];
for (const credentials of ["omit", "same-origin"]) {
    await ask("/cookie", { credentials });
    await check(() => cookieIn(), credentials === "omit" ? undefined : "Cookie: a=1");
}
await check(() => cookieIn({ credentials: "omit" }), undefined);
__clearAllCookies();

// An abort ends whatever waits, and the program with it.
for (const path of ["/silent", "/events", "/to-silence", "/long-to-silence"]) {
    const controller = new AbortController();
    setTimeout(() => controller.abort(new Error("enough")), 20);
    await check(() => reasonOf(read(path, { signal: controller.signal })), "Error: enough", path);
}
await check(() => reasonOf(fetch(address, { signal: AbortSignal.abort("before") })), "before");
const unheard = new ReadableStream({ cancel(reason) { cancelled = reason; } });
await reasonOf(fetch(`${address}/silent`, { method: "POST", duplex: "half", body: unheard, signal: AbortSignal.timeout(20) }));
check(() => cancelled?.name, "TimeoutError");
const early = new AbortController();  // before there is a connection
const unsent = reasonOf(fetch(`${address}/silent`, {
    method: "POST", duplex: "half", signal: early.signal,
    body: new ReadableStream({ cancel(reason) { cancelled = reason; } }),
}));
early.abort("early");
await unsent;
check(() => cancelled, "early");
// A stream that was never sent is given back, too: there may be a file behind it.
for (const [url, signal] of [["http://127.0.0.1:22/"], [address, AbortSignal.abort("before")]]) {
    const body = new ReadableStream({ cancel() { cancelled = url; } });
    await reasonOf(fetch(url, { method: "POST", duplex: "half", body, signal }));
    check(() => cancelled, url);
}
// What is taken back at once never reaches the server.
requests.length = 0;
const hasty = new AbortController();
const order = reasonOf(fetch(`${address}/silent`, { method: "POST", body: "one cup", signal: hasty.signal }));
hasty.abort("no");
await order;
await read("/");
check(() => requests.length, 1);

for (const [url, wanted] of [
    ["data:,A%20B%FF", "text/plain;charset=US-ASCII 4"],
    ["data:text/x;base64,SGk%3D#x", "text/x 2"],
    ["about:blank", "text/html;charset=utf-8 0"],
    [import.meta.url, "text/javascript"],
]) {
    const response = await fetch(url), bytes = await response.bytes();
    check(() => `${response.headers.get("content-type")} ${bytes.length}`.startsWith(wanted), true, url);
}
for (const url of ["data:x", "about:else", "file:///nowhere/at/all"]) {
    await check(() => fetch(url), "TypeError: Network error");
}
for (const [url, options, cause] of [
    ["localhost:8080/x", {}, "Addresses that begin with localhost: can't be fetched"],
    ["http://127.0.0.1:22/", {}, "Port 22 is blocked"],
    [`${address}/moved`, { redirect: "error" }, "The server redirects"],
]) await check(() => reasonOf(fetch(url, options)), `TypeError: Network error < Error: ${cause}`);

// No spelling of a proxy has requests pass it by.
for (const proxy of [listener.localAddr, `http://me:100%@${listener.localAddr}`]) {
    env.set("HTTP_PROXY", proxy);
    await check(async () => (await fetch("http://no.test/")).text(), "proxied", proxy);
}
check(() => requests.at(-1).includes("|Proxy-Authorization: Basic bWU6MTAwJQ==|"), true);
env.set("HTTPS_PROXY", `http://m%65:100%25@${listener.localAddr}`);
await check(() => reasonOf(fetch("https://no.test/")), "TypeError: Network error < Error: Proxy CONNECT failed with HTTP 407");
check(() => requests.at(-1), "CONNECT no.test:443 HTTP/1.1|Host: no.test:443|Proxy-Authorization: Basic bWU6MTAwJQ==||");
for (const { resourceId } of [listener, neighbour]) ops.tcp_listener_close(`${resourceId}`);
