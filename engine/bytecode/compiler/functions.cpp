#include <algorithm>

#include "engine/bytecode/compiler/compiler.h"
#include "engine/execution/realm.h"

namespace quor {

using namespace syntax;

Compiler::Compiler(Agent& agent, quor::Index<FunctionCode> function, Code& code, bool far_jumps)
    : Emitter(agent, code, std::max(1u, agent.heap[function].node->registers), far_jumps),
      function_code_(function),
      source_(agent.heap[function].source),
      parsed_(*agent.heap[source_].parsed),
      function_(*agent.heap[function].node) {}

bool Compiler::run() {
    // Few functions need less, and most of them not much more.
    code_.instructions.reserve(32);
    code_.constants.reserve(8);
    code_.positions.reserve(8);
    code_.sites.reserve(8);
    const bool is_derived = function_.kind == FunctionKind::DerivedConstructor;
    code_.parameters = static_cast<std::uint32_t>(function_.parameters.size());
    code_.keeps_arguments = function_.arguments_symbol || function_.rest || (function_.is_default && is_derived);
    code_.strict = function_.strict;
    code_.realm = &agent_.heap.edit(agent_.heap[source_].realm);
    function_.is_default ? default_constructor() : whole_function();
    return finish();
}

std::uint32_t Compiler::closure(const tree::Function& function, Value name) {
    code_.closures.push_back(agent_.heap.make(FunctionCode{.source = source_, .node = &function, .name = name}));
    return static_cast<std::uint32_t>(code_.closures.size() - 1);
}

/// constructor(...all) { super(...all) }, but no iterator is asked for the arguments.
void Compiler::default_constructor() {
    const bool is_derived = function_.kind == FunctionKind::DerivedConstructor;
    at(Node{.kind = Kind::ClassExpression, .span = function_.span});
    if (is_derived) {
        emit(Op::SuperCallForward);
        store_result(0);
    }
    if (function_.has_fields) initialise_fields();
    is_derived ? emit(Op::ReturnRegister, 0) : emit(Op::ReturnUndefined);
}

void Compiler::whole_function() {
    const bool generator = function_.generator;
    const bool asynchronous = function_.async || function_.has_await;  // programs may await, too
    if (generator || asynchronous) {
        suspension_ = allocate();
        emit(Op::ClearRegisters);
    }
    Label failed;
    Region region;
    if (asynchronous && !generator) {
        emit(Op::BeginAsync, suspension_);
        begin_region(region, failed);
    }
    {
        // A module's environment is there before the module runs.
        const bool is_module = function_.kind == FunctionKind::Module;
        const InScope names(*this, is_module ? 0 : function_.scope);
        if (is_module) {
            scope_ = function_.scope;
            begin_names(parsed_.scopes[scope_]);
        }
        begin_function();
        bind_parameters();
        if (generator) {
            before_fork();
            emit(Op::CreateGenerator, suspension_);
            if (asynchronous) begin_region(region, failed);
        }
        const InScope variables(*this, function_.body_scope);
        if (function_.body_scope) take_over_parameters();
        body();
    }
    if (!asynchronous) return;
    end_region(region);
    bind(failed);
    emit(Op::ThrowAsync, suspension_);
}

/// `this` and what else the frame knows goes where closures and evals can find it.
void Compiler::begin_function() {
    const FunctionKind kind = function_.kind;
    const bool has_this = kind > FunctionKind::Eval && kind != FunctionKind::Arrow;
    if (has_this && !function_.strict && (function_.uses_this || function_.has_direct_eval)) emit(Op::CoerceThis);
    const auto keep = [&](SymbolId symbol, Op load) {
        if (!symbol) return;
        emit(load, load == Op::Load ? 0 : nowhere);
        initialise_symbol(symbol);
    };
    if (kind != FunctionKind::DerivedConstructor) keep(function_.this_symbol, Op::Load);
    keep(function_.new_target_symbol, Op::LoadNewTarget);
    keep(function_.callee_symbol, Op::LoadFunction);
    keep(function_.self_symbol, Op::LoadFunction);
    keep(function_.arguments_symbol, Op::CreateArguments);
    if (kind == FunctionKind::Constructor && function_.has_fields) initialise_fields();
}

void Compiler::bind_parameters() {
    const Temporaries saved(*this);
    const auto count = static_cast<std::uint32_t>(function_.parameters.size());
    Register rest = none;
    if (function_.rest) {  // before anything is written behind the parameters
        emit(Op::CreateRestArray, count, nowhere);
        if (count == 0 || !function_.parameter_expressions) {
            destructure(*function_.rest, true);
        } else {
            store_result(rest = allocate());
        }
    }
    for (std::uint32_t i = 0; i < count; ++i) {
        const Pattern& parameter = *function_.parameters[i];
        const Register place = i + 1;
        if (local_to_initialise(parameter) == place) continue;  // where the caller has put it
        if (parameter.kind == Kind::BindingIdentifier && local_to_initialise(parameter) != none) continue;  // (a, a)
        const bool defaults_in_place =
            parameter.kind == Kind::Default && local_to_initialise(*parameter.as<Default>().target) == place;
        if (!defaults_in_place) {
            emit(Op::Load, place);
            destructure(parameter, true);
            continue;
        }
        const Default& choice = parameter.as<Default>();
        Label present;
        jump(Op::JumpIfNotUndefined, present, place);
        named_value_to(*choice.initialiser, text(choice.target->as<BindingIdentifier>().name), place, false);
        bind(present);
    }
    if (rest == none) return;
    emit(Op::Load, rest);
    destructure(*function_.rest, true);
}

/// A `var` of the body begins with the value of the parameter that has its name.
void Compiler::take_over_parameters() {
    const ScopeId body = scope_;
    for (const SymbolId variable : parsed_.scopes[body].symbols) {
        if (parsed_.symbols[variable].kind != SymbolKind::Var) continue;
        for (const SymbolId parameter : parsed_.scopes[function_.scope].symbols) {
            const Symbol& symbol = parsed_.symbols[parameter];
            if (symbol.name != parsed_.symbols[variable].name || symbol.kind == SymbolKind::FunctionSelf) continue;
            read_symbol(body, parameter);
            initialise_symbol(variable);
        }
    }
}

/// Scripts and sloppy eval code make their `var`s and functions where the code around keeps its own.
void Compiler::declare_program_names() {
    const Scope& scope = parsed_.scopes[scope_];
    const auto is_global = [&](SymbolId id) { return parsed_.symbols[id].home == Home::Global; };
    if (std::ranges::none_of(scope.symbols, is_global)) return create_functions(scope);
    emit(Op::DeclareNames);
    std::vector<const FunctionDeclaration*> functions(scope.functions.begin(), scope.functions.end());
    if (function_.kind == FunctionKind::Eval) std::ranges::reverse(functions);  // the last one comes first
    for (const FunctionDeclaration* declaration : functions) {
        create_closure(*declaration->function, text(declaration->binding->name));
        if (is_global(declaration->binding->symbol)) {
            emit_wide(Op::DeclareFunction, 0, text_constant(declaration->binding->name));
        } else {
            initialise_symbol(declaration->binding->symbol);
        }
    }
    for (const SymbolId id : scope.symbols) {
        const Symbol& symbol = parsed_.symbols[id];
        if (symbol.kind == SymbolKind::Var && is_global(id)) emit_wide(Op::DeclareVar, 0, text_constant(symbol.name));
    }
}

void Compiler::body() {
    const FunctionKind kind = function_.kind;
    if (kind == FunctionKind::Script || kind == FunctionKind::Eval) {
        declare_program_names();
        completion_ = allocate();
        reset_completion();
    } else if (kind != FunctionKind::Module) {  // there the linker makes them
        create_functions(parsed_.scopes[scope_]);
    }
    if (function_.fields) fields();
    for (const Statement* item : function_.body) {
        statement(*item);
        const bool is_super = item->kind == Kind::ExpressionStatement &&
                              item->as<ExpressionStatement>().expression->kind == Kind::Call &&
                              item->as<ExpressionStatement>().expression->as<Call>().callee->kind == Kind::Super;
        this_is_ready_ |= is_super && !function_.this_symbol;
    }
    if (is_unreachable()) return;
    if (kind == FunctionKind::DerivedConstructor && this_is_ready_) return emit(Op::ReturnRegister, 0);
    completion_ == none ? load_undefined() : emit(Op::Load, completion_);
    return_result();
}

}
