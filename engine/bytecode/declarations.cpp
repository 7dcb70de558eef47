// Scripts and eval code: their declarations, and running them.

#include <algorithm>

#include "engine/bytecode/operations.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/module.h"
#include "engine/execution/script.h"
#include "engine/objects/array.h"

namespace quor {

using syntax::FunctionKind;
using syntax::Home;
using syntax::ParsedSource;
using syntax::Scope;
using syntax::ScopeKind;
using syntax::SymbolId;
using syntax::SymbolKind;

namespace {

std::string text(Agent& agent, PropertyKey name) { return to_utf8(agent, key_text(agent, name)); }
Threw throw_syntax_error(Agent& agent, std::string_view message) {
    return agent.throw_error(ErrorType::SyntaxError, message);
}

const FunctionCode& running_code(const Agent& agent) {
    return agent.heap[code_of(agent.heap, agent.frame->registers[-1])];
}

const ParsedSource& source_of(const Agent& agent, Value info) {
    return *agent.heap[Index<SourceCodeHeapData>(info)].parsed;
}

/// The environment where a sloppy eval makes its variables; 0: the global object. Its own scope is passed over.
Slots variable_environment(const Agent& agent) {
    for (Slots at = agent.frame->environment; at; at = outer_environment(agent.heap, at)) {
        if (environment_kind(agent.heap, at) != EnvironmentKind::Named) continue;
        const Value info = agent.heap.slots[at][1];
        const ParsedSource& source = source_of(agent, info);
        const syntax::Function& function = *source.functions[source.scopes[scope_of(info)].function];
        if (function.kind == FunctionKind::Script || (function.kind == FunctionKind::Eval && !function.strict))
            continue;
        if (scope_of(info) == function.body_scope || scope_of(info) == function.scope) return at;
    }
    return {};
}

/// 9.1.1.4.15 CanDeclareGlobalVar, 9.1.1.4.16 CanDeclareGlobalFunction
ThrowOr<bool> can_declare(Agent& agent, PropertyKey name, bool function, Gc gc) {
    const Object global = agent.realm().global_object;
    const auto existing = TRY(get_own_property(agent, global, name, gc));
    if (!existing) return is_extensible(agent, agent.realm().global_object, gc);
    if (!function || existing->configurable.value_or(false)) return true;
    return existing->is_data() && existing->writable.value_or(false) && existing->enumerable.value_or(false);
}

/// Whether a script has declared the name by a top-level let, const or class.
bool is_global_lexical(const Agent& agent, PropertyKey name) {
    return position_of(agent.heap, agent.heap[agent.realm().global_lexicals].shape, name).has_value();
}

/// Refuses a top-level let, const or class that would hide a global which can't be deleted.
ThrowOr<void> check_lexical(Agent& agent, const Scoped<PropertyKey>& name, Gc gc) {
    const auto own = TRY(get_own_property(agent, agent.realm().global_object, name, gc));
    if (!is_global_lexical(agent, name) && (!own || own->configurable.value_or(false))) return {};
    return throw_syntax_error(agent, "Redeclaration of restricted global property '" + text(agent, name) + "'.");
}

/// Whether a `var` of eval code clashes in the very scope that gets it: with let, const or class, or with any name when
/// the eval stands among a function's parameters.
bool clashes(const Agent& agent, Slots variables, std::string_view name) {
    const Value info = agent.heap.slots[variables][1];
    const ParsedSource& source = source_of(agent, info);
    const syntax::Scope& scope = source.scopes[scope_of(info)];
    const bool parameters =
        scope_of(info) == source.functions[scope.function]->scope && source.functions[scope.function]->body_scope != 0;
    return std::ranges::any_of(scope.symbols, [&](SymbolId id) {
        const syntax::Symbol& symbol = source.symbols[id];
        const bool lexical =
            symbol.kind == SymbolKind::Let || symbol.kind == SymbolKind::Const || symbol.kind == SymbolKind::Class;
        return (lexical || (parameters && symbol.kind != SymbolKind::FunctionSelf)) &&
               source.names.text(symbol.name) == name;
    });
}

/// A `var` or function of eval code, whose own source this is, goes to the environment `variables` (0: the global object).
/// No scope on the way there may have the name.
ThrowOr<void> check_eval_variable(Agent& agent, Slots variables, const ParsedSource& own, PropertyKey name) {
    if (!variables && is_global_lexical(agent, name))
        return throw_syntax_error(agent, "Redeclaration of lexical declaration '" + text(agent, name) + "'");
    const String key = key_text(agent, name);
    const std::string_view words = text_of(agent, key);
    const auto refuse = [&] {
        return throw_syntax_error(agent, "Redeclaration of variable '" + text(agent, name) + "'");
    };
    for (Slots at = agent.frame->environment; at && at != variables; at = outer_environment(agent.heap, at)) {
        if (environment_kind(agent.heap, at) != EnvironmentKind::Named) continue;
        const Value info = agent.heap.slots[at][1];
        const ParsedSource& source = source_of(agent, info);
        if (&source == &own || source.scopes[scope_of(info)].kind == ScopeKind::Catch) continue;
        if (find_symbol(agent, at, words)) return refuse();
    }
    if (variables && clashes(agent, variables, words)) return refuse();
    return {};
}

}

/// 16.1.7 GlobalDeclarationInstantiation and 19.2.1.3 EvalDeclarationInstantiation, up to the bindings themselves
ThrowOr<void> declare_names(Agent& agent, Gc gc) {
    const Scoped source_code(agent, running_code(agent).source);
    const ParsedSource& source = *agent.heap[*source_code].parsed;
    const syntax::Function& program = *source.program;
    const bool eval = program.kind == FunctionKind::Eval;
    const Slots variables = eval ? variable_environment(agent) : Slots();
    const auto each_global = [&](auto&& visit) -> ThrowOr<void> {
        for (const SymbolId id : source.scopes[program.scope].symbols) {
            const syntax::Symbol& symbol = source.symbols[id];
            if (symbol.home != Home::Global) continue;
            TRY(visit(symbol, Scoped(agent, PropertyKey(name_string(agent, *source_code, symbol.name)))));
        }
        return {};
    };
    const auto is_variable = [](const syntax::Symbol& symbol) {
        return symbol.kind == SymbolKind::Var || symbol.kind == SymbolKind::Function;
    };

    TRY(each_global([&](const syntax::Symbol& symbol, const Scoped<PropertyKey>& name) -> ThrowOr<void> {
        if (!is_variable(symbol)) return check_lexical(agent, name, gc);
        if (eval) return check_eval_variable(agent, variables, source, name);
        if (!is_global_lexical(agent, name)) return {};
        return throw_syntax_error(agent, "Redeclaration of lexical binding '" + text(agent, name) + "'.");
    }));
    if (!variables) {
        TRY(each_global([&](const syntax::Symbol& symbol, const Scoped<PropertyKey>& name) -> ThrowOr<void> {
            if (!is_variable(symbol)) return {};
            const bool function = symbol.kind == SymbolKind::Function;
            if (TRY(can_declare(agent, name, function, gc))) return {};
            const std::string what = !function ? "global variable" : eval ? "global function" : "of global function";
            return agent.throw_type_error("Cannot declare " + what + " '" + text(agent, name) + "'.");
        }));
    }
    return each_global([&](const syntax::Symbol& symbol, PropertyKey name) -> ThrowOr<void> {
        if (is_variable(symbol)) return {};
        add_property(agent, agent.realm().global_lexicals, name, Value(),
                     symbol.kind == SymbolKind::Const ? Enumerable : Enumerable | Writable);
        return {};
    });
}

namespace {

/// The object that holds what sloppy evals have declared in an environment.
Object eval_variables(Agent& agent, Slots environment) {
    if (!agent.heap.slots[environment][2]) {
        const Object made = create_object_with_prototype(agent, null);
        agent.heap.slots[environment][2] = made;
    }
    return Object(agent.heap.slots[environment][2]);
}

/// The variable that an eval declares once more; null: a new one, which may hide the function's own name.
const syntax::Symbol* find_declared(Agent& agent, Slots environment, PropertyKey name) {
    const String key = key_text(agent, name);
    const syntax::Symbol* symbol = find_symbol(agent, environment, text_of(agent, key));
    return symbol && symbol->kind != SymbolKind::FunctionSelf ? symbol : nullptr;
}

}

/// 9.1.1.4.18 CreateGlobalFunctionBinding, or a function's variable
ThrowOr<void> declare_function(Agent& agent, PropertyKey name, Value function, Gc gc) {
    const bool eval = running_code(agent).node->kind == FunctionKind::Eval;
    if (const Slots variables = eval ? variable_environment(agent) : Slots()) {
        if (const syntax::Symbol* symbol = find_declared(agent, variables, name)) {
            agent.heap.slots[variables][first_variable(true) + symbol->slot] = function;
            return {};
        }
        return CreateDataPropertyOrThrow(agent, eval_variables(agent, variables), name, function, gc);
    }
    const Scoped kept(agent, function);
    const auto existing = TRY(get_own_property(agent, agent.realm().global_object, name, gc));
    PropertyDescriptor descriptor;
    descriptor.value = *kept;
    if (!existing || existing->configurable.value_or(false)) {
        descriptor.writable = descriptor.enumerable = true;
        descriptor.configurable = eval;
    }
    TRY(DefinePropertyOrThrow(agent, agent.realm().global_object, name, descriptor, gc));
    return Set(agent, agent.realm().global_object, name, *kept, OnRefusal::Ignore, gc);
}

/// 9.1.1.4.17 CreateGlobalVarBinding, or a function's variable
ThrowOr<void> declare_var(Agent& agent, PropertyKey name, Gc gc) {
    const bool eval = running_code(agent).node->kind == FunctionKind::Eval;
    if (const Slots variables = eval ? variable_environment(agent) : Slots()) {
        if (find_declared(agent, variables, name)) return {};
        const Object object = eval_variables(agent, variables);
        if (lookup_own(agent, object, name).kind != PropertySlot::Absent) return {};
        return CreateDataPropertyOrThrow(agent, object, name, undefined, gc);
    }
    if (TRY(HasOwnProperty(agent, agent.realm().global_object, name, gc))) return {};
    if (!TRY(is_extensible(agent, agent.realm().global_object, gc))) return {};
    PropertyDescriptor descriptor = PropertyDescriptor::data(undefined);
    descriptor.configurable = eval;
    return DefinePropertyOrThrow(agent, agent.realm().global_object, name, descriptor, gc);
}

// --- Scripts and eval

Threw throw_diagnostic(Agent& agent, const ParsedSource& source, std::string_view before) {
    const syntax::Diagnostic& first = source.diagnostics.front();
    if (first.stack_exhausted) return agent.throw_range_error(first.message);
    return throw_syntax_error(agent, (first.misplaced ? "" : std::string(before)) + first.message);
}

namespace {

/// The first of the functions around a direct eval that isn't an arrow, and the private names on the way.
syntax::EvalContext context_of(const Agent& agent) {
    syntax::EvalContext context{.direct = true};
    bool found = false;
    for (Slots at = agent.frame->environment; at; at = outer_environment(agent.heap, at)) {
        if (environment_kind(agent.heap, at) != EnvironmentKind::Named) continue;
        const Value info = agent.heap.slots[at][1];
        const ParsedSource& source = source_of(agent, info);
        const Scope& scope = source.scopes[scope_of(info)];
        for (const SymbolId id : scope.symbols) {
            if (source.symbols[id].kind == SymbolKind::PrivateName)
                context.private_names.push_back(source.names.text(source.symbols[id].name));
        }
        const FunctionKind kind = source.functions[scope.function]->kind;
        if (found || kind == FunctionKind::Arrow || kind == FunctionKind::Eval) continue;
        found = true;
        context.in_function = kind > FunctionKind::Eval;
        context.in_method = kind > FunctionKind::Arrow;
        context.in_derived_constructor = kind == FunctionKind::DerivedConstructor;
        context.in_field = kind == FunctionKind::Fields;
    }
    return context;
}

}

Index<FunctionCode> add_source(Agent& agent, std::shared_ptr<const ParsedSource> parsed, std::string name,
                               Index<RealmRecord> realm, Word module) {
    SourceCodeHeapData source;
    source.parsed = std::move(parsed);
    source.name = std::move(name);
    source.realm = realm;
    source.module = module;
    if (!module) source.maker = running_module(agent, false).word();
    const syntax::Function* program = source.parsed->program;
    agent.heap.charge(source.owned_bytes());
    const Index<SourceCodeHeapData> index = agent.heap.make(std::move(source));
    return agent.heap.make(FunctionCode{.source = index, .node = program});
}

/// 19.2.1.1 PerformEval
ThrowOr<> PerformEval(Agent& agent, Value x, bool strict_caller, bool direct, Gc gc) {
    if (!x.is_string()) return x;
    TRY(agent.host.ensure_can_compile_strings(agent));
    syntax::ParseOptions options{
        .goal = syntax::Goal::Eval, .strict = strict_caller, .stack_limit = agent.native_stack_limit};
    if (direct) options.eval = context_of(agent);
    const String code(x);
    demand_tree(agent, text_of(agent, code).size());
    std::shared_ptr<const ParsedSource> parsed = syntax::parse(std::string(text_of(agent, code)), options);
    if (!parsed->diagnostics.empty()) return throw_diagnostic(agent, *parsed, "Invalid eval source text: ");
    const Word module = direct ? agent.heap[running_code(agent).source].module : Word();
    const Index<FunctionCode> program = add_source(agent, std::move(parsed), "eval", realm_index(agent), module);
    const Slots environment = direct ? agent.frame->environment : Slots();
    return run_program(agent, program, environment, agent.realm().global_object, gc);
}

ThrowOr<> direct_eval(Agent& agent, Value* base, std::uint32_t count, bool strict, Gc gc) {
    if (*base != agent.realm()[Intrinsic::eval]) return call_on_stack(agent, base, count, gc);
    return count ? PerformEval(agent, base[2], strict, true, gc) : ThrowOr<>(undefined);
}

ThrowOr<> direct_eval_spread(Agent& agent, Value* base, bool strict, Gc gc) {
    if (*base != agent.realm()[Intrinsic::eval]) return call_spread(agent, base, Spread::Call, gc);
    const std::span<const Value> arguments = plain_slots(agent, Object(base[2]));
    return arguments.empty() ? ThrowOr<>(undefined) : PerformEval(agent, arguments[0], strict, true, gc);
}

ThrowOr<> evaluate_script(Agent& agent, std::string_view code, std::string name, Gc gc) {
    std::shared_ptr<const ParsedSource> parsed =
        syntax::parse(std::string(code), {.goal = syntax::Goal::Script, .stack_limit = agent.native_stack_limit});
    if (!parsed->diagnostics.empty()) return throw_diagnostic(agent, *parsed, "");
    const Index<FunctionCode> program =
        add_source(agent, std::move(parsed), std::move(name), realm_index(agent), Word());
    return run_program(agent, program, Slots(), agent.realm().global_object, gc);
}

Index<RealmRecord> realm_index(Agent& agent) {
    const RealmRecord& realm = agent.realm();
    return *std::ranges::find_if(agent.realms, [&](Index<RealmRecord> each) { return &agent.heap[each] == &realm; });
}

}
