// Expressions, from the comma down to calls and member accesses.

#include <array>

#include "engine/syntax/parser.h"
#include "engine/syntax/types.h"

namespace quor::syntax {

namespace {

struct BinaryOperator {
    std::uint8_t precedence = 0;  // 0: none
    Operator op = Operator::None;
};

constexpr int logical_or = 2, bitwise_or = 4, relational = 8, exponent = 12;  // precedences

constexpr auto binary_operators = [] {
    std::array<BinaryOperator, 256> table{};
#define OPERATOR(name, text, precedence, operator) \
    table[static_cast<std::size_t>(Token::name)] = {precedence, Operator::operator};
#include "engine/syntax/tokens.def"
    table[static_cast<std::size_t>(Token::In)] = {relational, Operator::In};
    table[static_cast<std::size_t>(Token::InstanceOf)] = {relational, Operator::InstanceOf};
    return table;
}();

constexpr auto assignment_operators = [] {
    std::array<Operator, 256> table{};
#define ASSIGNMENT(name, text, operator) table[static_cast<std::size_t>(Token::name)] = Operator::operator;
#include "engine/syntax/tokens.def"
    return table;
}();

bool is_assignment(Token token) { return token >= Token::Assign && token <= Token::CoalesceAssign; }

bool is_logical(Operator op) { return op == Operator::And || op == Operator::Or || op == Operator::Coalesce; }

/// `a ?? b` next to `||` or `&&` needs parentheses.
bool is_unclear(const Expression* operand, bool coalesce) {
    if (operand->kind != Kind::Logical || operand->parenthesised) return false;
    return (operand->as<Logical>().op == Operator::Coalesce) != coalesce;
}

}

Expression* Parser::parse_expression() {
    const std::uint32_t start = position();
    Expression* first = parse_assignment();
    return at(Token::Comma) ? parse_sequence_rest(start, first) : first;
}

Expression* Parser::parse_sequence_rest(std::uint32_t start, Expression* first) {
    Items<Expression*> expressions(*this);
    expressions.add(first);
    while (eat(Token::Comma)) expressions.add(parse_assignment());
    return make<Sequence>(Kind::Sequence, start, expressions.list());
}

Expression* Parser::parse_assignment() {
    const CoverError outer = std::exchange(cover_error_, {});  // `({ a = 1, [key]: b } = c)`
    Expression* result = parse_cover_assignment();
    check_cover();
    cover_error_ = outer;
    return result;
}

Expression* Parser::parse_cover_assignment() {
    if (too_deep()) return make<Node>(Kind::Null, position());
    const std::uint32_t start = position();
    if (at_word(name_yield) && context_.yield_operator) return parse_yield();
    const CoverError outer = std::exchange(cover_error_, {});
    arrow_start_ = start;
    Expression* left = parse_conditional();
    const bool literal = (left->kind == Kind::Object || left->kind == Kind::Array) && !left->parenthesised;
    if (!literal) check_cover();
    if (is_assignment(token())) {
        const Operator op = assignment_operators[static_cast<std::size_t>(token())];
        if (at(Token::Assign) && left->kind != Kind::Call) {
            left = to_pattern(left, Leaf::Target);
            cover_error_ = {};
        } else {
            check_simple_target(left, !is_logical(op));
        }
        next();
        Expression* value = parse_assignment();
        left = make<Assign>(Kind::Assign, start, op, left, value);
    }
    if (outer.message) cover_error_ = outer;
    return left;
}

Expression* Parser::parse_conditional() {
    const std::uint32_t start = position();
    Expression* test = parse_binary(0);
    if (!at(Token::Question) || is_arrow(test)) return test;
    if (typescript_) {
        // An optional parameter of an arrow function: `(a?: T) =>`, `(a?) =>`
        const Token behind = lexer_.peek().token;
        if (behind == Token::Colon || behind == Token::Comma || behind == Token::ParenClose) return test;
    }
    check_cover();
    next();
    Expression* consequent;
    {
        const Temporarily in(in_allowed_, true);
        const Temporarily conditional(consequents_, consequents_ + 1);
        consequent = parse_assignment();
    }
    expect(Token::Colon);
    Expression* alternate = parse_assignment();
    return make<Conditional>(Kind::Conditional, start, test, consequent, alternate);
}

/// Operators that bind tighter than `precedence`. A chain of equal ones is a loop, however long it is.
Expression* Parser::parse_binary(int precedence) {
    if (too_deep()) return make<Node>(Kind::Null, position());
    const std::uint32_t start = position();
    Expression* left = at(Token::PrivateName) ? parse_private_in(precedence) : parse_unary();
    if (is_arrow(left)) return left;
    for (;;) {
        const auto [next_precedence, op] = binary_operators[static_cast<std::size_t>(token())];
        if (next_precedence <= precedence) {
            if (!typescript_ || !at(Token::Identifier) || precedence >= relational || newline_before()) return left;
            if (!at_word(name_as) && !at_word(name_satisfies)) return left;
            skip_type_operator();
            continue;
        }
        if (op == Operator::In && !in_allowed_) return left;
        if (op == Operator::Exponentiate && !left->parenthesised &&
            (left->kind == Kind::Unary || left->kind == Kind::Await)) {
            return fail(left->span, "An operand of `**` with a sign or operator of its own needs parentheses");
        }
        next();
        // `**` groups from the right, all others from the left.
        Expression* right = parse_binary(op == Operator::Exponentiate ? next_precedence - 1 : next_precedence);
        if (is_logical(op)) {
            const bool coalesce = op == Operator::Coalesce;
            if (is_unclear(left, coalesce) && (coalesce || left->as<Logical>().op == Operator::Coalesce)) {
                return fail({start, lexer_.previous_end}, "`??` together with `||` or `&&` needs parentheses");
            }
            if (is_unclear(right, coalesce) && (coalesce || right->as<Logical>().op == Operator::Coalesce)) {
                return fail({start, lexer_.previous_end}, "`??` together with `||` or `&&` needs parentheses");
            }
            left = make<Logical>(Kind::Logical, start, op, left, right);
        } else {
            left = make<Binary>(Kind::Binary, start, op, left, right);
        }
    }
}

/// `#name in object`
Expression* Parser::parse_private_in(int precedence) {
    const Lexeme name = lexer_.current;
    next();
    if (!at(Token::In) || !in_allowed_ || precedence >= relational) return unexpected("`in` behind a private name");
    next();
    Expression* right = parse_binary(relational);
    return make<PrivateIn>(Kind::PrivateIn, name.span.start, make_identifier(Kind::Identifier, name.name, name.span),
                           right);
}

Expression* Parser::parse_unary() {
    const std::uint32_t start = position();
    Operator op;
    switch (token()) {
        case Token::Not: op = Operator::Not; break;
        case Token::Tilde: op = Operator::BitwiseNot; break;
        case Token::Plus: op = Operator::Plus; break;
        case Token::Minus: op = Operator::Minus; break;
        case Token::TypeOf: op = Operator::TypeOf; break;
        case Token::Void: op = Operator::Void; break;
        case Token::Delete: op = Operator::Delete; break;
        case Token::Increment:
        case Token::Decrement: {
            const bool increment = at(Token::Increment);
            next();
            if (too_deep()) return make<Node>(Kind::Null, start);
            Expression* target = parse_unary();
            check_simple_target(target, true);
            return make<Update>(Kind::Update, start, increment, true, target);
        }
        case Token::Identifier:
            if (context_.await_operator && at_word(name_await)) return parse_await();
            [[fallthrough]];
        default: {
            Expression* operand = parse_left_hand_side();
            if ((!at(Token::Increment) && !at(Token::Decrement)) || newline_before()) return operand;
            check_simple_target(operand, true);
            const bool increment = at(Token::Increment);
            next();
            return make<Update>(Kind::Update, start, increment, false, operand);
        }
    }
    next();
    if (too_deep()) return make<Node>(Kind::Null, start);
    Expression* operand = parse_unary();
    if (op == Operator::Delete) {
        const Expression* target = operand->kind == Kind::Chain ? operand->as<Chain>().expression : operand;
        if (target->kind == Kind::PrivateMember) return fail(operand->span, "A private member cannot be deleted");
        if (context_.strict && target->kind == Kind::Identifier) {
            return fail(operand->span, "A variable cannot be deleted in strict code");
        }
    }
    return make<Unary>(Kind::Unary, start, op, operand);
}

Expression* Parser::parse_await() {
    const Span keyword = lexer_.current.span;
    next();
    if (context_.in_parameters) report(keyword, "`await` cannot be used in parameters");
    use(use_await);
    last_await_or_yield_ = keyword;
    if (too_deep()) return make<Node>(Kind::Null, keyword.start);
    Expression* argument = parse_unary();
    return make<Await>(Kind::Await, keyword.start, argument);
}

Expression* Parser::parse_yield() {
    const Span keyword = lexer_.current.span;
    next();
    if (context_.in_parameters) report(keyword, "`yield` cannot be used in parameters");
    use(use_yield);
    last_await_or_yield_ = keyword;
    Expression* argument = nullptr;
    bool delegate = false;
    if (!newline_before()) {
        delegate = eat(Token::Star);
        switch (token()) {
            case Token::End:
            case Token::Semicolon:
            case Token::BraceClose:
            case Token::BracketClose:
            case Token::ParenClose:
            case Token::Colon:
            case Token::Comma:
            case Token::In:
                if (!delegate) break;
                [[fallthrough]];
            default: argument = parse_assignment();
        }
    }
    return make<Yield>(Kind::Yield, keyword.start, argument, delegate);
}

// --- Calls and member accesses

Expression* Parser::parse_left_hand_side() {
    const std::uint32_t start = position();
    Expression* object = at(Token::New) ? parse_new() : parse_primary();
    if (is_arrow(object)) return object;
    return parse_links(start, object, true);
}

Expression* Parser::parse_links(std::uint32_t start, Expression* object, bool calls) {
    bool chain = false;
    for (;;) {
        bool optional = false;
        switch (token()) {
            case Token::QuestionDot:
                if (!calls) return fail(lexer_.current.span, "`new` cannot take an optional chain");
                next();
                chain = optional = true;
                if (typescript_ && at(Token::Less)) skip_types(&Types::type_arguments);  // a?.<T>()
                if (at(Token::ParenOpen)) {
                    object = parse_call(start, object, true);
                } else if (at(Token::Backtick)) {
                    return fail(lexer_.current.span, "An optional chain cannot take a template");
                } else {
                    object = parse_member(start, object, true);
                }
                continue;
            case Token::Dot:
                next();
                if (at(Token::BracketOpen)) return unexpected("a property name");
                object = parse_member(start, object, false);
                continue;
            case Token::BracketOpen: object = parse_member(start, object, false); continue;
            case Token::ParenOpen:
                if (!calls) return object;
                object = parse_call(start, object, false);
                continue;
            case Token::Backtick: {
                if (chain) return fail(lexer_.current.span, "An optional chain cannot take a template");
                Template* quasi = parse_template(true);
                object = make<TaggedTemplate>(Kind::TaggedTemplate, start, object, quasi);
                continue;
            }
            case Token::Not:
                if (!typescript_ || newline_before()) break;
                next();  // `x!`
                continue;
            case Token::Less:
            case Token::ShiftLeft:
                if (typescript_ && try_type_arguments()) continue;
                break;
            default: break;
        }
        return chain ? make<Chain>(Kind::Chain, start, object) : object;
    }
}

/// Behind `.` or `?.`, or at `[`.
Expression* Parser::parse_member(std::uint32_t start, Expression* object, bool optional) {
    const Lexeme name = lexer_.current;
    Expression* result;
    if (at(Token::BracketOpen)) {
        next();
        const InBrackets inside(*this);
        Expression* key = parse_expression();
        expect_close(Token::BracketClose, name.span.start);
        result = make<Index>(Kind::Index, start, object, key);
    } else if (at(Token::PrivateName)) {
        if (object->kind == Kind::Super) return fail(name.span, "`super` has no private members");
        next();
        result = make<PrivateMember>(Kind::PrivateMember, start, object,
                                     make_identifier(Kind::Identifier, name.name, name.span));
    } else if (at_property_word()) {
        next();
        result = make<Member>(Kind::Member, start, name.name, object);
    } else {
        return unexpected("a property name");
    }
    result->optional = optional;
    return result;
}

Expression* Parser::parse_call(std::uint32_t start, Expression* callee, bool optional) {
    const List<Expression*> arguments = parse_arguments();
    Call* call = make<Call>(Kind::Call, start, callee, arguments);
    call->optional = optional;
    if (!optional && callee->kind == Kind::Identifier && callee->as<Identifier>().name == name_eval) {
        call->direct_eval = true;
        use(use_direct_eval);
    }
    return call;
}

List<Expression*> Parser::parse_arguments() {
    const std::uint32_t start = position();
    next();
    const InBrackets inside(*this);
    Items<Expression*> arguments(*this);
    while (more(Token::ParenClose)) {
        arguments.add(at(Token::Ellipsis) ? parse_spread() : parse_assignment());
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::ParenClose, start, true);
    return arguments.list();
}

Expression* Parser::parse_spread() {
    const std::uint32_t start = position();
    next();
    Expression* argument = parse_cover_assignment();
    return make<Spread>(Kind::Spread, start, argument);
}

Expression* Parser::parse_new() {
    const Span keyword = lexer_.current.span;
    if (too_deep()) return make<Node>(Kind::Null, keyword.start);
    next();
    if (eat(Token::Dot)) {
        if (!at_word(name_target)) return unexpected("`target`");
        next();
        if (!context_.new_target)
            return fail_misplaced({keyword.start, lexer_.previous_end}, "new.target only allowed within functions");
        return make_identifier(Kind::NewTarget, name_new_target, {keyword.start, lexer_.previous_end});
    }
    if (at(Token::Import) && lexer_.peek().token != Token::Dot)
        return fail(lexer_.current.span, "`import()` cannot be called with `new`");
    if (at(Token::Super) && lexer_.peek().token == Token::ParenOpen)
        return fail(lexer_.current.span, "`super()` cannot be called with `new`");
    const std::uint32_t start = position();
    Expression* callee = at(Token::New) ? parse_new() : parse_primary();
    callee = parse_links(start, callee, false);
    const List<Expression*> arguments = at(Token::ParenOpen) ? parse_arguments() : List<Expression*>{};
    return make<New>(Kind::New, keyword.start, callee, arguments);
}

Expression* Parser::parse_super() {
    const Span span = lexer_.current.span;
    next();
    const bool call = at(Token::ParenOpen);
    if (!call && !at(Token::Dot) && !at(Token::BracketOpen)) return unexpected("`(`, `.` or `[` behind `super`");
    if (call && !context_.super_call)
        return fail_misplaced(span, "super() is only valid in derived class constructors");
    if (!call && !context_.super_property) {
        return fail_misplaced(span,
                              "use of super property accesses only valid within methods or eval code within methods");
    }
    use(call ? use_this : use_super_property);
    return make_identifier(Kind::Super, name_active_function, span);
}

/// `import(specifier, options)` and `import.meta`
Expression* Parser::parse_import_expression() {
    const std::uint32_t start = position();
    next();
    if (eat(Token::Dot)) {
        if (!at_word(name_meta)) return unexpected("`meta`");
        next();
        if (!module_) return fail({start, lexer_.previous_end}, "`import.meta` is only available in modules");
        return make<Node>(Kind::ImportMeta, start);
    }
    const std::uint32_t opened = position();
    if (!at(Token::ParenOpen)) return unexpected("`(` or `.` behind `import`");
    next();
    const InBrackets inside(*this);
    Expression *specifier = parse_assignment(), *options = nullptr;
    if (eat(Token::Comma) && !at(Token::ParenClose)) {
        options = parse_assignment();
        eat(Token::Comma);
    }
    expect_close(Token::ParenClose, opened);
    return make<ImportCall>(Kind::ImportCall, start, specifier, options);
}

}
