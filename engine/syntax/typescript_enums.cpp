// Enums. A part of an enum becomes
//
//     var E = ((E) => { E[E["A"] = 0] = "A"; E["B"] = "b"; return E; })(E || {});
//
// so that further parts add their members; in a block `let E = ...({})`, and `E = ...(E)` for further parts. Where an
// initialiser may name other members, they are constants of the function too.

#include <algorithm>
#include <cmath>

#include "engine/syntax/parser.h"

namespace quor::syntax {

namespace {

std::int32_t to_int32(double number) {
    if (!std::isfinite(number)) return 0;
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(static_cast<std::int64_t>(std::fmod(number, 0x1p32))));
}

double calculate(Operator op, double a, double b) {
    switch (op) {
        case Operator::Add: return a + b;
        case Operator::Subtract: return a - b;
        case Operator::Multiply: return a * b;
        case Operator::Divide: return a / b;
        case Operator::Remainder: return std::fmod(a, b);
        case Operator::Exponentiate: return std::pow(a, b);
        case Operator::ShiftLeft:
            return static_cast<std::int32_t>(static_cast<std::uint32_t>(to_int32(a)) << (to_int32(b) & 31));
        case Operator::ShiftRight: return to_int32(a) >> (to_int32(b) & 31);
        case Operator::ShiftRightZeroFill: return static_cast<std::uint32_t>(to_int32(a)) >> (to_int32(b) & 31);
        case Operator::BitwiseAnd: return to_int32(a) & to_int32(b);
        case Operator::BitwiseOr: return to_int32(a) | to_int32(b);
        case Operator::BitwiseXor: return to_int32(a) ^ to_int32(b);
        default: return std::nan("");
    }
}

bool is_arithmetic(Operator op) { return op >= Operator::Add && op <= Operator::BitwiseXor; }

}

/// Finds out what a constant initialiser gives: a String gets no reverse key, a Number sets the counter.
void Parser::evaluate(EnumMember& member, std::span<const EnumMember> others) const {
    const Expression& value = *member.value;
    const auto part = [&](Expression* expression) {
        EnumMember result{member.owner, member.block, no_name, {}, expression};
        evaluate(result, others);
        return result;
    };
    const auto refer = [&](NameId owner, NameId name) {
        const auto is_it = [&](const EnumMember& other) { return other.owner == owner && other.name == name; };
        const auto own = std::ranges::find_if(others, is_it);
        if (own != others.end()) return void((member.type = own->type, member.number = own->number));
        const auto found = std::ranges::find_if(enum_members_.rbegin(), enum_members_.rend(), is_it);
        if (found != enum_members_.rend()) return void((member.type = found->type, member.number = found->number));
        if (value.kind == Kind::Identifier) member.type = EnumMember::Named;
    };
    switch (value.kind) {
        case Kind::NumberLiteral:
            member.type = EnumMember::Number, member.number = value.as<NumberLiteral>().value;
            return;
        case Kind::StringLiteral:
        case Kind::Template: member.type = EnumMember::String; return;
        case Kind::Identifier: return refer(member.owner, value.as<Identifier>().name);
        case Kind::Member: {
            const Expression& object = *value.as<Member>().object;
            if (object.kind == Kind::Identifier) refer(object.as<Identifier>().name, value.as<Member>().name);
            return;
        }
        case Kind::Index: {
            const Expression &object = *value.as<Index>().object, &key = *value.as<Index>().key;
            if (object.kind == Kind::Identifier && key.kind == Kind::StringLiteral)
                refer(object.as<Identifier>().name, key.as<StringLiteral>().text);
            return;
        }
        case Kind::Unary: {
            const EnumMember operand = part(value.as<Unary>().operand);
            const Operator op = value.as<Unary>().op;
            if (operand.type != EnumMember::Number && operand.type != EnumMember::Named) return;
            if (op == Operator::Plus)
                member.number = operand.number;
            else if (op == Operator::Minus)
                member.number = -operand.number;
            else if (op == Operator::BitwiseNot)
                member.number = ~to_int32(operand.number);
            else
                return;
            member.type = operand.type;
            return;
        }
        case Kind::Binary: {
            const Operator op = value.as<Binary>().op;
            const EnumMember left = part(value.as<Binary>().left), right = part(value.as<Binary>().right);
            if (left.type == EnumMember::Number && right.type == EnumMember::Number && is_arithmetic(op)) {
                member.type = EnumMember::Number;
                member.number = calculate(op, left.number, right.number);
            } else if (op == Operator::Add && (left.type == EnumMember::String || right.type == EnumMember::String)) {
                member.type = EnumMember::String;
            } else if (left.type && right.type && is_arithmetic(op)) {
                member.type = EnumMember::Named;
            }
            return;
        }
        default: return;
    }
}

/// At `enum`.
Statement* Parser::parse_enum(std::uint32_t start) {
    next();
    BindingIdentifier* name = parse_binding_identifier();
    const std::uint32_t block = context_.block;
    const bool in_block = block != context_.body;
    const bool again = in_block && std::ranges::any_of(enum_members_, [&](const EnumMember& member) {
                           return member.block == block && member.owner == name->name;
                       });
    Function* function = new_function(FunctionKind::Arrow, start);
    {
        const FunctionScope scope(*this, function);
        std::vector<EnumMember> members;
        const bool named = parse_enum_members(members, name->name, block);
        function->body = enum_body(*name, block, members, named);
        Pattern* parameter = source_.tree.make<BindingIdentifier>(*name);
        function->parameters = source_.tree.copy(std::span<Pattern* const>(&parameter, 1));
        function->length = 1;
        function->span.end = lexer_.previous_end;
    }
    const auto identifier = [&] { return make_identifier(Kind::Identifier, name->name, name->span); };
    Expression* so_far = identifier();
    if (in_block && !again) so_far = make<Object>(Kind::Object, start);
    if (!in_block) {
        so_far = make<Logical>(Kind::Logical, start, Operator::Or, so_far, make<Object>(Kind::Object, start));
    }
    Expression* callee = make<FunctionExpression>(Kind::FunctionExpression, start, function);
    callee->parenthesised = true;
    const List<Expression*> arguments = source_.tree.copy(std::span<Expression* const>(&so_far, 1));
    const Declarator declarator{name, make<Call>(Kind::Call, start, callee, arguments)};
    if (again) {
        Expression* assignment =
            make<Assign>(Kind::Assign, start, Operator::None, identifier(), declarator.initialiser);
        return make<ExpressionStatement>(Kind::ExpressionStatement, start, assignment);
    }
    return make<Variables>(Kind::Variables, start, in_block ? Variables::Let : Variables::Var,
                           source_.tree.copy(std::span(&declarator, 1)));
}

/// Answers whether some initialiser may name other members.
bool Parser::parse_enum_members(std::vector<EnumMember>& members, NameId owner, std::uint32_t block) {
    const std::uint32_t opened = position();
    expect(Token::BraceOpen);
    double counter = 0;
    bool named = false;
    while (more(Token::BraceClose)) {
        const Span span = lexer_.current.span;
        bool computed;
        Expression* key = parse_property_name(computed);
        if (failed_) break;
        if (key->kind != Kind::StringLiteral) {
            fail(span, "The name of an enum member is a name or a string");
            break;
        }
        EnumMember member{owner, block, key->as<StringLiteral>().text, span, nullptr};
        if (eat(Token::Assign)) {
            member.value = parse_assignment();
            evaluate(member, members);
            // A member that is named like the enum is no constant of the function: what it gives is put in.
            if (member.type == EnumMember::Number && std::ranges::count(members, owner, &EnumMember::name))
                member.value = make_at<NumberLiteral>(Kind::NumberLiteral, span, member.number);
            named |= member.value->kind != Kind::NumberLiteral && member.value->kind != Kind::StringLiteral;
        } else if (!members.empty() && members.back().type == EnumMember::Named) {  // one more than that
            Expression* before = make_at<Index>(Kind::Index, span, make_identifier(Kind::Identifier, owner, span),
                                                make_at<StringLiteral>(Kind::StringLiteral, span, members.back().name));
            Expression* one = make_at<NumberLiteral>(Kind::NumberLiteral, span, 1.0);
            member.value = make_at<Binary>(Kind::Binary, span, Operator::Add, before, one);
            member.type = EnumMember::Named;
        } else {
            if (std::isnan(counter))
                report(span, "This enum member needs an initialiser: the one before it has no constant number");
            member.value = source_.tree.make<NumberLiteral>(Node{.kind = Kind::NumberLiteral, .span = span}, counter);
            member.type = EnumMember::Number, member.number = counter;
        }
        counter = member.type == EnumMember::Number ? member.number + 1 : std::nan("");
        members.push_back(member);
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::BraceClose, opened);
    return named;
}

List<Statement*> Parser::enum_body(const BindingIdentifier& name, std::uint32_t block,
                                   std::span<const EnumMember> members, bool named) {
    Items<Statement*> statements(*this);
    const auto text = [&](NameId text, Span span) { return make_at<StringLiteral>(Kind::StringLiteral, span, text); };
    const auto identifier = [&](NameId text, Span span) { return make_identifier(Kind::Identifier, text, span); };
    const auto element = [&](Expression* key, Span span) {
        return make_at<Index>(Kind::Index, span, identifier(name.name, span), key);
    };
    const auto constant = [&](NameId member, Expression* value, Span span) {
        Pattern* target = make_at<BindingIdentifier>(Kind::BindingIdentifier, span, member);
        const Declarator declarator{target, value};
        statements.add(
            make_at<Variables>(Kind::Variables, span, Variables::Const, source_.tree.copy(std::span(&declarator, 1))));
    };
    if (named) {  // the members of the parts before
        for (const EnumMember& old : enum_members_) {
            const bool same = old.owner == name.name && old.block == block;
            if (!same || old.name == name.name || std::ranges::count(members, old.name, &EnumMember::name)) continue;
            constant(old.name, element(text(old.name, name.span), name.span), name.span);
        }
    }
    for (const EnumMember& member : members) {
        const Span span = member.span;
        Expression* value = member.value;
        if (named && member.name != name.name) {
            constant(member.name, value, span);
            value = identifier(member.name, span);
        }
        Expression* assigned =
            make_at<Assign>(Kind::Assign, span, Operator::None, element(text(member.name, span), span), value);
        if (member.type != EnumMember::String) {
            assigned =
                make_at<Assign>(Kind::Assign, span, Operator::None, element(assigned, span), text(member.name, span));
        }
        statements.add(make_at<ExpressionStatement>(Kind::ExpressionStatement, span, assigned));
    }
    enum_members_.insert(enum_members_.end(), members.begin(), members.end());
    statements.add(make_at<Return>(Kind::Return, name.span, identifier(name.name, name.span)));
    return statements.list();
}

}
