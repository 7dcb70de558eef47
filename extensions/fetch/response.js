// Response, after the Fetch Standard.

import { readBody } from "quillmere:internal/fetch/body";
import {
    copyList, fillHeaders, getHeader, headersOver, setHeader, setHeadersList,
} from "quillmere:internal/fetch/headers";
import { BODY_SYMBOL, BodyMixin, CONTENT_TYPE_SYMBOL } from "quillmere:internal/fetch/mixin";
import { defineClass, dictionary, isArray, receiver, toJSON, toText } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

const { encodeText } = import.meta.native;

export const hasNoBody = status => status === 101 || status === 103 || status === 204 || status === 205 || status === 304;

const newRecord = () => ({
    aborted: false, rangeRequested: false, timingAllowPassed: false, requestIncludesCredentials: false, type: "default",
    status: 200, timingInfo: null, cacheState: "", statusText: "", url: "", headersList: [],
});

let stateOf;

/// Handed to the constructor in place of a body: the record of a response that exists already.
class Given {
    constructor(record, guard) {
        this.record = record;
        this.headers = headersOver(record.headersList, guard);
    }
}
/// The Response of a record, whose status may be any.
export const responseOf = (record, body, guard = "response") => new Response(new Given(record, guard), body);

export class Response extends BodyMixin {
    #state;
    static { stateOf = receiver(self => #state in self && self.#state); }

    constructor(body = null, init = undefined) {
        if (body instanceof Given) {
            super(init ?? null);
            this.#state = body;
            return;
        }
        super();
        init = dictionary(init);
        const record = newRecord();
        if (init.type !== undefined) record.type = init.type;
        if (init.url !== undefined) record.url = init.url;
        const { status, statusText, headers, headersList } = init;
        if (status !== undefined && status !== null) {
            record.status = +status & 0xFFFF;
            if (record.status < 200 || record.status > 599) {
                throw new RangeError(`The status provided (${status}) is outside the range [200, 599]`);
            }
        }
        if (statusText !== undefined && statusText !== null) {
            record.statusText = toText(statusText);
            if (!/^[\t -~\x80-\xFF]*$/.test(record.statusText)) throw new TypeError(`Invalid status text: "${statusText}"`);
        }
        this.#state = new Given(record, "response");
        if (headers !== undefined) fillHeaders(this.#state.headers, headers);
        if (isArray(headersList)) setHeadersList(this.#state.headers, record.headersList = headersList);
        if (body === null) return;
        if (hasNoBody(record.status)) throw new TypeError(`Response with status ${record.status} cannot have a body.`);
        this[BODY_SYMBOL] = readBody(body, record.headersList);
    }

    get [CONTENT_TYPE_SYMBOL]() { return getHeader(stateOf(this).record.headersList, "content-type"); }

    get type() { return stateOf(this).record.type; }
    get url() { return stateOf(this).record.url; }
    get redirected() { return stateOf(this).record.urlList?.length > 1; }
    get status() { return stateOf(this).record.status; }
    get ok() {
        const { status } = stateOf(this).record;
        return status >= 200 && status <= 299;
    }
    get statusText() { return stateOf(this).record.statusText; }
    get headers() { return stateOf(this).headers; }

    clone() {
        const { record } = stateOf(this);
        if (this.bodyUsed) throw new TypeError("Response body is already used");
        return responseOf({ ...record, headersList: copyList(record.headersList) }, this[BODY_SYMBOL]?.clone());
    }

    static getResponse(response) { return stateOf(response).record; }
    static error() {
        const record = newRecord();
        record.type = "error";
        record.status = 0;
        return responseOf(record, null, "immutable");
    }
    static redirect(url, status = 302) {
        const { href } = new URL(toText(url), globalThis.location?.href);
        if (!/^30[12378]$/.test(status)) throw new RangeError("Invalid redirect status");
        const record = newRecord();
        record.status = +status;
        record.headersList = [["Location", href]];
        return responseOf(record, null);
    }
    static json(data, init = undefined) {
        const text = toJSON(data);
        if (text === undefined) throw new TypeError("Value is not JSON serializable");
        const response = new Response(encodeText(text), init);
        setHeader(stateOf(response).record.headersList, "Content-Type", "application/json");
        return response;
    }
}
defineClass(Response);
