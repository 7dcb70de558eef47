// What cron() accepts; when jobs run is tested with the schedule. Whatever is registered here never comes.
import { cron } from "quillmere:cron";
import { check } from "../fixtures/check.js";

const never = { dayOfMonth: 31, month: 2 };
for (const [when, wanted] of [
    ["0 0 31 2 *", undefined],
    [{ ...never, minute: { start: 5, end: 10, every: 2 }, hour: { exact: [9, 17] }, dayOfWeek: { every: 100 } }, undefined],
    ["not a schedule", "TypeError: Invalid cron schedule: not a schedule"],
    [5, "TypeError: cron schedule must be a string or CronSchedule object, got: number"],
    [{ minute: 60 }, 'RangeError: Cron field "minute" value 60 is out of range [0, 59]'],
    [{ minute: 1.5 }, 'TypeError: Cron field "minute" must be an integer, got: 1.5'],
    [{ minute: "5" }, 'TypeError: Cron field "minute" must be a number or schedule object, got: string'],
    [{ hour: { every: 0 } }, 'RangeError: Cron field "hour" every must be a positive integer, got: 0'],
    [{ minute: { exact: 5, every: 2 } },
        'TypeError: Cron field "minute" must use either "exact" or "start"/"end"/"every", not both'],
    [{ minute: { exact: [] } }, 'TypeError: Cron field "minute" exact list must not be empty'],
    [{ minute: { exact: "5" } }, 'TypeError: Cron field "minute" exact must be a number or number[]'],
    [{ month: {} }, 'TypeError: Cron field "month" requires at least one of start, end, or every'],
    [{ minute: { start: 10 } },
        'TypeError: Cron field "minute" range form must be {every}, {start, end}, or {start, end, every}'],
    [{ minute: { start: 10, end: 5 } }, 'RangeError: Cron field "minute" start (10) must be <= end (5)'],
]) await check(() => cron("my job_1-a", when, () => {}), wanted, JSON.stringify(when));

for (const [name, wanted] of [
    ["", "Cron name must not be empty"],
    ["a".repeat(65), "Cron name must not exceed 64 characters"],
    ["job.1", "Cron name may only contain alphanumeric characters, whitespace, hyphens, and underscores"],
]) await check(() => cron(name, "no schedule", () => {}), `TypeError: ${wanted}`);
await check(() => cron("job", "* * * * *"), "TypeError: Cron handler must be a function");
try {
    __quillmere__.cron("job", "* * * * *");
} catch (error) {
    check(() => error.message, "cron expects 3 arguments: name, schedule, handler");
}
