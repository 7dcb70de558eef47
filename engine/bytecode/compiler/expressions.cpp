#include "engine/bytecode/compiler/compiler.h"
#include "engine/values/bigint.h"
#include "engine/values/number.h"

namespace quor {

using namespace syntax;

void Compiler::load(Value constant_value) {
    if (constant_value.is_integer() &&
        constant_value.as_integer() == static_cast<std::int32_t>(constant_value.as_integer())) {
        return emit_wide(Op::LoadInteger, 0, static_cast<std::uint32_t>(constant_value.as_integer()));
    }
    emit_wide(Op::LoadConstant, 0, constant(constant_value));
}

Value Compiler::literal(const Expression& node) {
    switch (node.kind) {
        case Kind::Null: return null;
        case Kind::BooleanLiteral: return boolean(node.as<BooleanLiteral>().value);
        case Kind::NumberLiteral: return make_number(agent_.heap, node.as<NumberLiteral>().value);
        case Kind::StringLiteral: return text(node.as<StringLiteral>().text);
        case Kind::BigIntLiteral: {
            const BigIntLiteral& number = node.as<BigIntLiteral>();
            return *bigint::parse(agent_, name_text(number.digits), number.radix);
        }
        case Kind::Identifier: return is_undefined(node.as<Identifier>()) ? undefined : Value();
        case Kind::Unary: {
            const Unary& sign = node.as<Unary>();
            if (sign.op != Operator::Minus || sign.operand->kind != Kind::NumberLiteral) return {};
            return make_number(agent_.heap, -sign.operand->as<NumberLiteral>().value);
        }
        case Kind::Template: {
            const Template& plain = node.as<Template>();
            return plain.expressions.empty() ? text(plain.parts[0].cooked) : Value();
        }
        default: return {};
    }
}

std::optional<std::int16_t> Compiler::small_integer(const Expression& node) const {
    double number;
    if (node.kind == Kind::NumberLiteral) {
        number = node.as<NumberLiteral>().value;
    } else if (node.kind == Kind::Unary && node.as<Unary>().op == Operator::Minus &&
               node.as<Unary>().operand->kind == Kind::NumberLiteral) {
        number = -node.as<Unary>().operand->as<NumberLiteral>().value;
    } else {
        return {};
    }
    if (!(number >= -32768 && number <= 32767) || (number == 0 && std::signbit(number))) return {};
    const auto integer = static_cast<std::int16_t>(number);
    if (integer != number) return {};
    return integer;
}

void Compiler::value(const Expression& node) {
    if (too_deep()) return;
    if (const Value known = literal(node)) return load(known);
    const Temporaries saved(*this);
    switch (node.kind) {
        case Kind::RegExpLiteral: return regexp(node.as<RegExpLiteral>());
        case Kind::Template: return template_literal(node.as<Template>());
        case Kind::TaggedTemplate: return tagged_template(node.as<TaggedTemplate>());
        case Kind::Identifier: return read(node.as<Identifier>());
        case Kind::This: return this_value(node.as<This>());
        case Kind::NewTarget: return new_target(node.as<NewTarget>());
        case Kind::ImportMeta: return emit(Op::ImportMeta);
        case Kind::Array:
        case Kind::Object: {
            const Register made = allocate();
            build(node, made);
            return emit(Op::Load, made);
        }
        case Kind::ClassExpression: {
            const Class& definition = *node.as<ClassExpression>().definition;
            const Register made = allocate(2);
            class_definition(definition, text(definition.self ? definition.self->name : NameId{name_empty}), made);
            return emit(Op::Load, made);
        }
        case Kind::FunctionExpression: {
            const tree::Function& function = *node.as<FunctionExpression>().function;
            return create_closure(function, function.self ? text(function.self->name) : Value());
        }
        case Kind::Unary: return unary(node.as<Unary>());
        case Kind::Update: return update(node.as<Update>(), true);
        case Kind::Binary: return binary(node.as<Binary>());
        case Kind::Logical: return logical(node.as<Logical>());
        case Kind::PrivateIn: {
            const PrivateIn& test = node.as<PrivateIn>();
            const Register name = allocate();
            private_name(*test.name, name);
            value(*test.right);
            at(node);
            return emit(Op::HasPrivate, name);
        }
        case Kind::Conditional: return choose(node.as<Conditional>(), [&](const Expression& part) { value(part); });
        case Kind::Assign: return assign(node.as<Assign>(), true);
        case Kind::Sequence: {
            const auto expressions = node.as<Sequence>().expressions;
            for (const Expression* expression : expressions.first(expressions.size() - 1)) effect(*expression);
            return value(*expressions.back());
        }
        case Kind::Member:
            if (read_export(node.as<Member>())) return;
            return get(place(node));
        case Kind::Index:
        case Kind::PrivateMember: return get(place(node));
        case Kind::Call: return call(node.as<Call>());
        case Kind::New: return new_expression(node.as<New>());
        case Kind::Chain: return chain([&] { value(*node.as<Chain>().expression); }, [&] { load_undefined(); });
        case Kind::ImportCall: {
            const ImportCall& import = node.as<ImportCall>();
            const Register specifier = operand(*import.specifier, import.options);
            import.options ? value(*import.options) : load_undefined();
            at(node);
            return emit(Op::ImportCall, specifier);
        }
        case Kind::Await: value(*node.as<Await>().argument); return await_result();
        case Kind::Yield: return yield(node.as<Yield>());
        default: QUOR_CHECK(!"an expression");
    }
}

void Compiler::value_to(const Expression& node, Register target) {
    if (const Register variable = local(node); variable != none) {
        before_read(variable);
        if (variable == target) return;
        assigned(target);
        return emit(Op::Move, target, variable);
    }
    if (node.kind == Kind::Conditional)
        return choose(node.as<Conditional>(), [&](const Expression& part) { value_to(part, target); });
    if (node.kind == Kind::Logical) {
        // The left value may lie in the target already when the right one is there without any evaluation.
        const Expression& right = *node.as<Logical>().right;
        const Register other = local(right);
        if (other == none ? small_integer(right).has_value() : other != target) return build(node, target);
    }
    value(node);
    move_result(target);
}

void Compiler::build(const Expression& node, Register target) {
    const Temporaries saved(*this);
    if (node.kind == Kind::Logical) {
        const Logical& choice = node.as<Logical>();
        Label end;
        build(*choice.left, target);
        jump(short_circuit_jump(choice.op), end, target);
        build(*choice.right, target);
        return bind(end);
    }
    if (node.kind == Kind::Array) return array(node.as<Array>(), target);
    if (node.kind == Kind::Object) return object(node.as<syntax::Object>(), target);
    value_to(node, target);
}

void Compiler::effect(const Expression& node) {
    const Temporaries saved(*this);
    switch (node.kind) {
        case Kind::Assign: return assign(node.as<Assign>(), false);
        case Kind::Update: return update(node.as<Update>(), false);
        case Kind::Call:
            if (node.as<Call>().callee->kind == Kind::Super) return super_call(node.as<Call>(), false);
            break;
        case Kind::Sequence:
            for (const Expression* expression : node.as<Sequence>().expressions) effect(*expression);
            return;
        case Kind::Logical: {
            const Logical& choice = node.as<Logical>();
            Label end;
            if (choice.op == Operator::Coalesce) {
                jump(Op::JumpIfNotNullish, end, tested(*choice.left));
            } else {
                condition(*choice.left, choice.op == Operator::Or, end);
            }
            effect(*choice.right);
            return bind(end);
        }
        case Kind::Conditional: return choose(node.as<Conditional>(), [&](const Expression& part) { effect(part); });
        case Kind::Unary:
            if (node.as<Unary>().op == Operator::Void || node.as<Unary>().op == Operator::Not) {
                return effect(*node.as<Unary>().operand);
            }
            break;
        default: break;
    }
    if (!literal(node)) value(node);
}

// --- Operands

Compiler::Register Compiler::operand(const Expression& node, const Expression* later, const Expression* last) {
    if (&node == kept_literal_.node) return kept_literal_.place;
    const Register variable = local(node);
    if (variable != none) {
        int budget = 24;
        const bool kept =
            variable == 0 || !parsed_.symbols[node.as<Identifier>().symbol].written ||
            ((!later || !may_write(*later, variable, budget)) && (!last || !may_write(*last, variable, budget)));
        if (kept) {
            before_read(variable);
            return variable;
        }
    }
    const Register temporary = allocate();
    build(node, temporary);
    return temporary;
}

/// Whether evaluating `node` may assign to a local. Looks at `budget` nodes, then says yes.
bool Compiler::may_write(const Expression& node, Register variable, int& budget) const {
    if (--budget < 0) return true;
    const auto either = [&](const Expression* left, const Expression* right) {
        return may_write(*left, variable, budget) || may_write(*right, variable, budget);
    };
    const auto any = [&](List<Expression*> items) {
        return std::ranges::any_of(items, [&](const Expression* item) { return may_write(*item, variable, budget); });
    };
    switch (node.kind) {
        case Kind::Null:
        case Kind::BooleanLiteral:
        case Kind::NumberLiteral:
        case Kind::BigIntLiteral:
        case Kind::StringLiteral:
        case Kind::RegExpLiteral:
        case Kind::Identifier:
        case Kind::This:
        case Kind::Super:
        case Kind::NewTarget:
        case Kind::Hole:
        case Kind::FunctionExpression: return false;  // a closure's variables don't lie in registers
        case Kind::Unary: return may_write(*node.as<Unary>().operand, variable, budget);
        case Kind::Binary: return either(node.as<Binary>().left, node.as<Binary>().right);
        case Kind::Logical: return either(node.as<Logical>().left, node.as<Logical>().right);
        case Kind::Conditional:
            return may_write(*node.as<Conditional>().test, variable, budget) ||
                   either(node.as<Conditional>().consequent, node.as<Conditional>().alternate);
        case Kind::Update: {
            const Expression& target = *node.as<Update>().target;
            return target.kind == Kind::Identifier ? local(target) == variable : may_write(target, variable, budget);
        }
        case Kind::Assign: {
            const Expression& target = *node.as<Assign>().target;
            if (target.kind == Kind::ObjectPattern || target.kind == Kind::ArrayPattern) return true;
            if (target.kind == Kind::Identifier ? local(target) == variable : may_write(target, variable, budget))
                return true;
            return may_write(*node.as<Assign>().value, variable, budget);
        }
        case Kind::Member: return may_write(*node.as<Member>().object, variable, budget);
        case Kind::PrivateMember: return may_write(*node.as<PrivateMember>().object, variable, budget);
        case Kind::Index: return either(node.as<syntax::Index>().object, node.as<syntax::Index>().key);
        case Kind::Call: return may_write(*node.as<Call>().callee, variable, budget) || any(node.as<Call>().arguments);
        case Kind::New: return may_write(*node.as<New>().callee, variable, budget) || any(node.as<New>().arguments);
        case Kind::Sequence: return any(node.as<Sequence>().expressions);
        case Kind::Array: return any(node.as<Array>().elements);
        case Kind::Template: return any(node.as<Template>().expressions);
        default: return true;
    }
}

// --- Values with a name

void Compiler::named_value(const Expression& node, Value name, Register key) {
    if (!takes_name(node)) return value(node);
    if (node.kind == Kind::FunctionExpression) {
        create_closure(*node.as<FunctionExpression>().function, name);
        if (key != none) emit(Op::NameFunction, key);
        return;
    }
    const Temporaries saved(*this);
    const Register made = allocate(2);
    class_definition(*node.as<ClassExpression>().definition, name, made, key);
    emit(Op::Load, made);
}

void Compiler::named_value_to(const Expression& node, Value name, Register target, bool fresh) {
    if (node.kind == Kind::FunctionExpression || node.kind == Kind::ClassExpression) {
        named_value(node, name);
        return move_result(target);
    }
    fresh ? build(node, target) : value_to(node, target);
}

// --- Optional chains

/// `object?.`: leaves the whole chain when the object is missing.
void Compiler::short_circuit(const Expression& link, Register object) {
    if (!link.optional) return;
    jump(Op::JumpIfNullish, *short_circuit_, object);
}

// --- Suspensions

void Compiler::await_result() { emit(Op::Await, suspension_, next_register()); }

void Compiler::yield(const Yield& node) {
    Label resumed;
    if (node.delegate) {
        value(*node.argument);
        const Register iterator = allocate(4);
        at(node);
        emit(function_.async ? Op::GetAsyncIterator : Op::GetIterator, iterator);
        emit_wide(Op::LoadIntegerTo, iterator + 3, 0);
        load_undefined();
        at(node);
        emit(Op::YieldDelegate, suspension_, iterator);
        Label returned;
        jump(Op::Jump, returned);
        jump(Op::Jump, resumed);
        bind(returned);
    } else {
        node.argument ? value(*node.argument) : load_undefined();
        at(node);
        if (function_.async) await_result();
        jump(Op::Yield, resumed, suspension_);
        if (function_.async) await_result();
    }
    leave_by({Exit::Return, nullptr});
    bind(resumed);
}

}
