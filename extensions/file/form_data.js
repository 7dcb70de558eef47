// FormData, after the XMLHttpRequest Standard: names and values in the order in which they were appended.

import { File, isBlob } from "quillmere:internal/file/blob";
import { apply, define, defineClass, List, receiver, requireArguments, SafeSet, toText } from "quillmere:internal/kit";
import { setPair } from "quillmere:internal/pairs";

/// A blob becomes a file, and a file gets the name that is given with it.
const toEntryValue = (value, fileName) => {
    if (!isBlob(value)) return toText(value);
    const isFile = value instanceof File;
    if (isFile && fileName === undefined) return value;
    return new File([value], fileName ?? "blob", {
        __proto__: null, type: value.type, lastModified: isFile ? value.lastModified : undefined,
    });
};

let entriesOf;
const readName = (given, name, method) => {
    requireArguments(given, 1, `Failed to execute '${method}' on 'FormData'`);
    return toText(name);
};

/// Walks over the entries as they are at each step.
function* walk(form) {
    for (let i = 0; i < entriesOf(form).length; i++) yield entriesOf(form)[i];
}

export class FormData {
    #entries = new List();
    static { entriesOf = receiver(self => #entries in self && self.#entries); }

    constructor(form = undefined) {
        if (form !== undefined) {
            throw new TypeError(
                "FormData constructor: form parameter is not supported in non-DOM environments");
        }
    }

    append(name, value, fileName = undefined) {
        const entries = entriesOf(this);
        requireArguments(arguments.length, 2, "Failed to execute 'append' on 'FormData'");
        entries.push([toText(name), toEntryValue(value, fileName)]);
    }
    set(name, value, fileName = undefined) {
        requireArguments(arguments.length, 2, "Failed to execute 'set' on 'FormData'");
        const key = toText(name), entryValue = toEntryValue(value, fileName);
        setPair(entriesOf(this), key, entryValue);
    }
    delete(name) {
        const entries = entriesOf(this), key = readName(arguments.length, name, "delete");
        this.#entries = entries.filter(entry => entry[0] !== key);
    }

    get(name) {
        const entries = entriesOf(this), key = readName(arguments.length, name, "get");
        return entries.find(entry => entry[0] === key)?.[1] ?? null;
    }
    getAll(name) {
        const entries = entriesOf(this), key = readName(arguments.length, name, "getAll");
        return [...entries.filter(entry => entry[0] === key).map(entry => entry[1])];
    }
    has(name) {
        const entries = entriesOf(this), key = readName(arguments.length, name, "has");
        return entries.some(entry => entry[0] === key);
    }

    /// Each name once.
    *keys() {
        const seen = new SafeSet();
        for (const [name] of walk(this)) {
            if (!seen.has(name)) yield name;
            seen.add(name);
        }
    }
    *values() { for (const [, value] of walk(this)) yield value; }
    *entries() { for (const [name, value] of walk(this)) yield [name, value]; }
    forEach(callback, thisArg = undefined) {
        if (typeof callback !== "function") throw new TypeError("The callback is no function");
        for (const [name, value] of walk(this)) apply(callback, thisArg, [value, name, this]);
    }
}
defineClass(FormData);
define(FormData.prototype, Symbol.iterator, FormData.prototype.entries);

/// For other embedded sources: as they are now, whatever scripts do to them.
export const { append, entries } = FormData.prototype;
