// fetch(), after the Fetch Standard: main fetch, HTTP fetch, redirects, cache. A server program has no page, so it has no
// origin either: nothing is preflighted, and no answer is hidden.
//
// What pages need besides (cookies, credentials, cache, integrity ...) are functions on the global object, which are
// looked up at each use. A script may replace one, or delete it and so switch its step off.

import { bytesBody, originBody } from "quillmere:internal/fetch/body";
import { asksAgain, Control, exchange } from "quillmere:internal/fetch/client";
import {
    copyList, findHeader, getHeader, getHeadersList, headersOver, lowerName, setHeader,
} from "quillmere:internal/fetch/headers";
import { BODY_SYMBOL, STREAMING_UPLOAD_SYMBOL } from "quillmere:internal/fetch/mixin";
import { copyBodyAgain, Request, requestRecord, signalOf } from "quillmere:internal/fetch/request";
import { hasNoBody, responseOf } from "quillmere:internal/fetch/response";
import { call, List, load, newPromise, reject, resolve, SafeSet, upon } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

const badPorts = new SafeSet([
    1, 7, 9, 11, 13, 15, 17, 19, 20, 21, 22, 23, 25, 37, 42, 43, 53, 69, 77, 79, 87, 95, 101, 102, 103, 104, 109, 110,
    111, 113, 115, 117, 119, 123, 135, 137, 139, 143, 161, 179, 389, 427, 465, 512, 513, 514, 515, 526, 530, 531, 532,
    540, 548, 554, 556, 563, 587, 601, 636, 989, 990, 993, 995, 1719, 1720, 1723, 2049, 3659, 4045, 5060, 5061, 6000,
    6566, 6665, 6666, 6667, 6668, 6669, 6697, 10080,
]);
const mostRedirects = 20;

/// A function that scripts may have replaced; undefined where they have deleted it.
const hook = name => typeof globalThis[name] === "function" ? globalThis[name] : undefined;

// --- Records of requests and responses. They have all that those global functions read.

const newRequest = request => {
    const record = requestRecord(request), url = new URL(record.url);
    const headersList = copyList(getHeadersList(request.headers));
    return {
        url: record.url, method: record.method, headersList, headers: headersOver(headersList, request.headers.guard),
        mode: record.mode, credentials: record.credentials, credentialsMode: record.credentials, cache: record.cache,
        redirect: record.redirect, redirectMode: record.redirect, referrer: request.referrer,
        referrerPolicy: record.referrerPolicy || "strict-origin-when-cross-origin", integrity: record.integrity,
        keepalive: record.keepalive, bodyInner: request[BODY_SYMBOL], bytes: undefined, given: request,
        streamingUpload: request[STREAMING_UPLOAD_SYMBOL] === true, currentURL: url, urlList: [url],
        responseTainting: "basic", redirectCount: 0, origin: "client", destination: "", client: null,
    };
};
/// The same request with headers of its own, for what one hop adds.
const copyRequest = request => {
    const headersList = copyList(request.headersList);
    return { ...request, headersList, headers: headersOver(headersList, request.headers.guard) };
};

const isRemote = ({ protocol }) => protocol === "http:" || protocol === "https:";
const networkError = cause => ({
    type: "error", status: 0, statusText: "", headersList: [], body: null, urlList: [], cause,
});
const unknownScheme = ({ protocol }) => networkError(new Error(`Addresses that begin with ${protocol} can't be fetched`));
const newResponse = (request, status, statusText, headersList, body) => ({
    type: "basic", status, statusText, headersList, body, urlList: [request.currentURL], ok: status >= 200 && status <= 299,
    redirected: false, rangeRequestedFlag: false, aborted: false, timingAllowPassedFlag: true, cacheState: "",
    requestIncludesCredentials: false,
});
/// Frees the connection of a body that nobody will read.
const dropBody = response => {
    response.body?.cancel?.();
    response.body = null;
};
/// Leaves an answer that leads elsewhere.
const passBody = async response => {
    await response.body?.pass?.();
    response.body = null;
};
const refuse = (response, cause) => {
    dropBody(response);
    return networkError(cause);
};

const hasHeader = (request, name) => findHeader(request.headersList, name) !== undefined;
const addHeader = (request, name, value) => {
    if (!hasHeader(request, name.toLowerCase())) setHeader(request.headersList, name, value);
};

// --- The network, or the cache in front of it

const usesConditions = ({ headersList }) => {
    for (let i = 0; i < headersList.length; i++) {
        if (/^if-((un)?modified-since|(none-)?match|range)$/i.test(headersList[i][0])) return true;
    }
    return false;
};

const addCredentials = request => {
    const { href, origin } = request.currentURL;
    const cookie = !hasHeader(request, "cookie") && hook("__generateCookieHeader")?.(href);
    if (cookie) setHeader(request.headersList, "Cookie", cookie);
    const known = !hasHeader(request, "authorization") && hook("__getStoredCredentials")?.(origin, "");
    const login = known && hook("__generateBasicAuth")?.(known.username, known.password);
    if (login) setHeader(request.headersList, "Authorization", login);
};
const keepCookies = (request, response) => {
    const keep = hook("__handleSetCookie"), { headersList } = response;
    if (!keep || !findHeader(headersList, "set-cookie")) return;
    for (const [name, value] of List.from(headersList)) {
        if (lowerName(name) !== "set-cookie") continue;
        try {
            keep(value, request.currentURL.href);
        } catch {}  // one that can't be kept is no reason to lose the answer
    }
};

/// Removes from the cache what a POST, PUT or the like may have changed.
const invalidate = (request, response) => {
    const forget = hook("__cacheInvalidate"), { currentURL } = request;
    if (!forget || !/^(POST|PUT|DELETE|CONNECT|OPTIONS|TRACE|PATCH)$/.test(request.method)) return;
    if (response.status < 200 || response.status > 399) return;
    forget(currentURL.href);
    for (const [name, value] of List.from(response.headersList)) {
        if (!/^(content-)?location$/i.test(name)) continue;
        try {
            forget(new URL(value, currentURL).href);
        } catch {}  // no address
    }
};

const fromCache = (request, { response }, cacheState) => {
    const { status, statusText, headersList, body } = response;
    return { ...newResponse(request, status, statusText, copyList(headersList), body), cacheState };
};

/// Whether it is useless to cache an answer: it must be revalidated each time, but has no validator, or it is a stream of
/// events, which never ends.
const isOnlyForNow = headersList => {
    const hasValidator = findHeader(headersList, "etag") || findHeader(headersList, "last-modified");
    return !hasValidator && /(^|,)\s*no-cache\s*(,|$)/i.test(getHeader(headersList, "cache-control"))
        || /^text\/event-stream/i.test(getHeader(headersList, "content-type"));
};

const networkOrCacheFetch = async (original, control) => {
    const request = copyRequest(original), withCredentials = request.credentials !== "omit";
    let mode = request.cache;
    if (mode === "default" && usesConditions(request)) mode = "no-store";
    if (mode === "no-cache") addHeader(request, "Cache-Control", "max-age=0");
    if (mode === "no-store" || mode === "reload") {
        addHeader(request, "Pragma", "no-cache");
        addHeader(request, "Cache-Control", "no-cache");
    }
    if (hasHeader(request, "range")) addHeader(request, "Accept-Encoding", "identity");
    if (withCredentials) addCredentials(request);
    const finish = response => {
        response.urlList = List.from(request.urlList);
        response.rangeRequestedFlag = hasHeader(request, "range");
        response.requestIncludesCredentials = withCredentials;
        return response;
    };

    if (!hook("__cacheGet")) mode = "no-store";
    const asksCache = mode !== "no-store" && mode !== "reload" && !hasHeader(request, "range");  // it keeps no ranges
    let stored = asksCache ? hook("__cacheGet")(request) : null;
    if (stored) {
        const anyAge = mode === "force-cache" || mode === "only-if-cached";
        if (anyAge || mode !== "no-cache" && hook("__cacheIsFresh")?.(stored, Date.now())) {
            return finish(fromCache(request, stored, "local"));
        }
        const conditions = hook("__cacheIsRevalidatable")?.(stored) && hook("__cacheBuildConditionalHeaders")?.(stored);
        if (conditions) for (const [name, value] of List.from(conditions)) setHeader(request.headersList, name, value);
        else stored = null;
    }
    if (mode === "only-if-cached") return networkError();

    const mayStore = (status, headersList) => mode !== "no-store" && !isOnlyForNow(headersList)
        && Boolean(hook("__cacheIsCacheable")?.(request, { status, headersList }));
    if (request.bodyInner && !request.streamingUpload) original.bytes ??= await request.bodyInner.consume();
    if (request.keepalive && original.bytes?.length > 65536) return networkError();
    const answer = await exchange(request, original.bytes, control, mayStore);
    const response = newResponse(request, answer.status, answer.statusText, answer.headersList, answer.body);
    if (withCredentials) keepCookies(request, response);
    invalidate(request, response);
    if (stored && response.status === 304) {
        dropBody(response);
        return finish(fromCache(request, { response: hook("__cacheUpdateOnNotModified")(stored, response) }, "validated"));
    }
    // A body that is still arriving was too long to be kept.
    const isWhole = response.body === null || response.body instanceof Uint8Array;
    if (mode !== "no-store" && isWhole && !isOnlyForNow(response.headersList)) {
        try {
            hook("__cacheStore")?.(request, response);
        } catch {}  // the answer is good without it
    }
    return finish(response);
};

// --- Redirects

const referrerPolicies = /^(no-referrer(-when-downgrade)?|same-origin|(strict-)?origin(-when-cross-origin)?|unsafe-url)$/;

const deleteHeaders = (request, pattern) => {
    const { headersList } = request;
    let kept = 0;
    for (let i = 0; i < headersList.length; i++) if (!pattern.test(headersList[i][0])) headersList[kept++] = headersList[i];
    headersList.length = kept;
};

const followRedirect = async (request, response, control) => {
    const location = findHeader(response.headersList, "location")?.[1];
    if (!location) return response;
    const { status } = response, from = request.currentURL;
    await passBody(response);
    let url;
    try {
        url = new URL(location, from);
    } catch (error) {
        return networkError(error);
    }
    if (!url.hash) url.hash = from.hash;
    if (!isRemote(url)) return unknownScheme(url);
    if (request.redirectCount++ >= mostRedirects) return networkError(new Error("Too many redirects"));
    const hasLogin = url.username || url.password;
    if (hasLogin && (request.responseTainting === "cors" || request.mode === "cors" && url.origin !== from.origin)) {
        return networkError();
    }
    const { method } = request;
    if (!asksAgain(status, method) && method !== "GET" && method !== "HEAD") {
        request.method = "GET";
        request.bodyInner = null;
        request.bytes = undefined;
        request.streamingUpload = false;
        deleteHeaders(request, /^content-(encoding|language|location|type|length)$/i);
    }
    if (request.streamingUpload) {  // the stream has been read by now
        request.bodyInner = copyBodyAgain(request.given);
        if (!request.bodyInner) return networkError(new Error("A body from a stream cannot be sent again"));
    }
    if (url.origin !== from.origin) deleteHeaders(request, /^(authorization|cookie|proxy-authorization)$/i);
    request.urlList[request.urlList.length] = request.currentURL = url;
    const policy = findHeader(response.headersList, "referrer-policy")?.[1].trim();
    if (referrerPolicies.test(policy)) request.referrerPolicy = policy;
    const result = await anyFetch(request, control);
    if (result.type !== "error") result.redirected = true;
    return result;
};

const httpFetch = async (request, control) => {
    const response = await networkOrCacheFetch(request, control);
    const isOpaque = request.responseTainting === "opaque";
    if (isOpaque && hook("__corpCheck")?.(request, response) === false) return refuse(response);
    if (!/^30[12378]$/.test(response.status)) return response;
    if (request.redirect === "error") return refuse(response, new Error("The server redirects"));
    if (request.redirect === "manual") {
        await passBody(response);
        return { ...networkError(), type: "opaqueredirect", internalResponse: response };
    }
    return followRedirect(request, response, control);
};

// --- Main fetch

const isLocal = ({ protocol }) =>
    protocol === "about:" || protocol === "data:" || protocol === "blob:" || protocol === "file:";
const localFetch = async request => {
    const { readLocal } = load("quillmere:internal/fetch/schemes");
    const { protocol } = request.currentURL, found = await readLocal(request.currentURL, request.method);
    if (!found) return networkError();
    const type = ["Content-Type", found[0]], length = ["Content-Length", `${found[1].length}`];
    const headersList = protocol === "blob:" ? [length, type] : protocol === "file:" ? [type, length] : [type];
    return newResponse(request, 200, "OK", headersList, found[1]);
};

const anyFetch = async (request, control) => {
    const url = request.currentURL;
    if (hook("__shouldFetchingRequestBeBlockedAsMixedContent")?.(request) === "blocked") return networkError();
    if (url.port && badPorts.has(+url.port)) return networkError(new Error(`Port ${url.port} is blocked`));
    if (isLocal(url)) return localFetch(request);
    if (request.mode === "same-origin") return networkError();
    if (!isRemote(url)) return unknownScheme(url);
    if (request.mode === "no-cors" && request.redirect !== "follow") return networkError();
    request.responseTainting = request.mode === "no-cors" ? "opaque" : "cors";
    return httpFetch(request, control);
};

const checkIntegrity = async (request, response) => {
    const check = hook("__doesResponseMatchIntegrityMetadata");
    if (!request.integrity || !check) return response;
    if (response.body === null) return networkError();
    const body = response.body instanceof Uint8Array ? response.body : await response.body.whole();
    const { type, urlList } = response;
    const { integrity, origin, mode } = request;
    if (!await check({ integrity, origin, mode }, { body, type, url: urlList[0] })) return networkError();
    response.body = body;
    return response;
};

const mainFetch = async (request, control) => {
    const response = await anyFetch(request, control);
    if (response.type === "error") return response;
    const mixes = hook("__shouldResponseToRequestBeBlockedAsMixedContent");
    if (mixes?.(request, response) === "blocked") return refuse(response);
    if (request.method === "HEAD" || hasNoBody(response.status)) dropBody(response);
    return checkIntegrity(request, response);
};

// --- fetch()

const deliver = (request, response) => {
    if (response.type === "error") {
        throw new TypeError("Network error", response.cause === undefined ? undefined : { cause: response.cause });
    }
    const { body, status, urlList } = response;
    if (response.type !== "opaqueredirect" && (status < 200 || status > 599)) {
        dropBody(response);
        throw new RangeError(`The status provided (${status}) is outside the range [200, 599]`);
    }
    response.url = response.type === "opaqueredirect" ? "" : urlList[urlList.length - 1].href;
    return responseOf(response, body === null ? null : body instanceof Uint8Array ? bytesBody(body) : originBody(body));
};

const abortError = () => {
    const { DOMException } = load("quillmere:internal/web/dom_exception");
    return new DOMException("The operation was aborted.", "AbortError");
};

export const fetch = function quillmereFetch(input, init = undefined) {
    return call(() => {
        const given = new Request(input, init), request = newRequest(given), signal = signalOf(given);
        const control = new Control(), promise = newPromise(false);
        // The listener of a signal may live long. It must not hold on to an answer that the script has forgotten.
        let waiting = promise;
        const end = (settle, value) => {
            if (waiting) settle(waiting, value);
            waiting = undefined;
        };
        const abortReason = () => signal.reason ?? abortError();
        if (request.streamingUpload) control.upload = request.bodyInner;
        if (signal?.aborted) {
            control.abort(abortReason());
            throw control.reason;
        }
        if (signal) {
            control.stop = load("quillmere:internal/web/events").listen(signal, "abort", () => {
                control.abort(abortReason());
                end(reject, control.reason);
            });
        }
        const settle = response => {
            if (response.type === "error") control.upload?.cancel(response.cause);  // a file may be behind the stream
            try {
                end(resolve, deliver(request, response));
            } catch (error) {
                end(reject, error);
            }
        };
        upon(mainFetch(request, control), response => {
            settle(response);
            if (!response.body?.pull) control.end();
        }, cause => {
            control.end();
            settle(networkError(cause));
        });
        return promise;
    });
};
