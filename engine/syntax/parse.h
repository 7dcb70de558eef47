#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/syntax/scopes.h"

namespace quor::syntax {

enum class Goal : std::uint8_t {
    Script,
    Module,
    Eval,
    FunctionParts,  // `Function(parameters, body)`: see ParseOptions::parameters; the program's body is one
                    // FunctionExpression
};

/// What a direct eval sees of the code around it.
struct EvalContext {
    bool direct = false;
    bool in_function = false, in_method = false, in_derived_constructor = false, in_field = false;
    std::vector<std::string_view> private_names;  // with "#"
};

struct ParseOptions {
    Goal goal = Goal::Script;
    bool strict = false;
    bool top_level_await = false;  // of a script, which then answers a promise if it awaits
    bool typescript = false;       // also accepts plain JavaScript
    bool jsx = false;
    std::optional<std::string> jsx_import_source;  // none: `jsx` sources without a pragma are refused
    EvalContext eval;
    std::string_view parameters;            // FunctionParts: the text is the body
    bool async = false, generator = false;  // FunctionParts
    const void* stack_limit =
        nullptr;  // lowest address that native recursion may reach; null: a limit of the parser's own
};

/// A parsed source with its scopes. It does not change any more; runtimes may share it.
struct ParsedSource {
    ParsedSource() : names(tree) {}
    ParsedSource(const ParsedSource&) = delete;

    std::string text;  // the source; for FunctionParts the assembled text
    Arena tree;
    Names names;
    Function* program = nullptr;                 // functions[1]
    std::vector<Function*> functions{nullptr};   // by FunctionId
    quillmere::LargeVector<Symbol> symbols{{}};  // by SymbolId
    quillmere::LargeVector<Scope> scopes{{}};    // by ScopeId
    std::vector<Diagnostic> diagnostics;         // empty: the source may run
    // TypeScript: imports that only types mention vanish, and so do exports of types.
    std::vector<NameId> mentioned_types, declared_types;
    bool declares_type(std::string_view name) const;

    /// How many environments lie between a name and its binding (Home::Environment, Home::Module).
    std::uint32_t hops(const Identifier& name) const { return hops(name.scope, name.symbol); }
    std::uint32_t hops(ScopeId from, SymbolId symbol) const;
};

/// Parses, lowers TypeScript and JSX, and analyses the scopes. `text` is WTF-8.
std::unique_ptr<ParsedSource> parse(std::string text, const ParseOptions& options);

/// The scope analysis: fills the fields marked "analysis", `symbols` and `scopes`, and reports clashing declarations,
/// undeclared private names and undeclared exports. Called by `parse`.
void analyse_scopes(ParsedSource& source, const ParseOptions& options);

}
