#include <algorithm>

#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

// A call's function lies in a register, `this` behind it, then the arguments: the callee's frame begins there. So each
// is evaluated straight into its place, above everything else that is alive.

/// Arguments that go into an Array first: their number is unknown, or there are too many for registers.
bool Compiler::wants_array(List<Expression*> arguments) {
    constexpr std::size_t most = 4000;
    return arguments.size() > most ||
           std::ranges::any_of(arguments, [](const Expression* item) { return item->kind == Kind::Spread; });
}

void Compiler::argument_array(List<Expression*> arguments, Register target) {
    if (arguments.size() == 1) {
        const Temporaries saved(*this);
        value(*arguments[0]->as<Spread>().argument);
        at(*arguments[0]);
        return emit(Op::ArrayOfSpread, target);
    }
    const syntax::Array all{Node{.kind = Kind::Array}, arguments};
    array(all, target);
}

void Compiler::arguments(List<Expression*> arguments, Register first) {
    for (const Expression* argument : arguments) {
        const Temporaries saved(*this);
        build(*argument, first++);
    }
}

/// Allocates the registers of a call, arguments included.
Compiler::Register Compiler::allocate_call(List<Expression*> arguments) {
    return allocate(2 + (wants_array(arguments) ? 1 : static_cast<std::uint32_t>(arguments.size())));
}

bool Compiler::callee(const Expression& node, Register base) {
    const Temporaries saved(*this);
    switch (node.kind) {
        case Kind::Member: {
            const Member& member = node.as<Member>();
            if (member.object->kind == Kind::Super) break;
            build(*member.object, base + 1);
            if (read_export(member)) return move_result(base), true;
            short_circuit(node, base + 1);
            at(node);
            const std::uint32_t name = constant(key(member.name));
            if (name <= 0xFFFF) {
                emit(Op::GetMethod, base, 0, name);
            } else {
                const Register long_name = allocate();
                emit_wide(Op::LoadConstantTo, long_name, name);
                emit(Op::GetMethodByElement, base, long_name);
            }
            return true;
        }
        case Kind::Index: {
            const syntax::Index& index = node.as<syntax::Index>();
            if (index.object->kind == Kind::Super) break;
            build(*index.object, base + 1);
            short_circuit(node, base + 1);
            const Register key = tested(*index.key);
            at(node);
            emit(Op::GetMethodByElement, base, key);
            return true;
        }
        case Kind::PrivateMember: {
            const PrivateMember& member = node.as<PrivateMember>();
            build(*member.object, base + 1);
            short_circuit(node, base + 1);
            const Register name = allocate();
            private_name(*member.name, name);
            at(node);
            emit(Op::GetPrivate, base + 1, name, base);
            return true;
        }
        case Kind::Identifier: {
            const Identifier& name = node.as<Identifier>();
            if (!name.dynamic) break;
            at(node);
            emit_wide(Op::GetNameAndThis, base, text_constant(name.name));
            return true;
        }
        case Kind::Chain: {  // (a?.b)(): the call is outside the chain, but `this` is `a`
            const auto clear = [&](Register place) { emit_wide(Op::LoadConstantTo, place, constant(undefined)); };
            const auto links = [&] {
                if (!callee(*node.as<Chain>().expression, base)) clear(base + 1);
            };
            chain(links, [&] { clear(base), clear(base + 1); });
            return true;
        }
        default: break;
    }
    const bool is_super = (node.kind == Kind::Member && node.as<Member>().object->kind == Kind::Super) ||
                          (node.kind == Kind::Index && node.as<syntax::Index>().object->kind == Kind::Super);
    if (is_super) {
        const Place found = place(node);
        get(found);
        store_result(base);
        emit(Op::Move, base + 1, found.object);
        return true;
    }
    value_to(node, base);
    return false;
}

void Compiler::call(const Call& node) {
    if (node.callee->kind == Kind::Super) return super_call(node, true);
    const Register base = allocate_call(node.arguments);
    const bool has_this = callee(*node.callee, base);
    short_circuit(node, base);
    const auto count = static_cast<std::uint32_t>(node.arguments.size());
    if (wants_array(node.arguments)) {
        if (!has_this || node.direct_eval) emit_wide(Op::LoadConstantTo, base + 1, constant(undefined));
        argument_array(node.arguments, base + 2);
        at(node);
        if (node.direct_eval) return emit(Op::DirectEvalSpread, base, is_strict());
        return emit(Op::CallSpread, base, 0, nowhere);
    }
    arguments(node.arguments, base + 2);
    if (node.direct_eval) {  // `this` is undefined even when a `with` has the name
        emit_wide(Op::LoadConstantTo, base + 1, constant(undefined));
        at(node);
        return emit(Op::DirectEvalCall, base, count, is_strict());
    }
    at(node);
    emit(has_this ? Op::CallRegisters : Op::CallFunction, base, count, nowhere);
}

/// super(...): makes `this`.
void Compiler::super_call(const Call& node, bool wants_value) {
    const Super& super = node.callee->as<Super>();
    if (!super.symbol && !super.dynamic && !function_.this_symbol && !wants_array(node.arguments)) {
        const Register base = allocate_call(node.arguments);
        arguments(node.arguments, base + 2);
        at(node);
        emit(Op::SuperCallHere, base, static_cast<std::uint32_t>(node.arguments.size()));
        if (function_.has_fields) initialise_fields();
        if (wants_value) emit(Op::Load, 0);
        return;
    }
    const Register constructor = allocate();
    super_function(super, constructor);
    const Register base = allocate_call(node.arguments);
    emit(Op::Move, base, constructor);
    const tree::Function& home = home_of(super);
    if (super.dynamic) {
        emit_wide(Op::GetName, 0, text_constant(name_new_target));
    } else if (super.symbol) {
        read_symbol(super.scope, home.new_target_symbol);
    } else {
        emit(Op::LoadNewTarget, nowhere);
    }
    move_result(base + 1);
    if (wants_array(node.arguments)) {
        argument_array(node.arguments, base + 2);
        at(node);
        emit(Op::SuperCallSpread, base);
    } else {
        arguments(node.arguments, base + 2);
        at(node);
        emit(Op::SuperCall, base, static_cast<std::uint32_t>(node.arguments.size()));
    }

    const Register object = allocate();
    store_result(object);
    at(node);
    if (super.dynamic) {
        emit(Op::BindThis);
    } else if (home.this_symbol) {
        read_symbol(super.scope, home.this_symbol);
        emit(Op::ThrowIfInitialised);
        emit(Op::PutScoped, object, parsed_.hops(super.scope, home.this_symbol),
             slot_of(parsed_.symbols[home.this_symbol]));
    } else {
        emit(Op::Load, 0);
        emit(Op::ThrowIfInitialised);
        emit(Op::Move, 0, object);
    }
    if (home.has_fields || super.dynamic) {
        at(node);
        emit(Op::InitialiseFields, object, constructor);
    }
    emit(Op::Load, object);
}

void Compiler::new_expression(const New& node) {
    const Register base = allocate_call(node.arguments);
    value_to(*node.callee, base);
    if (wants_array(node.arguments)) {
        argument_array(node.arguments, base + 2);
        at(node);
        return emit(Op::NewSpread, base);
    }
    arguments(node.arguments, base + 2);
    at(node);
    emit(Op::NewRegisters, base, static_cast<std::uint32_t>(node.arguments.size()), nowhere);
}

void Compiler::tagged_template(const TaggedTemplate& node) {
    const auto count = 1 + static_cast<std::uint32_t>(node.quasi->expressions.size());
    const Register base = allocate(2 + count);
    const bool has_this = callee(*node.tag, base);
    template_object(*node.quasi);
    store_result(base + 2);
    arguments(node.quasi->expressions, base + 3);
    at(node);
    emit(has_this ? Op::CallRegisters : Op::CallFunction, base, count, nowhere);
}

}
