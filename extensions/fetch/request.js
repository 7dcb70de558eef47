// Request, after the Fetch Standard.

import { bytesBody, isStream, readBody } from "quillmere:internal/fetch/body";
import {
    copyList, getHeader, getHeadersList, headersOver, isToken, replaceHeaders,
} from "quillmere:internal/fetch/headers";
import {
    BODY_SYMBOL, BodyMixin, CONTENT_TYPE_SYMBOL, STREAMING_UPLOAD_SYMBOL,
} from "quillmere:internal/fetch/mixin";
import { defineClass, dictionary, given, isObject, keys, load, receiver, toText } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

const signals = () => load("quillmere:internal/web/abort");

/// The members of a request, with their defaults.
const newRecord = url => ({
    method: "GET", url, headerList: [], mode: "cors", credentials: "same-origin", cache: "default",
    redirect: "follow", referrer: "client", referrerPolicy: "", integrity: "", keepalive: false,
});
const copyRecord = record => {
    const copy = { ...record };
    copy.headerList = copyList(record.headerList);
    return copy;
};

const knownMethods = { __proto__: null, DELETE: 1, GET: 1, HEAD: 1, OPTIONS: 1, PATCH: 1, POST: 1, PUT: 1 };
const readMethod = value => {
    const method = toText(value);
    if (method in knownMethods) return method;
    const upper = method.toUpperCase();
    if (!isToken(method)) throw new TypeError(`'${method}' is not a valid HTTP method`);
    if (upper === "CONNECT" || upper === "TRACE" || upper === "TRACK") throw new TypeError(`Method ${method} is forbidden`);
    return upper in knownMethods ? upper : method;
};

const baseURL = () => globalThis.location?.href ?? "http://localhost/";
const readReferrer = given => {
    const text = toText(given);
    if (text === "") return "no-referrer";
    let url;
    try {
        url = new URL(text, baseURL());
    } catch {
        throw new TypeError("Invalid referrer URL");
    }
    return url.protocol === "about:" && url.pathname === "client" ? "client" : url.href;
};

let stateOf, findState;

/// What a request consists of: see BodyMixin. `received`: what a server has read, [method, path, version, lines, ...]; its
/// record, address and headers are made when somebody asks for them. `copyOf`: the request whose stream it has a copy of.
const newState = (record, body, headers, signal, received, origin) =>
    ({ body, taken: false, record, headers, signal, received, origin, copyOf: undefined });
export const receivedRequest = (received, origin) => {
    const bytes = received[4], body = bytes === undefined ? null : bytesBody(bytes);
    received[4] = undefined;  // `received` may stay in memory until the client's next request
    return new Request(given, newState(undefined, body, undefined, undefined, received, origin));
};
const recordOf = state => {
    if (state.record === undefined) {
        state.record = newRecord(undefined);
        state.record.method = readMethod(state.received[0]);
    }
    return state.record;
};
/// Most paths stay as they are in an address: those without anything to encode, and without "/./" or "/../".
const isPlain = path =>
    /^\/[\w~!$&()*+,;=:@/.-]*(\?[\w~!$&()*+,;=:@/?.%-]*)?$/.test(path) && !path.includes("/.");
const urlOf = state => {
    const record = recordOf(state);
    if (record.url === undefined) {
        const { received: { 1: path }, origin } = state, address = origin + path;
        record.url = isPlain(path) ? address : new URL(address).href;
    }
    return record.url;
};
const headersOf = state => state.headers ??= headersOver(undefined, "request", state.received[3]);
/// The signal that a request was given, if any.
export const signalOf = request => stateOf(request).signal;
/// A streamed body once more: from the request that this one was copied from, if nobody has read that. Else null.
export const copyBodyAgain = request => {
    const { copyOf } = stateOf(request);
    return copyOf && !copyOf.bodyUsed ? copyOf[BODY_SYMBOL].clone() : null;
};
/// The record of a Request, complete.
export const requestRecord = request => {
    const state = stateOf(request), record = recordOf(state);
    urlOf(state);
    if (state.received) record.headerList = getHeadersList(headersOf(state));
    return record;
};

/// What a request is made from: another request, or an address.
const readInput = input => {
    const state = isObject(input) && findState(input);
    if (state) return { record: copyRecord(requestRecord(input)), signal: state.signal, body: input[BODY_SYMBOL] };
    const isAddress = typeof input === "string" || isObject(input) && input instanceof URL;
    if (!isAddress) throw new TypeError("Invalid input");
    const url = new URL(toText(input), baseURL());
    if (url.username || url.password) {
        throw new TypeError("Request cannot be constructed from a URL that includes credentials");
    }
    return { record: newRecord(url.href), signal: undefined, body: null };
};

/// Changes a record as the second argument of `new Request` says.
const readMembers = (record, init) => {
    if (init.window !== undefined && init.window !== null) throw new TypeError("Window can only be set to null");
    if (keys(init).length > 0) {
        record.referrer = "client";
        record.referrerPolicy = "";
    }
    if (init.referrer !== undefined) record.referrer = readReferrer(init.referrer);
    if (init.referrerPolicy !== undefined) record.referrerPolicy = toText(init.referrerPolicy);
    if (init.mode !== undefined) record.mode = toText(init.mode);
    if (record.mode === "navigate") throw new TypeError("Mode cannot be navigate");
    if (init.credentials !== undefined) record.credentials = toText(init.credentials);
    if (init.cache !== undefined) record.cache = toText(init.cache);
    if (record.cache === "only-if-cached" && record.mode !== "same-origin") {
        throw new TypeError("only-if-cached cache mode requires same-origin mode");
    }
    if (init.redirect !== undefined) record.redirect = toText(init.redirect);
    if (init.integrity !== undefined) record.integrity = toText(init.integrity);
    if (init.keepalive !== undefined) record.keepalive = Boolean(init.keepalive);
    if (init.method !== undefined) record.method = readMethod(init.method);
};

export class Request extends BodyMixin {
    #state;
    static {
        findState = self => #state in self && self.#state;
        stateOf = receiver(findState);
    }

    constructor(input, init = undefined) {
        const state = input === given ? init : newState(undefined, null);
        super(given, state);
        this.#state = state;
        if (input === given) return;
        init = dictionary(init);
        const source = readInput(input), { record } = source;
        readMembers(record, init);
        const signal = init.signal === undefined ? source.signal : init.signal ?? undefined;
        if (signal !== undefined && !(signal instanceof signals().AbortSignal)) {
            throw new TypeError("The signal is no AbortSignal");
        }
        const noCors = record.mode === "no-cors";
        if (noCors && !/^(GET|HEAD|POST)$/.test(record.method)) throw new TypeError("Method not allowed in no-cors mode");
        const headers = headersOver(record.headerList, noCors ? "request-no-cors" : "request");
        state.record = record;
        state.headers = headers;
        state.signal = signal;
        if (init.headers !== undefined) replaceHeaders(headers, init.headers);
        this.#fillBody(init, input, source.body);
    }

    /// Takes the body that `init` has, or else a copy of that of the request from which this one is made.
    #fillBody(init, input, inputBody) {
        const state = this.#state, { record } = state, brings = init.body !== undefined && init.body !== null;
        if ((brings || inputBody) && (record.method === "GET" || record.method === "HEAD")) {
            throw new TypeError("Request with GET/HEAD method cannot have body");
        }
        if (brings) {
            if (isStream(init.body)) {
                if (init.duplex !== "half") {
                    throw new TypeError("A ReadableStream body requires the 'duplex' member to be 'half'");
                }
                this[STREAMING_UPLOAD_SYMBOL] = true;
            }
            state.body = readBody(init.body, record.headerList);
        } else if (inputBody) {
            if (input.bodyUsed) throw new TypeError("Cannot construct a Request with a Request that has already been used");
            state.body = inputBody.clone();
            if (input[STREAMING_UPLOAD_SYMBOL]) {
                this[STREAMING_UPLOAD_SYMBOL] = true;
                state.copyOf = input;
            }
        }
    }

    get [CONTENT_TYPE_SYMBOL]() { return getHeader(getHeadersList(this.headers), "content-type"); }

    get method() { return recordOf(stateOf(this)).method; }
    get url() { return urlOf(stateOf(this)); }
    get headers() { return headersOf(stateOf(this)); }
    get mode() { return recordOf(stateOf(this)).mode; }
    get credentials() { return recordOf(stateOf(this)).credentials; }
    get cache() { return recordOf(stateOf(this)).cache; }
    get redirect() { return recordOf(stateOf(this)).redirect; }
    get referrer() {
        const { referrer } = recordOf(stateOf(this));
        return referrer === "no-referrer" ? "" : referrer === "client" ? "about:client" : referrer;
    }
    get referrerPolicy() { return recordOf(stateOf(this)).referrerPolicy; }
    get integrity() { return recordOf(stateOf(this)).integrity; }
    get keepalive() { return recordOf(stateOf(this)).keepalive; }
    get isReloadNavigation() { return stateOf(this) && false; }
    get isHistoryNavigation() { return stateOf(this) && false; }
    get signal() { return stateOf(this).signal ??= new (signals().AbortController)().signal; }
    get destination() { return stateOf(this) && ""; }
    get duplex() { return stateOf(this) && "half"; }
    get priority() { return stateOf(this) && "auto"; }

    clone() {
        const body = this[BODY_SYMBOL];
        if (this.bodyUsed) throw new TypeError("Cannot clone a request that has already been used");
        const record = copyRecord(requestRecord(this)), headers = headersOver(record.headerList, this.headers.guard);
        const copy = new Request(given, newState(record, body?.clone() ?? null, headers, signalOf(this)));
        if (this[STREAMING_UPLOAD_SYMBOL]) copy[STREAMING_UPLOAD_SYMBOL] = true;
        return copy;
    }
}
defineClass(Request);
