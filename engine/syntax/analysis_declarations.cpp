/*
 * Declares the names that a scope binds and checks them for clashes. At a scope's entry,
 * declare_block() or declare_body() finds the names through declare_lexical() and
 * declare_variables(), and declare() gives each a new symbol or an existing one. Functions met on
 * the way wait in functions_ until walk_functions() walks them, when the names around them are all
 * declared. bind() belongs to a later moment, when a declaration gets its value. All of this works
 * on scope_ and frame_, so the scope must have been entered before.
 */
#include "engine/syntax/analysis.h"

namespace quor::syntax {

namespace {

/// Functions at the top of a body are declared like `var`; those of blocks and modules like `let`.
bool declares_functions_lexically(ScopeKind kind) {
    // A kind that is not listed counts as lexical, so a new scope kind whose functions should act
    // like `var` has to be added here.
    return kind != ScopeKind::Function && kind != ScopeKind::Arrow && kind != ScopeKind::Script &&
           kind != ScopeKind::Eval && kind != ScopeKind::StaticBlock;
}

/// Looks through `a: b: statement`.
auto* unlabelled(auto* statement) {
    while (statement->kind == Kind::Labelled) statement = statement->template as<Labelled>().body;
    return statement;
}

bool is_lexical(const Statement* statement) {
    return statement->kind == Kind::Variables && statement->as<Variables>().type != Variables::Var;
}

}

// --- One name

/// Declares a name in the scope that the walk stands in. Where the language lets a scope declare a name twice, both
/// declarations share a symbol.
SymbolId Analyser::declare(NameId name, SymbolKind kind, Span span, bool plain) {
    const Scope& scope = scopes_[scope_];
    // Parameters, imports and classes count as lexical here too; only `var` and functions at the
    // top of a body do not.
    const bool lexical =
        kind == SymbolKind::Function ? declares_functions_lexically(scope.kind) : kind != SymbolKind::Var;
    const SymbolId existing = innermost_[name];
    const auto clash = [&] {
        report("`" + std::string(source_.names.text(name)) + "` has already been declared", span, existing);
        return existing;
    };
    if (existing && symbols_[existing].scope == scope_) {
        Symbol& old = symbols_[existing];
        Function& function = *frame_->function;
        const bool is_arguments = existing == function.arguments_symbol;
        if (kind == SymbolKind::Function) old.declaration = span;  // the last one counts, see walk_functions
        // `var arguments` shares the existing binding. A function of that name shares it only if
        // it has been used already; otherwise it replaces it below.
        if (is_arguments && (kind == SymbolKind::Var || (!lexical && old.referenced))) return existing;
        if (is_arguments || old.kind == SymbolKind::FunctionSelf) {
            // The own name and `arguments` give way. If default values have used them, both bindings exist.
            if (!old.referenced) old.scope = 0;
            // The cleared id and scope 0 make the old binding vanish: list_symbols() leaves it
            // out. There is no return here, so a new symbol that shadows the old one is added
            // further down.
            if (!old.referenced) (is_arguments ? function.arguments_symbol : function.self_symbol) = 0;
        } else if (kind == SymbolKind::Parameter && old.kind == SymbolKind::Parameter) {
            // `function f(a, a) {}` gets one symbol for both, and no diagnostic from here.
            return existing;
        } else if (!lexical) {
            // A `var x` over another `var x`, a parameter or a function at the top of the body is
            // the same variable. In `let x; var x;` it is not, and clashes.
            const bool like_var = old.kind == SymbolKind::Var || old.kind == SymbolKind::Parameter ||
                                  (old.kind == SymbolKind::Function && !declares_functions_lexically(scope.kind));
            if (!like_var) return clash();
            // `var f; function f() {}` ends up as a Function. A parameter keeps its kind.
            if (kind == SymbolKind::Function && old.kind == SymbolKind::Var) old.kind = kind;
            return existing;
        } else {
            // Sloppy code may repeat a function in a block, as in `{ function f() {} function f()
            // {} }`. Strict code, or an async function or generator on either side, makes it a
            // clash.
            const bool both_plain = plain && bindings_[existing].plain && !scope.strict &&
                                    kind == SymbolKind::Function && old.kind == SymbolKind::Function;
            return both_plain ? existing : clash();
        }
    } else if (existing && lexical && parameters_ && symbols_[existing].scope == parameters_ &&
               symbols_[existing].kind != SymbolKind::FunctionSelf && existing != frame_->function->arguments_symbol) {
        // Catches `function f(a) { let a; }` where the body has a scope of its own: scope_ holds
        // no `a` yet, but the parameter scope does.
        return clash();
    } else if (existing && !lexical && existing == frame_->function->arguments_symbol) {
        symbols_[existing].referenced = true;  // the variable begins with its value
    }

    const SymbolId symbol = add_symbol(name, kind, scope_, frame_->function->id, span);
    bindings_[symbol].plain = plain;
    const bool by_name =
        scope.kind == ScopeKind::Script || (variables_by_name_ && scope.kind == ScopeKind::Eval && !lexical);
    // assign_slots() skips global symbols, so these take neither a register nor an environment
    // slot.
    if (by_name) symbols_[symbol].home = Home::Global;
    // Must come after add_symbol(), which has just saved the old value as `shadowed`; otherwise
    // the symbol would shadow itself. The entry in declared_ is what lets leave() restore the
    // outer binding.
    innermost_[name] = symbol;
    declared_.push_back(symbol);
    return symbol;
}

void Analyser::declare_pattern(Pattern* pattern, SymbolKind kind, bool plain) {
    // `{ a, b: [c] }` declares `a` and `c`. The id stored in the identifier may be that of an
    // earlier declaration; walk_functions() and the import case below read it.
    for_each_bound_name(pattern,
                        [&](BindingIdentifier& name) { name.symbol = declare(name.name, kind, name.span, plain); });
}

// --- Statements

bool Analyser::declares_lexically(const Statement* statement) {
    statement = unlabelled(statement);
    return is_lexical(statement) || statement->kind == Kind::FunctionDeclaration ||
           statement->kind == Kind::ClassDeclaration;
}

/// Declares what a statement directly in a body or block binds, `var`s excepted.
void Analyser::declare_lexical(Statement* statement) {
    // `a: function f() {}` declares `f` in this scope, just as it would without the label.
    statement = unlabelled(statement);
    switch (statement->kind) {
        case Kind::Variables: {
            const Variables& declaration = statement->as<Variables>();
            if (declaration.type == Variables::Var) return;
            const SymbolKind kind = declaration.type == Variables::Const ? SymbolKind::Const : SymbolKind::Let;
            for (const Declarator& declarator : declaration.declarators) declare_pattern(declarator.target, kind);
            return;
        }
        case Kind::FunctionDeclaration: {
            FunctionDeclaration& declaration = statement->as<FunctionDeclaration>();
            const bool plain = !declaration.function->async && !declaration.function->generator;
            declare_pattern(declaration.binding, SymbolKind::Function, plain);
            // Only queued, as its body may use names that stand further down in this scope and are
            // not declared yet.
            functions_.push_back(&declaration);
            return;
        }
        case Kind::ClassDeclaration:
            return declare_pattern(statement->as<ClassDeclaration>().binding, SymbolKind::Class);
        case Kind::ExportDeclaration: return declare_lexical(statement->as<ExportDeclaration>().declaration);
        case Kind::ExportDefault: {
            const ExportDefault& item = statement->as<ExportDefault>();
            const bool declaration =
                item.value->kind == Kind::FunctionDeclaration || item.value->kind == Kind::ClassDeclaration;
            // `export default class A {}` is declared as a class. Any other value, as in `export
            // default 1 + 2`, goes to the item's own binding, which counts as uninitialised until
            // it is bound.
            if (declaration) return declare_lexical(item.value);
            return declare_pattern(item.binding, SymbolKind::Let);
        }
        case Kind::Import:
            for (const ImportSpecifier& specifier : statement->as<Import>().specifiers) {
                // add_symbol() starts imports as Initialised. Setting Unsure afterwards makes
                // refer() ask for a check at run time.
                declare_pattern(specifier.local, SymbolKind::Import);
                // A namespace is there from the start; any other import may not be.
                if (specifier.imported) bindings_[specifier.local->symbol].state = State::Unsure;
            }
            return;
        default: return;
    }
}

/// Declares the `var`s in a statement, however deep.
void Analyser::declare_variables(Statement* statement) {
    // The `var`s below this point stay undeclared. That causes no false errors, since report()
    // drops everything once the overflow is recorded.
    if (too_deep(statement->span)) return;
    // The last child replaces `statement` instead of being passed to a call, so a chain of a
    // thousand `else if`s needs no deeper stack. Children before the last one are handled by
    // recursion.
    for (;;) {
        const auto all = [&](List<Statement*> body) {
            for (Statement* item : body) declare_variables(item);
        };
        switch (statement->kind) {
            case Kind::Variables: {
                const Variables& declaration = statement->as<Variables>();
                if (declaration.type != Variables::Var) return;
                for (const Declarator& declarator : declaration.declarators) {
                    declare_pattern(declarator.target, SymbolKind::Var);
                }
                return;
            }
            case Kind::Block: return all(statement->as<Block>().body);
            case Kind::If:
                if (Statement* alternate = statement->as<If>().alternate) {
                    declare_variables(statement->as<If>().consequent);
                    statement = alternate;
                } else {
                    statement = statement->as<If>().consequent;
                }
                continue;
            case Kind::While:
            case Kind::DoWhile: statement = statement->as<While>().body; continue;
            case Kind::For:
                // The initialiser may also be an expression, which declares nothing and ends in
                // the default case.
                if (Node* initialiser = statement->as<For>().initialiser) declare_variables(initialiser);
                statement = statement->as<For>().body;
                continue;
            case Kind::ForIn:
            case Kind::ForOf:
                declare_variables(statement->as<ForEach>().left);
                statement = statement->as<ForEach>().body;
                continue;
            case Kind::With: statement = statement->as<With>().body; continue;
            case Kind::Labelled: statement = statement->as<Labelled>().body; continue;
            case Kind::Switch:
                for (const Case& clause : statement->as<Switch>().cases) all(clause.body);
                return;
            case Kind::Try:
                all(statement->as<Try>().block->body);
                if (Block* handler = statement->as<Try>().handler) all(handler->body);
                if (Block* finaliser = statement->as<Try>().finaliser) all(finaliser->body);
                return;
            case Kind::ExportDeclaration: statement = statement->as<ExportDeclaration>().declaration; continue;
            // Nested functions and classes end here too: a `var` inside them belongs to their own
            // bodies.
            default: return;
        }
    }
}

/// Declares the names of a block and walks its functions.
void Analyser::declare_block(List<Statement*> body) {
    const std::size_t first = functions_.size();
    for (Statement* statement : body) declare_lexical(statement);
    // Ends the comparison with the parameter scope before nested bodies are walked: in `function
    // f(a) { function g() { let a; } }` the inner `a` is no clash.
    parameters_ = 0;
    walk_functions(first);
}

/// Declares the names of a function body, script, module or static block and walks its functions.
void Analyser::declare_body(List<Statement*> body) {
    const std::size_t first = functions_.size();
    for (Statement* statement : body) {
        // Both run for one statement before the next is looked at, so the later of two clashing
        // declarations is the one reported. In `let x; { var x; }` that is the inner `x`.
        declare_lexical(statement);
        declare_variables(statement);
    }
    parameters_ = 0;
    walk_functions(first);
}

/// Walks the functions found since `first`, and lists those that the scope's entry initialises: of equal names the
/// last.
void Analyser::walk_functions(std::size_t first) {
    if (functions_.size() == first) return;
    // Copied out and cut off before the first call of function(), because the walk of a body can
    // queue its own functions in functions_ and come back here.
    const std::vector<FunctionDeclaration*> found(functions_.begin() + static_cast<std::ptrdiff_t>(first),
                                                  functions_.end());
    functions_.resize(first);
    std::vector<const FunctionDeclaration*> initialised;
    for (FunctionDeclaration* declaration : found) {
        function(*declaration->function);
        const BindingIdentifier& name = *declaration->binding;
        // In `function f() {} function f() {}` the names start at 9 and 25. declare() has moved
        // the shared symbol's declaration to 25, so only the second function is listed, though
        // both are walked.
        if (symbols_[name.symbol].declaration.start == name.span.start) initialised.push_back(declaration);
    }
    scopes_[scope_].functions = source_.tree.copy(initialised);
}

/// A declaration has its value: from here on its name may be read.
void Analyser::bind(BindingIdentifier& name, Binds binds) {
    // Looked up afresh, because the nearest binding counts: in `catch (e) { var e = 1; }` the
    // value goes to the catch parameter, not to the function's `e`.
    name.symbol = innermost_[name.name];
    Symbol& symbol = symbols_[name.symbol];
    bindings_[name.symbol].state = State::Initialised;
    if (binds == Binds::Lexical) return;
    // A `var` passes the blocks between it and its function: none may declare the name, but for `catch (name)`.
    for (SymbolId around = name.symbol; symbols_[around].scope != frame_->variables;
         around = bindings_[around].shadowed) {
        // In `{ let x; { var x; } }` the block's `x` is met first and reported as the related
        // declaration. A plain catch parameter is passed over, and `shadowed` leads on to the
        // variable that declare_variables() put into the scope for `var`s.
        const bool allowed = bindings_[around].plain && symbols_[around].kind == SymbolKind::CatchParameter;
        if (allowed) continue;
        return report("`" + std::string(source_.names.text(name.name)) + "` has already been declared", name.span,
                      around);
    }
    // The same test as in refer(): inside a dynamic scope opened since the declaration, the write
    // may have to go elsewhere.
    name.dynamic = bindings_[name.symbol].dynamic_scopes != dynamic_scopes_ ||
                   (symbol.home == Home::Global && options_.eval.direct);
    if (name.dynamic) scopes_[symbol.scope].named = true;
    // A lookup by name cannot find a register, so the variable moves to an environment.
    if (name.dynamic && symbol.home == Home::Stack) symbol.home = Home::Environment;
}

}
