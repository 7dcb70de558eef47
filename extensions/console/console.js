// `console` and the blocking dialogues. Everything that decides how a value looks is here; the ops only write text.

import { apply, entries, isArray, keys, List, load, methodOf, SafeSet } from "quillmere:internal/kit";

const ops = __quillmere__;

const reset = "\x1b[0m", red = "\x1b[31m", yellow = "\x1b[33m", blue = "\x1b[34m", cyan = "\x1b[36m";

const indent = () => "  ".repeat(ops.get_group_indent());
const print = (color, text) => ops.internal_print(`${indent()}${color}${text}${color && reset}\n`);
const printError = (color, text) => ops.internal_print_err(`${indent()}${color}${text}${reset}\n`);

// --- Values

const sourceOf = methodOf("function_prototype", "toString");

/// What an array holds, as one text. A hole is nothing.
const { filter, join, map, slice } = List.prototype;
const formatAll = (array, format, between = ", ") => apply(join, apply(map, array, [item => format(item)]), [between]);
/// The same for an object's entries.
const formatMembers = (members, format) => formatAll(members, ([key, value]) => `${key}: ${format(value)}`);

function functionLabel(f) {
    const name = typeof f.name === "string" && f.name !== "" ? f.name : "anonymous";
    const isClass = sourceOf(f).startsWith("class");
    return isClass ? `[class ${name}]` : `[Function: ${name}]`;
}

function formatError(error, seen) {
    const { stack, cause } = error;
    const name = error.name || "Error";
    let head = typeof stack === "string" && stack !== "" ? stack : String(error);
    if (!head.startsWith(name)) head = `${name}: ${head}`;
    const isShown = ([key]) => key !== "name" && key !== "message" && key !== "stack";
    let members = formatMembers(apply(filter, entries(error), [isShown]), value => formatNested(value, seen));
    if (cause !== undefined) members += `${members && ", "}[cause]: ${formatNested(cause, seen)}`;
    return members ? `${head} { ${members} }` : head;
}

function formatObject(object, seen) {
    if (object instanceof Error) return formatError(object, seen);
    if (object instanceof Date) return Number.isNaN(object.getTime()) ? "Invalid Date" : object.toISOString();
    const nested = value => formatNested(value, seen);
    if (isArray(object)) return `[${formatAll(object, nested)}]`;
    if (object instanceof Map)
        return `Map(${object.size}) { ${formatAll([...object], ([key, value]) => `${nested(key)} => ${nested(value)}`)} }`;
    if (object instanceof Set) return `Set(${object.size}) { ${formatAll([...object], nested)} }`;
    const { constructor } = object;
    const name = constructor && constructor !== Object ? constructor.name : "";
    const prefix = typeof name === "string" && name !== "" ? `${name} ` : "";
    const members = formatMembers(entries(object), nested);
    return members ? `${prefix}{ ${members} }` : `${prefix}{}`;
}

/// `seen` holds the objects on the path from the top value.
function formatNested(value, seen = undefined) {
    switch (typeof value) {
        case "string": return `"${value}"`;
        case "bigint": return `${value}n`;
        case "function": return functionLabel(value);
        case "object": break;
        default: return String(value);
    }
    if (value === null) return "null";
    seen ??= new SafeSet();
    if (seen.has(value)) return "[Circular]";
    seen.add(value);
    try {
        return formatObject(value, seen);
    } finally {
        seen.delete(value);
    }
}

/// A value as it looks inside a list. The REPL shows objects so.
export const formatInContainer = value => formatNested(value);
const formatValue = value => typeof value === "string" ? value : formatInContainer(value);

/// %o
function formatOptimallyUseful(value) {
    if (typeof value === "function") return `\u0192 ${typeof value.name === "string" ? value.name : "anonymous"}()`;
    if (typeof value !== "object" || value === null) return String(value);
    if (isArray(value)) {
        const shown = formatAll(apply(slice, value, [0, value.length > 5 ? 3 : 5]), formatInContainer);
        return `(${value.length}) [${shown}${value.length > 5 ? ", \u2026" : ""}]`;
    }
    const members = entries(value), { length } = members;
    const shown = formatMembers(apply(slice, members, [0, length > 3 ? 2 : 3]), formatInContainer);
    return `{${shown}${length > 3 ? ", \u2026" : ""}}`;
}

/// %O
function formatGenericObject(value) {
    if (typeof value === "string") return `"${value}"`;
    if (typeof value === "function") return `[Function: ${typeof value.name === "string" ? value.name : "anonymous"}]`;
    if (typeof value !== "object" || value === null) return String(value);
    if (isArray(value)) return `[${formatAll(value, formatInContainer)}]`;
    return `{ ${formatMembers(entries(value), formatInContainer)} }`;
}

const formatNumber = (parse, value) => typeof value === "symbol" ? "NaN" : String(parse(String(value)) || 0);
const specifiers = {
    __proto__: null,
    s: String,
    d: value => formatNumber(text => parseInt(text, 10), value),
    i: value => formatNumber(text => parseInt(text, 10), value),
    f: value => formatNumber(parseFloat, value),
    o: formatOptimallyUseful,
    O: formatGenericObject,
    c: value => typeof value === "string" ? ops.internal_css_to_ansi(value) : "",
};

/// The text of a console call.
function formatArgs(args) {
    const format = args[0];
    if (args.length === 1 && typeof format === "string") return format;
    if (typeof format !== "string") return formatAll(args, formatValue, " ");
    let text = "", next = 1, styled = false, from = 0;
    for (let at; (at = format.indexOf("%", from)) !== -1 && at + 1 < format.length;) {
        text += format.slice(from, at);
        const letter = format[at + 1], convert = specifiers[letter];
        if (letter === "%") {
            text += "%";
        } else if (next < args.length && convert !== undefined) {
            const part = convert(args[next++]);
            styled ||= letter === "c" && part !== "";
            text += part;
        } else {
            text += "%";
            from = at + 1;
            continue;
        }
        from = at + 2;
    }
    text += format.slice(from);
    if (styled) text += reset;
    for (; next < args.length; next++) text += ` ${formatValue(args[next])}`;
    return text;
}

function createTable(data, headers) {
    if (!isArray(data) || data.length === 0) return formatValue(data);
    const first = data[0];
    const columns = List.from(headers ?? (typeof first === "object" && first !== null ? keys(first) : []));
    const rows = List.from([List.from(["(index)", ...columns])]);
    for (let index = 0; index < data.length; index++) {
        const row = data[index], isObject = typeof row === "object" && row !== null;
        rows.push(List.from([String(index), ...columns.map(column => isObject ? formatValue(row[column]) : "")]));
    }
    const widths = rows[0].map((_, column) => Math.max(...rows.map(row => row[column].length)));
    return rows.map(row => row.map((cell, column) => cell.padEnd(widths[column])).join(" | ")).join("\n");
}

// --- The console

/// Needed by those only who give something odd.
const webidl = () => load("quillmere:internal/webidl").webidl;
const readLabel = (label, method) =>
    typeof label === "string" ? label : webidl().converters.DOMString(label, `console.${method}`, "Argument 1");
const readNames = names =>
    webidl().createSequenceConverter(webidl().converters.DOMString)(names, "console.table", "Argument 2");
const isMissing = answer => answer.includes("does not exist");

export const console = {
    log(...args) { print("", formatArgs(args)); },
    debug(...args) { print(cyan, formatArgs(args)); },
    info(...args) { print(blue, formatArgs(args)); },
    warn(...args) { printError(yellow, formatArgs(args)); },
    error(...args) { printError(red, formatArgs(args)); },
    assert(condition, ...args) {
        if (condition) return;
        let message = "Assertion failed";
        const [first, ...rest] = args;
        if (typeof first === "string") {
            message = formatArgs([`${message}: ${first}`, ...rest]);
        } else if (args.length > 0) {
            message = formatArgs([message, ...args]);
        }
        printError(red, message);
    },
    clear() { ops.clear_console(); },
    count(label = "default") { console.info(ops.count(readLabel(label, "count"))); },
    countReset(label = "default") {
        const answer = ops.count_reset(readLabel(label, "countReset"));
        isMissing(answer) ? console.warn(answer) : console.info(answer);
    },
    group(...args) {
        const before = indent();
        const label = ops.group_start(args.length > 0 ? String(args[0]) : "");
        if (label !== "") ops.internal_print(`${before}${label}\n`);
    },
    groupCollapsed(...args) { console.group(...args); },
    groupEnd() { ops.group_end(); },
    table(data, properties) {
        const headers = properties === undefined ? undefined : readNames(properties);
        if (typeof data !== "object" || data === null) return console.log(data);
        if (isArray(data)) return console.log(createTable(data, headers));
        console.log(createTable(List.from(entries(data)).map(([Key, Value]) => ({ Key, Value }))));
    },
    dir(obj, _options) { console.log(formatValue(obj)); },
    dirxml(...args) { console.log(...args); },
    time(label = "default") {
        const warning = ops.time_start(readLabel(label, "time"));
        if (typeof warning === "string") console.warn(warning);
    },
    timeLog(label = "default", ...args) {
        const answer = ops.time_log(readLabel(label, "timeLog"), args.length > 0 ? formatArgs(args) : "");
        isMissing(answer) ? console.warn(answer) : console.info(answer);
    },
    timeEnd(label = "default") {
        const answer = ops.time_end(readLabel(label, "timeEnd"));
        isMissing(answer) ? console.warn(answer) : console.info(answer);
    },
    trace(...args) {
        const message = args.length > 0 ? formatArgs(args) : "Trace";
        ops.internal_print_err(`${cyan}${indent()}${message}\n${ops.get_stack_trace()}${reset}\n`);
    },
    profile(label) {
        console.info(`Profile '${(label === undefined ? "" : readLabel(label, "profile")) || "Profile"}' started`);
    },
    profileEnd(label) {
        console.info(`Profile '${(label === undefined ? "" : readLabel(label, "profileEnd")) || "Profile"}' finished`);
    },
    timeStamp(label) {
        console.info(`${(label === undefined ? "" : readLabel(label, "timeStamp")) || "timestamp"}: ${Date.now()}ms`);
    },
};

// --- Dialogues

function ask(question) {
    ops.internal_print(question);
    return ops.internal_read_line();
}

export function prompt(message = "Prompt", defaultValue) {
    const hasDefault = defaultValue !== undefined;
    const line = ask(`${String(message)} ${hasDefault ? `[${defaultValue}] ` : ""}`);
    if (hasDefault && (line === null || line === "")) return String(defaultValue);
    return line;
}
export function confirm(message = "Confirm") {
    const line = ask(`${String(message)} [y/N] `);
    const answer = line?.trim().toLowerCase();
    return answer === "y" || answer === "yes";
}
export function alert(message = "Alert") { ask(`${String(message)} [Enter] `); }
