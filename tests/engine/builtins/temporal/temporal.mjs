import { check } from "../fixtures/table.mjs";

const { Instant, PlainTime, Duration } = Temporal;
const at = (text) => Instant.from(text);
const epoch = new Instant(0n), half = new Instant(1_500_000_000n);
const read = []; // the names of the options that were read
const watched = (options) => new Proxy(options, { get: (target, key) => (read.push(key), target[key]) });
const reading = (run) => (read.splice(0), run(), read.join());

check([
    [() => Object.getOwnPropertyNames(Temporal), "Instant,PlainTime,Duration"],
    [() => [Instant.length, PlainTime.length, Duration.length, Instant.name], "1,0,0,Instant"],
    [() => [Temporal, epoch, new Duration()].map((it) => Object.prototype.toString.call(it)),
        "[object Temporal],[object Temporal.Instant],[object Temporal.Duration]"],
    [() => new (class Mine extends Duration {})().constructor.name, "Mine"],

    [() => at("1970-01-01T01:00:00.000000001+01:00").epochNanoseconds, "1"],
    [() => [new Instant(-1n).epochMilliseconds, new Instant(999999n).epochMilliseconds], "-1,0"],
    [() => new Instant(8640000000000000000000n).epochMilliseconds, "8640000000000000"],
    [() => new Instant(-8640000000000000000000n).epochNanoseconds, "-8640000000000000000000"],
    [() => new Instant(8640000000000000000001n),
        "RangeError: Instant nanoseconds are not within a valid epoch range."],
    [() => new Instant(-(2n ** 200n)), "RangeError: Instant nanoseconds are not within a valid epoch range."],
    [() => new Instant(0), "TypeError: Cannot convert Number to BigInt"],
    [() => Instant(0n), "TypeError: calling a builtin Temporal.Instant constructor without new is forbidden"],
    [() => Instant.fromEpochMilliseconds(-1.5),
        "RangeError: Can't convert number to BigInt because it isn't an integer"],
    [() => Instant.fromEpochMilliseconds(8.64e15 + 1),
        "RangeError: Instant nanoseconds are not within a valid epoch range."],
    [() => Instant.from(42), "TypeError: Item is not a String"],
    [() => Instant.from({ toString: () => "1970-01-01T00:00:60Z" }).epochMilliseconds, "59000"],
    [() => [Instant.compare(epoch, half), Instant.compare("1970-01-01T00:00:02Z", half), half.equals(half)],
        "-1,1,true"],

    [() => [epoch.toString(), epoch.toJSON(), epoch.toString({ timeZone: null })],
        "1970-01-01T00:00:00Z,1970-01-01T00:00:00+00:00,1970-01-01T00:00:00+00:00"],
    [() => half.toString({ fractionalSecondDigits: 0, roundingMode: "ceil" }), "1970-01-01T00:00:02Z"],
    [() => half.toString({ fractionalSecondDigits: "3" }),
        'RangeError: fractionalSecondDigits must be a finite number or "auto"'],
    [() => half.toString({ smallestUnit: "hour" }), "RangeError: smallestUnit is hour"],
    [() => half.toString(null), "TypeError: options provided to GetOptionsObject is not an object"],
    [() => half.round("second"), "1970-01-01T00:00:02Z"],
    [() => half.round(), "TypeError: roundTo cannot be undefined"],
    [() => half.round({ smallestUnit: "hour", roundingIncrement: 25 }),
        "RangeError: roundingIncrement exceeds maximum"],
    [() => half.round({ smallestUnit: "hour", roundingIncrement: NaN }),
        "RangeError: Number cannot be NaN, positive infinity, or negative infinity"],
    [() => half < epoch,
        "TypeError: `valueOf` not supported by Temporal built-ins. See 'compare', 'equals', or `toString`"],
    [() => half.toZonedDateTimeISO("UTC"), "TypeError: Temporal.ZonedDateTime is not supported"],
    [() => reading(() => half.toString(watched({}))), "fractionalSecondDigits,roundingMode,smallestUnit,timeZone"],
    [() => reading(() => half.since(epoch, watched({}))), "largestUnit,roundingIncrement,roundingMode,smallestUnit"],

    [() => epoch.add({ hours: 1, minutes: 1 }), "1970-01-01T01:01:00Z"],
    [() => epoch.subtract("PT0.5S"), "1969-12-31T23:59:59.5Z"],
    [() => epoch.add(new Duration(0, 0, 0, 1)), "RangeError: Largest unit cannot be a date unit"],
    [() => epoch.add({ hour: 1 }), "TypeError: Duration must have at least one unit"],
    [() => epoch.add({ hours: 1.5 }), "RangeError: Number must be integral"],
    [() => epoch.add(1), "TypeError: item is not a string"],
    [() => new Duration(1, -1), "RangeError: Duration was not valid."],
    [() => new Duration(2 ** 32), "RangeError: Duration was not valid."],
    [() => reading(() => epoch.add(watched({ hours: 1 }))),
        "days,hours,microseconds,milliseconds,minutes,months,nanoseconds,seconds,weeks,years"],
    [() => { // no nanosecond is lost over the whole range
        const last = new Instant(8639999999999999999999n);
        const way = epoch.until(last, { largestUnit: "nanoseconds" });
        return [epoch.add(way).equals(last), last.add(epoch.since(last)).equals(epoch)];
    }, "true,true"],
    [() => epoch.add(half.since(epoch, { smallestUnit: "second", roundingMode: "ceil" })), "1970-01-01T00:00:02Z"],

    [() => new PlainTime(23, 59, 59, 999, 999, 999), "23:59:59.999999999"],
    [() => { const { hour, minute, second, millisecond, microsecond, nanosecond } = new PlainTime(1.9, 2, 3, 4, 5, 6);
        return [hour, minute, second, millisecond, microsecond, nanosecond]; }, "1,2,3,4,5,6"],
    [() => new PlainTime(24), "RangeError: IsoTime is not valid"],
    [() => new PlainTime(Infinity), "RangeError: Number cannot be NaN, positive infinity, or negative infinity"],
    [() => new PlainTime().add({ hours: 25, days: 3 }), "01:00:00"],
    [() => new PlainTime().subtract({ nanoseconds: 1 }), "23:59:59.999999999"],
    [() => new PlainTime(23, 30).round("hour"), "00:00:00"],
    [() => new PlainTime(1).round({ smallestUnit: "minute", roundingIncrement: 60 }),
        "RangeError: roundingIncrement exceeds maximum"],
    [() => new PlainTime(12, 30, 7).toString({ smallestUnit: "minute" }), "12:30"],
    [() => JSON.stringify(new PlainTime(12, 30, 0, 500)), '"12:30:00.5"'],
    [() => PlainTime.prototype.add.call(epoch), "TypeError: Object is not a Temporal PlainTime"],
].map(([run, expected]) => [() => String(run()), expected]));
