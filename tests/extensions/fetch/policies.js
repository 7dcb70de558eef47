// CORS, Cross-Origin-Resource-Policy, mixed content, integrity, authentication, cookies and the cache, each as functions.
import { check } from "../fixtures/check.js";

const show = value => JSON.stringify(value) ?? "undefined";
const table = rows => {
    for (const [found, wanted] of rows) check(() => show(found()), show(wanted), String(found));
};
const from = (...headersList) => ({ headersList, url: "https://a.site.test/x" });

// --- CORS
const request = { method: "PUT", origin: "https://page.test", credentialsMode: "same-origin", headersList: [["X-B", "1"], ["x-a", "2"], ["Accept", "*/*"]] };
const withCookies = { ...request, credentialsMode: "include" };
const allow = (value, credentials) =>
    from(["access-control-allow-origin", value], ["Access-Control-Allow-Credentials", credentials ?? "no"]);
const answer = from(["Set-Cookie", "a=1"], ["X-Y", "1"], ["Content-Type", "t"]);
const names = response => response.headersList.map(([name]) => name).join();
table([
    [() => corsCheck(request, allow("*")), true],
    [() => corsCheck(request, allow("https://page.test")), true],
    [() => corsCheck(request, from()), false],
    [() => corsCheck(withCookies, allow("*", "true")), false],
    [() => corsCheck(withCookies, allow("https://page.test", "TRUE")), false],
    [() => corsCheck(withCookies, allow("https://page.test", "true")), true],
    [() => isCORSSafelistedRequestHeader("Accept", "x".repeat(128)), true],
    [() => isCORSSafelistedRequestHeader("Accept", "x".repeat(129)), false],
    [() => isCORSSafelistedRequestHeader("content-type", "Text/Plain; charset=utf-8"), true],
    [() => isCORSSafelistedRequestHeader("content-type", "application/json"), false],
    [() => createCORSPreflightRequest(request).headersList,
        [["Accept", "*/*"], ["Access-Control-Request-Method", "PUT"], ["Access-Control-Request-Headers", "x-b, x-a"]]],
    [() => corsPreflightCheck(request, from(["Access-Control-Allow-Methods", "put"], ["Access-Control-Allow-Headers", "*"])), true],
    [() => corsPreflightCheck(request, from(["Access-Control-Allow-Methods", "*"], ["Access-Control-Allow-Headers", "*"])), false],
    [() => corsPreflightCheck({ method: "GET", headersList: [["Authorization", "x"]] }, from(["Access-Control-Allow-Headers", "*"])), false],
    [() => names(filterResponse(answer, { responseTainting: "basic" })), "X-Y,Content-Type"],
    [() => names(filterResponse(answer, { responseTainting: "cors" })), "Content-Type"],
    [() => names(createCORSFilteredResponse(from(["Access-Control-Expose-Headers", "x-*"], ...answer.headersList))),
        "Access-Control-Expose-Headers,X-Y,Content-Type"],
    [() => filterResponse(answer, { responseTainting: "opaque" }).status, 0],
    [() => filterResponse(answer, { responseTainting: "basic" }).internalResponse === answer, true],
]);

// --- What may stop an answer
const corp = (policy, origin, url = "https://a.site.test/x") =>
    __corpCheck({ origin }, { ...from(["Cross-Origin-Resource-Policy", policy]), url });
table([
    [() => corp("same-origin", "client"), true],
    [() => corp("same-origin", "https://a.site.test"), true],
    [() => corp("same-origin", "https://b.site.test"), false],
    [() => corp("Same-Origin", "https://b.site.test"), true],
    [() => corp("same-site", "https://b.site.test"), true],
    [() => corp("same-site", "http://b.site.test"), false],
    [() => corp("same-site", "https://10.0.0.1", "https://10.0.0.2/"), false],
    [() => __corpInternalCheck("https://b.test", "require-corp", from(), false), false],
    [() => __shouldFetchingRequestBeBlockedAsMixedContent({ client: null, url: "http://a/" }), "allowed"],
    [() => __shouldFetchingRequestBeBlockedAsMixedContent({ client: { origin: "https://a" }, url: "http://a/" }), "blocked"],
]);
const hello = { type: "basic", body: new TextEncoder().encode("hello") };
const right = "sha256-LPJNul+wow4m6DsqxbninhsWHlwfp0JecwQzYpOLmCQ=";
const empty = "sha256-47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=";
for (const [integrity, body, wanted] of [
    [right, hello, true],
    [right.replace("+", "-"), hello, true],
    [right.replace("+", "-"), { type: "cors" }, false],
    [`${right}?x md5-abc`, hello, true],
    ["md5-abc", hello, true],
    [`${right} ${empty}`, { type: "cors" }, true],
    [empty.slice(0, -1), { type: "cors" }, false],
    [`${empty} sha512-abc=`, { type: "cors" }, false],
]) await check(() => __doesResponseMatchIntegrityMetadata({ integrity }, body), wanted, integrity);

// --- Authentication
const challenge = 'Basic realm="b", Digest realm="r, s", nonce="n", qop="auth-int, auth", algorithm=sha-256, opaque="o"';
const [basic, digest] = __parseAuthChallenges(challenge);
check(() => show([digest.realm, digest.qop, basic.scheme, basic.realm]), show(["r, s", ["auth-int", "auth"], "basic", "b"]));
check(() => __generateBasicAuth("u", ""), "Basic dTo=");
const asked = { url: "http://h/p?q", method: "GET" }, refused = { headers: { "www-authenticate": challenge } };
await check(() => __handleAuthentication(asked, refused), null);
__storeCredentials("http://h", "r, s", "u", "p");
const login = await __handleAuthentication(asked, refused);
const [, response, nonce] = /response="(\w{64})", algorithm=SHA-256, qop=auth, nc=00000001, cnonce="(\w{32})", opaque="o"$/.exec(login);
const hash = async text =>
    [...new Uint8Array(await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text)))].map(byte => byte.toString(16).padStart(2, "0")).join("");
check(() => response, await hash(`${await hash("u:r, s:p")}:n:00000001:${nonce}:auth:${await hash("GET:/p?q")}`));

// --- Cookies
const cookies = (address, ...given) => {
    __clearAllCookies();
    for (const text of given) __handleSetCookie(text, address);
    return url => __generateCookieHeader(url);
};
const site = "http://www.site.test/docs/x";
table([
    [() => cookies(site, "a=1", 'b="2"')("http://deep.www.site.test/"), "a=1; b=2"],
    [() => cookies(site, "a=1")("http://site.test/"), null],
    [() => cookies(site, "a=1")("http://other-www.site.test/"), null],
    [() => cookies(site, "a=1; Domain=.site.test")("http://other.site.test/"), "a=1"],
    [() => cookies(site, "a=1; Domain=test")("http://other.test/"), null],
    [() => cookies("http://1.2.3.4/", "a=1; Domain=3.4")("http://9.9.3.4/"), null],
    [() => cookies(site, "a=1; Path=/docs")("http://www.site.test/docsx"), null],
    [() => cookies(site, "a=1; Path=/docs", "b=2; Path=/docs/x")(site), "b=2; a=1"],
    [() => cookies(site, "a=1", "a=2; Max-Age=10abc; Expires=Thu, 01 Jan 1970 00:00:00 GMT")(site), "a=2"],
    [() => {  // seconds
        const ask = cookies(site, "a=1; Max-Age=5");
        for (const start = Date.now(); Date.now() < start + 10;) {}
        return ask(site);
    }, "a=1"],
    [() => cookies(site, "a=1", "a=2; Expires=Thu, 01-Jan-1970 00:00:01 GMT")(site), null],
    [() => cookies(site, "a=1", "a=2; Expires=Thursday, 01-Jan-70 00:00:01 GMT")(site), null],
    [() => cookies(site, "a=1; Expires=Thu, 31-Dec-37 23:55:55 GMT")(site), "a=1"],
    [() => cookies(site, "a=1", "a=; Max-Age=0")(site), null],
    [() => cookies(site, "a=1; Secure")(site), null],
    [() => cookies(site, `a=${"1".repeat(5000)}`)(site), null],
    [() => cookies(site, ...Array.from({ length: 200 }, (_, i) => `a${i}=`))(site).split(/=(?:; )?/, 2).join(), "a20,a21"],
    [() => __parseSetCookie("__Secure-a=1; Secure", site), null],
    [() => __parseSetCookie("__Host-a=1; Secure; Domain=x", "https://a.test/"), null],
    [() => __parseSetCookie("none", site), null],
    [() => __parseSetCookie("a=1; SameSite=strict; HttpOnly", site).sameSite, "Strict"],
]);

// --- The cache
const get = (...headersList) => ({ method: "GET", currentURL: new URL("http://c/x#y"), headersList });
const page = (...headersList) => ({ status: 200, statusText: "", headersList, body: new Uint8Array(1) });
const now = Date.now();
const fresh = (seconds, ...headersList) => {
    __cacheClear();
    __cacheStore(get(), page(...headersList));
    const entry = __cacheGet(get());
    return entry && __cacheIsFresh(entry, now + seconds * 1000);
};
table([
    [() => fresh(49, ["Cache-Control", "public, max-age=60"], ["Age", "10"]), true],
    [() => fresh(51, ["Cache-Control", "max-age=60"], ["Age", "10"]), false],
    [() => fresh(5, ["Expires", new Date(now + 10000).toUTCString()]), true],
    [() => fresh(0, ["Cache-Control", "no-cache"]), false],
    [() => fresh(0, ["Cache-Control", "no-store, max-age=60"]), null],
    [() => fresh(0, ["Vary", "*"], ["ETag", "e"]), null],
    [() => fresh(0), null],
    [() => __cacheIsCacheable({ method: "POST" }, page(["ETag", "e"])), false],
]);
__cacheClear();
const varies = page(["Vary", "Accept-Language"], ["ETag", "e"]);
__cacheStore(get(["accept-language", "de"]), varies);
__cacheStore(get(["Authorization", "x"]), varies);
table([
    [() => __cacheGet(get()), null],
    [() => __cacheGet(get(["Accept-Language", "de"])) !== null, true],
    [() => __cacheGet(get(["Accept-Language", "de"], ["Authorization", "y"])), null],
    [() => __cacheBuildConditionalHeaders(__cacheGet(get(["authorization", "x"]))), [["If-None-Match", "e"]]],
    [() => __cacheUpdateOnNotModified(__cacheGet(get(["Accept-Language", "de"])), from(["etag", "f"], ["Content-Length", "9"])).headersList,
        [["Vary", "Accept-Language"], ["etag", "f"]]],
]);
__cacheStore(get(["Cookie", "user=a"]), page(["Cache-Control", "private, max-age=60"]));
check(() => __cacheGet(get(["Cookie", "user=b"])), null);
__cacheInvalidate("http://c/x");
check(() => __cacheGet(get(["Accept-Language", "de"])), null);
const long = { ...page(["ETag", "e"]), body: new Uint8Array(1 << 20) };
for (let i = 0; i < 70; i++) __cacheStore({ url: `http://c/${i}` }, long);
check(() => show([__cacheGet({ url: "http://c/0" }), __cacheGet({ url: "http://c/69" })?.vary.length]), show([null, 0]));
for (let i = 0; i < 70; i++) __cacheStore({ url: "http://c/69" }, long);  // takes no more room than once
check(() => __cacheGet({ url: "http://c/60" }) !== null, true);
for (let i = 0; i < 70; i++) __cacheStore({ url: `http://d/${i}` }, page(["ETag", "e"], ["X", "x".repeat(1 << 20)]));
check(() => __cacheGet({ url: "http://d/0" }), null);

// --- The pool keeps six connections of an origin, and gives out the last one first
check(() => [1, 2, 3, 4, 5, 5, 6, 7].map(id => __poolRelease("http://a.test", id)), [true, true, true, true, true, false, true, false]);
check(() => [__poolAcquire("http://a.test"), __poolSize("http://a.test"), __poolAcquire("http://b.test")], [6, 5, null]);
