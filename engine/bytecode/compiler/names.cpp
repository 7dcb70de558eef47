#include "engine/bytecode/compiler/compiler.h"
#include "engine/execution/environment.h"

namespace quor {

using namespace syntax;

namespace {

/// Whether a binding refuses assignments after its initialisation.
bool is_constant(SymbolKind kind) {
    return kind == SymbolKind::Const || kind == SymbolKind::Import || kind == SymbolKind::ClassSelf ||
           kind == SymbolKind::FunctionSelf;
}

}

std::uint32_t Compiler::slot_of(const Symbol& symbol) const {
    return first_variable(parsed_.scopes[symbol.scope].named) + symbol.slot;
}

// --- Reading

Compiler::Register Compiler::local(const Expression& node) const {
    if (node.kind == Kind::This) {
        const This& name = node.as<This>();
        const bool own = name.symbol == 0 && !name.dynamic && !this_may_be_hole();
        return own ? 0 : none;
    }
    if (node.kind != Kind::Identifier) return none;
    const Identifier& name = node.as<Identifier>();
    if (name.symbol == 0 || name.dynamic || name.tdz != Identifier::Never) return none;
    const Symbol& symbol = parsed_.symbols[name.symbol];
    return symbol.home == Home::Stack ? symbol.slot : none;
}

void Compiler::read(const Identifier& name, bool or_undefined) {
    if (name.symbol == 0 || name.dynamic) {
        if (is_undefined(name)) return load_undefined();
        const SourceCodeHeapData& source = agent_.heap[source_];
        if (source.embedded && !name.dynamic) {  // scripts may have replaced the global
            if (const Value builtin = builtin_named(agent_.heap[source.realm], name_text(name.name)))
                return load(builtin);
        }
        at(name);
        const std::uint32_t text = text_constant(name.name);
        if (name.dynamic) return emit_wide(or_undefined ? Op::GetNameOrUndefined : Op::GetName, 0, text);
        return emit_wide(or_undefined ? Op::GetGlobalOrUndefined : Op::GetGlobal, nowhere, text);
    }
    const Symbol& symbol = parsed_.symbols[name.symbol];
    if (symbol.home == Home::Global) {
        at(name);
        return emit_wide(Op::GetGlobal, nowhere, text_constant(name.name));
    }
    if (name.tdz == Identifier::Always && symbol.home == Home::Stack) {
        return throw_before_declaration(name);
    } else if (symbol.home != Home::Stack && name.tdz != Identifier::Never) {
        // Of all imports only a namespace is there from the start: a plain constant.
        at(name);
        if (symbol.kind == SymbolKind::Import) return read_import(name);
        return emit(Op::GetScopedChecked, nowhere, parsed_.hops(name), slot_of(symbol));
    } else {
        read_symbol(name.scope, name.symbol);
    }
    if (name.tdz == Identifier::Never) return;
    at(name);
    emit_wide(Op::ThrowIfHole, 0, text_constant(name.name));
}

void Compiler::throw_error(ErrorType type, std::string_view before, NameId name, std::string_view behind) {
    const std::string message = std::string(before).append(name_text(name)).append(behind);
    emit_wide(Op::ThrowError, std::uint32_t(type), constant(intern(agent_.heap, message)));
}

void Compiler::throw_before_declaration(const Identifier& name) {
    at(name);
    throw_error(ErrorType::ReferenceError, "can't access lexical declaration '", name.name, "' before initialization");
}

void Compiler::read_symbol(ScopeId from, SymbolId id) {
    const Symbol& symbol = parsed_.symbols[id];
    if (symbol.home == Home::Stack) {
        before_read(symbol.slot);
        return emit(Op::Load, symbol.slot);
    }
    emit(Op::GetScoped, nowhere, parsed_.hops(from, id), slot_of(symbol));
}

void Compiler::this_value(const This& node) {
    bool may_be_hole = this_may_be_hole();
    if (node.symbol) {
        read_symbol(node.scope, node.symbol);
        may_be_hole = node.tdz != Identifier::Never;
    } else if (node.dynamic) {
        return emit_wide(Op::GetName, 0, text_constant(name_this));
    } else {
        emit(Op::Load, 0);
    }
    if (!may_be_hole) return;
    at(node);
    emit(Op::ThrowIfThisHole);
}

/// The `this` that goes with a `super`.
void Compiler::super_this(const Super& node) {
    if (node.dynamic) return emit_wide(Op::GetName, 0, text_constant(name_this));
    const tree::Function& home = home_of(node);
    if (home.this_symbol) {
        read_symbol(node.scope, home.this_symbol);
    } else {
        emit(Op::Load, 0);
    }
    if (home.kind != FunctionKind::DerivedConstructor) return;
    at(node);
    emit(Op::ThrowIfThisHole);
}

void Compiler::new_target(const NewTarget& node) {
    if (node.symbol) return read_symbol(node.scope, node.symbol);
    if (node.dynamic) return emit_wide(Op::GetName, 0, text_constant(name_new_target));
    emit(Op::LoadNewTarget, nowhere);
}

void Compiler::private_name(const Identifier& name, Register target) {
    if (name.symbol) {
        read_symbol(name.scope, name.symbol);
    } else {
        emit_wide(Op::GetName, 0, text_constant(name.name));
    }
    move_result(target);
}

const tree::Function& Compiler::home_of(const Super& node) const {
    return node.symbol ? *parsed_.functions[parsed_.scopes[parsed_.symbols[node.symbol].scope].function] : function_;
}

/// The function whose home object `super` looks at.
void Compiler::super_function(const Super& node, Register target) {
    if (node.symbol) {
        read_symbol(node.scope, node.symbol);
    } else if (node.dynamic) {
        emit_wide(Op::GetName, 0, text_constant(name_active_function));
    } else {
        emit(Op::LoadFunction, nowhere);
    }
    move_result(target);
}

// --- Writing

Compiler::Register Compiler::assignable_local(const Expression& node) const {
    if (node.kind != Kind::Identifier) return none;
    const Register found = local(node);
    return found == none || is_constant(parsed_.symbols[node.as<Identifier>().symbol].kind) ? none : found;
}

void Compiler::write(const Identifier& name, bool keeps_result) {
    at(name);
    if (name.symbol == 0 || name.dynamic) {
        const bool strict = parsed_.scopes[name.scope].strict;
        return emit_wide(name.dynamic ? Op::PutName : Op::PutGlobal, strict, text_constant(name.name));
    }
    const Symbol& symbol = parsed_.symbols[name.symbol];
    if (symbol.home == Home::Global) {
        return emit_wide(Op::PutGlobal, parsed_.scopes[name.scope].strict, text_constant(name.name));
    }
    if (name.tdz != Identifier::Never) {
        if (name.tdz == Identifier::Always && symbol.home == Home::Stack) return throw_before_declaration(name);
        const Temporaries saved(*this);
        const Register value = allocate();
        store_result(value);
        read_symbol(name.scope, name.symbol);
        at(name);
        emit_wide(Op::ThrowIfHole, true, text_constant(name.name));
        emit(Op::Load, value);
    }
    if (symbol.kind == SymbolKind::Import)
        return throw_error(ErrorType::TypeError, "Cannot assign to immutable binding '", name.name, "'.");
    if (is_constant(symbol.kind)) {
        if (symbol.kind == SymbolKind::FunctionSelf && !parsed_.scopes[name.scope].strict) return;
        return emit_wide(Op::ThrowConstant, 0, text_constant(name.name));
    }
    if (symbol.home == Home::Stack) return keeps_result ? store_result(symbol.slot) : move_result(symbol.slot);
    const Register value = keeps_result ? result_register() : take_result();
    emit(Op::PutScoped, value, parsed_.hops(name), slot_of(symbol));
}

// --- First values

Compiler::Register Compiler::local_to_initialise(const Pattern& target) const {
    if (target.kind != Kind::BindingIdentifier) return none;
    const BindingIdentifier& name = target.as<BindingIdentifier>();
    const Symbol& symbol = parsed_.symbols[name.symbol];
    return name.dynamic || symbol.home != Home::Stack ? none : symbol.slot;
}

void Compiler::initialise(const BindingIdentifier& name) {
    const Symbol& symbol = parsed_.symbols[name.symbol];
    const bool variable = symbol.kind == SymbolKind::Var || symbol.kind == SymbolKind::Function;
    if (name.dynamic) {
        at(name);
        return emit_wide(Op::PutName, parsed_.scopes[scope_].strict, text_constant(name.name));
    }
    if (symbol.home == Home::Global) {
        at(name);
        return emit_wide(variable ? Op::PutGlobal : Op::InitGlobal, variable && function_.strict,
                         text_constant(name.name));
    }
    initialise_symbol(name.symbol);
}

void Compiler::initialise_symbol(SymbolId id) {
    const Symbol& symbol = parsed_.symbols[id];
    if (symbol.home == Home::Stack) return move_result(symbol.slot);
    const Register value = take_result();
    emit(Op::PutScoped, value, parsed_.hops(scope_, id), slot_of(symbol));
}

}
