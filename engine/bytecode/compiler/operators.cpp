/*
 * Turns operator expressions into bytecode, picking the cheapest instruction for the operands at
 * hand. Small integers and locals are named directly in an instruction, while other values pass
 * through the result or a temporary register. Where an expression only steers control flow, it
 * becomes jumps instead of a boolean: negations and logical operators are split recursively, and
 * comparisons are fused with their jump where an instruction exists. Operands are compiled in
 * source order, and the position of the operator is set after them, just before the instruction
 * that belongs to it.
 */
#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

// --- Arithmetic

namespace {

// Needs the arithmetic operators to stand together in the enum, from Add to BitwiseXor. binary()
// sends everything outside that range to comparison().
constexpr bool is_arithmetic(Operator op) { return op >= Operator::Add && op <= Operator::BitwiseXor; }

/// The forms of an arithmetic instruction, in the order of opcodes.def.
enum Form : std::uint16_t { RR, RI, IR, RA, AR, AI };
// Each operator owns a block of opcodes, one for each Form, and the blocks follow the order of
// Operator. The operator right after Add in the form AR thus gives AddRR + forms + 3.
constexpr Op arithmetic_op(Operator op, Form form) {
    constexpr int forms = int(Op::SubtractRR) - int(Op::AddRR);
    // Compares only the distance between the first and the last operator. Swapping two operators
    // between them in one of the lists would still compile, so both lists must be changed
    // together.
    static_assert(int(Op::BitwiseXorRR) == int(Op::AddRR) + forms * (int(Operator::BitwiseXor) - int(Operator::Add)));
    return Op(int(Op::AddRR) + forms * (int(op) - int(Operator::Add)) + form);
}

}

void Compiler::binary(const Binary& node) {
    if (!is_arithmetic(node.op)) return comparison(node);
    const Expression &left = *node.left, &right = *node.right;
    // A small integer or a local needs no code of its own, so it can be a field of the instruction
    // while the right side is computed.
    if (local(left) != none || small_integer(left)) {
        // The right side runs before the left register is read, so operand() is told about it: in
        // a + (a = 2) the left operand must be the old a.
        arithmetic_after(node, operand_or_integer(left, &right));
    } else if (small_integer(right) || local(right) != none) {
        // With only an integer or a local to follow, the left value can stay in the result and
        // needs no temporary.
        value(left);
        arithmetic_on_result(node, node.op, right);
    } else {
        // Both sides need code here, so the left value has to leave the result before the right
        // one is computed.
        arithmetic_after(node, {false, operand(left)});
    }
}

Compiler::Operand Compiler::operand_or_integer(const Expression& node, const Expression* later) {
    // The field holds either the integer's 16 bits or a register number, and only the flag tells
    // them apart.
    if (const auto integer = small_integer(node)) return {true, static_cast<std::uint16_t>(*integer)};
    return {false, operand(node, later)};
}

/// result = result op right, which is a small integer or a local
void Compiler::arithmetic_on_result(const Node& node, Operator op, const Expression& right) {
    if (const auto integer = small_integer(right)) {
        at(node);
        // Called for the forms that take an operand from the result (AI, AR and RA), directly
        // before the instruction is emitted. The register forms go without it.
        pass_number_to(op);
        return emit(arithmetic_op(op, AI), 0, static_cast<std::uint16_t>(*integer), nowhere);
    }
    const Register other = local(right);
    before_read(other);
    at(node);
    pass_number_to(op);
    emit(arithmetic_op(op, AR), 0, other, nowhere);
}

/// result = left op node.right
void Compiler::arithmetic_after(const Binary& node, Operand left) {
    const Operator op = node.op;
    const Expression& right = *node.right;
    if (left.integer) {
        // No form takes two integers, so for 1 + 2 the 2 goes to a register and the instruction is
        // IR.
        const Register other = operand(right);
        at(node);
        return emit(arithmetic_op(op, IR), left.field, other, nowhere);
    }
    if (const auto integer = small_integer(right)) {
        at(node);
        return emit(arithmetic_op(op, RI), left.field, static_cast<std::uint16_t>(*integer), nowhere);
    }
    if (const Register other = local(right); other != none) {
        before_read(other);
        at(node);
        return emit(arithmetic_op(op, RR), left.field, other, nowhere);
    }
    // The left operand already sits in a register, so computing the right side may overwrite the
    // result.
    value(right);
    at(node);
    pass_number_to(op);
    emit(arithmetic_op(op, RA), left.field, 0, nowhere);
}

// --- Comparisons

void Compiler::comparison(const Binary& node) {
    // The two declarators are evaluated left to right, which keeps the operands in source order.
    // The right side is passed to the first call because it runs before the left register is read.
    const Register left = operand(*node.left, node.right), right = operand(*node.right);
    at(node);
    const Op op = [&] {
        switch (node.op) {
            case Operator::StrictEqual:
            case Operator::StrictNotEqual: return Op::IsStrictlyEqual;
            case Operator::Equal:
            case Operator::NotEqual: return Op::IsLooselyEqual;
            case Operator::Less: return Op::LessThan;
            case Operator::LessEqual: return Op::LessThanEquals;
            case Operator::Greater: return Op::GreaterThan;
            case Operator::GreaterEqual: return Op::GreaterThanEquals;
            case Operator::In: return Op::HasProperty;
            // Whatever binary() sends here without a case above becomes instanceof, so a new
            // operator outside the arithmetic range needs its own case.
            default: return Op::InstanceofOperator;
        }
    }();
    emit(op, left, right, nowhere);
    // The negated equalities have no opcode here: a !== b is IsStrictlyEqual followed by
    // LogicalNot on its result.
    if (node.op == Operator::StrictNotEqual || node.op == Operator::NotEqual) {
        emit(Op::LogicalNot, take_result(), nowhere);
    }
}

namespace {

/// Both sides are strings, so that `==` is `===`.
bool is_typeof_test(const Expression& left, const Expression& right) {
    // Matches this order only; with the string literal on the left, `==` takes the general
    // comparison.
    return left.kind == Kind::Unary && left.as<Unary>().op == Operator::TypeOf && right.kind == Kind::StringLiteral;
}

}

// Knows boolean and number literals only. An empty answer means that the truth must be tested at
// run time, not that it is false.
std::optional<bool> Compiler::constant_condition(const Expression& node) {
    if (node.kind == Kind::BooleanLiteral) return node.as<BooleanLiteral>().value;
    if (node.kind == Kind::NumberLiteral) return node.as<NumberLiteral>().value != 0;
    return {};
}

// Jumps to the target when the truth of the node equals `when`, and falls through to the next
// instruction otherwise.
void Compiler::condition(const Expression& node, bool when, Label& target) {
    if (too_deep()) return;
    const Temporaries saved(*this);
    if (const auto known = constant_condition(node)) {
        // A constant that doesn't match `when` needs no code, since falling through is right. A
        // label that already has a position lies behind, which takes Loop instead of Jump.
        if (*known == when) jump(target.position == Label::none ? Op::Jump : Op::Loop, target);
        return;
    }
    if (node.kind == Kind::Unary && node.as<Unary>().op == Operator::Not) {
        return condition(*node.as<Unary>().operand, !when, target);
    }
    if (node.kind == Kind::Logical && node.as<Logical>().op != Operator::Coalesce) {
        const Logical& both = node.as<Logical>();
        // For a && b with `when` false, either side being false is enough, so both jump to the
        // target. With `when` true, a false a must skip b and land behind it instead.
        const bool skips = (both.op == Operator::Or) != when;  // the left side alone can't lead to the target
        if (!skips) {
            condition(*both.left, when, target);
            return condition(*both.right, when, target);
        }
        Label behind;
        condition(*both.left, !when, behind);
        condition(*both.right, when, target);
        return bind(behind);
    }
    // comparison_jump() gives up before it emits anything, so the general test below can still
    // compile the whole node.
    if (node.kind == Kind::Binary && comparison_jump(node.as<Binary>(), when, target)) return;
    jump(when ? Op::JumpIfTrue : Op::JumpIfNot, target, tested(node));
}

/// The register of a value that only the next instruction looks at.
Compiler::Register Compiler::tested(const Expression& node) {
    if (const Register variable = local(node); variable != none) {
        // A local is tested where it lives, without a copy. That holds only as long as nothing
        // runs between this call and the instruction that uses the register.
        before_read(variable);
        return variable;
    }
    value(node);
    return take_result();
}

/// A comparison and its jump in one instruction. False when there is none for it.
bool Compiler::comparison_jump(const Binary& node, bool when, Label& target) {
    // Both ranges rely on the order of Operator. `in` and `instanceof` lie outside them and are
    // computed as values.
    const bool equality = node.op >= Operator::Equal && node.op <= Operator::StrictNotEqual;
    const bool relation = node.op >= Operator::Less && node.op <= Operator::GreaterEqual;
    if (!equality && !relation) return false;
    const Expression *left = node.left, *right = node.right;

    if (equality) {
        const bool strict = node.op == Operator::StrictEqual || node.op == Operator::StrictNotEqual;
        // Says whether to jump on equality. For a !== b with `when` false the two negations
        // cancel, and the jump is taken when the values are strictly equal.
        const bool equal = (node.op == Operator::Equal || node.op == Operator::StrictEqual) == when;
        const auto is_nullish = [](const Expression& side) {
            return side.kind == Kind::Null || (side.kind == Kind::Identifier && is_undefined(side.as<Identifier>()));
        };
        // null and undefined have no effects, so null == f() can be tested as f() == null.
        if (is_nullish(*left)) std::swap(left, right);
        if (is_nullish(*right)) {
            // Loosely, null and undefined are the same test, so one pair of jumps covers both.
            // Strictly, each needs its own pair.
            const Op op = !strict                     ? (equal ? Op::JumpIfNullish : Op::JumpIfNotNullish)
                          : right->kind == Kind::Null ? (equal ? Op::JumpIfNull : Op::JumpIfNotNull)
                                                      : (equal ? Op::JumpIfUndefined : Op::JumpIfNotUndefined);
            jump(op, target, tested(*left));
            return true;
        }
        const bool same_type = strict || is_typeof_test(*left, *right);
        // Loose equality may convert its operands, which the strict jumps don't do.
        if (!same_type) return false;
        if (const auto integer = small_integer(*right)) {
            const Register other = operand(*left);
            compare_jump(equal ? Op::JumpIfStrictlyEqualInteger : Op::JumpIfNotStrictlyEqualInteger, other,
                         static_cast<std::uint16_t>(*integer), target);
            return true;
        }
        const Register first = operand(*left, right), second = operand(*right);
        compare_jump(equal ? Op::JumpIfStrictlyEqual : Op::JumpIfNotStrictlyEqual, first, second, target);
        return true;
    }

    // Less, LessEqual, Greater, GreaterEqual; their Not forms follow in the same order.
    int relation_number = int(node.op) - int(Operator::Less);
    if (small_integer(*left) && !small_integer(*right)) {
        std::swap(left, right);  // an integer converts without effects: a < b is b > a
        // Mirrors the relation after the swap: 5 < a is number 0 and becomes 2, a > 5, while 5 >=
        // a is number 3 and becomes (3 + 2) % 4 = 1, a <= 5.
        relation_number = (relation_number + 2) % 4;
    }
    // The Not forms can't be replaced by the opposite relation, because with NaN both a < b and a
    // >= b are false. Jumping when a <= b does not hold is 1 + 4 = 5.
    const int offset = relation_number + (when ? 0 : 4);
    if (const auto integer = small_integer(*right)) {
        const Register other = operand(*left);
        // Relations may convert objects and so throw, which strict equality and the nullish tests
        // above can't. Only here is the position set.
        at(node);
        compare_jump(Op(int(Op::JumpIfLessInteger) + offset), other, static_cast<std::uint16_t>(*integer), target);
        return true;
    }
    const Register first = operand(*left, right), second = operand(*right);
    at(node);
    compare_jump(Op(int(Op::JumpIfLess) + offset), first, second, target);
    return true;
}

// --- Logical operators

/// The jump that skips the right side.
Op Compiler::short_circuit_jump(Operator op) {
    return op == Operator::And ? Op::JumpIfNot : op == Operator::Or ? Op::JumpIfTrue : Op::JumpIfNotNullish;
}

void Compiler::logical(const Logical& node) {
    Label end;
    value(*node.left);
    // Tests the result without giving it up: where the jump is taken, the left value is the value
    // of the whole expression, so both paths reach the end with their value in the result.
    jump(short_circuit_jump(node.op), end, result_register());
    value(*node.right);
    bind(end);
}

// --- Unary operators

void Compiler::unary(const Unary& node) {
    const Expression& operand = *node.operand;
    if (node.op == Operator::Delete) return delete_expression(operand);
    if (node.op == Operator::TypeOf && operand.kind == Kind::Identifier) {
        // typeof of an undeclared name gives "undefined" instead of throwing, so identifiers are
        // read with a flag here and don't go through tested().
        read(operand.as<Identifier>(), true);
        return emit(Op::Typeof, take_result(), nowhere);
    }
    if (node.op == Operator::Void) {
        effect(operand);
        return load_undefined();
    }
    const Register value = tested(operand);
    at(node);
    // Delete and Void have returned above, so the last branch is left for typeof on anything but
    // an identifier.
    emit(node.op == Operator::Plus         ? Op::ToNumber
         : node.op == Operator::Minus      ? Op::UnaryMinus
         : node.op == Operator::BitwiseNot ? Op::BitwiseNot
         : node.op == Operator::Not        ? Op::LogicalNot
                                           : Op::Typeof,
         value, nowhere);
}

void Compiler::delete_expression(const Expression& operand) {
    if (operand.kind == Kind::Chain)
        return chain([&] { delete_expression(*operand.as<Chain>().expression); }, [&] { load(boolean(true)); });
    if (operand.kind == Kind::Identifier) {
        const Identifier& name = operand.as<Identifier>();
        // Only names that are looked up at run time can be deleted. For a variable with a fixed
        // place the answer is false, without running anything.
        const bool by_name = name.symbol == 0 || name.dynamic || parsed_.symbols[name.symbol].home == Home::Global;
        if (!by_name) return load(boolean(false));
        return emit_wide(Op::DeleteName, 0, text_constant(name.name));
    }
    const bool is_property = operand.kind == Kind::Member || operand.kind == Kind::Index;
    // Deleting something that is no reference still evaluates it, as in `delete f()`, and gives
    // true.
    if (!is_property) {
        effect(operand);
        return load(boolean(true));
    }
    const Expression& object =
        operand.kind == Kind::Member ? *operand.as<Member>().object : *operand.as<syntax::Index>().object;
    const Expression* const index = operand.kind == Kind::Index ? operand.as<syntax::Index>().key : nullptr;
    if (object.kind == Kind::Super) {
        super_this(object.as<Super>());  // throws where super() has not run
        // The key expression runs for its effects, but its value is dropped, since the deletion
        // throws in any case.
        if (index) effect(*index);
        at(operand);
        return emit_wide(Op::ThrowError, std::uint32_t(ErrorType::ReferenceError),
                         constant(intern(agent_.heap, "Invalid delete involving 'super'.")));
    }
    const Register base = this->operand(object, index);
    // Must come before the key is compiled: in `delete a?.[f()]` a nullish a leaves f uncalled.
    short_circuit(operand, base);
    Register key;
    if (index) {
        key = this->operand(*index);
    } else {
        // A fixed name uses the same instruction as a computed key, so it is loaded into a
        // register first.
        key = allocate();
        load(this->key(operand.as<Member>().name));
        move_result(key);
    }
    at(operand);
    // Strict code throws when the property can't be deleted, while other code gets false.
    emit(Op::DeleteElement, base, key, is_strict());
}

// --- ++ and --

void Compiler::update(const Update& node, bool wants_value) {
    const Expression& target = *node.target;
    if (const Register variable = assignable_local(target); variable != none) {
        before_read(variable);
        at(node);
        // Without a need for the old value, i++ and ++i are the same instruction, changing the
        // local in place.
        if (node.prefix || !wants_value) {
            return emit(node.increment ? Op::IncrementLocal : Op::DecrementLocal, variable);
        }
        return emit(node.increment ? Op::PostfixIncrement : Op::PostfixDecrement, variable, nowhere);
    }
    // The object and key are evaluated once, and the same place then serves both the read and the
    // write.
    Place found = place(target);
    get_for_update(found);
    at(node);
    const Register value = take_result();
    const Op step = node.increment ? Op::Increment : Op::Decrement;
    if (node.prefix || !wants_value) {
        emit(step, value, nowhere);
        return put(found, wants_value);
    }
    const Register old = allocate();
    // The value of x++ is the converted one. If o.x is "5", old becomes 5, o.x becomes 6 and the
    // expression gives 5, so the conversion is separate from the step.
    emit(Op::ToNumeric, value, old);
    emit(step, old, nowhere);
    put(found, false);
    // put() may use the result, so the old value is loaded after the write.
    emit(Op::Load, old);
}

}
