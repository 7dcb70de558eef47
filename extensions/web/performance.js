// The Performance API: the clock, marks and measures.

import { List, SafeMap, SafeSet } from "quillmere:internal/kit";

const { internal_performance_now, internal_performance_time_origin } = import.meta.native.ops;

const restricted = new SafeSet([
    "navigationStart", "unloadEventStart", "unloadEventEnd", "redirectStart", "redirectEnd", "fetchStart",
    "domainLookupStart", "domainLookupEnd", "connectStart", "connectEnd", "secureConnectionStart", "requestStart",
    "responseStart", "responseEnd", "domLoading", "domInteractive", "domContentLoadedEventStart",
    "domContentLoadedEventEnd", "domComplete", "loadEventStart", "loadEventEnd",
]);

let entries = new List();
const newestMarks = new SafeMap(); // by name

const checkName = (kind, name) => {
    if (typeof name !== "string") throw new TypeError(`${kind} name must be a string`);
    if (name === "") throw new TypeError(`${kind} name cannot be empty`);
};
const add = (name, entryType, startTime, duration, detail) => {
    const entry = { name, entryType, startTime, duration, detail };
    entries.push(entry);
    return entry;
};
/// The time that a number or the name of a mark stands for.
const resolve = time => {
    if (typeof time === "number") return time;
    if (typeof time !== "string") throw new TypeError("Time value must be a number or mark name");
    const mark = newestMarks.get(time);
    if (!mark) throw new Error(`Mark "${time}" does not exist`);
    return mark.startTime;
};
const clear = (entryType, name) => {
    if (name !== undefined && typeof name !== "string") {
        throw new TypeError(`${entryType === "mark" ? "Mark" : "Measure"} name must be a string`);
    }
    entries = entries.filter(entry => entry.entryType !== entryType || (name !== undefined && entry.name !== name));
};

class QuillmerePerformance {
    now() { return internal_performance_now(); }
    get timeOrigin() { return internal_performance_time_origin(); }

    mark(name, options) {
        checkName("Mark", name);
        if (restricted.has(name)) throw new Error(`Cannot create mark with restricted name: ${name}`);
        const mark = add(name, "mark", options?.startTime ?? this.now(), 0, options?.detail);
        newestMarks.set(name, mark);
        return mark;
    }

    measure(name, startOrOptions, endMark) {
        checkName("Measure", name);
        if (startOrOptions === null || typeof startOrOptions !== "object") {
            const start = startOrOptions ? resolve(startOrOptions) : 0;
            return add(name, "measure", start, (endMark ? resolve(endMark) : this.now()) - start, undefined);
        }
        const { start, end, duration, detail } = startOrOptions;
        if (duration !== undefined && start !== undefined && end !== undefined) {
            throw new TypeError("Cannot specify duration with both start and end");
        }
        let from, to;
        if (duration === undefined) {
            from = start === undefined ? 0 : resolve(start);
            to = end === undefined ? this.now() : resolve(end);
        } else if (start !== undefined) {
            from = resolve(start);
            to = from + duration;
        } else {
            to = end === undefined ? this.now() : resolve(end);
            from = to - duration;
        }
        return add(name, "measure", from, to - from, detail);
    }

    clearMarks(name) {
        clear("mark", name);
        if (name === undefined) newestMarks.clear();
        else newestMarks.delete(name);
    }
    clearMeasures(name) { clear("measure", name); }

    getEntries() { return [...entries]; }
    getEntriesByType(type) {
        if (typeof type !== "string") throw new TypeError("Entry type must be a string");
        return [...entries.filter(entry => entry.entryType === type)];
    }
    getEntriesByName(name, type) {
        if (typeof name !== "string") throw new TypeError("Entry name must be a string");
        return [...entries.filter(entry => entry.name === name && (type === undefined || entry.entryType === type))];
    }
    toJSON() { return { timeOrigin: this.timeOrigin }; }
}

export const performance = new QuillmerePerformance();
