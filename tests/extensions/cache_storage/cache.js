// The Cache API and the operations below it.
import { serve } from "quillmere:http";
import { check } from "../fixtures/check.js";

const asText = value => JSON.stringify(value);
const ops = __quillmere__;

// The operations know texts only, and store what stands for a response.
for (const name of ops.cacheStorage_keys()) ops.cacheStorage_delete(name);
for (const name of ["pages", "alpha", "Zeta", "pages", 5]) ops.cacheStorage_open(name);
check(() => asText(ops.cacheStorage_keys()), '["Zeta","alpha","pages"]');
check(() => asText([ops.cacheStorage_has("pages"), ops.cacheStorage_has("page"), ops.cacheStorage_has()]), "[true,false,false]");
ops.cache_put("pages", "/a");
ops.cache_put("pages", {});
ops.cache_add("pages", "/b");
ops.cache_addAll("pages", ["/c"]);
ops.cache_addAll("pages", {});
ops.cache_put("nowhere", "/a");
check(() => asText(ops.cache_keys("pages").sort()),
    '["/a","/b","https://quillmere.invalid/default","https://quillmere.invalid/multiple"]');
check(() => asText([ops.cache_match("pages", "/a"), ops.cache_match("pages", "/A"), ops.cache_match("alpha", "/a"),
    ops.cacheStorage_match("/a"), ops.cacheStorage_match("/c")]), "[true,null,null,true,null]");
check(() => asText([ops.cache_matchAll("pages"), ops.cache_matchAll("pages", "/b"), ops.cache_matchAll("alpha")]),
    "[[true,true,true,true],[true],[]]");
check(() => asText([ops.cache_delete("pages", "/a"), ops.cache_delete("pages", "/a"), ops.cache_keys("pages").length]), "[true,false,3]");
check(() => asText([ops.cacheStorage_delete("pages"), ops.cacheStorage_delete("pages"), ops.cache_keys("pages")]), "[true,false,[]]");

// The classes keep whole responses.
if (typeof Response === "function") {
    const cache = await caches.open("pages"), bytes = Uint8Array.from({ length: 256 }, (_, i) => i);
    await cache.put(new URL("http://a.test/x"), new Response(bytes, { status: 404, headers: { "X-A": "ü, \"b\"" } }));
    const found = await cache.match("http://a.test/x");
    await check(async () => asText([found.status, found.headers.get("x-a"), [...new Uint8Array(await found.arrayBuffer())]]),
        asText([404, "ü, \"b\"", [...bytes]]));
    await cache.put(new Request("http://a.test/x"), new Response("later"));
    await check(async () => await (await caches.match("http://a.test/x")).text(), "later");
    await check(async () => (await cache.matchAll()).length + (await cache.keys()).join(), "1http://a.test/x");
    await check(() => cache.match("http://a.test/x?"), undefined);
    const post = new Request("http://a.test/x", { method: "POST" });
    await check(() => cache.match(post), undefined);
    await check(() => cache.put(post, new Response("")), "TypeError: A cache keeps no answer to POST");
    await cache.put("http://a.test/links", new Response("", { headers: [["Link", "a"], ["Link", "b"]] }));
    await check(async () => (await cache.match("http://a.test/links")).headers.get("link"), "a, b");
    await cache.put("http://a.test/failed", Response.error());
    await check(async () => (await cache.match("http://a.test/failed")).type, "error");
    await check(() => cache.add("data:nothing"), "TypeError: Network error");
    check(() => cache.put("/", {}), "TypeError: Not a callable object");
    const own = { headers: Object.assign([["a"]], { get: () => 5 }), arrayBuffer: () => bytes.buffer, status: 200, statusText: "" };
    await cache.put("http://a.test/own", { clone: () => own });
    await check(async () => (await cache.match("http://a.test/own")).headers.get("a"), "5");  // was any text in memory

    // An error page takes no page's place, and a site is kept whole or not at all.
    const { promise, resolve } = Promise.withResolvers();
    serve({ port: 0, onListen: resolve, handler: ({ url }) => new Response("", { status: url.endsWith("/good") ? 200 : 500 }) });
    const site = `http://127.0.0.1:${(await promise).port}`;
    await check(() => cache.addAll([`${site}/good`, `${site}/bad`]), `TypeError: Failed to fetch ${site}/bad: status 500`);
    await check(() => cache.match(`${site}/good`), undefined);
    ops.tcp_listener_close("0");
}
check(() => caches === caches, true);
