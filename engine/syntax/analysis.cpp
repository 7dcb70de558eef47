/*
 * Keeps the tables behind the scope walk and turns them into storage once it ends. run() starts
 * the walk at the program; enter() and leave() bracket a scope in it, and refer() resolves an
 * identifier and only marks its symbol as captured, dynamic or read early. Afterwards
 * list_symbols() groups the symbols by scope, and assign_slots() reads those groups and marks to
 * choose registers or environment slots, so these steps cannot be swapped. symbols_ and bindings_
 * share one index, and id 0 stands for no symbol or no scope.
 */
#include "engine/syntax/analysis.h"

#include <algorithm>

namespace quor::syntax {

void analyse_scopes(ParsedSource& source, const ParseOptions& options) { Analyser(source, options).run(); }

Analyser::Analyser(ParsedSource& source, const ParseOptions& options)
    : source_(source),
      options_(options),
      symbols_(source.symbols),
      scopes_(source.scopes),
      innermost_(source.names.count()) {
    constexpr std::size_t own_limit = 1 << 20;
    const char* here = static_cast<const char*>(__builtin_frame_address(0));
    // Without a limit from the caller, the walk may use 1 << 20 = 1,048,576 bytes below this
    // frame. too_deep() looks for an address lower than the limit, so this relies on a stack that
    // grows downwards.
    stack_limit_ = options.stack_limit ? static_cast<const char*>(options.stack_limit) : here - own_limit;
    // Each NAME entry expands to `+1`: three entries would give 1 + 1 + 1 + 1 = 4, so the count
    // follows the list by itself.
    constexpr std::size_t known_names = 1
#define NAME(identifier, text) +1
#include "engine/syntax/names.def"
        ;
    // Rarely more, and cheap until used.
    const std::size_t symbols = 2 * (source.names.count() - known_names + source.functions.size());
    // With 50 names beyond the known ones and 10 functions, this reserves 2 * (50 + 10) = 120
    // entries. The subtraction is unsigned, so the source must hold at least the known names.
    symbols_.reserve(symbols);
    bindings_.reserve(symbols);
    scopes_.reserve(source.functions.size() * 2);
}

void Analyser::run() {
    variables_by_name_ = options_.goal == Goal::Eval && !source_.program->strict;
    std::ranges::sort(source_.mentioned_types);
    std::ranges::sort(source_.declared_types);
    function(*source_.program);
    list_symbols();
    assign_slots();
    symbols_.shrink_to_fit();
    scopes_.shrink_to_fit();
    // Declared functions are walked at the entry of their scope, so errors can turn up out of
    // source order. Errors at the same position keep the order in which they were found, and one
    // without a span sorts as position 0.
    std::ranges::stable_sort(source_.diagnostics, {}, [](const Diagnostic& found) {
        return found.spans.empty() ? 0 : found.spans[0].span.start;
    });
}

// --- Scopes

Analyser::Mark Analyser::enter(ScopeKind kind, bool dynamic) {
    const Mark outer{scope_, static_cast<std::uint32_t>(declared_.size()), dynamic_scopes_};
    const bool strict = frame_->function->strict || kind == ScopeKind::Class;
    scopes_.push_back(
        {.parent = scope_, .kind = kind, .strict = strict, .dynamic = dynamic, .function = frame_->function->id});
    // A scope's id is its index, so a parent always has a lower id than its children;
    // assign_slots() depends on that.
    scope_ = static_cast<ScopeId>(scopes_.size() - 1);
    dynamic_scopes_ += dynamic;
    return outer;
}

void Analyser::leave(const Mark& outer) {
    // Newest first, because a scope may hold two symbols of one name. If 5 shadows 3 and 3 shadows
    // 0, the undoing must put back 3 and then 0; the other way round, 3 would stay visible after
    // its scope has closed.
    for (; declared_.size() > outer.declared; declared_.pop_back()) {
        const SymbolId symbol = declared_.back();
        innermost_[symbols_[symbol].name] = bindings_[symbol].shadowed;
    }
    scope_ = outer.scope;
    dynamic_scopes_ = outer.dynamic_scopes;
}

// --- Symbols and references

SymbolId Analyser::add_symbol(NameId name, SymbolKind kind, ScopeId scope, FunctionId function, Span declaration) {
    const bool initialised = kind != SymbolKind::Let && kind != SymbolKind::Const && kind != SymbolKind::Class &&
                             kind != SymbolKind::ClassSelf && kind != SymbolKind::Parameter &&
                             kind != SymbolKind::CatchParameter;
    symbols_.push_back({.name = name, .kind = kind, .scope = scope, .declaration = declaration});
    // Saves the outer binding but leaves innermost_ alone. declare() makes its symbol visible
    // afterwards; hidden() does not, so no lookup by name finds a hidden binding.
    bindings_.push_back({.shadowed = innermost_[name],
                         .function = function,
                         .dynamic_scopes = dynamic_scopes_,
                         .state = initialised ? State::Initialised : State::Uninitialised});
    return static_cast<SymbolId>(symbols_.size() - 1);
}

void Analyser::initialise(SymbolId symbol) { bindings_[symbol].state = State::Initialised; }

/// Resolves a name that is read or written where the walk stands.
void Analyser::refer(Identifier& name, bool write) {
    name.scope = scope_;
    const SymbolId id = innermost_[name.name];
    if (id == 0) {
        name.dynamic = dynamic_scopes_ > 0 || options_.eval.direct;
        return;
    }
    Symbol& symbol = symbols_[id];
    const Binding& binding = bindings_[id];
    name.symbol = id;
    // The counts differ when a dynamic scope was opened after the declaration: a name declared at
    // count 0 and read at count 1 may be intercepted there. If both happen inside the same dynamic
    // scope, the counts are equal.
    name.dynamic = binding.dynamic_scopes != dynamic_scopes_ || (options_.eval.direct && symbol.home == Home::Global);
    symbol.referenced = true;
    symbol.dynamic |= name.dynamic;
    if (name.dynamic) scopes_[symbol.scope].named = true;
    symbol.written |= write;
    const bool closure = binding.function != frame_->function->id;
    // A closure or a lookup by name cannot reach a register. Only Stack is changed, so a global
    // stays global.
    if ((closure || name.dynamic) && symbol.home == Home::Stack) symbol.home = Home::Environment;
    if (binding.state != State::Initialised) {
        // Within one function the walk follows evaluation order, so the read in `{ x; let x; }` is
        // surely too early: Always. A closure may run later, and an Unsure binding may have been
        // set already, so those get a check at run time, and the symbol needs a hole to check for.
        name.tdz = closure || binding.state == State::Unsure ? Identifier::Check : Identifier::Always;
        symbol.needs_hole |= name.tdz == Identifier::Check;
        symbol.checked |= name.tdz == Identifier::Check;
        symbol.early |= name.tdz == Identifier::Always;
    }
}

void Analyser::refer_private(Identifier& name) {
    if (innermost_[name.name]) return refer(name);
    name.scope = scope_;
    const std::string_view text = source_.names.text(name.name);
    // Only a name that no class around binds gets here. If the eval options list it, it is looked
    // up at run time instead of being an error.
    name.dynamic = std::ranges::count(options_.eval.private_names, text) > 0;
    if (!name.dynamic) report("Private name `" + std::string(text) + "` is not declared in a class around", name.span);
}

/// `this`, `new.target` or `super`: the frame's own (symbol 0), or a hidden binding of the function around the arrow.
void Analyser::refer_hidden(Identifier& node, SymbolId Function::*binding, NameId name) {
    node.name = name;
    node.scope = scope_;
    if (frame_->home != frame_) {
        node.symbol = hidden(binding, name);
        // hidden() gives 0 when the home is direct eval code. The next line then reads
        // symbols_[0], so that entry must exist.
        node.dynamic = node.symbol == 0;
        if (symbols_[node.symbol].needs_hole) node.tdz = Identifier::Check;
    } else if (frame_->function->kind == FunctionKind::Eval && options_.eval.direct) {
        node.dynamic = true;
    } else if (frame_->function->kind == FunctionKind::DerivedConstructor && name == name_this) {
        frame_->own_this.push_back(&node);
    }
}

/// The hidden binding of the nearest function that is no arrow; 0 where eval code finds it by name.
SymbolId Analyser::hidden(SymbolId Function::*binding, NameId name) {
    Function& home = *frame_->home->function;
    if (home.kind == FunctionKind::Eval && options_.eval.direct) return 0;
    // Made on first demand and stored in the function through the member pointer, so later arrows
    // share it. It goes into the home function's scope, even if the walk stands deep inside an
    // arrow.
    if (!(home.*binding)) {
        const SymbolId symbol = add_symbol(name, SymbolKind::Hidden, home.scope, home.id, home.span);
        symbols_[symbol].home = Home::Environment;
        // In a derived constructor `this` has no value until super() returns, so its readers must
        // check.
        symbols_[symbol].needs_hole = name == name_this && home.kind == FunctionKind::DerivedConstructor;
        home.*binding = symbol;
    }
    return home.*binding;
}

/// A direct eval sees every name around it, and what `this`, `new.target` and `super` mean there.
void Analyser::see_direct_eval() {
    // A marked scope has marked parents, since an earlier call went up from it, so the loop can
    // stop there.
    for (ScopeId scope = scope_; scope && !scopes_[scope].direct_eval; scope = scopes_[scope].parent) {
        scopes_[scope].direct_eval = scopes_[scope].named = true;
    }
    hidden(&Function::this_symbol, name_this);
    const FunctionKind kind = frame_->home->function->kind;
    // This and the comparison below depend on the order of FunctionKind's members; moving one
    // changes which hidden bindings an eval gets.
    if (kind <= FunctionKind::Eval) return;
    hidden(&Function::new_target_symbol, name_new_target);
    if (kind > FunctionKind::Arrow) hidden(&Function::callee_symbol, name_active_function);
}

// --- Slots

/// Fills Scope::symbols: the symbols of each scope in the order in which they were declared.
void Analyser::list_symbols() {
    std::vector<std::uint32_t> ends(scopes_.size() + 1);
    for (const Symbol& symbol : symbols_) ++ends[symbol.scope];
    ends[0] = 0;  // given up: an own name or `arguments` that nobody uses
    // A counting sort. With symbols 1 and 3 in scope 1 and symbol 2 in scope 2, this leaves
    // ends[1] = 2 and ends[2] = 3. Filling backwards lowers them to the starts, 0 and 2, and
    // yields 1, 3, 2. The spare last entry stays 3, so the last scope also finds its end at
    // ends[scope + 1].
    for (std::size_t scope = 1; scope < ends.size(); ++scope) ends[scope] += ends[scope - 1];
    std::vector<SymbolId> sorted(ends.back());
    for (SymbolId symbol = static_cast<SymbolId>(symbols_.size()); --symbol > 0;) {
        if (const ScopeId scope = symbols_[symbol].scope) sorted[--ends[scope]] = symbol;
    }
    const std::span<const SymbolId> all = source_.tree.copy(sorted);
    for (std::size_t scope = 1; scope < scopes_.size(); ++scope) {
        scopes_[scope].symbols = all.subspan(ends[scope], ends[scope + 1] - ends[scope]);
    }
}

/// Parents come before their children, so one pass gives sibling scopes the same registers.
void Analyser::assign_slots() {
    for (Function* function : std::span(source_.functions).subspan(1)) {
        function->registers = 1 + static_cast<std::uint32_t>(function->parameters.size());
    }
    for (ScopeId id = 1; id < scopes_.size(); ++id) {
        Scope& scope = scopes_[id];
        Function& function = *source_.functions[scope.function];
        const bool module = scope.kind == ScopeKind::Module;
        // With two parameters, a function starts at register 3. If its own scope takes 3 and 4,
        // two sibling blocks both start at 5, and function.registers ends up covering the larger
        // one.
        std::uint32_t next = id == function.scope ? function.registers : scopes_[scope.parent].free_register;
        for (const SymbolId symbol_id : scope.symbols) {
            Symbol& symbol = symbols_[symbol_id];
            const bool lexical =
                symbol.kind == SymbolKind::Let || symbol.kind == SymbolKind::Const || symbol.kind == SymbolKind::Class;
            if (scope.direct_eval || symbol.exported) symbol.needs_hole |= lexical;
            if (symbol.home == Home::Global) continue;
            const bool linked = symbol.exported || symbol.kind == SymbolKind::Import ||
                                symbol.kind == SymbolKind::Function;  // the linker fills these
            if (scope.direct_eval || symbol.home == Home::Environment || (module && linked)) {
                symbol.home = module ? Home::Module : Home::Environment;
                symbol.slot = scope.environment_slots++;
            } else if (symbol.slot == 0) {  // else a parameter, which stays where the caller has put it
                // Slot 0 can mean "not set" because registers for locals start at 1 or higher.
                symbol.slot = next++;
            }
        }
        scope.free_register = next;
        function.registers = std::max(function.registers, next);
    }
}

// --- Errors

void Analyser::report(std::string message, Span span, SymbolId related) {
    if (exhausted_) return;  // what was not walked is missing everywhere
    Diagnostic found{.message = std::move(message), .spans = {{span, ""}}};
    if (related) found.spans.push_back({symbols_[related].declaration, "first declared here"});
    source_.diagnostics.push_back(std::move(found));
}

void Analyser::fail_too_deep(Span span) {
    // Only the first overflow is recorded. From then on report() stays silent, while diagnostics
    // found earlier are kept.
    if (!exhausted_) source_.diagnostics.push_back({"Maximum call stack size exceeded", {{span, ""}}, true});
    exhausted_ = true;
}

}
