import { check } from "../fixtures/table.mjs";

const face = "\u{1F600}"; // D83D DE00

// Characters and parts
check([
  [() => "abc".at(-1), "c"],
  [() => "abc".at(3), undefined],
  [() => "abc".at(-Infinity), undefined],
  [() => face.at(0) === "\uD83D" && face.at(1) === "\uDE00", true],
  [() => face.charCodeAt(1), 56832],
  [() => face.codePointAt(0), 128512],
  [() => face.codePointAt(1), 56832],
  [() => "abc".charAt(3), ""],
  [() => "abc".charCodeAt(-1), NaN],
  [() => "abc".slice(-2), "bc"],
  [() => "abc".slice(2, 1), ""],
  [() => "abc".substring(2, 0), "ab"],
  [() => "abc".substring(NaN, 2), "ab"],
  [() => "héllo".substr(1, 2), "él"],
  [() => "abc".substr(-2, 1), "b"],
  [() => ("a" + face + "b").slice(0, 2) === "a\uD83D", true],
  [() => ("a" + face + "b").slice(2) === "\uDE00b", true],
  [() => face.slice(0, 1) + face.slice(1) === face, true],
  [() => "\uD800x".slice(0, 1) === "\uD800", true],
  [() => String.prototype.at.call(null), "TypeError: Argument cannot be converted into an object"],
]);

// Searching
check([
  [() => "abcabc".indexOf("c", -5), 2],
  [() => "abcabc".indexOf("", 10), 6],
  [() => "é!".indexOf("!"), 1],
  [() => (face + "a").indexOf("a", 1), 2],
  [() => "abcabc".lastIndexOf("a", 2), 0],
  [() => "abcabc".lastIndexOf("a", NaN), 3],
  [() => "abcabc".lastIndexOf("", 2), 2],
  [() => "aé".lastIndexOf("xy", 0), -1],
  [() => "\uD800".indexOf("\uD801"), -1],
  [() => face.includes("\uDE00"), false],
  [() => "abc".includes("", 100), true],
  [() => "abc".includes(/b/), "TypeError: searchString is RegExp"],
  [() => "a/b/".indexOf(/b/), 1],
  [() => "abc".startsWith("bc", 1), true],
  [() => "abc".endsWith("ab", 2), true],
  [() => "abc".endsWith("a", -1), false],
]);

// Building
check([
  [() => "abc".concat(1, null, undefined, true), "abc1nullundefinedtrue"],
  [() => "ab".repeat(2.9), "abab"],
  [() => "".repeat(2 ** 40), ""],
  [() => "ab".repeat(Infinity), "RangeError: count must be less than infinity"],
  [() => "ab".repeat(-1), "RangeError: count must not be negative"],
  [() => "ab".repeat(2 ** 40).length, "RangeError: memory allocation failed because the memory allocator returned an error"],
  [() => "\uDE00\uD83D".repeat(2) === "\uDE00" + face + "\uD83D", true],
  [() => { const long = (face + "b").repeat(200); let text = ""; for (let i = 0; i < 600; ++i) text += long[i]; return text === long && text.length; }, 600],
  [() => "abc".padStart(6, "12"), "121abc"],
  [() => "abc".padEnd(10, ""), "abc"],
  [() => "ab".padEnd(5, face) === "ab" + face + "\uD83D", true],
  [() => "\uFEFF\u00A0 a \u3000\n".trim(), "a"],
  [() => "\u0085a".trim().length, 2],
  [() => " \uD800 ".trim() === "\uD800", true],
  [() => "  a  ".trimStart() + "|" + "  a  ".trimEnd(), "a  |  a"],
  [() => "x".anchor('a"b'), '<a name="a&quot;b">x</a>'],
  [() => "<".big(), "<big><</big>"],
  [() => "x".fontsize(7), '<font size="7">x</font>'],
]);

// Unicode
check([
  [() => "ΑΣ ΑΣΑ".toLowerCase(), "ας ασα"],
  [() => "straße I".toUpperCase(), "STRASSE I"],
  [() => "I".toLocaleLowerCase("tr"), "i"],
  [() => "é\uD800".toUpperCase() === "É\uD800", true],
  [() => "\uFFFF".localeCompare(face), -1],
  [() => "\uFFFF" > face && "\uD83D\uFFFF" > face, true],
  [() => "a".localeCompare("ab"), -1],
  [() => "e\u0301".normalize(), "é"],
  [() => "é".normalize("NFD").length, 2],
  [() => "ﬁ".normalize("NFKC"), "fi"],
  [() => "\uD800e\u0301".normalize() === "\uD800é", true],
  [() => "a".normalize("nfc"), "RangeError: The normalization form should be one of NFC, NFD, NFKC, NFKD."],
  [() => "a\uD800".isWellFormed() + " " + face.isWellFormed(), "false true"],
  [() => "a\uD800b".toWellFormed(), "a\uFFFDb"],
]);

// The constructor
check([
  [() => String(Symbol("x\uD800")) + String(Symbol()) === "Symbol(x\uD800)Symbol()", true],
  [() => new String(Symbol()), "TypeError: Cannot turn Symbol into string"],
  [() => String.fromCharCode(0xD83D, 0xDE00, 65.9, -1) === face + "A\uFFFF", true],
  [() => String.fromCharCode(0xD83D, 0x41).length, 2],
  [() => String.fromCodePoint("65", 0xD83D, 0xDE00), "A" + face],
  [() => String.fromCodePoint(0x110000), "RangeError: 1114112 is not a valid code point"],
  [() => String.fromCodePoint(65, 0x110000), "RangeError: 0x110000 is not a valid code point"],
  [() => String.fromCodePoint(1.5), "RangeError: 1.5 is not a valid code point"],
  [() => String.fromCodePoint(1e23), "RangeError: 100000000000000000000000 is not a valid code point"],
  [() => String.fromCodePoint(-1.25e-7), "RangeError: -0.000000125 is not a valid code point"],
  [() => String.fromCodePoint(-Infinity), "RangeError: -inf is not a valid code point"],
  [() => String.raw({ raw: ["a", "b"] }, 1, 2, 3), "a1b"],
  [() => String.raw({ raw: "\uD83D\uDE00x" }, "", ""), face + "x"],
  [() => String.prototype.toString.call(new String("x")), "x"],
  [() => String.prototype.valueOf.call({}), "TypeError: Not a string value"],
]);

// Texts as patterns
check([
  [() => "aXbX".replace("X", "$&$&"), "aXXbX"],
  [() => "abc".replace("b", "[$`|$'|$$|$1|$<a>]"), "a[a|c|$|$1|$<a>]c"],
  [() => "abc".replace("", "-"), "-abc"],
  [() => "éab".replace("a", (found, position) => position), "é1b"],
  [() => "aXbX".replaceAll("X", (found, position) => position), "a1b3"],
  [() => "éb".replaceAll("", "-"), "-é-b-"],
  [() => "aaa".replaceAll("aa", "b"), "ba"],
  [() => "x".replaceAll(/x/, ""), "TypeError: replaceAll must be called with a global RegExp"],
  [() => ",a,b".split(","), ["", "a", "b"]],
  [() => "a,b,c".split(",", 2), ["a", "b"]],
  [() => "ab".split(",", -1), ["ab"]],
  [() => "ab".split(","  , 0), []],
  [() => ("a" + face).split(""), ["a", face]],
  [() => "abc".split("", 2), ["a", "b"]],
  [() => "".split(","), [""]],
  [() => "".split(""), []],
  [() => "a1b2".match("\\d"), ["1"]],
  [() => "abc".search("c"), 2],
]);

// The order of conversions
{
  let log = "";
  const part = (name, value) => ({ toString: () => ((log += name), value), valueOf: () => ((log += name), value) });
  String.prototype.slice.call(part("a", "abc"), part("b", 1), part("c", 2));
  "x".padEnd(part("d", 0), part("e", "never"));
  part("f", "f").toString().concat(part("g", ""), part("h", ""));
  check([[() => log, "abcdfgh"]]);
}

// Indexes into a long text that isn't ASCII, from all sides
{
  const text = ("aé中" + face).repeat(2000) + "b";
  const units = Array.from(text, (point) => (point === face ? [0xd83d, 0xde00] : [point.charCodeAt(0)])).flat();
  let wrong = 0;
  for (let step = 0, i = 0; step < 3000; step++, i = (i + 7919) % units.length) {
    if (text.charCodeAt(i) !== units[i]) wrong++;
    if (text.indexOf("中", i) !== units.indexOf(0x4e2d, i)) wrong++;
  }
  check([[() => wrong, 0], [() => text.indexOf("b"), units.length - 1], [() => text.lastIndexOf("é"), units.length - 5]]);
}
