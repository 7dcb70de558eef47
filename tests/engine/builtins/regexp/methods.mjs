import { check, show } from "../fixtures/table.mjs";

const face = "\u{1F600}";
const match = (regexp, text) => {
  const found = regexp.exec(text);
  return found && found.index + ":" + show(found) + ":" + regexp.lastIndex;
};

// exec and lastIndex
check([
  [() => match(/(a)|(b)/, "xb"), '1:["b", undefined, "b"]:0'],
  [() => match(/./g, "é" + face), '0:["é"]:1'],
  [() => match(/a/y, "ba"), null],
  [() => { const r = /a/y; r.lastIndex = 1; return match(r, "ba"); }, '1:["a"]:2'],
  [() => { const r = /a*/g; r.lastIndex = 2; return match(r, "bb"); }, '2:[""]:2'],
  [() => { const r = /a*/g; r.lastIndex = 3; return match(r, "bb") + " " + r.lastIndex; }, "null 0"],
  [() => { const r = /[^]/g; r.lastIndex = 1; return match(r, face); }, '1:["\uDE00"]:2'],
  [() => { const r = /[^]/gu; r.lastIndex = 1; return match(r, face); }, '0:["' + face + '"]:2'],
  [() => { const r = /a/; r.lastIndex = { valueOf() { throw 1; } }; try { r.test("a"); } catch (e) { return e; } }, 1],
  [() => /(?<year>\d+)-(?<month>\d+)/.exec("on 2024-05").groups.month, "05"],
  [() => /(?:(?<n>a)|(?<n>b))c/.exec("bc").groups.n, "b"],
  [() => /a/.exec("a").groups, undefined],
  [() => /(a)\1(?<=aa)$/.test("baa"), true],
  [() => RegExp.prototype.exec.call({}), "TypeError: Expected this to be RegExp"],
  [() => RegExp.prototype.exec.call(5), "TypeError: 5 is not an object"],
  [() => { const r = /a/; r.exec = () => 5; return r.test("a"); }, "TypeError: 'exec' function result was not object or null"],
  [() => { const r = /a/; r.exec = () => ({}); return r.test("b"); }, true],
]);

// Flags, source, construction
check([
  [() => new RegExp("a", "yvmgsid").flags, "dgimsvy"],
  [() => new RegExp("a", "uv"), "SyntaxError: Invalid regular expression flags"],
  [() => new RegExp("a", "gg"), "SyntaxError: Invalid regular expression flags"],
  [() => { try { new RegExp("(a"); } catch (error) { return error.name; } }, "SyntaxError"],
  [() => String(new RegExp("")), "/(?:)/"],
  [() => new RegExp("/[/]\\/\n\\\n\u2028").source, "\\/[/]\\/\\n\\n\\u2028"],
  [() => { const r = /a/g; return RegExp(r) === r && new RegExp(r) !== r; }, true],
  [() => String(new RegExp(/a/g, "i")), "/a/i"],
  [() => { const make = () => /a/; return make() === make(); }, false],
  [() => RegExp.escape("a b-/\uD800\u00A0_"), "\\x61\\x20b\\x2d\\/\\ud800\\xa0_"],
  [() => RegExp.escape(1), "TypeError: expected string"],
  [() => RegExp.prototype.source + RegExp.prototype.flags + RegExp.prototype.global, "(?:)undefined"],
]);

// match, matchAll, search, split
check([
  [() => "a1b22".match(/\d+/g), ["1", "22"]],
  [() => "ab".match(/x/g), null],
  [() => ("a" + face).match(/(?:)/g).length + "" + ("a" + face).match(/(?:)/gu).length, "43"],
  [() => "aab".match(/a/gy), ["a", "a"]],
  [() => { const r = /b/g; r.lastIndex = 2; return "abb".search(r) + "" + r.lastIndex; }, "12"],
  [() => "a1b2c".split(/\d/), ["a", "b", "c"]],
  [() => "a1b".split(/(\d)(x)?/), ["a", "1", undefined, "b"]],
  [() => "abc".split(/(?:)/), ["a", "b", "c"]],
  [() => "aabaa".split(/a*?/), ["a", "a", "b", "a", "a"]],
  [() => "aabaa".split(/a*/), ["", "b", ""]],
  [() => "abc".split(/b/, 1), ["a"]],
  [() => "".split(/a/), [""]],
  [() => "".split(/a?/), []],
  [() => "a\nb".split(/^/m), ["a\n", "b"]],
]);

// replace
check([
  [() => "john smith".replace(/(\w+) (\w+)/, "$2, $1"), "smith, john"],
  [() => "ab".replace(/(a)/, "$10$01$0$2"), "a0a$0$2b"],
  [() => "a-b".replace(/(?<x>a)/, "[$<x>$<y>$<x]"), "[a$<x]-b"],
  [() => "abc".replace(/b/, "[$`$'$&$$]"), "a[acb$]c"],
  [() => "aaa".replace(/a/g, (found, position, text) => position + text), "0aaa1aaa2aaa"],
  [() => "xay".replace(/(?<n>a)/, (...all) => all.length + all[4].n), "x5ay"],
  [() => "abc".replace(/(?:)/g, "-"), "-a-b-c-"],
  [() => ("é" + face).replace(/\uDE00/, "!") === "é\uD83D!", true],
  [() => { const r = /a/g; r.lastIndex = 3; return "aaaa".replace(r, "b") + r.lastIndex; }, "bbbb0"],
  [() => { const r = /a/y; r.lastIndex = 1; return "aa".replace(r, "b") + r.lastIndex; }, "ab2"],
  [() => "a1".replace(/\d/, () => "$&"), "a$&"],
]);

// An own exec, on one object or on all, is called by each method.
{
  const own = /b/g;
  own.exec = function (text) {
    const found = RegExp.prototype.exec.call(this, text);
    if (found) found[0] = "bc";
    return found;
  };
  check([
    [() => "abcabc".replace(own, "[$&]"), "a[bc]a[bc]"],
    [() => "abcabc".match(own), ["bc", "bc"]],
  ]);
  const builtin = RegExp.prototype.exec;
  let calls = 0;
  RegExp.prototype.exec = function (text) {
    calls++;
    return builtin.call(this, text);
  };
  "aa".replace(/a/g, "");
  "aa".split(/a/);
  /a/.test("a");
  RegExp.prototype.exec = builtin;
  /a/.test("a");
  check([[() => calls, 6]]);
}

// Patterns that backtrack without end elsewhere
check([
  [() => /(a+)+$/.test("a".repeat(100000) + "b"), false],
  [() => "x".repeat(1000000).split(/,/).length, 1],
]);
