// Headers, after the Fetch Standard. A header list is an array of [name, value] in the order in which they came. Requests
// and responses share theirs with their Headers, so nothing here replaces a list behind their back.

import {
    append, apply, define, defineClass, defineIterator, given, isArray, isObject, keys, receiver, requireArguments, SafeMap,
    toText,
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
/// How names are compared: in lower case. What is no valid name stays as it is.
export const lowerName = name => {
    const lowered = name.toLowerCase();
    return lowered === name || isToken(name) ? lowered : name;
};

const readValue = value => {
    const text = toText(value);
    if (text.charCodeAt(0) > 32 && text.charCodeAt(text.length - 1) > 32) return text;
    return text.replace(/^[\t\n\r ]+|[\t\n\r ]+$/g, "");
};

// --- Lists

const isNamed = (name, lowered) => name === lowered || lowerName(name) === lowered;
export const findHeader = (list, lowered) => {
    const { length } = lowered;
    for (let i = 0; i < list.length; i++) {  // runs some twenty times a fetch, so calls are saved
        const entry = list[i];
        if (entry[0].length === length && isNamed(entry[0], lowered)) return entry;
    }
};
/// All values of a name as one text, or null.
export const getHeader = (list, lowered) => {
    const { length } = lowered;
    let combined = null;
    for (let i = 0; i < list.length; i++) {
        const entry = list[i];
        if (entry[0].length !== length || !isNamed(entry[0], lowered)) continue;
        combined = combined === null ? entry[1] : `${combined}, ${entry[1]}`;
    }
    return combined;
};
export const copyList = list => {
    const copy = [];
    for (let i = 0; i < list.length; i++) copy[i] = [list[i][0], list[i][1]];
    return copy;
};
/// Gives the last header of the name the new value, and removes the others.
export const setHeader = (list, name, value) => {
    const lowered = lowerName(name);
    let kept = false;
    for (let i = list.length - 1; i >= 0; i--) {
        if (list[i][0].length !== lowered.length || !isNamed(list[i][0], lowered)) continue;
        if (kept) removeAt(list, i);
        else list[i] = [list[i][0], value];
        kept = true;
    }
    if (!kept) append(list, [name, value]);
};
const removeAt = (list, place) => {
    for (let i = place + 1; i < list.length; i++) list[i - 1] = list[i];
    list.length--;
};

// --- Headers. The state is {list, lines, guard, names}; until somebody asks for the list, `lines` is the text of a received
//     head.

let stateOf, findState;
const listOf = state => state.list ??= httpFields(state.lines);

/// Whether a script may change the header. The guard "request" ignores forbidden ones without an error.
const mayChange = (state, name, value) => {
    if (!isToken(name)) throw new TypeError(`Invalid header name: "${name}"`);
    if (/[\0\n\r]/.test(value)) throw new TypeError(`Invalid header value: "${value}"`);
    if (state.guard === "immutable") throw new TypeError("Cannot change header: headers are immutable");
    return state.guard !== "request" || !isForbidden(name.toLowerCase());
};
/// An index of a long list, so that adding thousands of headers doesn't search it for each: from names in lower case to
/// names as they were first written. It is made anew when the list's length shows that others have changed that.
const namesOf = state => {
    const list = listOf(state);
    if (list.length < 32) return undefined;
    if (state.names?.list !== list || state.names.length !== list.length) {
        const first = new SafeMap();
        for (let i = list.length - 1; i >= 0; i--) first.set(lowerName(list[i][0]), list[i][0]);
        state.names = { __proto__: null, list, length: list.length, first };
    }
    return state.names;
};
/// Adds a header. Its name is written like that of the first one.
const addHeader = (state, name, value) => {
    const list = listOf(state), names = namesOf(state), lowered = lowerName(name);
    const written = names ? names.first.get(lowered) : findHeader(list, lowered)?.[0];
    append(list, [written ?? name, value]);
    if (!names) return;
    names.length++;
    if (written === undefined) names.first.set(lowered, name);
};
const addGiven = (state, name, value) => {
    name = toText(name);
    value = readValue(value);
    if (mayChange(state, name, value)) addHeader(state, name, value);
};

const fill = (state, init) => {
    if (init === undefined || init === null) return;
    const others = isObject(init) && findState(init);
    if (others) {
        const list = copyList(listOf(others));
        for (let i = 0; i < list.length; i++) addGiven(state, list[i][0], list[i][1]);
    } else if ((init[Symbol.iterator] ?? null) !== null) {
        for (let pair of init) {
            if (isObject(pair) && !isArray(pair) && pair.length === undefined) pair = [...pair];
            if (pair.length !== 2) throw new TypeError(`Invalid header: length must be 2, but is ${pair.length}`);
            addGiven(state, pair[0], pair[1]);
        }
    } else if (isObject(init)) {
        const names = keys(init);
        for (let i = 0; i < names.length; i++) addGiven(state, names[i], init[names[i]]);
    }
};

/// Fills in headers; they take the place of those that are there under the same name.
const replace = (state, init) => {
    const list = listOf(state);
    if (list.length === 0) return fill(state, init);
    const added = { list: [], guard: state.guard };
    fill(added, init);
    for (let i = list.length - 1; i >= 0; i--) if (findHeader(added.list, lowerName(list[i][0]))) removeAt(list, i);
    for (let i = 0; i < added.list.length; i++) append(list, added.list[i]);
};

const iterate = defineIterator("Headers Iterator");
const walk = (headers, select) => {
    stateOf(headers);
    let list;  // the one at the time of the first entry
    return iterate({ __proto__: null, get list() { return list ??= listOf(stateOf(headers)); } }, select);
};

/// Headers over a list, which they share, or over the lines of a head.
export const headersOver = (list, guard, lines) => new Headers(given, { list, guard, lines, names: undefined });

export class Headers {
    #state;
    static {
        findState = self => #state in self && self.#state;
        stateOf = receiver(findState);
    }

    constructor(init = undefined, state = undefined) {
        if (init === given) {
            this.#state = state;
        } else {
            this.#state = { list: [], guard: "none", lines: undefined, names: undefined };
            fill(this.#state, init);
        }
    }

    append(name, value) {
        const state = stateOf(this);
        requireArguments(arguments.length, 2, "Failed to execute 'append' on 'Headers'");
        addGiven(state, name, value);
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
        for (let i = list.length - 1; i >= 0; i--) if (isNamed(list[i][0], lowered)) removeAt(list, i);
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
            if (isNamed(list[i][0], "set-cookie")) append(values, list[i][1]);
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

    /// Begins a new list: the old one may be shared.
    clear() {
        stateOf(this);
        this.#state = { list: [], guard: "none", lines: undefined, names: undefined };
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
export const replaceHeaders = (headers, init) => replace(stateOf(headers), init);
