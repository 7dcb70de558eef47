// How values look on the console. A program that only logs single texts never loads this.

import { apply, entries, isArray, keys, List, methodOf, SafeSet } from "quillmere:internal/kit";

const { internal_css_to_ansi: cssToAnsi } = import.meta.native.ops;
const reset = "\x1b[0m";

const sourceOf = methodOf("function_prototype", "toString");

const { filter, slice } = List.prototype;
/// The elements of an array as one text; holes are empty. Loops save stack, for objects that nest deeply.
function formatAll(array, format, between = ", ") {
    let text = "";
    for (let i = 0; i < array.length; i++) text += (i ? between : "") + (i in array ? format(array[i]) : "");
    return text;
}
/// The same for an object's entries.
function formatMembers(members, format) {
    let text = "";
    for (let i = 0; i < members.length; i++) text += `${i ? ", " : ""}${members[i][0]}: ${format(members[i][1])}`;
    return text;
}
const deepest = 500;  // the last level that is shown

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
    if (seen.size > deepest) return isArray(value) ? "[Array]" : "[Object]";
    seen.add(value);
    try {
        return formatObject(value, seen);
    } finally {
        seen.delete(value);
    }
}

/// A value as it looks inside a list. The REPL shows objects so.
export const formatInContainer = value => formatNested(value);
export const formatValue = value => typeof value === "string" ? value : formatInContainer(value);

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
    c: value => typeof value === "string" ? cssToAnsi(value) : "",
};

/// The text of a console call that is more than a text.
export function formatArgs(args) {
    const format = args[0];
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

/// console.table: a row for each element, or for each member of another object.
export function formatTable(data, headers) {
    if (!isArray(data)) {
        data = List.from(entries(data)).map(([Key, Value]) => ({ Key, Value }));
        headers = undefined;
    }
    if (data.length === 0) return formatValue(data);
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
