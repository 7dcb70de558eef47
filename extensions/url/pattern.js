// URLPattern, after the URL Pattern Standard. The native side keeps the compiled pattern under an id; here is its
// description.

import {
    copyProperty, defineClass, dictionary, fromEntries, isObject, keys, List, NativeParts, parseJSON, receiver, toJSON, toText,
} from "quillmere:internal/kit";

const { ops } = import.meta.native;

const components = ["protocol", "username", "password", "hostname", "port", "pathname", "search", "hash"];
const initMembers = ["baseURL", "hash", "hostname", "password", "pathname", "port", "protocol", "search", "username"];

/// The JSON text of strings, booleans and plain objects of them. It calls no toJSON methods of prototypes.
const describe = value => !isObject(value) ? toJSON(value) : `{${
    List.from(keys(value)).filter(key => value[key] !== undefined)
        .map(key => `${toJSON(key)}:${describe(value[key])}`).join()}}`;

/// A whole URL or pattern as a text, or a dictionary of its components.
function readInput(input) {
    if (input !== undefined && input !== null && !isObject(input)) return toText(input);
    const init = {};
    for (const name of input ? initMembers : []) {
        const value = input[name];
        if (value !== undefined) init[name] = toText(value);
    }
    return init;
}

function readIgnoreCase(options) {
    return !!dictionary(options, "Expected URLPatternOptions").ignoreCase;
}

const collected = new NativeParts(id => ops.internal_url_pattern_release(id));

let descriptionOf;

export class URLPattern {
    #description;
    static { descriptionOf = receiver(self => #description in self && self.#description); }

    constructor(input = undefined, baseOrOptions = undefined, options = undefined) {
        const pattern = readInput(input);
        let baseURL;
        if (arguments.length < 3 && (baseOrOptions === undefined || baseOrOptions === null || isObject(baseOrOptions))) {
            options = baseOrOptions;
        } else {
            baseURL = toText(baseOrOptions);
        }
        const ignoreCase = readIgnoreCase(options);
        this.#description = parseJSON(ops.internal_url_pattern_parse(describe({ input: pattern, baseURL, ignoreCase })));
        collected.register(this, this.#description.id);
    }

    test(input = undefined, baseURL = undefined) { return match(this, input, baseURL, true).answer; }

    exec(input = undefined, baseURL = undefined) {
        const { description, inputs, answer } = match(this, input, baseURL, false);
        if (answer === null) return null;
        const result = { inputs };
        for (const name of components) {
            const { input, groups } = answer[name];
            const entries = List.from(description[name].groupNameList).map(group => [group, groups[group] ?? undefined]);
            result[name] = { input, groups: fromEntries(entries) };
        }
        return result;
    }

    get hasRegExpGroups() { return descriptionOf(this).hasRegexpGroups; }
}

function match(self, input, baseURL, testOnly) {
    const description = descriptionOf(self), inputs = [readInput(input)];
    if (baseURL !== undefined) inputs[1] = toText(baseURL);
    const text = describe({ input: inputs[0], baseURL: inputs[1] });
    return { description, inputs, answer: parseJSON(ops.internal_url_pattern_exec(description.id, text, testOnly)) };
}

for (const name of components) {
    const accessor = { get [name]() { return descriptionOf(this)[name].patternString; } };
    copyProperty(URLPattern.prototype, accessor, name);
}

defineClass(URLPattern);
