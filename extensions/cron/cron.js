// cron(): runs a function by the clock. A schedule is a cron expression, or an object that is written as one here.

const { cron: schedule } = import.meta.native.ops;
const { isArray } = Array, { isInteger } = Number;

/// Each field with the least and the most that it may be, in the order of the expression.
const fields = [["minute", 0, 59], ["hour", 0, 23], ["dayOfMonth", 1, 31], ["month", 1, 12], ["dayOfWeek", 1, 7]];

function checkInteger(field, value, least, most) {
    if (!isInteger(value)) throw new TypeError(`Cron field "${field}" must be an integer, got: ${value}`);
    if (value < least || value > most) {
        throw new RangeError(`Cron field "${field}" value ${value} is out of range [${least}, ${most}]`);
    }
    return `${value}`;
}

function checkStep(field, every) {
    if (!isInteger(every) || every < 1) {
        throw new RangeError(`Cron field "${field}" every must be a positive integer, got: ${every}`);
    }
    return every;
}

function writeList(field, list, least, most) {
    if (list.length === 0) throw new TypeError(`Cron field "${field}" exact list must not be empty`);
    let text = checkInteger(field, list[0], least, most);
    for (let i = 1; i < list.length; i++) text += `,${checkInteger(field, list[i], least, most)}`;
    return text;
}

function writeField(field, wanted, least, most) {
    if (wanted === undefined) return "*";
    if (typeof wanted === "number") return checkInteger(field, wanted, least, most);
    if (typeof wanted !== "object" || wanted === null) {
        throw new TypeError(`Cron field "${field}" must be a number or schedule object, got: ${typeof wanted}`);
    }
    const { exact, start, end, every } = wanted;
    const hasRange = start !== undefined || end !== undefined;
    if (exact !== undefined) {
        if (hasRange || every !== undefined) {
            throw new TypeError(`Cron field "${field}" must use either "exact" or "start"/"end"/"every", not both`);
        }
        if (typeof exact === "number") return checkInteger(field, exact, least, most);
        if (isArray(exact)) return writeList(field, exact, least, most);
        throw new TypeError(`Cron field "${field}" exact must be a number or number[]`);
    }
    if (!hasRange) {
        if (every === undefined) throw new TypeError(`Cron field "${field}" requires at least one of start, end, or every`);
        return `*/${checkStep(field, every)}`;
    }
    if (start === undefined || end === undefined) {
        throw new TypeError(`Cron field "${field}" range form must be {every}, {start, end}, or {start, end, every}`);
    }
    const range = `${checkInteger(field, start, least, most)}-${checkInteger(field, end, least, most)}`;
    if (start > end) throw new RangeError(`Cron field "${field}" start (${start}) must be <= end (${end})`);
    return every === undefined ? range : `${range}/${checkStep(field, every)}`;
}

function writeSchedule(wanted) {
    if (typeof wanted !== "object" || wanted === null) {
        throw new TypeError(`cron schedule must be a string or CronSchedule object, got: ${typeof wanted}`);
    }
    let text = "";
    for (let i = 0; i < fields.length; i++) {
        const field = fields[i];
        text += (i ? " " : "") + writeField(field[0], wanted[field[0]], field[1], field[2]);
    }
    return text;
}

export async function cron(name, when, handler) {
    schedule(name, typeof when === "string" ? when : writeSchedule(when), handler);
}
