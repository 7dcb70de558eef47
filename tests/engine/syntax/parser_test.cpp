#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/syntax/parse.h"

namespace quor::syntax {
namespace {

using testing::HasSubstr;

std::string first_error(std::string_view text, const ParseOptions& options = {}) {
    const auto source = parse(std::string(text), options);
    if (source->diagnostics.empty()) return "";
    const Span place = source->diagnostics.front().spans.front().span;
    EXPECT_LE(place.start, place.end) << text;
    EXPECT_LE(place.end, source->text.size()) << text;
    return source->diagnostics.front().message;
}

TEST(Parser, AcceptsSloppyCode) {
    for (const std::string_view text : {
             "",
             "#!/usr/bin/env quillmere\nlet x",
             "a\n++b\nc",
             "var a = 1\nvar b = 2; ; ;",
             "x = a / b / c; y = /[/]/.test(a) / /b/g",
             "x = a\n/b/1",
             "if (a) ; else if (b) { } else c()",
             "if (a) function f() {}",
             "do x++; while (x < 5) y = 1",
             "for (;;) break; for (var i = 0 in o); for (let in o); for (let of = 0; of;); for (let [a] of b);",
             "for (var x of a => b in c ? d : e); for (x in a, b); for (a => { b in c };;);",
             "a: b: for (;;) { for (;;) continue a; }",
             "let\nfoo = 1",
             "if (1) let\n{}",
             "var let, yield, await, async, of, get, set, static, package, interface;",
             "async\nfunction f() {}",
             "async (x, y); async(a)(b); async => async; async x => await x; async (x, ...y) => { await x }",
             "(a, b) => c; ({a, b: [c = 1], ...d}, e = {}) => ({}); () => {}; a => b => c",
             "x ? (a) : b => c; x ? y => z : (w) => v; x ? (a, b) => c : d; x ? y ? a => !(b) : a => c : d",
             "({a = 1, [b]: c, ['d']: e = 2} = f); [{a = 1, [{b} = c]: d}] = e",
             "({a, b: c.d, [e]: f = 1, ...g.h} = i); [a, , b.c, ...[d]] = e; [{a = 1}, [b = 2] = []] = c",
             "({a: 1, 'b': 2, 3: 4, 5n: 6, [c]: d, e, ...f, get g() {}, set h(i) {}, async j() {}, *k() {}, async *l() "
             "{}})",
             "({get: 1, set, async, static: 2, await: 3, get get() {}, set set(a) {}, async async() {}, if: 4})",
             "a?.b?.[c]?.(d).e; a?.5:b; delete a?.b; new a.b(c).d; new new A()(); new A; new (f())()",
             "`a${`b${c}`}d`; tag`\\unicode and ${x} \\xg`; `a\r\nb`",
             "(-1) ** 2; 2 ** -1; (a ?? b) || c; a ?? (b && c)",
             "0x1F + 0b11 + 0o17 + 017 + 089 + 1_000 + .5 + 5. + 1e-3 + 0xFFn + '\\07'",
             "class A { static; get; set; async; static static; 'x' = 1; [y]; static async *z() {}; #p; q() { return "
             "#p in this } }",
             "class A extends (B, C) { static { var x; this.y = x } constructor() { super(); super.z() } }",
             "class A { static async = 1; get\nx() {} static get\n*y() {} }",
             "function f(a, a) {} function* g() { yield; yield* a; yield\na; x = [yield, yield b] }",
             "function f() { new.target; () => new.target; { function g() {} } return\n}",
             "try { } catch { } try { } catch ({a}) { } finally { }",
             "switch (a) { case 1: case 2: b; default: { } case 3: }",
             "with (a) b; label: function f() {}",
             "a <!-- comment\n--> comment\nb",
             "var \\u0061b\\u{63} = 1, ünïcödé, $ = '\\u{1F600}\\\n', \xE2\x80\xA8 _",
             "import('a', {}); import('b')",
             "eval('x'); function f() { delete x; arguments = 1; eval = 2 }",
         }) {
        EXPECT_EQ(first_error(text), "") << text;
    }
}

struct Refused {
    std::string_view text, message;
};

TEST(Parser, RefusesWithAMessageThatHelps) {
    for (const auto& [text, message] : std::initializer_list<Refused>{
             {"f(1, 2", "Expected `)`, found the end of the text"},
             {"a = [1, 2; b", "Expected `,` or `]`, found `;`"},
             {"{ a", "Expected `}`"},
             {"let a = ;", "Expected an expression, found `;`"},
             {"a b", "Expected `;` or a new line, found `b`"},
             {"{\na = {\nb: 1\n}", "found the end of the text: the `{` in line 1 is not closed"},
             {"else a", "no `if`"},
             {"(a) -> b", "written with `=>`"},
             {"a = “b”", "straight quotes"},
             {"'use strict'; yield 1", "`yield` is only available in generators"},
             {"let if", "Expected a name or pattern, found `if`, which is a reserved word"},
             {"'abc\n'", "The string is not closed"},
             {"`abc", "The template is not closed"},
             {"/* abc", "The comment is not closed"},
             {"x = /abc\n/", "The regular expression is not closed"},
             {"x = /(/", "Invalid regular expression"},
             {"x = /a/gg", "Invalid regular expression flags"},
             {"3in a", "A name cannot follow a number"},
             {"1__0", "A separator"},
             {"0x", "The number has no digits"},
             {"'\\u{110000}'", "above 0x10FFFF"},
             {"v\\u0061r a", "keyword has no escape sequences"},
             {"`\\1`", "Octal"},
             {"f() { }", "Expected `;` or a new line"},
             {"a + b = c", "This cannot be assigned to"},
             {"a?.b = c", "This cannot be assigned to"},
             {"++a++", "This cannot be assigned to"},
             {"({a}) = 1", "This cannot be assigned to"},
             {"[a() = 1] = b", "This cannot be assigned to"},
             {"[a, ...b, c] = d", "The rest element must be the last one"},
             {"[...a,] = b", "The rest element must be the last one"},
             {"(...a, b)", "found `...`"},
             {"({a = 1})", "Expected `:` between name and value"},
             {"f({a = 1})", "Expected `:` between name and value"},
             {"[{a = 1}.b] = c", "Expected `:` between name and value"},
             {"({if})", "reserved word"},
             {"((a)) => b", "Expected a name or pattern"},
             {"(a, a) => b", "already a parameter"},
             {"(a\n) \n=> b", "Expected"},
             {"a\n=> b", "line on which the parameters end"},
             {"()", "Expected `=>`"},
             {"(a,)", "Expected `=>`"},
             {"x + a => b", "Expected `;`"},
             {"() => {} || a", "Expected `;`"},
             {"-1 ** 2", "needs parentheses"},
             {"a ?? b || c", "needs parentheses"},
             {"a || b ?? c", "needs parentheses"},
             {"let let = 1", "`let` cannot be the name"},
             {"const a", "needs an initialiser"},
             {"let [a]", "needs an initialiser"},
             {"if (a) let b", "needs a block"},
             {"while (a) function f() {}", "needs a block"},
             {"if (a) class B {}", "needs a block"},
             {"break", "only available in loops"},
             {"a: { continue a }", "needs the label of a loop"},
             {"a: { (() => { break a })() }", "no label with this name"},
             {"a: a: b", "already a label"},
             {"return", "only available in functions"},
             {"throw\na", "must begin on the line"},
             {"try { }", "Expected `catch` or `finally`"},
             {"for (let a, b of c);", "one variable or pattern only"},
             {"for (let a = 1 of b);", "cannot have an initialiser"},
             {"for (a, b of c);", "Expected `;`"},
             {"for (async of a);", "cannot begin with the name `async`"},
             {"switch (a) { default: default: }", "one `default` only"},
             {"new.target", "only allowed within functions"},
             {"super.a", "only valid within methods"},
             {"class A { constructor() { super() } }", "only valid in derived class constructors"},
             {"class A { constructor() {} constructor() {} }", "one constructor only"},
             {"class A { get constructor() {} }", "A constructor cannot be"},
             {"class A { #a; #a }", "already has a private element"},
             {"class A { #a; b() { delete this.#a } }", "cannot be deleted"},
             {"class A { a = arguments }", "`arguments` cannot be used in fields"},
             {"class A { static { await } }", "`await` is reserved in static blocks"},
             {"class A { a = 1 b = 2 }", "Expected `;` or a new line"},
             {"function f() { await a }", "`await` is only available in async functions"},
             {"async function f() { (a = await b) => c }", "cannot be used in parameters"},
             {"async (a = await) => b", "`await` cannot be used"},
             {"function* f(a = yield) {}", "`yield` cannot be used in parameters"},
             {"function f(a = 1) { 'use strict' }", "needs parameters without defaults"},
             {"function eval() { 'use strict' }", "cannot be declared or assigned in strict code"},
             {"function f(a, a) { 'use strict' }", "two parameters of the same name"},
             {"function f() { '\\07'; 'use strict' }", "Octal"},
             {"'use strict'; with (a) b", "not allowed in strict code"},
             {"'use strict'; 010", "leading 0"},
             {"'use strict'; delete a", "cannot be deleted in strict code"},
             {"'use strict'; arguments++", "in strict code"},
             {"'use strict'; let static", "reserved in strict code"},
             {"({get a(b) {}})", "A getter has no parameters"},
             {"({set a() {}})", "A setter has one parameter"},
             {"a.[0]", "a property name"},
             {"import a from 'b'", "top level of a module only"},
             {"import.meta", "only available in modules"},
             {"using a = b", "`using` is not supported"},
             {"async () => { await using a = b }", "`await using` is not supported"},
             {"class A { accessor a }", "`accessor` is not supported"},
             {"@a class B {}", "Decorators are not supported"},
             {"class A { @b c }", "Decorators are not supported"},
             {"a \x01 b", "Invalid character"},
         }) {
        EXPECT_THAT(first_error(text), HasSubstr(message)) << text;
    }
}

TEST(Parser, Modules) {
    const ParseOptions module{.goal = Goal::Module};
    for (const std::string_view text : {
             "import 'a'; import b from 'c'; import d, * as e from 'f'; import {g, h as i, 'j k' as l, default as m} "
             "from 'n'",
             "import a from 'b' with {type: 'json', 'x': 'y',}",
             "var a, b; export {a, b as 'c d', a as default}; export * from 'e'; export * as f from 'g'; export {if} "
             "from 'h'",
             "export let a = 1, {b, ...c} = d; export function e() {} export async function f() {} export class G {}",
             "export default function () {} export const a = 1",
             "export default class {}",
             "export default async () => 1",
             "await a; for await (const b of c); import.meta.url; import('a')",
         }) {
        EXPECT_EQ(first_error(text, module), "") << text;
    }
    for (const auto& [text, message] : std::initializer_list<Refused>{
             {"{ import 'a' }", "top level"},
             {"function f() { export let a }", "top level"},
             {"var await", "reserved in modules"},
             {"with (a) b", "strict"},
             {"a\n--> b", "Expected"},
             {"export {if}", "cannot be the name of a variable"},
             {"import {if} from 'a'", "Expected `as`"},
             {"import a from b", "Expected a string"},
             {"export a", "Expected a declaration"},
             {"export async\nfunction a() {}", "Expected a declaration"},
         }) {
        EXPECT_THAT(first_error(text, module), HasSubstr(message)) << text;
    }
}

TEST(Parser, EvalKnowsWhereItStands) {
    ParseOptions options{.goal = Goal::Eval};
    EXPECT_THAT(first_error("new.target", options), HasSubstr("functions"));
    options.eval = {.direct = true, .in_function = true, .in_method = true};
    EXPECT_EQ(first_error("new.target; () => super.a", options), "");
    EXPECT_THAT(first_error("super()", options), HasSubstr("derived"));
    options.eval.in_derived_constructor = options.eval.in_field = true;
    EXPECT_EQ(first_error("super()", options), "");
    EXPECT_THAT(first_error("() => arguments", options), HasSubstr("fields"));
}

TEST(Parser, FunctionPartsStandForThemselves) {
    const auto error = [](std::string_view parameters, std::string_view body, bool async = false) {
        return first_error(body, {.goal = Goal::FunctionParts, .parameters = parameters, .async = async});
    };
    EXPECT_EQ(error("a, b = 1 // comment", "return a + b // comment"), "");
    EXPECT_EQ(error("", "await 1", true), "");
    EXPECT_NE(error("a /*", "*/) {"), "");
    EXPECT_NE(error("", "}, function () {"), "");
    EXPECT_NE(error("a) { }, function (b", ""), "");
    EXPECT_NE(error("", "super()"), "");

    const auto source = parse("return a", {.goal = Goal::FunctionParts, .parameters = "a", .generator = true});
    const Span span = source->functions.back()->span;
    EXPECT_EQ(source->text.substr(span.start, span.end - span.start), "function* anonymous(a\n) {\nreturn a\n}");
}

TEST(Parser, NestingEndsInAnError) {
    const auto repeat = [](std::string_view text, std::size_t count) {
        std::string result;
        while (count--) result += text;
        return result;
    };
    for (const std::string_view opening : {"[",        "(",
                                           "{",        "a(",
                                           "!",        "-",
                                           "a=>",      "a?",
                                           "`${",      "function f(){",
                                           "if(a)",    "new ",
                                           "(class{[", "({a:",
                                           "a**",      "async(",
                                           "()=>{",    "a=",
                                           "a?b:",     "typeof ",
                                           "[...",     "(class extends "}) {
        const auto source = parse(repeat(opening, 1'000'000), {});
        ASSERT_EQ(source->diagnostics.size(), 1u) << opening;
        EXPECT_EQ(source->diagnostics[0].message, "Maximum call stack size exceeded") << opening;
        EXPECT_TRUE(source->diagnostics[0].stack_exhausted) << opening;
    }
    EXPECT_EQ(first_error("let " + repeat("[", 1'000'000)), "Maximum call stack size exceeded");
    // Chains of equal operators are no nesting.
    EXPECT_EQ(first_error("a" + repeat(" + a", 50'000)), "");
    EXPECT_EQ(first_error("a" + repeat(".a()", 50'000)), "");
}

TEST(Parser, TellsWhatFunctionsUse) {
    const auto source =
        parse("function f(a, [b], c = 1, ...d) { () => { arguments; eval(a) }; function g() { return this } }", {});
    ASSERT_TRUE(source->diagnostics.empty());
    const Function& f = *source->functions[2];
    EXPECT_TRUE(f.uses_arguments && f.has_direct_eval);
    EXPECT_FALSE(f.uses_this || f.simple_parameters);
    EXPECT_EQ(f.length, 2);
    EXPECT_TRUE(source->functions.back()->uses_this);
}

TEST(Parser, ReadsWordsOfEveryLengthAnywhere) {
    // The lexer takes many characters at once where the text has so many.
    for (std::size_t length = 1; length <= 36; ++length) {
        for (const std::size_t behind : {0, 1, 14, 15, 16, 17, 40}) {
            const std::string word = ("$aZ_09zA" + std::string(28, 'b')).substr(0, length);
            const auto source = parse("/*" + std::string(behind, '*') + "*/\n" + std::string(behind, ' ') + word +
                                          "//" + std::string(behind, ' '),
                                      {});
            ASSERT_TRUE(source->diagnostics.empty()) << word;
            const Expression* found = source->program->body[0]->as<ExpressionStatement>().expression;
            EXPECT_EQ(source->names.text(found->as<Identifier>().name), word);
        }
    }
    std::string many;
    for (int i = 0; i < 3000; ++i) many += "let a" + std::to_string(i) + ", b" + std::to_string(i) + ";";
    EXPECT_EQ(first_error(many), "");  // names that were taken for others would clash
    EXPECT_NE(first_error(many + "let a1234"), "");
}

TEST(Parser, ReadsTexts) {
    const auto value = [](std::string_view text) {
        const auto source = parse(std::string(text), {});
        EXPECT_TRUE(source->diagnostics.empty()) << text;
        return std::string(source->names.text(
            source->program->body[0]->as<ExpressionStatement>().expression->as<StringLiteral>().text));
    };
    EXPECT_EQ(value("'\\x41\\u0042\\u{43}\\103\\0\\\r\n\\q'"), std::string("ABCC\0q", 6));
    EXPECT_EQ(value("'\\uD83D\\uDE00'"), "\xF0\x9F\x98\x80");
    EXPECT_EQ(value("'\\uD83D'"), "\xED\xA0\xBD");
}

TEST(Parser, ReadsNumbers) {
    const auto value = [](std::string_view text) {
        const auto source = parse(std::string(text), {});
        EXPECT_TRUE(source->diagnostics.empty()) << text;
        return source->program->body[0]->as<ExpressionStatement>().expression->as<NumberLiteral>().value;
    };
    EXPECT_EQ(value("0.1e1_0"), 1e9);
    EXPECT_EQ(value("1e999"), HUGE_VAL);
    EXPECT_EQ(value("1e-999"), 0);
    EXPECT_EQ(value("9007199254740993"), 9007199254740992);
    EXPECT_EQ(value("0x20000000000001"), 9007199254740992);  // a tie: to even
    EXPECT_EQ(value("0x200000000000010000000000000000000001"), 0x1.00000000000010p141 * 1);
    EXPECT_EQ(value("0777"), 511);
    EXPECT_EQ(value("0789"), 789);
}

}
}
