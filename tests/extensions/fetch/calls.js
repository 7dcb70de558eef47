// Single calls of the classes around fetch, and what other runtimes answer to them.

const H = init => new Headers(init), R = (...init) => new Response(...init);
const Q = (url = "http://a.test/", init = undefined) => new Request(url, init);
const post = (body, init) => Q(undefined, { method: "POST", body, ...init });
const encode = text => new TextEncoder().encode(text), given = encode("a");
const streamOf = (...chunks) => new ReadableStream({
    start(controller) {
        for (const chunk of chunks) controller.enqueue(chunk);
        controller.close();
    },
});
const formOf = (name, value) => {
    const form = new FormData();
    form.append(name, value);
    return form;
};
const failing = step => new ReadableStream({ [step]() { throw new RangeError("broken"); } });
const part = "--b\r\nContent-Disposition: form-data; nickname=b; name=\"a\"\r\n\r\nx\r\n--b--\r\n";

const calls = [
    () => H([["a", "b", "c"]]),
    () => H([new Set(["a", "b"])]).get("a"),
    () => H({ a: undefined }).get("a"),
    () => H({ "é": "a" }),
    () => H({ a: " \t b \r\n" }).get("a"),
    () => H({ a: "x\ry" }),
    () => H().get(),
    () => H().delete("a b"),
    () => H().forEach(5),
    () => Headers.prototype.get.call({}, "a"),
    () => H(new URLSearchParams("a=1&b=2")).get("b"),
    () => R(undefined).body,
    () => R("").body !== null,
    () => R(new Blob(["a"])).headers.get("content-type"),
    () => R(new Blob(["a"], { type: "X/Y" })).headers.get("content-type"),
    () => R(new File(["a"], "n", { type: "x/y" })).headers.get("content-type"),
    () => R(encode("a")).headers.get("content-type"),
    () => R(null, { status: 200.9 }).status,
    () => R(null, { status: 65736 }).status,
    () => R(null, { status: 101 }),
    () => R(null, { status: NaN }),
    () => R(null, { statusText: "é" }).statusText,
    () => R(null, { statusText: "€" }),
    () => R(null, { headers: { "set-cookie": "a=b" } }).headers.getSetCookie(),
    () => R(null, 5),
    () => R("", { status: 205 }),
    () => R(given).bytes().then(bytes => [bytes.fill(0), given]),
    () => R(encode("\uFEFFa")).text(),
    () => R(new Uint8Array([255, 65])).text(),
    () => R("\uD800").arrayBuffer().then(buffer => buffer.byteLength),
    () => R('\uFEFF5').json(),
    () => R().blob().then(blob => [blob.size, blob.type]),
    () => R("a").blob().then(blob => [blob.size, blob.type]),
    () => { const read = streamOf("a"); read.cancel(); return R(read); },
    () => R(failing("start")).text(),
    () => R(failing("pull")).text(),
    () => Response.error().headers.set("a", "b"),
    () => Response.error().clone().type,
    () => Response.redirect("http://a/x#y").headers.get("location"),
    () => Response.redirect("x"),
    () => Response.redirect("http://a/", "301").status,
    () => Response.json(5n),
    () => Response.json({}, { status: 204 }),
    () => Response.json(null).text(),
    () => Q("http://A.test").url,
    () => Q("http://"),
    () => Q(new URL("http://a/b")).url,
    () => Q("http://u@a/"),
    () => Q(undefined, { method: "" }),
    () => Q(undefined, { method: "TRACK" }),
    () => Q(undefined, { method: null }).method,
    () => Q(undefined, { mode: "navigate" }),
    () => Q(undefined, { cache: "only-if-cached" }),
    () => Q(undefined, { signal: null }).signal instanceof AbortSignal,
    () => Q(undefined, { signal: AbortSignal.abort(5) }).signal.reason,
    () => Q(undefined, { method: "head", body: "a" }),
    () => Q(undefined, { method: "POST" }).body,
    () => Q(undefined, { referrer: "" }).referrer,
    () => Q(undefined, { referrer: "http://[" }),
    () => post(streamOf()).url,
    () => post(streamOf(), { duplex: "half" }).body !== null,
    () => post("a", { headers: { "content-type": "" } }).headers.get("content-type"),
    () => new Request(post("a"), { method: "GET" }),
    () => new Request(post("a"), { body: "b" }).text(),
    () => new Request(Q("http://q/"), { method: "PUT" }).url,
    () => post(new URLSearchParams("a=1")).formData().then(form => [...form]),
    () => R(formOf('a"\r\nb', "c")).text().then(text => text.split("\r\n")[1]),
    () => R(new FormData()).formData().then(form => [...form]),
    () => R("x", { headers: { "content-type": "multipart/form-data" } }).formData(),
    () => R("a=b&c", { headers: { "content-type": "application/x-www-form-urlencoded" } }).formData().then(f => [...f]),
    () => R(part, { headers: { "content-type": 'multipart/form-data; boundary="b"' } }).formData().then(form => [...form]),
    () => new FormData().get(),
    () => new FormData().forEach(5),
    () => fetch("data:;base64,YQ==").then(response => response.text()),
    () => fetch("data:x/y;base64,!"),
    () => fetch("data:,x").then(response => response.url),
    () => fetch("data:,x", { signal: AbortSignal.abort() }),
    () => fetch("http://u:p@a/"),
    () => fetch("x:"),
];
// What can be done with a body behind something else.
const behind = async ([first, then]) => {
    const response = R("abc");
    await first(response);
    return then(response);
};
for (const pair of [
    [r => r.body.getReader().releaseLock(), r => r.text()],
    [r => r.body.cancel(), r => r.text()],
    [r => r.text(), r => r.bodyUsed],
    [r => r.text(), r => r.clone()],
    [r => { r.body.getReader(); }, r => r.clone()],
    [r => r.body, r => r.bodyUsed],
]) calls.push(Object.assign(() => behind(pair), { toString: () => `() => ${pair.join(", then ")}` }));

for (const call of calls) {
    let result;
    try {
        const value = await call();
        result = typeof value === "object" && value !== null ? JSON.stringify(value) : String(value);
    } catch (error) {
        result = `throws ${error.name}`;
    }
    console.log(`${String(call).slice(6)}: ${result}`);
}
