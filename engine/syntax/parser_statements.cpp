// Statements.

#include "engine/syntax/parser.h"

namespace quor::syntax {

Statement* Parser::parse_statement_item() {
    const std::uint32_t start = position();
    switch (token()) {
        case Token::Const:
            if (typescript_ && lexer_.peek().token == Token::Enum) break;
            return parse_variable_statement(Variables::Const);
        case Token::Function: return parse_function_declaration(start, false);
        case Token::Class: return parse_class_declaration(start);
        case Token::At: return fail(lexer_.current.span, "Decorators are not supported");
        case Token::Identifier:
            if (lexer_.current.name > last_special_name) break;
            if (at_let_declaration()) return parse_variable_statement(Variables::Let);
            if (at_async_function()) {
                next();
                return parse_function_declaration(start, true);
            }
            refuse_using();
            break;
        default: break;
    }
    return parse_statement();
}

Statement* Parser::parse_statement() {
    if (too_deep()) return make<Node>(Kind::Empty, position());
    const std::uint32_t start = position();
    switch (token()) {
        case Token::BraceOpen: return parse_block();
        case Token::Semicolon: next(); return make<Node>(Kind::Empty, start);
        case Token::Var: return parse_variable_statement(Variables::Var);
        case Token::If: return parse_if();
        case Token::For: return parse_for();
        case Token::While: return parse_while();
        case Token::Do: return parse_do_while();
        case Token::Continue: return parse_jump(Kind::Continue);
        case Token::Break: return parse_jump(Kind::Break);
        case Token::Return: return parse_return();
        case Token::With: return parse_with();
        case Token::Switch: return parse_switch();
        case Token::Throw: return parse_throw();
        case Token::Try: return parse_try();
        case Token::Debugger:
            next();
            end_statement();
            return make<Node>(Kind::Debugger, start);
        case Token::Function: return fail(lexer_.current.span, "A function declaration needs a block around it here");
        case Token::Class: return fail(lexer_.current.span, "A class declaration needs a block around it here");
        case Token::Const:
        case Token::Enum:
            if (typescript_) {
                if (Statement* statement = try_typescript_statement()) return statement;
            }
            if (at(Token::Const))
                return fail(lexer_.current.span, "A `const` declaration needs a block around it here");
            return fail(lexer_.current.span, "`enum` is a reserved word");
        case Token::Import: {
            const Token behind = lexer_.peek().token;
            if (behind == Token::ParenOpen || behind == Token::Dot) break;
            return fail(lexer_.current.span,
                        "`import` declarations stand at the top level of a module only: here, use `await import(...)`");
        }
        case Token::Else: return fail(lexer_.current.span, "There is no `if` that this `else` could belong to");
        case Token::Catch:
        case Token::Finally: return fail(lexer_.current.span, "There is no `try` block directly before this");
        case Token::Case:
        case Token::Default: return fail(lexer_.current.span, "This stands in the braces of a `switch` only");
        case Token::Export: return fail(lexer_.current.span, "`export` stands at the top level of a module only");
        case Token::Identifier:
            if (lexer_.current.name > last_special_name) break;
            if (typescript_) {
                if (Statement* statement = try_typescript_statement()) return statement;
            }
            if (at_word(name_let)) {
                const Lexeme behind = lexer_.peek();
                if (behind.token == Token::BracketOpen || (!behind.newline_before && at_let_declaration())) {
                    return fail(lexer_.current.span, "A `let` declaration needs a block around it here");
                }
            } else if (at_async_function()) {
                return fail(lexer_.current.span, "An async function declaration needs a block around it here");
            }
            break;
        default: break;
    }
    return parse_expression_statement();
}

Statement* Parser::parse_expression_statement() {
    const std::uint32_t start = position();
    Expression* expression = parse_expression();
    if (at(Token::Colon) && expression->kind == Kind::Identifier && !expression->parenthesised) {
        return parse_labelled(start, expression->as<Identifier>());
    }
    end_statement();
    return make<ExpressionStatement>(Kind::ExpressionStatement, start, expression);
}

Block* Parser::parse_block() {
    const std::uint32_t start = position();
    expect(Token::BraceOpen);
    const Temporarily block(context_.block, start);
    Items<Statement*> statements(*this);
    while (more(Token::BraceClose)) statements.add(parse_statement_item());
    expect_close(Token::BraceClose, start);
    return make<Block>(Kind::Block, start, statements.list());
}

// --- Declarations of variables

/// `let` begins a declaration when a name or pattern follows; else it is a name in sloppy code.
bool Parser::at_let_declaration() {
    if (!at_word(name_let)) return false;
    const Lexeme behind = lexer_.peek();
    if (is_reserved_word(behind.token)) {  // a mistake that is better told of as one in a declaration
        return !behind.newline_before && behind.token != Token::In && behind.token != Token::InstanceOf;
    }
    return behind.token == Token::Identifier || behind.token == Token::BracketOpen ||
           behind.token == Token::BraceOpen || behind.token == Token::EscapedWord;
}

bool Parser::at_async_function() {
    if (!at_word(name_async)) return false;
    const Lexeme behind = lexer_.peek();
    return behind.token == Token::Function && !behind.newline_before;
}

void Parser::refuse_using() {
    const std::uint32_t start = position();
    if (at_word(name_using)) {
        const Lexeme behind = lexer_.peek();
        if (behind.token != Token::Identifier || behind.newline_before) return;
        fail({start, lexer_.current.span.end}, "`using` is not supported");
    } else if (context_.await_operator && at_word(name_await)) {
        const Lexer::State state = lexer_.save();
        next();
        const bool using_follows = at_word(name_using) && !newline_before();
        const std::uint32_t end = lexer_.current.span.end;
        if (using_follows) next();
        const bool declares = using_follows && at(Token::Identifier) && !newline_before();
        lexer_.restore(state);
        if (declares) fail({start, end}, "`await using` is not supported");
    }
}

Statement* Parser::parse_variable_statement(Variables::Type type) {
    Variables* variables = parse_variables(type, false);
    end_statement();
    variables->span.end = lexer_.previous_end;
    return variables;
}

Variables* Parser::parse_variables(Variables::Type type, bool in_for) {
    const std::uint32_t start = position();
    next();
    Items<Declarator> declarators(*this);
    do {
        const Span name = lexer_.current.span;
        if (type != Variables::Var && at(Token::Identifier) && lexer_.current.name == name_let) {
            report(name, "`let` cannot be the name of a `let` or `const` declaration");
        }
        Declarator declarator{parse_binding_pattern(), nullptr};
        if (typescript_) {
            if (at(Token::Not) && !newline_before()) next();
            if (at(Token::Colon)) skip_type_annotation();
        }
        if (eat(Token::Assign)) {
            declarator.initialiser = parse_assignment();
        } else if (!(in_for && (at(Token::In) || at_word(name_of)))) {
            if (declarator.target->kind != Kind::BindingIdentifier) {
                fail(lexer_.current.span, "A pattern needs an initialiser: `= value`");
            } else if (type == Variables::Const) {
                report(name, "A `const` declaration needs an initialiser: `= value`");
            }
        }
        declarators.add(declarator);
    } while (eat(Token::Comma));
    return make<Variables>(Kind::Variables, start, type, declarators.list());
}

// --- Branches

Statement* Parser::parse_if() {
    const std::uint32_t start = position();
    next();
    Expression* test = parse_head();
    Statement* consequent = parse_if_branch();
    Statement* alternate = eat(Token::Else) ? parse_if_branch() : nullptr;
    return make<If>(Kind::If, start, test, consequent, alternate);
}

/// A parenthesised expression behind `if`, `while`, `switch` or `with`.
Expression* Parser::parse_head() {
    const std::uint32_t opened = position();
    expect(Token::ParenOpen);
    Expression* test = parse_expression();
    expect_close(Token::ParenClose, opened);
    return test;
}

/// The body of a loop, branch or `with`: no declaration, not even behind a label.
Statement* Parser::parse_substatement() {
    Statement* statement = parse_statement();
    const Statement* inner = statement;
    while (inner->kind == Kind::Labelled) inner = inner->as<Labelled>().body;
    if (inner->kind == Kind::FunctionDeclaration)
        report(inner->span, "A function declaration needs a block around it here");
    return statement;
}

/// In sloppy code a function declaration may be a branch; it stands in a block of its own (ECMA-262 B.3.3).
Statement* Parser::parse_if_branch() {
    if (context_.strict || !at(Token::Function)) return parse_substatement();
    const std::uint32_t start = position();
    if (lexer_.peek().token == Token::Star)
        return fail(lexer_.current.span, "A generator declaration needs a block around it here");
    Statement* function = parse_function_declaration(start, false);
    return make<Block>(Kind::Block, start, source_.tree.copy(std::span<Statement* const>(&function, 1)));
}

Statement* Parser::parse_switch() {
    const std::uint32_t start = position();
    next();
    Expression* discriminant = parse_head();
    const std::uint32_t opened = position();
    expect(Token::BraceOpen);
    const Temporarily in_switch(context_.in_switch, true);
    const Temporarily block(context_.block, opened);
    Items<Case> cases(*this);
    bool has_default = false;
    while (more(Token::BraceClose)) {
        Case clause{};
        if (at(Token::Default)) {
            if (std::exchange(has_default, true)) report(lexer_.current.span, "A `switch` has one `default` only");
            next();
        } else {
            if (!at(Token::Case)) unexpected("`case` or `default`");
            next();
            clause.test = parse_expression();
        }
        expect(Token::Colon);
        clause.body = parse_clause();
        cases.add(clause);
    }
    expect_close(Token::BraceClose, opened);
    return make<Switch>(Kind::Switch, start, discriminant, cases.list());
}

List<Statement*> Parser::parse_clause() {
    Items<Statement*> statements(*this);
    while (more(Token::BraceClose) && !at(Token::Case) && !at(Token::Default)) statements.add(parse_statement_item());
    return statements.list();
}

// --- Loops

Statement* Parser::parse_loop_body() {
    const Temporarily in_loop(context_.in_loop, true);
    return parse_substatement();
}

/// The labels that stand directly before the loop at `start` can be continued.
void Parser::mark_loop(std::uint32_t start) {
    for (std::size_t i = labels_.size(); i > context_.first_label && labels_[i - 1].body == start; --i) {
        labels_[i - 1].loop = true;
        start = labels_[i - 1].start;
    }
}

Statement* Parser::parse_while() {
    const std::uint32_t start = position();
    mark_loop(start);
    next();
    Expression* test = parse_head();
    Statement* body = parse_loop_body();
    return make<While>(Kind::While, start, test, body);
}

Statement* Parser::parse_do_while() {
    const std::uint32_t start = position();
    mark_loop(start);
    next();
    Statement* body = parse_loop_body();
    expect(Token::While);
    Expression* test = parse_head();
    eat(Token::Semicolon);  // always optional here
    return make<While>(Kind::DoWhile, start, test, body);
}

Statement* Parser::parse_for() {
    const std::uint32_t start = position();
    mark_loop(start);
    next();
    const bool await = at_word(name_await);
    if (await) {
        if (!context_.await_operator)
            return fail(lexer_.current.span, "`for await` is only available in async functions and modules");
        use(use_await);
        next();
    }
    const std::uint32_t opened = position();
    expect(Token::ParenOpen);
    refuse_using();
    Node* initialiser = nullptr;
    const Lexeme first = lexer_.current;
    if (!at(Token::Semicolon)) {
        const Temporarily in(in_allowed_, false);
        const bool let = at_let_declaration();
        if (let || at(Token::Var) || at(Token::Const)) {
            initialiser = parse_variables(let              ? Variables::Let
                                          : at(Token::Var) ? Variables::Var
                                                           : Variables::Const,
                                          true);
        } else {
            const bool starts_with_let = at_word(name_let), async = at_word(name_async);
            initialiser = parse_cover_assignment();
            if (at(Token::In) || at_word(name_of)) {
                const bool of = !at(Token::In);
                if (of && starts_with_let)
                    return fail(first.span, "A `for (... of ...)` cannot begin with the name `let`");
                if (of && async && !await && initialiser->kind == Kind::Identifier && !initialiser->parenthesised) {
                    return fail(first.span, "A `for (... of ...)` cannot begin with the name `async`");
                }
                if (initialiser->kind == Kind::Call) {
                    check_simple_target(initialiser, true);
                } else {
                    initialiser = to_pattern(initialiser, Leaf::Target);
                }
                cover_error_ = {};
            } else {
                check_cover();
                if (at(Token::Comma)) initialiser = parse_sequence_rest(first.span.start, initialiser);
            }
        }
    }
    if (initialiser && initialiser->kind != Kind::Sequence && (at(Token::In) || at_word(name_of)))
        return parse_for_each(start, opened, initialiser, await);
    if (await) return unexpected("`of`");

    expect(Token::Semicolon);
    Expression* test = at(Token::Semicolon) ? nullptr : parse_expression();
    expect(Token::Semicolon);
    Expression* update = at(Token::ParenClose) ? nullptr : parse_expression();
    expect_close(Token::ParenClose, opened);
    Statement* body = parse_loop_body();
    return make<For>(Kind::For, start, initialiser, test, update, body);
}

Statement* Parser::parse_for_each(std::uint32_t start, std::uint32_t opened, Node* left, bool await) {
    const bool of = !at(Token::In);
    if (await && !of) return unexpected("`of`");
    if (left->kind == Kind::Variables) {
        const Variables& variables = left->as<Variables>();
        if (variables.declarators.size() != 1)
            return fail(left->span, "This loop declares one variable or pattern only");
        const Declarator& declarator = variables.declarators.front();
        // `for (var i = 0 in o)` lives on in old sloppy code (ECMA-262 B.3.5).
        const bool allowed = !of && !context_.strict && variables.type == Variables::Var &&
                             declarator.target->kind == Kind::BindingIdentifier;
        if (declarator.initialiser && !allowed) {
            return fail(declarator.initialiser->span, "The variable of this loop cannot have an initialiser");
        }
    }
    next();
    Expression* right = of ? parse_assignment() : parse_expression();
    expect_close(Token::ParenClose, opened);
    Statement* body = parse_loop_body();
    return make<ForEach>(of ? Kind::ForOf : Kind::ForIn, start, left, right, body, await);
}

// --- Jumps and labels

/// The label of this function that stands around the current token.
Parser::Label* Parser::find_label(NameId name) {
    const auto found = innermost_labels_.find(name);
    return found == innermost_labels_.end() || found->second <= context_.first_label ? nullptr
                                                                                     : &labels_[found->second - 1];
}

Statement* Parser::parse_labelled(std::uint32_t start, Identifier& label) {
    next();
    if (find_label(label.name)) return fail(label.span, "There is already a label with this name around it");
    const auto place = static_cast<std::uint32_t>(labels_.size() + 1);
    labels_.push_back({label.name, start, position(), std::exchange(innermost_labels_[label.name], place)});
    Statement* body;
    if (at(Token::Function) && !context_.strict && lexer_.peek().token != Token::Star) {  // ECMA-262 B.3.1
        body = parse_function_declaration(position(), false);
    } else {
        body = parse_statement();
    }
    innermost_labels_[label.name] = labels_.back().hidden;
    labels_.pop_back();
    return make<Labelled>(Kind::Labelled, start, label.name, body);
}

Statement* Parser::parse_jump(Kind kind) {
    const Span keyword = lexer_.current.span;
    next();
    NameId label = no_name;
    if (at(Token::Identifier) && !newline_before()) {
        const Lexeme name = lexer_.current;
        label = name.name;
        const Label* const found = find_label(label);
        if (!found) return fail(name.span, "There is no label with this name around it");
        if (kind == Kind::Continue && !found->loop) return fail(name.span, "`continue` needs the label of a loop");
        next();
    } else if (kind == Kind::Continue && !context_.in_loop) {
        return fail(keyword, "`continue` is only available in loops");
    } else if (kind == Kind::Break && !context_.in_loop && !context_.in_switch) {
        return fail(keyword, "`break` without a label is only available in loops and `switch`");
    }
    end_statement();
    return make<Jump>(kind, keyword.start, label);
}

Statement* Parser::parse_return() {
    const Span keyword = lexer_.current.span;
    if (!context_.can_return) return fail(keyword, "`return` is only available in functions");
    next();
    Expression* argument = nullptr;
    if (!newline_before() && !at(Token::Semicolon) && !at(Token::BraceClose) && !at(Token::End))
        argument = parse_expression();
    end_statement();
    return make<Return>(Kind::Return, keyword.start, argument);
}

Statement* Parser::parse_throw() {
    const std::uint32_t start = position();
    next();
    if (newline_before())
        return fail({start, lexer_.previous_end}, "The thrown value must begin on the line of `throw`");
    Expression* argument = parse_expression();
    end_statement();
    return make<Throw>(Kind::Throw, start, argument);
}

// --- Others

Statement* Parser::parse_with() {
    const Span keyword = lexer_.current.span;
    if (context_.strict) return fail(keyword, "`with` is not allowed in strict code");
    next();
    Expression* object = parse_head();
    Statement* body = parse_substatement();
    return make<With>(Kind::With, keyword.start, object, body);
}

Statement* Parser::parse_try() {
    const std::uint32_t start = position();
    next();
    Block* block = parse_block();
    Pattern* parameter = nullptr;
    Block *handler = nullptr, *finaliser = nullptr;
    if (eat(Token::Catch)) {
        const std::uint32_t opened = position();
        if (eat(Token::ParenOpen)) {
            parameter = parse_binding_pattern();
            if (typescript_ && at(Token::Colon)) skip_type_annotation();
            expect_close(Token::ParenClose, opened);
        } else if (!at(Token::BraceOpen)) {
            unexpected("`(` or `{` behind `catch`");
        }
        handler = parse_block();
    }
    if (eat(Token::Finally)) finaliser = parse_block();
    if (!handler && !finaliser) return unexpected("`catch` or `finally`");
    return make<Try>(Kind::Try, start, block, parameter, handler, finaliser);
}

}
