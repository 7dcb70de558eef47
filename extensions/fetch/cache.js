// The HTTP cache of fetch (RFC 9111), in memory: answers to GET that say how long they are good for, or how to ask
// whether they still are. Those that depend on headers of the request have an entry for each combination.

import { copyList, findHeader, getHeader, lowerName } from "quillmere:internal/fetch/headers";
import { assign, List, SafeMap } from "quillmere:internal/kit";

const mostBytes = 64 * 1024 * 1024;

/// By method and address, the least recently used first.
const store = new SafeMap();
let storedBytes = 0;

const first = (list, name) => findHeader(list ?? [], name)?.[1];
/// About how many bytes an entry takes. Servers choose how long its headers are.
const measure = ({ response: { headersList, body }, vary }) => {
    let size = 1000 + (body?.length ?? 0) + 100 * vary.length;
    for (let i = 0; i < headersList.length; i++) size += 100 + headersList[i][0].length + headersList[i][1].length;
    return size;
};
/// Counts an entry with its new size: 0 once it isn't kept any more.
const count = (entry, size) => {
    storedBytes += size - entry.size;
    entry.size = size;
};

const addressOf = url => `${url?.href ?? url}`.replace(/#.*$/s, "");
const methodOf = request => (request.method ?? "GET").toUpperCase();
export const __cacheKey = request => `${methodOf(request)} ${addressOf(request.currentURL ?? request.url)}`;

const readControl = list => {
    const control = { maxAge: null, noStore: false, noCache: false, mustRevalidate: false, isPrivate: false };
    for (const item of (getHeader(list, "cache-control") ?? "").toLowerCase().split(",")) {
        const directive = item.trim();
        if (directive === "no-store") control.noStore = true;
        if (directive === "no-cache") control.noCache = true;
        if (directive === "must-revalidate") control.mustRevalidate = true;
        if (directive === "private") control.isPrivate = true;
        const seconds = directive.startsWith("max-age=") ? parseInt(directive.slice(8), 10) : -1;
        if (seconds >= 0) control.maxAge = seconds;
    }
    return control;
};
const varyNames = list =>
    List.from((first(list, "vary") ?? "").split(",")).map(name => name.trim().toLowerCase()).filter(name => name);
const readTime = text => {
    const time = text === undefined ? NaN : Date.parse(text);
    return Number.isNaN(time) ? null : time;
};

/// What the headers of an answer say of its life.
const readLife = list => {
    const { maxAge, noCache, mustRevalidate } = readControl(list);
    return {
        maxAge, noCache, mustRevalidate, expires: readTime(first(list, "expires")), date: readTime(first(list, "date")),
        etag: first(list, "etag") ?? null, lastModified: first(list, "last-modified") ?? null,
    };
};

export const __cacheIsCacheable = (request, { status, headersList }) => {
    if (methodOf(request) !== "GET" || !/^(200|203|300|301|308|410)$/.test(status)) return false;
    const has = name => first(headersList, name) !== undefined;
    const isDated = has("etag") || has("last-modified") || has("expires");
    if (!isDated && !has("cache-control")) return false;
    const { maxAge, noStore, noCache } = readControl(headersList);
    return (isDated || maxAge !== null || noCache) && !noStore && !varyNames(headersList).includes("*");
};

const sent = (request, name) => first(request.headersList, name) ?? "";
const varyOf = (request, { headersList }) => {
    const names = varyNames(headersList);
    if (readControl(headersList).isPrivate) names.push("cookie");  // which tells users apart
    return [...names.map(name => [name, sent(request, name)])];
};
/// An answer for one user must not reach another.
const matches = (entry, request) => sent(request, "authorization") === entry.authorization
    && List.from(entry.vary).every(([name, value]) => sent(request, name) === value);

export const __cacheGet = request => {
    const key = __cacheKey(request), entries = store.get(key);
    if (!entries) return null;
    store.delete(key);
    store.set(key, entries);
    return entries.find(entry => matches(entry, request)) ?? null;
};

const forget = key => {
    for (const entry of store.get(key) ?? new List()) count(entry, 0);
    store.delete(key);
};
const makeRoom = () => { while (storedBytes > mostBytes) forget(store.keys().next().value); };

export const __cacheStore = (request, response) => {
    if (!__cacheIsCacheable(request, response)) return;
    const { status, statusText } = response, headersList = copyList(response.headersList);
    const body = response.body instanceof Uint8Array ? response.body.slice() : null;
    const age = parseInt(first(headersList, "age"), 10);
    const entry = {
        response: { status, statusText, headersList, body }, vary: varyOf(request, response),
        authorization: sent(request, "authorization"), storedAt: Date.now(),
        age: Number.isNaN(age) ? null : age, ...readLife(headersList), size: 0,
    };
    const key = __cacheKey(request), entries = store.get(key) ?? new List();
    const place = entries.findIndex(each => matches(each, request));
    if (place >= 0) count(entries[place], 0);
    entries[place < 0 ? entries.length : place] = entry;
    count(entry, measure(entry));
    store.delete(key);
    store.set(key, entries);
    makeRoom();
};

export const __cacheIsFresh = ({ noCache, maxAge, expires, date, age, storedAt }, now) => {
    if (noCache) return false;
    const seconds = (age ?? 0) + Math.max(0, now - storedAt) / 1000;
    if (maxAge !== null) return seconds < maxAge;
    return expires !== null && seconds < (expires - (date ?? storedAt)) / 1000;
};

export const __cacheIsRevalidatable = ({ etag, lastModified }) => etag !== null || lastModified !== null;
export const __cacheBuildConditionalHeaders = ({ etag, lastModified }) => {
    const headers = [];
    if (etag !== null) headers[0] = ["If-None-Match", etag];
    if (lastModified !== null) headers[headers.length] = ["If-Modified-Since", lastModified];
    return headers.length ? headers : null;
};

/// The stored answer, updated by the headers of a 304.
export const __cacheUpdateOnNotModified = (entry, { headersList }) => {
    const stored = entry.response.headersList;
    for (const [name, value] of copyList(headersList)) {
        const lowered = lowerName(name);
        if (/^(content-length|transfer-encoding|connection)$/.test(lowered)) continue;
        const known = findHeader(stored, lowered);
        if (!known) {
            stored[stored.length] = [name, value];
            continue;
        }
        known[0] = name;
        known[1] = value;
    }
    assign(entry, readLife(stored), { age: null, storedAt: Date.now() });
    if (entry.size > 0) count(entry, measure(entry));
    makeRoom();
    return entry.response;
};

export const __cacheInvalidate = address => forget(`GET ${addressOf(address)}`);
export const __cacheClear = () => { for (const key of List.from(store.keys())) forget(key); };
