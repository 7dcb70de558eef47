#pragma once

// The scope analysis: one walk over a finished tree in evaluation order. It declares the names of a scope when it
// enters it, resolves each identifier when it meets it, and hands out registers and environment slots at the end, when
// it is known what closures see.
//
// `innermost_` maps a name to its innermost visible binding, so that resolving takes one look. A function declaration
// is walked where its function is made: at the entry of its scope. So whatever is initialised when a closure is walked
// is initialised whenever the closure runs.

#include <utility>
#include <vector>

#include "engine/syntax/parse.h"

namespace quor::syntax {

class Analyser {
public:
    Analyser(ParsedSource& source, const ParseOptions& options);
    void run();

private:
    enum class State : std::uint8_t {
        Uninitialised,
        Unsure /* another `switch` clause may have done it */,
        Initialised
    };
    /// What only the walk needs to know of a symbol.
    struct Binding {
        SymbolId shadowed;             // the name's binding further out
        FunctionId function;           // whose frame it belongs to
        std::uint32_t dynamic_scopes;  // how many were open when it was declared
        State state;
        bool plain = false;  // a function neither async nor generator; a catch parameter without a pattern
    };
    /// A function that is being walked.
    struct Frame {
        Function* function;
        Frame* home;            // the nearest function that is no arrow: `this` and its like are bound there
        ScopeId variables = 0;  // where `var` declares
        std::vector<Identifier*> own_this{};  // every `this` of a derived constructor: an arrow may call super()
    };
    struct Mark {
        ScopeId scope;
        std::uint32_t declared, dynamic_scopes;
    };
    enum class Binds : bool { Lexical, Var };

    // analysis.cpp: scopes, symbols, references
    Mark enter(ScopeKind kind, bool dynamic = false);
    void leave(const Mark& outer);
    SymbolId add_symbol(NameId name, SymbolKind kind, ScopeId scope, FunctionId function, Span declaration);
    void initialise(SymbolId symbol);
    void refer(Identifier& name, bool write = false);
    void refer_private(Identifier& name);
    void refer_hidden(Identifier& node, SymbolId Function::*binding, NameId name);
    SymbolId hidden(SymbolId Function::*binding, NameId name);
    void see_direct_eval();
    void report(std::string message, Span span, SymbolId related = 0);
    bool too_deep(Span span) {
        return static_cast<const char*>(__builtin_frame_address(0)) < stack_limit_ && (fail_too_deep(span), true);
    }
    void fail_too_deep(Span span);
    void assign_slots();
    void list_symbols();

    // analysis_declarations.cpp: what a scope declares
    SymbolId declare(NameId name, SymbolKind kind, Span span, bool plain = false);
    void declare_pattern(Pattern* pattern, SymbolKind kind, bool plain = false);
    void declare_lexical(Statement* statement);
    void declare_variables(Statement* statement);
    void declare_block(List<Statement*> body);
    void declare_body(List<Statement*> body);
    void walk_functions(std::size_t first);
    void bind(BindingIdentifier& name, Binds binds);
    static bool declares_lexically(const Statement* statement);

    // analysis_functions.cpp: functions, classes, module items
    void function(Function& function);
    void parameters(Function& function);
    void class_definition(Class& definition);
    void field(ClassElement& element);
    void module_item(Node* item);
    void export_list(ExportList& list);
    void export_default(ExportDefault& exported);
    void declare_export(const BindingIdentifier& name);
    bool is_type(NameId name) const;
    void add_type(NameId name);
    void drop_type_imports(List<Statement*> body);
    void export_name(NameId exported, Span span);

    // analysis_walk.cpp: statements, patterns, expressions
    void statements(List<Statement*> body);
    void statement(Statement* statement);
    void block(Block& block, ScopeKind kind = ScopeKind::Block);
    void for_loop(For& loop);
    void for_each(ForEach& loop);
    void switch_statement(Switch& choice);
    void try_statement(Try& attempt);
    void variables(Variables& declaration, Binds binds);
    void pattern(Pattern* pattern, Binds binds = Binds::Lexical);
    void expression(Expression* expression);
    void expressions(List<Expression*> items) {
        for (Expression* item : items) expression(item);
    }

    ParsedSource& source_;
    const ParseOptions& options_;
    quillmere::LargeVector<Symbol>& symbols_;
    quillmere::LargeVector<Scope>& scopes_;
    quillmere::LargeVector<Binding> bindings_{{}};  // by SymbolId
    std::vector<SymbolId> innermost_;               // by NameId
    std::vector<SymbolId> declared_;                // of all open scopes
    std::vector<FunctionDeclaration*> functions_;   // of the scopes that are being entered
    std::vector<bool> exported_;                    // by NameId
    Frame* frame_ = nullptr;
    ScopeId scope_ = 0;
    ScopeId parameters_ = 0;  // while a body is declared: its names must not clash with those of this scope either
    std::uint32_t dynamic_scopes_ = 0;
    bool variables_by_name_ = false;  // sloppy eval: its `var`s belong to the code around
    const char* stack_limit_;
    bool exhausted_ = false;
};

/// Calls `visit` with each BindingIdentifier of a pattern, in source order.
void for_each_bound_name(Pattern* pattern, auto&& visit) {
    switch (pattern->kind) {
        case Kind::BindingIdentifier: return visit(pattern->as<BindingIdentifier>());
        case Kind::Default: return for_each_bound_name(pattern->as<Default>().target, visit);
        case Kind::ObjectPattern:
            for (const PatternProperty& property : pattern->as<ObjectPattern>().properties) {
                for_each_bound_name(property.target, visit);
            }
            if (Pattern* rest = pattern->as<ObjectPattern>().rest) for_each_bound_name(rest, visit);
            return;
        case Kind::ArrayPattern:
            for (Pattern* element : pattern->as<ArrayPattern>().elements) {
                if (element) for_each_bound_name(element, visit);
            }
            if (Pattern* rest = pattern->as<ArrayPattern>().rest) for_each_bound_name(rest, visit);
            return;
        default: return;  // a target expression
    }
}

}
