// Request, after the Fetch Standard.

import { isStream, readBody } from "quillmere:internal/fetch/body";
import {
    copyList, fillHeaders, getHeader, getHeadersList, headersOver, isToken,
} from "quillmere:internal/fetch/headers";
import {
    BODY_SYMBOL, BodyMixin, CONTENT_TYPE_SYMBOL, STREAMING_UPLOAD_SYMBOL,
} from "quillmere:internal/fetch/mixin";
import { defineClass, dictionary, isObject, keys, receiver, toText } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";
import { AbortController, AbortSignal } from "quillmere:internal/web/abort";

/// What a request says.
const newRecord = url => ({
    method: "GET", url, headerList: [], mode: "cors", credentials: "same-origin", cache: "default",
    redirect: "follow", referrer: "client", referrerPolicy: "", integrity: "", keepalive: false,
    reloadNavigation: false, historyNavigation: false,
});
const copyRecord = record => {
    const copy = { ...record };
    copy.headerList = copyList(record.headerList);
    return copy;
};

const readMethod = given => {
    const method = toText(given), upper = method.toUpperCase();
    if (!isToken(method)) throw new TypeError(`'${method}' is not a valid HTTP method`);
    if (upper === "CONNECT" || upper === "TRACE" || upper === "TRACK") throw new TypeError(`Method ${method} is forbidden`);
    return /^(DELETE|GET|HEAD|OPTIONS|PATCH|POST|PUT)$/.test(upper) ? upper : method;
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

/// What a request consists of; handed to the constructor in place of an address.
class Given {
    constructor(record, headers, signal = undefined) {
        this.record = record;
        this.headers = headers;
        this.signal = signal;
    }
}
/// A request that a server has received, whose address and headers are only texts until somebody asks for them. `lines` are
/// those of the head.
export const receivedRequest = (method, address, lines, body) => {
    const record = newRecord(undefined);
    record.method = method;
    record.address = address;
    record.headerList = undefined;
    return new Request(new Given(record, headersOver(undefined, "request", lines)), body);
};
const urlOf = record => record.url ??= new URL(record.address).href;
/// The signal that a request was given, if any.
export const signalOf = request => stateOf(request).signal;
/// The record of a Request, complete.
export const requestRecord = request => {
    const { record, headers } = stateOf(request);
    urlOf(record);
    record.headerList ??= getHeadersList(headers);
    return record;
};

export class Request extends BodyMixin {
    #state;
    static {
        findState = self => #state in self && self.#state;
        stateOf = receiver(findState);
    }

    constructor(input, init = undefined) {
        if (input instanceof Given) {
            super(init);
            this.#state = input;
            return;
        }
        super();
        init = dictionary(init);
        let record, fallbackMode, signal, inputBody = null;
        if (isObject(input) && findState(input)) {
            record = copyRecord(requestRecord(input));
            signal = findState(input).signal;
            inputBody = input[BODY_SYMBOL];
        } else {
            const isAddress = typeof input === "string" || isObject(input) && input instanceof URL;
            if (!isAddress) throw new TypeError("Invalid input");
            const url = new URL(toText(input), baseURL());
            if (url.username || url.password) {
                throw new TypeError("Request cannot be constructed from a URL that includes credentials");
            }
            record = newRecord(url.href);
            fallbackMode = "cors";
        }
        if (init.window !== undefined && init.window !== null) throw new TypeError("Window can only be set to null");
        if (keys(init).length > 0) {
            if (record.mode === "navigate") record.mode = "same-origin";
            record.reloadNavigation = record.historyNavigation = false;
            record.referrer = "client";
            record.referrerPolicy = "";
        }
        if (init.referrer !== undefined) record.referrer = readReferrer(init.referrer);
        if (init.referrerPolicy !== undefined) record.referrerPolicy = toText(init.referrerPolicy);
        const mode = init.mode !== undefined ? toText(init.mode) : fallbackMode;
        if (mode === "navigate") throw new TypeError("Mode cannot be navigate");
        if (mode !== undefined) record.mode = mode;
        if (init.credentials !== undefined) record.credentials = toText(init.credentials);
        if (init.cache !== undefined) record.cache = toText(init.cache);
        if (record.cache === "only-if-cached" && record.mode !== "same-origin") {
            throw new TypeError("only-if-cached cache mode requires same-origin mode");
        }
        if (init.redirect !== undefined) record.redirect = toText(init.redirect);
        if (init.integrity !== undefined) record.integrity = toText(init.integrity);
        if (init.keepalive !== undefined) record.keepalive = Boolean(init.keepalive);
        if (init.method !== undefined) record.method = readMethod(init.method);
        if (init.signal !== undefined) signal = init.signal ?? undefined;
        if (signal !== undefined && !(signal instanceof AbortSignal)) throw new TypeError("The signal is no AbortSignal");

        const noCors = record.mode === "no-cors";
        if (noCors && !/^(GET|HEAD|POST)$/.test(record.method)) throw new TypeError("Method not allowed in no-cors mode");
        const headers = headersOver(record.headerList, noCors ? "request-no-cors" : "request");
        this.#state = new Given(record, headers, signal);
        if (init.headers !== undefined) fillHeaders(headers, init.headers);

        const given = init.body !== undefined && init.body !== null;
        if ((given || inputBody) && (record.method === "GET" || record.method === "HEAD")) {
            throw new TypeError("Request with GET/HEAD method cannot have body");
        }
        if (given) {
            if (isStream(init.body)) {
                if (init.duplex !== "half") {
                    throw new TypeError("A ReadableStream body requires the 'duplex' member to be 'half'");
                }
                this[STREAMING_UPLOAD_SYMBOL] = true;
            }
            this[BODY_SYMBOL] = readBody(init.body, record.headerList);
        } else if (inputBody) {
            if (input.bodyUsed) throw new TypeError("Cannot construct a Request with a Request that has already been used");
            this[BODY_SYMBOL] = inputBody.clone();
        }
    }

    get [CONTENT_TYPE_SYMBOL]() { return getHeader(getHeadersList(stateOf(this).headers), "content-type"); }

    get method() { return stateOf(this).record.method; }
    get url() { return urlOf(stateOf(this).record); }
    get headers() { return stateOf(this).headers; }
    get mode() { return stateOf(this).record.mode; }
    get credentials() { return stateOf(this).record.credentials; }
    get cache() { return stateOf(this).record.cache; }
    get redirect() { return stateOf(this).record.redirect; }
    get referrer() {
        const { referrer } = stateOf(this).record;
        return referrer === "no-referrer" ? "" : referrer === "client" ? "about:client" : referrer;
    }
    get referrerPolicy() { return stateOf(this).record.referrerPolicy; }
    get integrity() { return stateOf(this).record.integrity; }
    get keepalive() { return stateOf(this).record.keepalive; }
    get isReloadNavigation() { return stateOf(this).record.reloadNavigation; }
    get isHistoryNavigation() { return stateOf(this).record.historyNavigation; }
    get signal() { return stateOf(this).signal ??= new AbortController().signal; }
    get destination() { return stateOf(this) && ""; }
    get duplex() { return stateOf(this) && "half"; }
    get priority() { return stateOf(this) && "auto"; }

    clone() {
        const { headers, signal } = stateOf(this), body = this[BODY_SYMBOL];
        if (this.bodyUsed) throw new TypeError("Cannot clone a request that has already been used");
        const record = copyRecord(requestRecord(this));
        const copy = new Request(new Given(record, headersOver(record.headerList, headers.guard), signal), body?.clone());
        if (this[STREAMING_UPLOAD_SYMBOL]) copy[STREAMING_UPLOAD_SYMBOL] = true;
        return copy;
    }
}
defineClass(Request);
