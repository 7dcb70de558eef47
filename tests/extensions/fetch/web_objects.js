// What Headers, Response and Request answer, call by call; the results are what other runtimes give.

const show = value => typeof value === "object" && value !== null ? JSON.stringify(value) : String(value);
const calls = {
    "pairs, trimmed": () => [...new Headers([["b", "1"], ["a", " 2 "]])].sort(),
    "headers get": () => { const h = new Headers({ Accept: "a" }); h.append("accept", "b"); return h.get("ACCEPT"); },
    "headers map": () => [...new Headers(new Map([["x", "y"]]))],
    "headers many": () => {
        const pairs = Array.from({ length: 50000 }, (_, i) => [`${i % 2 ? "X" : "x"}-${i >> 1}`, `${i}`]);
        const one = new Headers(new Headers(pairs)), other = new Headers();
        for (const [name, value] of one) other.append(name, value);
        return other.get("x-1");
    },
    "headers bad": () => new Headers({ "a b": "c" }),
    "headers bad2": () => new Headers([["a"]]),
    "headers set": () => { const h = new Headers(); h.set("a", "1"); h.set("a", "2"); return h.get("a"); },
    "headers del": () => { const h = new Headers({ a: 1 }); h.delete("A"); return h.has("a"); },
    "cookies": () => {
        const h = new Headers();
        h.append("set-cookie", "a=1");
        h.append("Set-Cookie", "b=2");
        return h.getSetCookie();
    },
    "headers tag": () => Object.prototype.toString.call(new Headers()),
    "append args": () => new Headers().append("a"),
    "resp defaults": () => {
        const r = new Response();
        return [r.status, r.statusText, r.ok, r.type, r.url, r.redirected, r.body, r.bodyUsed];
    },
    "text": () => new Response("hé").text(),
    "text object": () => new Response(new String("hé")).text(),
    "text bom": () => new Response("\uFEFFabc").text(),
    "text lone": () => new Response("a\uD800b").text(),
    "json": () => new Response('{"a":[1]}').json(),
    "json empty": () => new Response("").json(),
    "json null body": () => new Response().json(),
    "buffer": async () => (await new Response("abc").arrayBuffer()).byteLength,
    "blob type": async () => (await new Response("abc", { headers: { "content-type": "text/html" } }).blob()).type,
    "blob size": async () => (await new Response(new Blob(["abc", new Uint8Array(2)])).blob()).size,
    "a body that cannot be": () => new Response("x", { status: 204 }),
    "a status that cannot be": () => new Response(null, { status: 199 }),
    "status text": () => new Response(null, { statusText: "a\nb" }),
    "status conv": () => new Response(null, { status: "201" }).status,
    "twice": async () => { const r = new Response("x"); await r.text(); return r.text(); },
    "used": async () => {
        const r = new Response("x");
        const u = r.bodyUsed;
        const p = r.text();
        return [u, r.bodyUsed, await p];
    },
    "locked": async () => { const r = new Response("x"); r.body.getReader(); return r.text(); },
    "clone": async () => { const r = new Response("x"), c = r.clone(); return [await r.text(), await c.text()]; },
    "clone stream": async () => {
        const r = new Response(new Blob(["abc"]).stream()), c = r.clone();
        return [await r.text(), await c.text()];
    },
    "clone used": async () => { const r = new Response("x"); await r.text(); return r.clone(); },
    "stream read": async () => {
        const r = new Response("hello");
        let n = 0;
        for await (const c of r.body) n += c.length;
        return n;
    },
    "byob": async () => {
        const r = new Response("hello").body.getReader({ mode: "byob" });
        const { value } = await r.read(new Uint8Array(10));
        return [value.length, (await r.read(new Uint8Array(10))).done];
    },
    "params": async () => {
        const r = new Response(new URLSearchParams("a=1&b=+x"));
        return [r.headers.get("content-type"), [...await r.formData()]];
    },
    "form": async () => {
        const f = new FormData();
        f.append("a\"b", "1\r\n--");
        f.append("f", new File(["xyz"], "n\"m.txt", { type: "text/x" }));
        const r = new Response(f);
        const g = await r.formData();
        return [[...g.keys()], g.get("f")?.name, g.get("f")?.size, g.get("f")?.type];
    },
    "form bad": () => new Response("x").formData(),
    "error": () => { const r = Response.error(); return [r.type, r.status]; },
    "error headers": () => Response.error().headers.append("a", "b"),
    "redirect": () => {
        const r = Response.redirect("http://a/b c", 307);
        return [r.status, r.headers.get("location")];
    },
    "redirect bad": () => Response.redirect("http://a/", 200),
    "resp json": async () => {
        const r = Response.json({ a: 1 }, { status: 201 });
        return [r.status, r.headers.get("content-type"), await r.text()];
    },
    "resp json undefined": () => Response.json(undefined),
    "req method": () => new Request("http://a/", { method: "post" }).method,
    "req patch": () => new Request("http://a/", { method: "Foo" }).method,
    "req trace": () => new Request("http://a/", { method: "trace" }),
    "req token": () => new Request("http://a/", { method: "a b" }),
    "req get body": () => new Request("http://a/", { body: "x" }),
    "req cred": () => new Request("http://u:p@a/"),
    "req body": async () => {
        const r = new Request("http://a/", { method: "POST", body: "x" });
        return [r.headers.get("content-type"), await r.text()];
    },
    "req from req": async () => {
        const r = new Request("http://a/", { method: "POST", body: "x", headers: { a: "1", c: "1" } });
        const s = new Request(r, { headers: { b: "2", C: "2" } });
        return [s.method, s.headers.get("a"), s.headers.get("b"), s.headers.get("c"), await s.text()];
    },
    "req form again": async () => {
        const body = new FormData();
        body.append("a", "b");
        const r = new Request("http://a/", { method: "POST", body });
        return (await new Request(r, { body }).formData()).get("a");
    },
    "req clone": async () => {
        const r = new Request("http://a/", { method: "POST", body: "x" });
        const s = r.clone();
        return [await s.text(), await r.text()];
    },
    "req stream": () => new Request("http://a/", { method: "POST", body: new ReadableStream() }),
    "req input": () => new Request(undefined),
    "req signal bad": () => new Request("http://a/", { signal: {} }),
    "headers cleared": () => { const h = new Headers({ a: 1 }), keys = h.keys(); h.clear(); h.set("b", 2); return [...keys]; },
    "body source": () => [new InnerBody({ body: "é", consumed: false }), InnerBody.from("é"), extractBody("é").body].map(b => b.source),
    "body taken": async () => {
        const r = new Response("x"), body = r.getBody();
        return [r.isNullBody(), r.bodyUsed, body === r[BODY_SYMBOL], await consumeText(body)];
    },
    "body of one's own": () => consumeArrayBuffer({ consume: () => 1 }),
    "headers iterator": () => Object.prototype.toString.call(new Headers().keys()),
    "locked stream": () => { const s = new ReadableStream(); s.getReader(); return new Response(s); },
    "req signal": () => { const r = new Request("http://a/"); return r.signal === r.signal && !r.signal.aborted; },
    "req forbidden": () => { const r = new Request("http://a/", { headers: { "x": "1" } }); return [...r.headers]; },
    "req nocors": () => new Request("http://a/", { mode: "no-cors", method: "PUT" }),
    "typed view": async () => {
        const b = new Uint8Array([65, 66, 67, 68]);
        return new Response(b.subarray(1, 3)).text();
    },
    "dataview": async () => {
        const b = new Uint8Array([65, 66, 67, 68]);
        return new Response(new DataView(b.buffer, 2)).text();
    },
    "stream text": async () => new Response(new ReadableStream({ start(c) { c.enqueue(new TextEncoder().encode("ab")); c.close(); } })).text(),
    "partial": async () => {
        const r = new Response(new ReadableStream({ start(c) { c.enqueue(new Uint8Array([65])); c.enqueue(new Uint8Array([66])); c.close(); } }));
        const reader = r.body.getReader();
        await reader.read();
        reader.releaseLock();
        return r.text();
    },
};
for (const name in calls) {
    try {
        console.log(`${name}: ${show(await calls[name]())}`);
    } catch (error) {
        console.log(`${name} throws ${error.constructor.name}`);
    }
}
