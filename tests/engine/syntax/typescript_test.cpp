#include <gtest/gtest.h>

#include "tests/engine/syntax/printer.h"

namespace quor::syntax {
namespace {

std::unique_ptr<ParsedSource> parsed(std::string_view text, bool jsx = false) {
    ParseOptions options{.goal = Goal::Module, .typescript = true, .jsx = jsx};
    if (jsx) options.jsx_import_source = "react";
    return parse(std::string(text), options);
}

struct Lowering {
    std::string_view source, javascript;
};

void expect_lowered(std::span<const Lowering> table, bool jsx) {
    for (const auto& [text, javascript] : table) {
        const auto source = parsed(text, jsx);
        ASSERT_TRUE(source->diagnostics.empty()) << text << "\n" << source->diagnostics[0].message;
        EXPECT_EQ(print(*source), std::string(javascript) + (javascript.empty() ? "" : "\n")) << text;
    }
}

TEST(TypeScript, LeavesPlainJavaScript) {
    constexpr Lowering table[] = {
        {"type A<T> = T extends (infer U extends string)[] ? { -readonly [K in keyof T as `x${K}`]?: T[K] } : new () "
         "=> T",
         ""},
        {"interface A<T = {}> extends B<T>, C { (x: number): string; readonly a?: T[]; [k: string]: any; get m(): T }",
         ""},
        {"declare const a: string, b; declare module 'm' { export const c: `}`; } declare global { interface D {} }",
         ""},
        {"declare function f(a: {}): void; declare abstract class A<T> extends B<T> { x: T }", ""},
        {"namespace N { export type A = 1; namespace M { interface B {} } function f(): void }", ""},
        {"import type { A } from 'a'; import type B from 'b'; import type C = require('c'); export type { A, B as C }",
         ""},
        {"import { A, type B } from 'a'; import { C, d } from 'c'; let x: A | C = d as B",
         "import {\"d\" as d} from \"c\";\nlet x = d;"},
        {"import { type as as, type as } from 'a'; import type from 'b'; as, type",
         "import {\"type\" as as} from \"a\";\nimport {\"default\" as type} from \"b\";\nas, type;"},
        {"interface A {} export { A }; export default A", "export {};"},
        {"function f(a: string): void; function f(this: any, a?: any): asserts a is string { return a! }",
         "function f(a) {\n    return a;\n}"},
        {"export function f(): void; export function f() {}", "export function f() {}"},
        {"const f = <T,>(x: T): (<U>(y: U) => T) => <any>{}, g = async <T>(x: T) => x satisfies T",
         "const f = (x) => ({}), g = async (x) => x;"},
        {"const f = (a?: 1, { b = 1 }: { b?: 1 } = {}, ...c: T[]): void => {}",
         "const f = (a, {\"b\": b = 1} = {}, ...c) => {};"},
        // A colon behind parentheses: of the conditional, or before the type that an arrow function returns.
        {"a ? (b) : c => d; a ? (b): c => d : e; a ? f((b): c => d) : e",
         "a ? (b) : (c) => d;\na ? (b) => d : e;\na ? f((b) => d) : e;"},
        {"a ? b ? c => !(d) : e => f : g; a ? b ? (c) : d => e : f; a ? () => { (b): c => d } : e",
         "a ? b ? (c) => !(d) : (e) => f : g;\na ? b ? (c) : (d) => e : f;\na ? () => {\n    (b) => d;\n} : e;"},
        // Type arguments or comparisons.
        {"a < b >>> 1; a < b >> c; a < b >= c; a >>> 0 < b >>> 0; new A<B<C>>(); a<b<c>>(d)",
         "a < b >>> 1;\na < b >> c;\na < b >= c;\na >>> 0 < b >>> 0;\nnew A();\na(d);"},
        {"a < b > (c); a < b > c; f(a < b, c > d); new Map<A, B<C>>(); a<b>`c`; a < b || c > (d)",
         "a(c);\na < b > c;\nf(a < b, c > d);\nnew Map();\na`c`;\na < b || c > (d);"},
        {"abstract class A<T> extends B<T> implements C, D { private readonly x: T = 1; declare y: T; static z?: T; "
         "[k: string]: any; abstract m(): void; protected get v(): T { return this.x } constructor(); constructor(a?: "
         "T) { super() } }",
         "class A extends B {\n    constructor(a) {\n        super();\n    }\n    \"x\" = 1;\n    static \"z\";\n    "
         "get \"v\"() {\n"
         "        return this.x;\n    }\n}"},
        {"export default abstract class { static readonly [k: string]: any }", "export default class {\n}"},
        {"a?.<T>(b); a as number < b; <const>[a]", "a?.(b);\na < b;\n[a];"},
        {"import { type A } from 'a'; export { type B } from 'b'", ""},
        {"type = 1; type\nA = 2; namespace; declare\nlet a; abstract",
         "type = 1;\ntype;\nA = 2;\nnamespace;\ndeclare;\nlet a;\nabstract;"},
        {"export enum E { A, B = 'b', C = 5, 'd-e' }",
         "export var E = ((E) => {\n    E[E[\"A\"] = 0] = \"A\";\n    E[\"B\"] = \"b\";\n    E[E[\"C\"] = 5] = \"C\";\n"
         "    E[E[\"d-e\"] = 6] = \"d-e\";\n    return E;\n})(E || {});"},
        {"const enum F { A = 1 << 1, B = A | 1, C }",
         "var F = ((F) => {\n    const A = 1 << 1;\n    F[F[\"A\"] = A] = \"A\";\n    const B = A | 1;\n    F[F[\"B\"] "
         "= B] = \"B\";\n"
         "    const C = 4;\n    F[F[\"C\"] = C] = \"C\";\n    return F;\n})(F || {});"},
        {"enum G { 'A' = 'a', B = A, C = G['A'] }",
         "var G = ((G) => {\n    const A = \"a\";\n    G[\"A\"] = A;\n    const B = A;\n    G[\"B\"] = B;\n"
         "    const C = G[\"A\"];\n    G[\"C\"] = C;\n    return G;\n})(G || {});"},
        {"enum H { H = 9, B = H }",
         "var H = ((H) => {\n    H[H[\"H\"] = 9] = \"H\";\n    H[H[\"B\"] = 9] = \"B\";\n    return H;\n})(H || {});"},
    };
    expect_lowered(table, false);
}

TEST(TypeScript, RefusesWhatNeedsMoreThanErasing) {
    struct Refusal {
        const char *source, *message;
        Span span;
    };
    constexpr Refusal table[] = {
        {"export = a", "TypeScript `export =` is not supported", {0, 10}},
        {"import a = require('a')", "TypeScript `import x = ...` is not supported", {0, 23}},
        {"class A { constructor(private x: number) {} }",
         "TypeScript parameter properties are not supported, assign the field in the constructor instead",
         {22, 39}},
        {"type B = 1; namespace A { const x = 1 }",
         "TypeScript namespaces with runtime code are not supported",
         {12, 39}},
        {"a = <b c='d'>e</b>", "JSX is only available in .jsx and .tsx files", {4, 14}},
        {"a = <b>e</b>", "JSX is only available in .jsx and .tsx files", {4, 8}},
        {"enum A { b = c(), d }",
         "This enum member needs an initialiser: the one before it has no constant number",
         {18, 19}},
    };
    for (const Refusal& refusal : table) {
        const auto source = parsed(refusal.source);
        ASSERT_EQ(source->diagnostics.size(), 1u) << refusal.source;
        const Diagnostic& found = source->diagnostics[0];
        EXPECT_EQ(found.message, refusal.message);
        EXPECT_EQ(found.spans[0].span.start, refusal.span.start) << refusal.source;
        EXPECT_EQ(found.spans[0].span.end, refusal.span.end) << refusal.source;
    }
}

TEST(Jsx, BecomesCalls) {
    constexpr std::string_view imports = "import {\"jsx\" as _jsx·} from \"react/jsx-runtime\";\n";
    const std::string one = std::string(imports) + "_jsx·(\"a\", {\"b\": \"1&\\\"\", \"c-d\": true, ...e}, f);";
    const std::string text = std::string(imports) + "_jsx·(\"p\", {\"children\": \"a b \u00A0c\"});";
    const Lowering table[] = {
        {"<a key={f} b='1&amp;\"' c-d {...e} />", one},
        {"<p>\n  a\n\n  b &nbsp;c\n</p>", text},
        {"<><A.B>{/* nothing */}</A.B> {x}</>",
         "import {\"jsx\" as _jsx·, \"jsxs\" as _jsxs·, \"Fragment\" as _Fragment·} from \"react/jsx-runtime\";\n"
         "_jsxs·(_Fragment·, {\"children\": [_jsx·(A.B, {}), \" \", x]});"},
        {"<a {...b} key={1} />",
         "import {\"createElement\" as _createElement·} from \"react\";\n_createElement·(\"a\", {...b, \"key\": 1});"},
        {"/** @jsx h */ <a><B c={1} />d</a>", "h(\"a\", null, h(B, {\"c\": 1}), \"d\");"},
        {"// without the @jsx pragma\n/* or */ /* @jsxImportSource x */ <T extends={1}></T>; <T,>(a: T) => a; <T "
         "extends "
         "A>(a: T) => a; <T = A,>(a: T) => a",
         "import {\"jsx\" as _jsx·} from \"x/jsx-runtime\";\n_jsx·(T, {\"extends\": 1});\n(a) => a;\n(a) => a;\n(a) => "
         "a;"},
    };
    expect_lowered(table, true);
    for (const char* wrong : {"<a>", "<a></b>", "<a b=1/>", "<a>{...b}</a>", "<a>}</a>", "<a \\u{62} />"}) {
        EXPECT_FALSE(parsed(wrong, true)->diagnostics.empty()) << wrong;
    }
}

}
}
