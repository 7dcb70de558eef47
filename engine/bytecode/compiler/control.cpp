// Scopes, handlers, and the ways out of statements.

#include "engine/bytecode/compiler/compiler.h"
#include "engine/execution/environment.h"

namespace quor {

using namespace syntax;

// --- Scopes

Compiler::InScope::InScope(Compiler& compiler, ScopeId scope)
    : compiler_(compiler), outer_(scope ? std::exchange(compiler.scope_, scope) : compiler.scope_) {
    if (!scope) return;
    const Scope& names = compiler.parsed_.scopes[scope];
    entered_ = names.enters_environment();
    if (entered_) {
        compiler.enter_environment(scope);
        control_ = {.kind = Control::Environment, .outer = compiler.control_};
        compiler.control_ = &control_;
    }
    compiler.begin_names(names);
}

Compiler::InScope::~InScope() {
    compiler_.scope_ = outer_;
    if (!entered_) return;
    compiler_.control_ = control_.outer;
    if (!compiler_.is_unreachable()) compiler_.emit(Op::ExitScope, 1);
}

void Compiler::enter_environment(ScopeId id) {
    const Scope& scope = parsed_.scopes[id];
    if (!scope.named) return emit_wide(Op::EnterScope, 0, scope.environment_slots);
    emit_wide(Op::EnterNamedScope, scope.environment_slots, constant(scope_info(source_.number(), id)));
}

/// What the names of a scope hold before the first statement.
void Compiler::begin_names(const Scope& scope) {
    too_many_variables_ |= first_variable(true) + scope.environment_slots > 0xFFFF;
    for (const SymbolId id : scope.symbols) {
        const Symbol& symbol = parsed_.symbols[id];
        if (symbol.kind == SymbolKind::Var && id != function_.arguments_symbol) {
            if (symbol.home == Home::Stack) begin_undefined(symbol.slot);
            if (symbol.home != Home::Environment) continue;
            load_undefined();
            initialise_symbol(id);
        } else if (symbol.needs_hole && symbol.home == Home::Stack) {
            emit(Op::StoreHole, symbol.slot);
        }
    }
}

/// Functions are there before the first statement of their scope.
void Compiler::create_functions(const Scope& scope) {
    for (const FunctionDeclaration* declaration : scope.functions) {
        create_closure(*declaration->function, text(declaration->binding->name));
        initialise_symbol(declaration->binding->symbol);
    }
}

// --- Handlers

void Compiler::begin_region(Region& region, Label& handler) {
    before_fork();
    region = {&handler, position()};
}

void Compiler::end_region(Region& region) {
    if (region.start == position()) return;
    // The handler's label is bound later: until then the row names it by its place in the list of jumps.
    add_handler(region.start, *region.handler);
}

// --- Ways out

/// Leaves everything up to the exit's target, with the result when it is a return. Code on the way out isn't covered by
/// the handlers that it leaves.
void Compiler::leave_by(Exit exit) {
    const Temporaries saved(*this);
    std::vector<Region*> left;
    std::uint32_t environments = 0;
    const Control* control = control_;
    for (; control != exit.target; control = control->outer) {
        if (control->region) {
            end_region(*control->region);
            left.push_back(control->region);
        }
        if (control->kind == Control::Environment) {
            ++environments;
        } else if (control->kind == Control::Iterator) {
            emit(Op::IteratorClose, control->iterator);
        } else if (control->kind == Control::AsyncIterator) {
            const Register value = allocate();
            if (exit.kind == Exit::Return) store_result(value);
            close_async_iterator(control->iterator, false);
            if (exit.kind == Exit::Return) emit(Op::Load, value);
        } else if (control->kind == Control::Finally) {
            break;
        }
    }
    if (control != exit.target) {
        Finally& finaliser = *control->finaliser;
        const auto known = std::ranges::find(finaliser.exits, exit);
        const auto number = Finally::first_exit + (known - finaliser.exits.begin());
        if (known == finaliser.exits.end()) finaliser.exits.push_back(exit);
        if (exit.kind == Exit::Return) store_result(finaliser.value);
        if (environments) emit(Op::ExitScope, environments);
        emit_wide(Op::LoadIntegerTo, finaliser.way, static_cast<std::uint32_t>(number));
        jump(Op::Jump, finaliser.entry);
    } else if (exit.kind == Exit::Return) {
        return_result();
    } else {
        if (environments) emit(Op::ExitScope, environments);
        Label& target = exit.kind == Exit::Break ? *control->break_target : *control->continue_target;
        jump(target.position == Label::none ? Op::Jump : Op::Loop, target);
    }
    for (Region* region : left) region->start = position();
}

/// Behind a `finally` block: goes on the way that led there.
void Compiler::finish_finally(Finally& finaliser) {
    Label done, next;
    compare_jump(Op::JumpIfStrictlyEqualInteger, finaliser.way, Finally::normal, done);
    if (!finaliser.exits.empty()) {
        compare_jump(Op::JumpIfNotStrictlyEqualInteger, finaliser.way, Finally::thrown, next);
    }
    emit(Op::Load, finaliser.value);
    emit(Op::Throw);
    for (std::size_t i = 0; i < finaliser.exits.size(); ++i) {
        bind(next);
        next = {};
        const Exit exit = finaliser.exits[i];
        if (i + 1 < finaliser.exits.size()) {
            compare_jump(Op::JumpIfNotStrictlyEqualInteger, finaliser.way,
                         static_cast<std::uint32_t>(Finally::first_exit + i), next);
        }
        if (exit.kind == Exit::Return) emit(Op::Load, finaliser.value);
        leave_by(exit);
    }
    bind(next);
    bind(done);
}

void Compiler::jump_statement(const Jump& jump) {
    const bool is_break = jump.kind == Kind::Break;
    const auto has_label = [&](const Control& control) {
        for (const Node* node = control.labelled; node && node->kind == Kind::Labelled;
             node = node->as<Labelled>().body) {
            if (node->as<Labelled>().label == jump.label) return true;
        }
        return false;
    };
    for (const Control* control = control_; control; control = control->outer) {
        if (!(is_break ? control->break_target : control->continue_target)) continue;
        if (jump.label ? has_label(*control) : control->plain) {
            return leave_by({is_break ? Exit::Break : Exit::Continue, control});
        }
    }
}

/// Calls return() and waits for its answer; on the way of a throw what that throws is dropped.
void Compiler::close_async_iterator(Register iterator, bool quietly) {
    Label closed;
    Region region;
    if (quietly) begin_region(region, closed);
    jump(Op::AsyncIteratorClose, closed, iterator);
    await_result();
    if (!quietly) emit(Op::ThrowIfNotObject);
    if (quietly) end_region(region);
    bind(closed);
}

/// Where a throw arrives that leaves an iteration: closes the iterator and lets the throw go on.
void Compiler::close_and_throw(Register iterator, Register scope, bool async) {
    emit(Op::RestoreScope, scope);
    if (async) {
        const Register thrown = allocate();
        store_result(thrown);
        close_async_iterator(iterator, true);
        emit(Op::Load, thrown);
    } else {
        emit(Op::IteratorCloseQuietly, iterator);
    }
    emit(Op::Throw);
}

// --- Return

void Compiler::return_statement(const Return& statement) {
    if (!statement.argument) {
        load_undefined();
        return leave_by({Exit::Return, nullptr});
    }
    return_value(*statement.argument);
}

/// Whether nothing is to be done between a return's value and the return itself.
bool Compiler::returns_at_once() const {
    for (const Control* control = control_; control; control = control->outer) {
        if (control->kind != Control::Environment && control->kind != Control::Jumps) return false;
    }
    return suspension_ == none;
}

void Compiler::return_value(const Expression& node) {
    if (node.kind == Kind::Conditional && returns_at_once()) {
        Label otherwise;
        condition(*node.as<Conditional>().test, false, otherwise);
        return_value(*node.as<Conditional>().consequent);
        bind(otherwise);
        return return_value(*node.as<Conditional>().alternate);
    }
    value(node);
    if (function_.async && function_.generator) await_result();
    leave_by({Exit::Return, nullptr});
}

/// Ends the function with the result.
void Compiler::return_result() {
    if (suspension_ != none && (function_.async || !function_.generator)) return emit(Op::ReturnAsync, suspension_);
    if (function_.kind != FunctionKind::DerivedConstructor) return emit_return();
    const Temporaries saved(*this);
    Register object = 0;
    if (function_.this_symbol) {
        const Register returned = allocate();
        store_result(returned);
        object = allocate();
        emit(Op::GetScoped, object, parsed_.hops(scope_, function_.this_symbol),
             slot_of(parsed_.symbols[function_.this_symbol]));
        emit(Op::Load, returned);
    }
    emit(Op::ReturnDerived, object);
}

}
