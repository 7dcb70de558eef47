// The Cache API. Requests are told apart by the exact text of their address; responses are kept whole.

import { fetch } from "quillmere:internal/fetch/fetch";
import { Response } from "quillmere:internal/fetch/response";
import { defineProperty, failed, isObject, List, resolved, toText } from "quillmere:internal/kit";

const { ops, cachedResponses, cachedAnywhere, cacheResponse } = import.meta.native;

/// A Request and a URL stand for their address, everything else for its text.
const addressOf = request => toText(isObject(request) ? request.url ?? request : request);

/// Only answers to GET are kept: a POST must reach its server.
const isKept = (request, options) => !isObject(request) || (request.method ?? "GET") === "GET" || Boolean(options?.ignoreMethod);
const refuse = ({ method }) => failed(new TypeError(`A cache keeps no answer to ${method}`));

const makeResponse = ([body, status, statusText, headers]) =>
    status === 0 ? Response.error() : new Response(body.length > 0 ? body : null, { status, statusText, headers });
const firstResponse = found => resolved(found.length > 0 ? makeResponse(found[0]) : undefined);

async function fetchWhole(request) {
    if (!isKept(request)) return refuse(request);
    const response = await fetch(request);
    if (!response.ok) throw new TypeError(`Failed to fetch ${addressOf(request)}: status ${response.status}`);
    return response;
}

class Cache {
    #cacheName;

    constructor(cacheName) { this.#cacheName = cacheName; }

    match(request, options) {
        return firstResponse(isKept(request, options) ? cachedResponses(this.#cacheName, addressOf(request)) : []);
    }
    matchAll(request, options) {
        if (!isKept(request, options)) return resolved([]);
        const found = cachedResponses(this.#cacheName, request === undefined ? undefined : addressOf(request));
        return resolved(found.map(makeResponse));
    }
    add(request) { return this.addAll([request]); }
    /// Keeps nothing unless all can be fetched.
    async addAll(requests) {
        const wanted = List.from(requests), responses = await Promise.all(wanted.map(fetchWhole));
        for (let i = 0; i < wanted.length; i++) await this.#keep(addressOf(wanted[i]), responses[i]);
    }
    put(request, response) {
        return isKept(request) ? this.#keep(addressOf(request), response.clone()) : refuse(request);
    }
    async #keep(address, response) {
        const headers = new List();
        for (const [name, value] of response.headers) {  // one text a name is kept; cookies can't be joined
            headers.push(toText(name), toText(/^set-cookie$/i.test(name) ? value : response.headers.get(name)));
        }
        const body = await response.arrayBuffer();
        cacheResponse(this.#cacheName, address, body, response.status, response.statusText, headers);
    }
    delete(request, options) {
        return resolved(isKept(request, options) && ops.cache_delete(this.#cacheName, addressOf(request)));
    }
    keys(request, options) { return resolved(ops.cache_keys(this.#cacheName)); }
}

class CacheStorage {
    open(cacheName) {
        ops.cacheStorage_open(cacheName);
        return resolved(new Cache(cacheName));
    }
    has(cacheName) { return resolved(ops.cacheStorage_has(cacheName)); }
    delete(cacheName) { return resolved(ops.cacheStorage_delete(cacheName)); }
    keys() { return resolved(ops.cacheStorage_keys()); }
    match(request, options) {
        return firstResponse(isKept(request, options) ? cachedAnywhere(addressOf(request)) : []);
    }
}

const storage = new CacheStorage();
defineProperty(globalThis, "caches", {
    __proto__: null, get: () => storage, set: undefined, enumerable: true, configurable: true,
});
