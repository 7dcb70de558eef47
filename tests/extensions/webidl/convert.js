// WebIDL's conversions, with the messages of those that fail.
import { check } from "../fixtures/check.js";

const { converters: to, ...webidl } = globalThis.webidl;
function message(f) {
    try {
        f();
    } catch (error) {
        return error.message;
    }
}

const clamp = { clamp: true }, enforceRange = { enforceRange: true };
for (const [type, value, expected, options] of [
    ["long", 2147483648, -2147483648],
    ["octet", -1, 255],
    ["octet", 256, 0],
    ["octet", 1.9, 1],
    ["octet", -0.9, 0],
    ["byte", "200", -56],
    ["octet", 2.5, 2, clamp],
    ["octet", 3.5, 4, clamp],
    ["octet", 300, 255, clamp],
    ["byte", -1.5, -2, clamp],
    ["octet", -Infinity, 0, clamp],
    ["octet", NaN, 0, clamp],
    ["long long", 9007199254740991, 9007199254740991, enforceRange],
    ["unsigned long long", -1, 18446744073709551616],
    ["unrestricted float", 1e40, Infinity],
    ["float", -0, -0],
    ["DOMString", null, "null"],
    ["DOMString", null, "", { treatNullAsEmptyString: true }],
    ["ByteString", "\xff", "\xff"],
    ["USVString", "a\ud800", "a\ufffd"],
    ["boolean", "", false],
]) {
    check(() => to[type](value, "P", "Argument 1", options), expected);
}

for (const [f, expected] of [
    [() => to.octet(300, "P", "Argument 1", enforceRange), "P: Argument 1 is outside the accepted range of 0 to 255, inclusive"],
    [() => to.octet(300, "", "", { ...clamp, ...enforceRange }), "Value is outside the accepted range of 0 to 255, inclusive"],
    [() => to["long long"](2 ** 53, "", "", enforceRange), "Value is outside the accepted range of -9007199254740991 to 9007199254740991, inclusive"],
    [() => to.long(1n, "P"), "Cannot convert a BigInt value to a number"],
    [() => to.float(1e40), "Value is outside the range of a single-precision floating-point value"],
    [() => to.double(NaN), "Value is not a finite floating-point value"],
    [() => to.ByteString("\u0100"), "Value is not a valid ByteString"],
    [() => to.DOMString(Symbol(), "P"), "P: Value is a symbol, which cannot be converted to a string"],
    [() => to.BufferSource([]), "Value is not of type BufferSource (ArrayBuffer or ArrayBufferView)"],
    [() => webidl.createSequenceConverter(to.DOMString)("text"), "Value can not be converted to sequence."],
    [() => webidl.createSequenceConverter(to.DOMString)([Symbol()]), "undefined, index 0 is a symbol, which cannot be converted to a string"],
    [() => webidl.createEnumConverter("E", ["a"])("b", "P", "C"), "P: The provided value 'b' is not a valid enum value of type E"],
    [() => webidl.requiredArguments(0, 1, "P"), "P: 1 argument required, but only 0 present"],
    [() => webidl.requiredArguments(1, 2, ""), "2 arguments required, but only 1 present"],
    [() => webidl.createCallbackConverter("C")({}), "Value is not a function"],
]) {
    check(() => message(f), expected);
}

const options = webidl.createDictionaryConverter("Options", [
    { key: "b", converter: to.long },
    { key: "a", converter: to.long, defaultValue: 5 },
    { key: "list", converter: webidl.createSequenceConverter(to.any), defaultValue: [] },
]);
check(() => JSON.stringify(options({ b: "3", c: 1 })), '{"a":5,"list":[],"b":3}');
check(() => options().list === options().list, false);
check(() => message(() => options(5)), "Value can not be converted to a dictionary");
const needs = webidl.createDictionaryConverter("Needs", [{ key: "x", converter: to.any, required: true }]);
check(() => message(() => needs()), "Value can not be converted to 'Needs' because 'x' is required in 'Needs'");
check(() => JSON.stringify(webidl.createRecordConverter(to.DOMString, to.long)({ __proto__: { no: 1 }, a: "1" })), '{"a":1}');

class Interface {
    method() {}
    get accessor() { return 1; }
}
webidl.configureInterface(Interface);
const object = webidl.createBranded(Interface);
webidl.assertBranded(object, Interface.prototype);
check(() => message(() => webidl.assertBranded(new Interface(), Interface.prototype)), "Illegal invocation");
check(() => Object.keys(Interface.prototype).join(), "method,accessor");
check(() => String(object), "[object Interface]");
