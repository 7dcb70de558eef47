// Each row: an expression and what it gives.
const rows = [
    [() => (1.005).toFixed(2), "1.00"],
    [() => (2.5).toFixed(0), "3"],
    [() => (-1e-10).toFixed(2), "-0.00"],
    [() => (-0).toFixed(2), "0.00"],
    [() => (1e21).toFixed(2), "1e+21"],
    [() => (NaN).toFixed(101), "RangeError: Fraction digits count out of range"],
    [() => (Infinity).toExponential(1000), "Infinity"],
    [() => (2.5).toExponential(0), "3e+0"],
    [() => (999.5).toPrecision(3), "1.00e+3"],
    [() => (-255).toString(36), "-73"],
    [() => (0.1).toString(3).length < 40, true],
    [() => (255).toString(37), "RangeError: radix must be an integer at least 2 and no greater than 36"],
    [() => Number(2n ** 64n + 2n ** 63n + 6143n), 27670116110564331520],
    [() => Number.prototype.valueOf.call("1"), "TypeError: Not a Number"],
    [() => BigInt(1e20), 100000000000000000000n],
    [() => BigInt(1.5), "RangeError: Can't convert number to BigInt because it isn't an integer"],
    [() => BigInt.asIntN(64, 2n ** 63n), -(2n ** 63n)],
    [() => BigInt.asUintN(60, -1n), 2n ** 60n - 1n],
    [() => BigInt.asIntN(2 ** 32 - 1, -5n), -5n],
    [() => BigInt.asIntN(2 ** 32, Symbol()), "RangeError: Ridiculous bits value for BigInt.asIntN"],
    [() => BigInt.asUintN(2 ** 32, Symbol()), "RangeError: Ridiculous bits value for BigInt.asUintN"],
    // where 128 bits end
    [() => String([2n ** 127n - 1n + 1n, -(2n ** 127n) - 1n, (2n ** 64n - 1n) ** 2n, 2n ** 127n / -1n, -(2n ** 127n) % 10n]),
        "170141183460469231731687303715884105728,-170141183460469231731687303715884105729,340282366920938463426481119284349108225,-170141183460469231731687303715884105728,-8"],
    [() => (-(2n ** 70n)).toString(16), "-400000000000000000"],
    [() => Math.max(-0, 0), 0],
    [() => Math.round(0.49999999999999994), 0],
    [() => Math.atan2(-0, -0), -Math.PI],
    [() => Math.hypot(NaN, Infinity), Infinity],
    [() => Math.sumPrecise([1e20, 0.1, -1e20]), 0.1],
    [() => Math.sumPrecise([1, "2"]), "TypeError: Iterator may only contain numbers"],
];
for (const [run, expected] of rows) {
    let actual;
    try {
        actual = run();
    } catch (error) {
        actual = String(error);
    }
    if (!Object.is(actual, expected)) throw new Error(`${run}: ${String(actual)}, expected ${String(expected)}`);
}
