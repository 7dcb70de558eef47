import { check } from "../fixtures/table.mjs";

check([
    [() => new Date(0).toISOString(), "1970-01-01T00:00:00.000Z"],
    [() => new Date(2026, 11, 31, 14, 30).getTime(), Date.UTC(2026, 11, 31, 14, 30)],
    [() => new Date("2024-02-29").getDay(), 4],
    [() => Date.parse("Thu, 01 Jan 1970 00:00:01 GMT"), 1000],
    [() => new Date(NaN).getMonth(), NaN],
    [() => String(new Date(NaN)), "Invalid Date"],
    [() => JSON.stringify({ a: new Date(NaN), b: new Date(1) }), '{"a":null,"b":"1970-01-01T00:00:00.001Z"}'],
    [() => new Date(0).setMonth(1, 31), Date.UTC(1970, 2, 3)],
    [() => new Date(NaN).setFullYear(2000), Date.UTC(2000, 0, 1)],
    [() => new Date(0).setHours(), NaN],
    [() => `${new Date(0)}`, "Thu Jan 01 1970 00:00:00 GMT+0000"],
    [() => new Date(5) - new Date(3), 2],
    [() => Date.UTC(99, 0), 915148800000],
    [() => Date.prototype.getTime.call({}), "TypeError: this is not a Date object."],
    [() => new Date(NaN).toISOString(), "RangeError: Invalid Date"],
]);
