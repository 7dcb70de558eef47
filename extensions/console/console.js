// `console` and the blocking dialogues. The ops only write text. Other values are formatted by format.js, which is loaded
// when the first one comes: a program that only prints texts starts faster.

const { ops } = import.meta.native;
const load = specifier => import.meta.native.load(specifier);

const reset = "\x1b[0m", red = "\x1b[31m", yellow = "\x1b[33m", blue = "\x1b[34m", cyan = "\x1b[36m";

const indent = () => "  ".repeat(ops.get_group_indent());
const print = (color, text) => ops.internal_print(`${indent()}${color}${text}${color && reset}\n`);
const printError = (color, text) => ops.internal_print_err(`${indent()}${color}${text}${reset}\n`);

let format;
const formats = () => format ??= load("quillmere:internal/console/format");
/// The text of a console call.
const formatArgs = args => args.length === 1 && typeof args[0] === "string" ? args[0] : formats().formatArgs(args);

// --- The console

/// Loaded only for labels and names that have to be converted.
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
        console.log(typeof data === "object" && data !== null ? formats().formatTable(data, headers) : data);
    },
    dir(obj, _options) { console.log(formats().formatValue(obj)); },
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
