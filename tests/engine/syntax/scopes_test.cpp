#include <gtest/gtest.h>

#include "tests/engine/syntax/scope_listing.h"

namespace quor::syntax {
namespace {

std::unique_ptr<ParsedSource> parsed(std::string_view text, Goal goal = Goal::Script, bool direct = false) {
    ParseOptions options{.goal = goal};
    options.eval.direct = direct;
    return parse(std::string(text), options);
}

struct Listing {
    const char *source, *scopes;
    Goal goal = Goal::Script;
    bool direct_eval = false;
};

TEST(Scopes, GiveEveryNameItsPlace) {
    constexpr Listing listings[] = {
        {"function f(a, b) { { let c = a; } { let d = b; let e; } var g; }",
         "script/1{f:global function/6{a:r1 b:r2 g:r3 block{c:r4} block{d:r4 e:r5}}}"},
        {"function f(a) { let b = 1; return () => b + a; }", "script/1{f:global function/2{a:e0 b:e1 arrow/1{}}}"},
        {"function f(a, a) { return () => a } function g({a}, ...b) { return a + b }",
         "script/1{f:global g:global function/3{a:e0 arrow/1{}} function/4{a:r2 b:r3}}"},
        {"function f(a = () => a, b) { var a; return b }",
         "script/1{f:global parameters/4{a:e0? b:r2 arrow/1{} function{a:r3}}}"},
        {"function f(a = b, b = a) {}", "script/1{f:global function/3{a:r1 b:r2!}}"},
        {"function f(a = x) { var x; return a }", "script/1{f:global function/3{a:r1 x:r2}}"},
        {"function f(a, b = eval(\"a\")) { let c }",
         "script/1{f:global parameters/4{a:e0 b:e1 arguments:e2 this:e3 new.target:e4 function{c:r3}}}"},
        {"function f() { return arguments.length } function g() { { let arguments; arguments } } function h(arguments) "
         "{ arguments }",
         "script/1{f:global g:global h:global function/2{arguments:r1} function/2{block{arguments:r1}} "
         "function/2{arguments:r1}}"},
        {"function f(a = arguments) { let arguments; return () => arguments }",
         "script/1{f:global function/3{a:r1 arguments:r2 arguments:e0 arrow/1{}}}"},
        {"(function f() { f() }); (function g() { var g; g }); (function h() {}); (function i(i) { i })",
         "script/1{function/2{f:r1} function/2{g:r1} function/1{} function/2{i:r1}}"},
        {"x; let x = x; x; { y; let y; () => y }", "script/1{x:global! block{y:e0! arrow/1{}}}"},
        {"{ const a = 1; () => a; f(); function f() { return b } let b = 2; b }",
         "script/2{block{a:e0 f:r1 b:e1? function/1{} arrow/1{}}}"},
        {"let [a, b = a, c = d, d] = v", "script/1{a:global b:global c:global d:global!}"},
        {"switch (1) { case a: let a = 1; a; break; case 1: a; () => a }", "script/1{switch{a:e0?! arrow/1{}}}"},
        {"for (let i = 0; i < 3; i++) { f(() => i) } for (let j of j) j",
         "script/2{loop{i:e0= arrow/1{}} loop{j:r1!}}"},
        {"for (const k in () => k) k", "script/1{loop{k:e0? arrow/1{}}}"},
        {"try {} catch (e) { var e = 1; } try {} catch ([e]) { let x }",
         "script/3{e:global catch{e:r1} catch{e:r1 block{x:r2}}}"},
        {"class A extends A { m() { return A } } class B {} (class C { static x = C })",
         "script/1{A:global B:global class{A:e0! function/1{}} class{} class{C:e0 fields/1{}}}"},
        {"let a = class { #x = 1; get #y() {} [k] = 2; m(o) { return #x in o || this.#y } }",
         "script/1{a:global class{#x:e0 #y:e1 key:e2 function/1{} function/2{o:r1} fields/1{}}}"},
        {"class A extends B { constructor() { super(); (() => this)(); this.x } }",
         "script/1{A:global class{function/1{this:e0 arrow/1{}}}}"},
        {"class A extends B { constructor() { (() => super())() } m() { return () => super.m(new.target) } }",
         "script/1{A:global class{function/1{new.target:e0 this:e1 active function:e2 arrow/1{}} "
         "function/1{new.target:e0 this:e1 active function:e2 arrow/1{}}}}"},
        {"class A { a = this; b = () => this; static { var c = 1; let d; () => c } }",
         "script/1{A:global class{fields/1{this:e0 arrow/1{}} fields/2{static-block{c:e0 d:r1 arrow/1{}}}}}"},
        {"function f(o) { with (o) { x = o } let p; p }", "script/1{f:global function/3{o:e0* p:r2 with{}}}"},
        {"function f(a) { eval(a); { let b } } function g() { \"use strict\"; return () => eval(\"1\") }",
         "script/1{f:global g:global function/3{a:e0 arguments:e1 this:e2 new.target:e3 block{b:r2}} "
         "function/1{arguments:e0 this:e1 new.target:e2 arrow/1{}}}"},
        {"function f() { function g() { eval(\"\") } let a; return b => a }",
         "script/1{f:global function/1{g:e0 a:e1 function/1{arguments:e0 this:e1 new.target:e2} arrow/2{b:r1}}}"},
        {"() => this", "script/1{this:e0 arrow/1{}}"},
        {"l: function f() {} { function f() {} } function f() { return f }",
         "script/2{f:global function/1{} function/1{} block{f:r1 function/1{}}}"},
        {"import a, * as b from \"x\"; export let c = a; let d = b; function e() { return d } var f; for (let i = 0; i "
         "< 9; i++) f += i;",
         "module/3{a:m0? b:m1 c:m2 d:m3? e:m4 f:r1= function/1{} loop{i:r2=}}", Goal::Module},
        {"export default class {} export { a as b }; let a", "module/1{*default*:m0 a:m1}", Goal::Module},
        {"export default function () { return x } const x = 1; let y = x",
         "module/2{*default*:m0 x:m1? y:r1 function/1{}}", Goal::Module},
        {"let a; eval(\"a\"); () => this", "module/1{a:m0 this:m1 arrow/1{}}", Goal::Module},
        {"var a = 1; let b = a; function c() { return a + b + d }", "eval/1{a:global b:e0? c:global function/1{}}",
         Goal::Eval},
        {"\"use strict\"; var a = 1; a", "eval/2{a:r1}", Goal::Eval},
        {"this; () => this; x; var y = y; (function () { return this + x })",
         "eval/1{y:global* arrow/1{} function/1{}}", Goal::Eval, true},
    };
    for (const Listing& listing : listings) {
        const auto source = parsed(listing.source, listing.goal, listing.direct_eval);
        ASSERT_TRUE(source->diagnostics.empty()) << listing.source << "\n" << source->diagnostics[0].message;
        EXPECT_EQ(list_scopes(*source), listing.scopes) << listing.source;
    }
}

struct Refusal {
    const char *source, *message;
    Goal goal = Goal::Script;
};

TEST(Scopes, RefuseClashingAndMissingDeclarations) {
    constexpr Refusal refusals[] = {
        {"let a; let a", "`a` has already been declared"},
        {"let a; { var a }", "`a` has already been declared"},
        {"{ let a; { var a } }", "`a` has already been declared"},
        {"var a; function a() {} class a {}", "`a` has already been declared"},
        {"\"use strict\"; { function a() {} function a() {} }", "`a` has already been declared"},
        {"{ function a() {} async function a() {} }", "`a` has already been declared"},
        {"switch (0) { case 0: let a; case 1: let a }", "`a` has already been declared"},
        {"function f(a) { let a }", "`a` has already been declared"},
        {"function f(a = () => a) { let a }", "`a` has already been declared"},
        {"try {} catch (a) { let a }", "`a` has already been declared"},
        {"try {} catch ([a]) { var a }", "`a` has already been declared"},
        {"for (let a;;) { var a }", "`a` has already been declared"},
        {"class A { m() { this.#x } }", "Private name `#x` is not declared in a class around"},
        {"class A extends (o => o.#x) { #x }", "Private name `#x` is not declared in a class around"},
        {"import a from 'x'; let a", "`a` has already been declared", Goal::Module},
        {"var a; function a() {}", "`a` has already been declared", Goal::Module},
        {"export { a }", "`a` is exported but not declared", Goal::Module},
        {"export let a; export { a }", "`a` is exported twice", Goal::Module},
    };
    for (const Refusal& refusal : refusals) {
        const auto source = parsed(refusal.source, refusal.goal);
        ASSERT_EQ(source->diagnostics.size(), 1u) << refusal.source;
        EXPECT_EQ(source->diagnostics[0].message, refusal.message) << refusal.source;
    }
}

TEST(Scopes, AllowWhatLooksLikeAClash) {
    for (const char* source : {
             "function f(a) { var a; function a() {} }",
             "{ function a() {} function a() {} }",
             "try {} catch (a) { var a; for (var a of []); }",
             "(function f() { let f })",
             "function f(a = arguments) { let arguments }",
             "class A { static get #a() {} static set #a(x) {} }",
             "let a; { let a } (a) => { { let a } }",
         }) {
        EXPECT_TRUE(parsed(source)->diagnostics.empty()) << source;
    }
}

/// A long sum is a deep tree, but costs no native stack; deep nesting ends with a diagnostic.
TEST(Scopes, WalkDeepTrees) {
    std::string sum = "x", calls = "x", choice;
    for (int i = 0; i < 100'000; ++i) sum += "+x", calls += ".y()", choice += "if (x); else ";
    for (const std::string& source : {sum, calls}) EXPECT_TRUE(parsed(source)->diagnostics.empty());
    const auto nested = parsed(std::string(1'000'000, '['));
    ASSERT_EQ(nested->diagnostics.size(), 1u);
    EXPECT_TRUE(nested->diagnostics[0].stack_exhausted);
}

}
}
