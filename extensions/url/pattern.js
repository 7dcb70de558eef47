// URLPattern, after the URL Pattern Standard. The compiled pattern lies behind an id; here is its description.

import { webidl } from "quillmere:internal/webidl";

const ops = __quillmere__;
const { parse: parseJSON, stringify } = JSON;

const components = ["protocol", "username", "password", "hostname", "port", "pathname", "search", "hash"];
const initMembers = ["baseURL", "hash", "hostname", "password", "pathname", "port", "protocol", "search", "username"];

const isObject = value => (typeof value === "object" && value !== null) || typeof value === "function";

function toText(value) {
    if (typeof value === "symbol") throw new TypeError("Cannot convert a Symbol to a string");
    return String(value).toWellFormed();
}

/// JSON text of texts, booleans and plain objects of them, whatever toJSON methods prototypes have.
const toJSON = value => !isObject(value) ? stringify(value) : `{${
    Object.keys(value).filter(key => value[key] !== undefined)
        .map(key => `${stringify(key)}:${toJSON(value[key])}`).join()}}`;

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
    if (options === undefined || options === null) return false;
    if (!isObject(options)) throw new TypeError("Expected URLPatternOptions");
    return !!options.ignoreCase;
}

const collected = new FinalizationRegistry(id => ops.internal_url_pattern_release(id));

let descriptionOf;

class URLPattern {
    #description;
    static {
        descriptionOf = self => {
            if (!isObject(self) || !(#description in self)) throw new TypeError("Illegal invocation");
            return self.#description;
        };
    }

    constructor(input = undefined, baseOrOptions = undefined, options = undefined) {
        const pattern = readInput(input);
        let baseURL;
        if (arguments.length < 3 && (baseOrOptions === undefined || baseOrOptions === null || isObject(baseOrOptions))) {
            options = baseOrOptions;
        } else {
            baseURL = toText(baseOrOptions);
        }
        const ignoreCase = readIgnoreCase(options);
        this.#description = parseJSON(ops.internal_url_pattern_parse(toJSON({ input: pattern, baseURL, ignoreCase })));
        collected.register(this, this.#description.id);
    }

    test(input = undefined, baseURL = undefined) { return match(this, input, baseURL, true).answer; }

    exec(input = undefined, baseURL = undefined) {
        const { description, inputs, answer } = match(this, input, baseURL, false);
        if (answer === null) return null;
        const result = { inputs };
        for (const name of components) {
            const { input, groups } = answer[name];
            const entries = description[name].groupNameList.map(group => [group, groups[group] ?? undefined]);
            result[name] = { input, groups: Object.fromEntries(entries) };
        }
        return result;
    }

    get hasRegExpGroups() { return descriptionOf(this).hasRegexpGroups; }
}

function match(self, input, baseURL, testOnly) {
    const description = descriptionOf(self), inputs = [readInput(input)];
    if (baseURL !== undefined) inputs.push(toText(baseURL));
    const text = toJSON({ input: inputs[0], baseURL: inputs[1] });
    return { description, inputs, answer: parseJSON(ops.internal_url_pattern_exec(description.id, text, testOnly)) };
}

for (const name of components) {
    const accessor = { get [name]() { return descriptionOf(this)[name].patternString; } };
    Object.defineProperty(URLPattern.prototype, name, Object.getOwnPropertyDescriptor(accessor, name));
}

webidl.configureInterface(URLPattern);
Object.defineProperty(globalThis, "URLPattern", { value: URLPattern, writable: true, configurable: true });
