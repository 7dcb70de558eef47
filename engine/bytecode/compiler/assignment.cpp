#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

// --- Places

/// Evaluates what stands before the last dot or bracket. `later` is evaluated before the place is written.
Compiler::Place Compiler::place(const Expression& node, const Expression* later) {
    Place place{.node = &node};
    switch (node.kind) {
        case Kind::Identifier: {
            const Identifier& name = node.as<Identifier>();
            place.kind = Place::Name;
            const bool may_appear = name.symbol == 0 && later && parsed_.scopes[name.scope].strict &&
                                    !literal(*later) && later->kind != Kind::FunctionExpression;
            if (!name.dynamic && !may_appear) return place;
            place.kind = Place::Resolved;
            place.object = allocate();
            emit_wide(Op::ResolveName, place.object, text_constant(name.name));
            return place;
        }
        case Kind::Member: {
            const Member& member = node.as<Member>();
            place.name = constant(key(member.name));
            if (member.object->kind == Kind::Super) {
                super_place(place, member.object->as<Super>());
                emit_wide(Op::LoadConstantTo, place.key = allocate(), place.name);
                super_base(place, member.object->as<Super>());
                return place;
            }
            place.kind = Place::Named;
            place.object = operand(*member.object, later);
            short_circuit(node, place.object);
            if (place.name <= 0xFFFF) return place;
            place.kind = Place::Element;
            emit_wide(Op::LoadConstantTo, place.key = allocate(), place.name);
            return place;
        }
        case Kind::Index: {
            const syntax::Index& index = node.as<syntax::Index>();
            if (index.object->kind == Kind::Super) {
                super_place(place, index.object->as<Super>());
                place.key = operand(*index.key, later);
                super_base(place, index.object->as<Super>());
                return place;
            }
            place.kind = Place::Element;
            place.object = operand(*index.object, index.key, later);
            short_circuit(node, place.object);
            place.key = operand(*index.key, later);
            return place;
        }
        case Kind::PrivateMember: {
            const PrivateMember& member = node.as<PrivateMember>();
            place.kind = Place::Private;
            place.object = operand(*member.object, later);
            short_circuit(node, place.object);
            private_name(*member.name, place.key = allocate());
            return place;
        }
        default:  // a call: the parser lets it pass in sloppy code
            effect(node);
            at(node);
            emit_wide(Op::ThrowError, std::uint32_t(ErrorType::ReferenceError),
                      constant(intern(agent_.heap, "Invalid left-hand side in assignment")));
            return place;
    }
}

void Compiler::super_place(Place& place, const Super& node) {
    place.kind = Place::Super;
    if (!node.symbol && !node.dynamic && !this_may_be_hole() && !function_.this_symbol) {
        place.object = 0;
    } else {
        place.object = allocate();
        super_this(node);
        move_result(place.object);
    }
}

/// After the key, before a value that is written.
void Compiler::super_base(Place& place, const Super& node) {
    place.base = allocate();
    super_function(node, place.base);
    at(*place.node);
    emit(Op::FindSuper, place.base);
}

void Compiler::get(const Place& place) {
    at(*place.node);
    switch (place.kind) {
        case Place::Name: return read(place.node->as<Identifier>());
        case Place::Resolved:
            return emit_wide(Op::GetResolved, place.object, text_constant(place.node->as<Identifier>().name));
        case Place::Named:
            if (place.node->as<Member>().name == name_length) return emit(Op::GetLength, place.object, nowhere);
            return emit(Op::GetNamed, place.object, nowhere, place.name);
        case Place::Element: return emit(Op::GetElement, place.object, place.key, nowhere);
        case Place::Private: return emit(Op::GetPrivate, place.object, place.key, nowhere);
        case Place::Super: return emit(Op::GetSuper, place.object, place.key, place.base);
        case Place::Other: return load_undefined();  // unreachable
    }
}

/// Reads a place that is written afterwards: its key is converted once.
void Compiler::get_for_update(Place& place) {
    if (place.kind == Place::Super) {
        const Register key = allocate();
        emit(Op::Move, key, place.key);
        emit(Op::ToPropertyKey, place.key = key);
    }
    if (place.kind != Place::Element) return get(place);
    const Register key = allocate();
    at(*place.node);
    emit(Op::GetElementForUpdate, place.object, std::exchange(place.key, key), key);
}

void Compiler::put(const Place& place, bool keeps_result) {
    const bool from_register =
        place.kind == Place::Named || place.kind == Place::Element || place.kind == Place::Private;
    const Register value = !from_register ? none : keeps_result ? result_register() : take_result();
    at(*place.node);
    switch (place.kind) {
        case Place::Name: return write(place.node->as<Identifier>(), keeps_result);
        case Place::Resolved:
            return emit_wide(Op::PutResolved, place.object, text_constant(place.node->as<Identifier>().name));
        case Place::Named: return emit(Op::PutNamed, place.object, value, place.name);
        case Place::Element: return emit(Op::PutElement, place.object, place.key, value);
        case Place::Private: return emit(Op::PutPrivate, place.object, place.key, value);
        case Place::Super: return emit(Op::PutSuper, place.object, place.key, place.base);
        case Place::Other: return;  // unreachable
    }
}

// --- Assignment expressions

void Compiler::assign(const Assign& node, bool wants_value) {
    const Pattern& target = *node.target;
    const Expression& source = *node.value;
    if (node.op >= Operator::And && node.op <= Operator::Coalesce) return logical_assign(node);
    if (target.kind == Kind::ObjectPattern || target.kind == Kind::ArrayPattern) {
        if (!wants_value) return destructure(source, target, false);
        const Register whole = operand(source, &target);
        emit(Op::Load, whole);
        destructure(target, false);
        return emit(Op::Load, whole);
    }

    if (node.op == Operator::None) {
        const Value name = target.kind == Kind::Identifier && !target.parenthesised ? text(target.as<Identifier>().name)
                                                                                    : text(name_empty);
        if (const Register variable = assignable_local(target); variable != none) {
            if (wants_value) {
                named_value(source, name);
                store_result(variable);
            } else {
                named_value_to(source, name, variable, false);
            }
            return;
        }
        const Place found = place(target, &source);
        named_value(source, name);
        return put(found, wants_value);
    }

    // x op= value
    const auto apply = [&](Register old) {
        const Binary operation{Node{.kind = Kind::Binary, .span = node.span}, node.op, &const_cast<Pattern&>(target),
                               node.value};
        arithmetic_after(operation, {false, old});
    };
    if (assignable_local(target) != none) {
        const Register variable = assignable_local(target);
        apply(operand(target, &source));
        return store_result(variable);
    }
    Place found = place(target, &source);
    const auto integer = small_integer(source);
    const Register other = integer ? none : local(source);
    get_for_update(found);
    if (!integer && other == none) {
        const Register old = allocate();
        move_result(old);
        apply(old);
    } else {
        arithmetic_on_result(node, node.op, source);
    }
    put(found, wants_value);
}

/// x &&= value, x ||= value, x ??= value
void Compiler::logical_assign(const Assign& node) {
    Label end;
    Place found = place(*node.target, node.value);
    get_for_update(found);
    jump(short_circuit_jump(node.op), end, result_register());
    const bool named = node.target->kind == Kind::Identifier && !node.target->parenthesised;
    named_value(*node.value, text(named ? node.target->as<Identifier>().name : NameId{name_empty}));
    put(found, true);
    bind(end);
}

}
