// URL and URLSearchParams, after the URL Standard. A URL is held as its text; ops read and change it.

import {
    apply, copyProperty, define, defineClass, defineIterator, getOwnPropertyDescriptor, isObject, List, load, ownKeys,
    parseJSON, receiver, requireArguments, SafeMap, toJSON, toText,
} from "quillmere:internal/kit";
import { setPair } from "quillmere:internal/pairs";

const { ops, newBlobAddress } = import.meta.native;

// --- URLSearchParams

const parseList = query => List.from(parseJSON(ops.internal_url_form_parse(query)));
// Only strings go to `toJSON`, so it calls no toJSON method that a script has put on a prototype.
const serializeList = list => ops.internal_url_form_serialize(
    `[${list.map(([name, value]) => `[${toJSON(name)},${toJSON(value)}]`).join()}]`);

/// The value as something that can be iterated, its iterator method read once.
function iterable(value, method = value[Symbol.iterator]) {
    if (typeof method !== "function") throw new TypeError("Value is not iterable");
    return { [Symbol.iterator]: () => apply(method, value, []) };
}

function readPair(pair) {
    if (!isObject(pair)) throw new TypeError("Each query pair must be an iterable object");
    const items = new List();
    for (const item of iterable(pair)) items.push(toText(item));
    if (items.length !== 2) throw new TypeError("Each query pair must contain exactly two values");
    return items;
}

function makeList(init) {
    if (!isObject(init)) {
        const text = toText(init ?? "");
        return parseList(text.startsWith("?") ? text.slice(1) : text);
    }
    const list = new List(), method = init[Symbol.iterator];
    if (method !== undefined && method !== null) {
        for (const pair of iterable(init, method)) list.push(readPair(pair));
        return list;
    }
    const record = new SafeMap();
    for (const key of ownKeys(init)) {
        if (getOwnPropertyDescriptor(init, key)?.enumerable) record.set(toText(key), toText(init[key]));
    }
    return List.from(record);
}

/// The state of a URLSearchParams: its list of pairs, and `update`, which is called after each change.
let stateOf;

export class URLSearchParams {
    #state;
    static {
        const find = receiver(self => #state in self && self.#state);
        stateOf = (self, given = 0, required = 0) => {
            const state = find(self);
            if (given < required) throw new TypeError("Not enough arguments");
            return state;
        };
    }

    constructor(init = undefined) {
        this.#state = { list: makeList(init), update() {} };
    }

    append(name, value) {
        const state = stateOf(this, arguments.length, 2);
        state.list.push([toText(name), toText(value)]);
        state.update();
    }
    delete(name, value = undefined) {
        const state = stateOf(this, arguments.length, 1), matches = matcher(name, value);
        state.list = state.list.filter(pair => !matches(pair));
        state.update();
    }
    get(name) {
        return stateOf(this, arguments.length, 1).list.find(matcher(name))?.[1] ?? null;
    }
    getAll(name) {
        return [...stateOf(this, arguments.length, 1).list.filter(matcher(name)).map(pair => pair[1])];
    }
    has(name, value = undefined) {
        return stateOf(this, arguments.length, 1).list.some(matcher(name, value));
    }
    set(name, value) {
        const state = stateOf(this, arguments.length, 2), key = toText(name), text = toText(value);
        setPair(state.list, key, text);
        state.update();
    }
    sort() {
        const state = stateOf(this);
        state.list = state.list.slice().sort(([a], [b]) => a < b ? -1 : a > b ? 1 : 0);
        state.update();
    }
    toString() { return serializeList(stateOf(this).list); }
    forEach(callback, thisArg = undefined) {
        const state = stateOf(this, arguments.length, 1);
        if (typeof callback !== "function") throw new TypeError("Callback must be callable");
        for (let i = 0; i < state.list.length; i++) {
            const [name, value] = state.list[i];
            apply(callback, thisArg, [value, name, this]);
        }
    }
    keys() { return walk(stateOf(this), pair => pair[0]); }
    values() { return walk(stateOf(this), pair => pair[1]); }
    entries() { return walk(stateOf(this), pair => [...pair]); }
    get size() { return stateOf(this).list.length; }
}

function matcher(name, value) {
    const wantedName = toText(name), wantedValue = value === undefined ? undefined : toText(value);
    return pair => pair[0] === wantedName && (wantedValue === undefined || pair[1] === wantedValue);
}

const walk = defineIterator("URLSearchParams Iterator");

defineClass(URLSearchParams);
define(URLSearchParams.prototype, Symbol.iterator, URLSearchParams.prototype.entries);
export const toURLSearchParams = value => (stateOf(value), value);

// --- URL

const blobs = new SafeMap();
export { blobs as __quillmere_blob_store };

function readText(value, prefix, place) {
    if (typeof value !== "symbol") return toText(value);
    throw new TypeError(`${prefix}: Argument ${place} is a symbol, which cannot be converted to a string`);
}
function readArguments(given, url, base, prefix) {
    requireArguments(given, 1, prefix);
    return [readText(url, prefix, 1), base === undefined ? undefined : readText(base, prefix, 2)];
}

/// The text of the parsed URL. An empty base is none.
function parseURL(url, base = "") {
    const href = base ? ops.internal_url_parse(url, base) : ops.internal_url_parse_no_base(url);
    return href.startsWith("Error:") ? null : href;
}

let checkURL, getHref, setHref;

export class URL {
    #href;
    #searchParams = null;
    #searchParamsChanged = false;  // since they were last written into the text
    static {
        checkURL = receiver(self => #href in self);
        getHref = self => {
            checkURL(self);
            if (self.#searchParamsChanged) {
                self.#href = ops.internal_url_set_search(self.#href, serializeList(stateOf(self.#searchParams).list));
                self.#searchParamsChanged = false;
            }
            return self.#href;
        };
        /// Also gives the new query to the URLSearchParams that was handed out.
        setHref = (self, href) => {
            self.#href = href;
            if (self.#searchParams) stateOf(self.#searchParams).list = parseList(ops.internal_url_get_search(href));
        };
    }

    constructor(url, base = undefined) {
        this.#href = parseURL(...readArguments(arguments.length, url, base, "Failed to construct 'URL'"));
        if (this.#href === null) throw new TypeError("Invalid URL");
    }

    static parse(url, base = undefined) {
        const href = parseURL(...readArguments(arguments.length, url, base, "Failed to execute 'URL.parse'"));
        return href === null ? null : new URL(href);
    }
    static canParse(url, base = undefined) {
        return parseURL(...readArguments(arguments.length, url, base, "Failed to execute 'URL.canParse'")) !== null;
    }

    static createObjectURL(blob) {
        if (!load("quillmere:internal/file/blob").isBlob(blob))
            throw new TypeError("Failed to execute 'createObjectURL' on 'URL': Overload resolution failed.");
        const url = newBlobAddress();
        blobs.set(url, blob);
        return url;
    }
    static revokeObjectURL(url) { blobs.delete(String(url)); }

    get href() { return getHref(this); }
    set href(value) {
        getHref(this);
        const prefix = "Failed to set 'href' on 'URL'";
        const href = parseURL(readArguments(arguments.length, value, undefined, prefix)[0]);
        if (href === null) throw new TypeError("Invalid URL");
        setHref(this, href);
    }
    get origin() { return ops.internal_url_get_origin(getHref(this)); }
    get searchParams() {
        checkURL(this);
        if (!this.#searchParams) {
            this.#searchParams = new URLSearchParams(`?${ops.internal_url_get_search(this.#href)}`);
            stateOf(this.#searchParams).update = () => { this.#searchParamsChanged = true; };
        }
        return this.#searchParams;
    }
    toString() { return getHref(this); }
    toJSON() { return getHref(this); }
}

/// The accessors of the parts differ only in their ops and in the mark that stands before the part.
function definePart(name, mark = "") {
    const read = ops[`internal_url_get_${name}`], write = ops[`internal_url_set_${name}`];
    const accessors = {
        get [name]() {
            const part = read(getHref(this));
            return part && mark + part;
        },
        set [name](value) {
            const href = getHref(this);
            const [text] = readArguments(arguments.length, value, undefined, `Failed to set '${name}' on 'URL'`);
            const changed = write(href, text);
            if (changed !== href) setHref(this, changed);
        },
    };
    copyProperty(URL.prototype, accessors, name);
}
for (const name of ["protocol", "username", "password", "host", "hostname", "port", "pathname"]) definePart(name);
definePart("search", "?");
definePart("hash", "#");

defineClass(URL);
export const toURL = value => (getHref(value), value);
