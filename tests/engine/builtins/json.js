// Not in stress mode: too deep and too long for it.
// JSON.parse and JSON.stringify: expressions, and what they give or throw.
const cases = [
    // parse
    [`JSON.parse(' [1, 2] ').length`, 2],
    [`show(JSON.parse('{"b":1,"2":2,"a":3,"1":4,"b":5}'))`, '{"1":4,"2":2,"b":5,"a":3}'],
    [`show(JSON.parse('[{"a":1,"b":2},{"a":3,"b":4,"c":5},{"a":6},{"b":7,"a":8},{"a":9,"a":0,"b":1}]'))`,
        '[{"a":1,"b":2},{"a":3,"b":4,"c":5},{"a":6},{"b":7,"a":8},{"a":0,"b":1}]'],
    [`Object.getPrototypeOf(JSON.parse('{"__proto__":1}')) === Object.prototype`, true],
    [`1 / JSON.parse('-0')`, -Infinity],
    [`JSON.parse('18446744073709551615')`, 18446744073709552000],
    [`JSON.parse('"\\\\ud83d\\\\ude00\\\\ud800"') === '\u{1f600}\\ud800'`, true],
    [`JSON.parse('')`, "throws EOF while parsing at line 1 column 1"],
    [`JSON.parse('[1,]')`, "throws JSON has a comma after the last value in an array or object at line 1 column 4"],
    [`JSON.parse('[1] x')`, "throws JSON has non-whitespace trailing characters after the value at line 1 column 5"],
    [`JSON.parse('1e400')`, "throws Float number must be finite, not be Infinity or NaN at line 1 column 1"],
    [`JSON.parse(brackets)`, "throws Maximum call stack size exceeded"],
    [`show(JSON.parse('[1,2,{"a":3}]', (key, value) => key === "1" ? undefined : key === "a" ? value + 1 : value))`,
        '[1,null,{"a":4}]'],
    [`let keys = ""; JSON.parse('[[5],{"x":6}]', function (key, value) { keys += key + (this[key] === value) + " "; }); keys`,
        "0true 0true xtrue 1true true "],
    // the reviver changes what is still to come
    [`show(JSON.parse('[1,2,3,4]', function (key, value) { if (key === "0") this.length = 1; return value }))`, "[1]"],
    [`show(JSON.parse('[1,2]', function (key, value) { if (key === "0") this.push(5); return value }))`, "[1,2,5]"],
    [`show(JSON.parse('{"a":1,"b":2,"c":[0]}', function (key, value) {
          if (key === "a") delete this.b, this.c = new Proxy([5, 6], {}), this.d = 1;
          return value }))`, '{"a":1,"c":[5,6],"d":1}'],
    [`show(JSON.parse('[1,2]', function (key, value) { if (key === "0") Object.freeze(this); return 9 }))`, "9"],
    [`JSON.parse('[1,[2]]', function (key, value) {
          if (key === "0") { const { proxy, revoke } = Proxy.revocable([], {}); this[1] = proxy; revoke(); }
          return value })`, "throws Proxy target is missing"],
    // stringify
    [`JSON.stringify(undefined)`, undefined],
    [`JSON.stringify([undefined, () => 1, Symbol(), NaN, -0, 1e21, null])`, "[null,null,null,null,0,1e+21,null]"],
    [`JSON.stringify({ a: [1, { b: 2 }], c: {}, d: [] }, null, 2)`,
        '{\n  "a": [\n    1,\n    {\n      "b": 2\n    }\n  ],\n  "c": {},\n  "d": []\n}'],
    [`JSON.stringify([1], null, 20)`, "[\n          1\n]"],
    [`JSON.stringify([1], null, "123456789012")`, "[\n12345678901\n]"],
    [`JSON.stringify({ b: 1, a: 2, 1: 3 }, ["a", "a", 1])`, '{"a":2,"1":3}'],
    [`JSON.stringify('\\u2028\\ud800"\\\\\\n\\x01' + "long and plain text, then \\t")`,
        '"\u2028\\ud800\\"\\\\\\n\\u0001long and plain text, then \\t"'],
    [`JSON.stringify(10n)`, "throws Cannot serialize BigInt to JSON"],
    [`const a = {}; a.b = [a]; JSON.stringify(a)`, "throws Cyclical structure in JSON"],
    [`const a = {}; JSON.stringify([a, a])`, "[{},{}]"],
    [`let deep = []; for (let i = 0; i < 1e6; i++) deep = [deep]; JSON.stringify(deep)`,
        "throws Maximum call stack size exceeded"],
    [`JSON.stringify({ a: 1, b: 2 }, function (key, value) { return key === "b" ? this.a : value })`, '{"a":1,"b":1}'],
    [`JSON.stringify(new Proxy({ a: 1, b: [new Proxy([2], {})] }, {}))`, '{"a":1,"b":[[2]]}'],
    // what runs in between changes the object that is being written
    [`const o = { a: { toJSON(key) { delete o.b; o.c = 7; o.d = 8; return key; } }, b: 1, c: 2 }; JSON.stringify([o, o])`,
        '[{"a":"a","c":7},{"a":"a","c":7,"d":8}]'],
    [`const o = { get a() { o.b = { x: 1 }; return 1; }, b: 2, e: 3 }; JSON.stringify(o)`, '{"a":1,"b":{"x":1},"e":3}'],
    [`JSON.stringify([1, [2], 3], function (key, value) { if (key === "0") this.length = 0; return value })`, "[1,null,null]"],
    [`const o = { toJSON: () => [o] }; JSON.stringify(o)`, "throws Maximum call stack size exceeded"],
    [`Object.prototype.toJSON = () => 5; const text = JSON.stringify({ a: 1 }); delete Object.prototype.toJSON;
      text + JSON.stringify({ a: 1 })`, '5{"a":1}'],
    [`Array.prototype.toJSON = () => 5; const text = JSON.stringify({ a: [1] }); delete Array.prototype.toJSON;
      text + JSON.stringify([1])`, '{"a":5}[1]'],
    [`JSON.stringify([1, 2].map(i => ({ toJSON() { $262.gc(); return { ["k" + i]: i }; } })))`, '[{"k1":1},{"k2":2}]'],
];

const brackets = (text => { for (let i = 0; i < 21; i++) text += text; return text; })("[[[[[");
const show = value => JSON.stringify(value);

for (const [source, expected] of cases) {
    let result;
    try {
        result = eval(source);
    } catch (error) {
        result = "throws " + error.message.slice(0, expected.length - 7);
    }
    if (!Object.is(result, expected)) throw new Error(`${source}\ngives ${show(result)}`);
}
