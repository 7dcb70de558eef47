// Headers, after the Fetch Standard. A header list is an array of [name, value] in the order in which they came. Requests
// and responses share theirs with their Headers, so nothing here replaces a list behind their back.

import {
    apply, define, defineClass, defineIterator, getOwnPropertyDescriptor, isArray, isObject, ownKeys, receiver,
    requireArguments, toText,
} from "quillmere:internal/kit";

const { httpFields } = import.meta.native;

const forbiddenNames = {
    __proto__: null,
    "accept-charset": 1, "accept-encoding": 1, "access-control-request-headers": 1, "access-control-request-method": 1,
    "connection": 1, "content-length": 1, "cookie": 1, "cookie2": 1, "date": 1, "dnt": 1, "expect": 1, "host": 1,
    "keep-alive": 1, "origin": 1, "referer": 1, "set-cookie": 1, "te": 1, "trailer": 1, "transfer-encoding": 1,
    "upgrade": 1, "via": 1,
};
const isForbidden = name => name in forbiddenNames || name.startsWith("proxy-") || name.startsWith("sec-");

export const isToken = text => /^[!#$%&'*+\-.^_`|~0-9A-Za-z]+$/.test(text);
/// Names are compared like this. What isn't ASCII is no name, and no letter of one.
export const lowerName = name => isToken(name) ? name.toLowerCase() : name;

const readValue = value => toText(value).replace(/^[\t\n\r ]+|[\t\n\r ]+$/g, "");

// --- Lists

export const findHeader = (list, lowered) => {
    for (let i = 0; i < list.length; i++) if (lowerName(list[i][0]) === lowered) return list[i];
};
/// All values of a name as one text, or null.
export const getHeader = (list, lowered) => {
    let combined = null;
    for (let i = 0; i < list.length; i++) {
        if (lowerName(list[i][0]) === lowered) combined = combined === null ? list[i][1] : `${combined}, ${list[i][1]}`;
    }
    return combined;
};
export const copyList = list => {
    const copy = [];
    for (let i = 0; i < list.length; i++) copy[i] = [list[i][0], list[i][1]];
    return copy;
};
/// The name stays as it was first written.
const addHeader = (list, name, value) =>
    define(list, list.length, [findHeader(list, lowerName(name))?.[0] ?? name, value], true);
/// Leaves the last entry of the name, with the new value.
export const setHeader = (list, name, value) => {
    const lowered = lowerName(name);
    let kept = false;
    for (let i = list.length - 1; i >= 0; i--) {
        if (lowerName(list[i][0]) !== lowered) continue;
        if (kept) removeAt(list, i);
        else define(list, i, [list[i][0], value], true);
        kept = true;
    }
    if (!kept) addHeader(list, name, value);
};
const removeAt = (list, place) => {
    for (let i = place + 1; i < list.length; i++) list[i - 1] = list[i];
    list.length--;
};

// --- Headers. The state is {list, lines, guard}; until somebody asks for the list, `lines` is the text of a received head.

let stateOf, findState;
const listOf = state => state.list ??= httpFields(state.lines);

/// Whether the guard lets a script change the name; one that doesn't is silent.
const mayChange = (state, name, value) => {
    if (!isToken(name)) throw new TypeError(`Invalid header name: "${name}"`);
    if (/[\0\n\r]/.test(value)) throw new TypeError(`Invalid header value: "${value}"`);
    if (state.guard === "immutable") throw new TypeError("Cannot change header: headers are immutable");
    return state.guard !== "request" || !isForbidden(name.toLowerCase());
};
const append = (state, name, value) => {
    name = toText(name);
    value = readValue(value);
    if (mayChange(state, name, value)) addHeader(listOf(state), name, value);
};

const fill = (state, init) => {
    if (init === undefined || init === null) return;
    if (isObject(init) && findState(init)) {
        const list = copyList(listOf(findState(init)));
        for (let i = 0; i < list.length; i++) append(state, list[i][0], list[i][1]);
    } else if (init[Symbol.iterator] !== undefined && init[Symbol.iterator] !== null) {
        for (let pair of init) {
            if (isObject(pair) && !isArray(pair) && pair.length === undefined) pair = [...pair];
            if (pair.length !== 2) throw new TypeError(`Invalid header: length must be 2, but is ${pair.length}`);
            append(state, pair[0], pair[1]);
        }
    } else if (isObject(init)) {
        const names = ownKeys(init);
        for (let i = 0; i < names.length; i++) {
            if (typeof names[i] !== "string") continue;
            if (getOwnPropertyDescriptor(init, names[i])?.enumerable) append(state, names[i], init[names[i]]);
        }
    }
};

const iterate = defineIterator("Headers Iterator");
const walk = (headers, select) => iterate({ __proto__: null, list: listOf(stateOf(headers)) }, select);

/// Handed to the constructor in place of contents.
class Given {
    constructor(list, guard, lines) {
        this.list = list;
        this.guard = guard;
        this.lines = lines;
    }
}
/// Headers over a list, which they share, or over the lines of a head.
export const headersOver = (list, guard, lines) => new Headers(new Given(list, guard, lines));

export class Headers {
    #state;
    static {
        findState = self => #state in self && self.#state;
        stateOf = receiver(findState);
    }

    constructor(init = undefined) {
        if (init instanceof Given) {
            this.#state = init;
        } else {
            this.#state = new Given([], "none");
            fill(this.#state, init);
        }
    }

    append(name, value) {
        const state = stateOf(this);
        requireArguments(arguments.length, 2, "Failed to execute 'append' on 'Headers'");
        append(state, name, value);
    }
    set(name, value) {
        const state = stateOf(this);
        requireArguments(arguments.length, 2, "Failed to execute 'set' on 'Headers'");
        name = toText(name);
        value = readValue(value);
        if (mayChange(state, name, value)) setHeader(listOf(state), name, value);
    }
    delete(name) {
        const state = stateOf(this);
        requireArguments(arguments.length, 1, "Failed to execute 'delete' on 'Headers'");
        name = toText(name);
        if (!mayChange(state, name, "")) return;
        const list = listOf(state), lowered = lowerName(name);
        for (let i = list.length - 1; i >= 0; i--) if (lowerName(list[i][0]) === lowered) removeAt(list, i);
    }
    get(name) {
        const state = stateOf(this);
        requireArguments(arguments.length, 1, "Failed to execute 'get' on 'Headers'");
        return getHeader(listOf(state), lowerName(toText(name)));
    }
    has(name) {
        const state = stateOf(this);
        requireArguments(arguments.length, 1, "Failed to execute 'has' on 'Headers'");
        return findHeader(listOf(state), lowerName(toText(name))) !== undefined;
    }
    getSetCookie() {
        const list = listOf(stateOf(this)), values = [];
        for (let i = 0; i < list.length; i++) {
            if (lowerName(list[i][0]) === "set-cookie") define(values, values.length, list[i][1], true);
        }
        return values;
    }

    forEach(callback) {
        if (typeof callback !== "function") throw new TypeError("The callback is no function");
        const list = listOf(stateOf(this));
        for (let i = 0; i < list.length; i++) apply(callback, undefined, [list[i][1], list[i][0], this]);
    }
    entries() { return walk(this, entry => [entry[0], entry[1]]); }
    keys() { return walk(this, entry => entry[0]); }
    values() { return walk(this, entry => entry[1]); }

    /// Leaves the list to those who share it.
    clear() {
        stateOf(this);
        this.#state = new Given([], "none");
    }
    get headerList() { return listOf(stateOf(this)); }
    get guard() { return stateOf(this).guard; }

    static setHeadersList(headers, list) { stateOf(headers).list = list; }
    static setHeadersGuard(headers, guard) { stateOf(headers).guard = guard; }
    static getHeadersList(headers) { return listOf(stateOf(headers)); }
    static getHeadersGuard(headers) { return stateOf(headers).guard; }
}
defineClass(Headers);
define(Headers.prototype, Symbol.iterator, Headers.prototype.entries);

export const { setHeadersList, setHeadersGuard, getHeadersList } = Headers;
export const fillHeaders = (headers, init) => fill(stateOf(headers), init);
