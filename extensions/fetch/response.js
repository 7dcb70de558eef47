// Response, after the Fetch Standard.

import { readBody } from "quillmere:internal/fetch/body";
import {
    copyList, fillHeaders, getHeader, getHeadersList, headersOver, setHeader,
} from "quillmere:internal/fetch/headers";
import { BODY_SYMBOL, BodyMixin, CONTENT_TYPE_SYMBOL } from "quillmere:internal/fetch/mixin";
import { defineClass, dictionary, given, isArray, receiver, toJSON, toText } from "quillmere:internal/kit";
import { URL } from "quillmere:internal/url";

export const hasNoBody = status => status === 101 || status === 103 || status === 204 || status === 205 || status === 304;

const newRecord = () => ({
    aborted: false, rangeRequested: false, timingAllowPassed: false, requestIncludesCredentials: false, type: "default",
    status: 200, timingInfo: null, cacheState: "", statusText: "", url: "", headersList: [],
});

let stateOf;

/// What a response consists of: see BodyMixin. Its Headers are made when somebody asks for them.
const newState = (record, body, guard) => ({ body, taken: false, record, headers: undefined, guard });
/// The Response of a record, whose status may be any.
export const responseOf = (record, body, guard = "response") => new Response(given, newState(record, body, guard));
const headersOf = state => state.headers ??= headersOver(state.record.headersList, state.guard);
/// The header list of a state, as scripts see it.
export const headerListOf = ({ headers, record }) => headers === undefined ? record.headersList : getHeadersList(headers);
/// The state of a Response; undefined for everything else.
export let findResponse;

const readStatus = status => {
    const number = +status & 0xFFFF;
    if (number >= 200 && number <= 599) return number;
    throw new RangeError(`The status provided (${status}) is outside the range [200, 599]`);
};
const readStatusText = value => {
    const text = toText(value);
    if (/^[\t -~\x80-\xFF]*$/.test(text)) return text;
    throw new TypeError(`Invalid status text: "${text}"`);
};
const initialise = (state, { headers, headersList, status, statusText, type, url }) => {
    const { record } = state;
    if (type !== undefined) record.type = type;
    if (url !== undefined) record.url = url;
    if (status !== undefined && status !== null) record.status = readStatus(status);
    if (statusText !== undefined && statusText !== null) record.statusText = readStatusText(statusText);
    if (headers !== undefined) fillHeaders(headersOf(state), headers);
    if (!isArray(headersList)) return;
    record.headersList = headersList;
    state.headers = undefined;
};

export class Response extends BodyMixin {
    #state;
    static {
        findResponse = self => typeof self === "object" && self !== null && #state in self ? self.#state : undefined;
        stateOf = receiver(findResponse);
    }

    constructor(body = null, init = undefined) {
        const state = body === given ? init : newState(newRecord(), null, "response");
        super(given, state);
        this.#state = state;
        if (body === given) return;
        if (init !== undefined) initialise(state, dictionary(init));
        if (body === null) return;
        const { record } = state;
        if (hasNoBody(record.status)) throw new TypeError(`Response with status ${record.status} cannot have a body.`);
        state.body = readBody(body, record.headersList);
    }

    get [CONTENT_TYPE_SYMBOL]() { return getHeader(headerListOf(stateOf(this)), "content-type"); }

    get type() { return stateOf(this).record.type; }
    get url() { return stateOf(this).record.url; }
    get redirected() { return stateOf(this).record.urlList?.length > 1; }
    get status() { return stateOf(this).record.status; }
    get ok() {
        const { status } = stateOf(this).record;
        return status >= 200 && status <= 299;
    }
    get statusText() { return stateOf(this).record.statusText; }
    get headers() { return headersOf(stateOf(this)); }

    clone() {
        const { record } = stateOf(this);
        if (this.bodyUsed) throw new TypeError("Response body is already used");
        return responseOf({ ...record, headersList: copyList(record.headersList) }, this[BODY_SYMBOL]?.clone() ?? null);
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
        const response = new Response(text, init);
        setHeader(stateOf(response).record.headersList, "Content-Type", "application/json");
        return response;
    }
}
defineClass(Response);
