// Functions: parameters, bodies and directives.

#include <algorithm>

#include "engine/syntax/parser.h"

namespace quor::syntax {

Function* Parser::new_function(FunctionKind kind, std::uint32_t start) {
    Function* function = source_.tree.make<Function>(kind);
    function->id = static_cast<FunctionId>(source_.functions.size());
    function->span.start = start;
    source_.functions.push_back(function);
    return function;
}

FunctionExpression* Parser::parse_function_expression(std::uint32_t start, bool async) {
    next();
    Function* function = new_function(FunctionKind::Expression, start);
    function->async = async;
    function->generator = eat(Token::Star);
    if (at(Token::Identifier)) {
        const Lexeme name = lexer_.current;
        next();
        // The name belongs to the function itself: there `await` and `yield` mean what they mean inside.
        const Temporarily await(context_.await_operator, async);
        const Temporarily yield(context_.yield_operator, function->generator);
        const Temporarily reserved(context_.await_reserved, module_);
        function->self = make_binding(name.name, name.span);
    }
    if (!parse_function_rest(function, function->self)) unexpected("`{`");
    return make<FunctionExpression>(Kind::FunctionExpression, start, function);
}

Statement* Parser::parse_function_declaration(std::uint32_t start, bool async, bool name_is_optional) {
    next();
    Function* function = new_function(FunctionKind::Declaration, start);
    function->async = async;
    function->generator = eat(Token::Star);
    BindingIdentifier* name;
    if (name_is_optional && !at(Token::Identifier)) {
        name = source_.tree.make<BindingIdentifier>(Node{.kind = Kind::BindingIdentifier, .span = {start, start}},
                                                    NameId{name_default_export});
    } else {
        name = parse_binding_identifier();
    }
    if (!parse_function_rest(function, name)) return make<Node>(Kind::Empty, start);
    return make<FunctionDeclaration>(Kind::FunctionDeclaration, start, name, function);
}

FunctionExpression* Parser::parse_method(FunctionKind kind, std::uint32_t start, bool async, bool generator) {
    Function* function = new_function(kind, start);
    function->async = async, function->generator = generator;
    const std::uint32_t parameters = position();
    if (!parse_function_rest(function, nullptr)) return nullptr;
    const std::size_t count = function->parameters.size();
    if (kind == FunctionKind::Getter && (count != 0 || function->rest)) {
        report({parameters, parameters + 1}, "A getter has no parameters");
    } else if (kind == FunctionKind::Setter && (count != 1 || function->rest)) {
        report({parameters, parameters + 1}, "A setter has one parameter");
    }
    return make<FunctionExpression>(Kind::FunctionExpression, start, function);
}

bool Parser::parse_function_rest(Function* function, BindingIdentifier* name) {
    if (too_deep()) return true;
    const FunctionScope scope(*this, function);
    if (name) bindings_.push_back(name);  // `use_strict` looks at it again
    if (typescript_ && at(Token::Less)) skip_type_parameters();
    parse_parameters(function);
    if (typescript_) {
        if (at(Token::Colon)) skip_return_type();
        if (!at(Token::BraceOpen)) {  // an overload
            if (at(Token::Identifier) && !newline_before()) unexpected("`{`, or `:` before a type");
            end_statement();
            return false;
        }
    }
    parse_function_body(function);
    function->span.end = lexer_.previous_end;
    return true;
}

void Parser::parse_parameters(Function* function) {
    const std::uint32_t opened = position();
    const std::size_t first_binding = bindings_.size();
    expect(Token::ParenOpen);
    const InBrackets inside(*this);
    const Temporarily parameters(context_.in_parameters, true);
    Items<Pattern*> items(*this);
    while (more(Token::ParenClose)) {
        if (typescript_) skip_parameter_modifiers(function);
        if (at(Token::ParenClose)) break;  // behind `this: T`
        if (eat(Token::Ellipsis)) {
            function->rest = parse_binding_pattern();
            if (typescript_ && at(Token::Colon)) skip_type_annotation();
            break;
        }
        const std::uint32_t start = position();
        Pattern* target = parse_binding_pattern();
        if (typescript_) {
            eat(Token::Question);
            if (at(Token::Colon)) skip_type_annotation();
        }
        items.add(with_initialiser(start, target));
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::ParenClose, opened, !function->rest);
    function->parameters = items.list();
    finish_parameters(function, first_binding);
}

/// Sets the fields that describe the parameters; their names are the bindings from `first_binding` on.
void Parser::finish_parameters(Function* function, std::size_t first_binding) {
    std::uint32_t length = 0;
    while (length < function->parameters.size() && function->parameters[length]->kind != Kind::Default) ++length;
    if (length > 255) report(function->parameters[255]->span, "Too many arguments in function call (only 255 allowed)");
    function->length = static_cast<std::uint16_t>(std::min(length, 0xFFFFu));
    function->simple_parameters = !function->rest;
    for (const Pattern* parameter : function->parameters) {
        function->simple_parameters &= parameter->kind == Kind::BindingIdentifier;
        function->parameter_expressions |= parameter->has_expressions;
    }
    if (function->rest) function->parameter_expressions |= function->rest->has_expressions;

    if (bindings_.size() - first_binding < 2) return;
    std::vector<BindingIdentifier*> names(bindings_.begin() + first_binding, bindings_.end());
    std::ranges::stable_sort(names, {}, &BindingIdentifier::name);
    const auto twice = std::ranges::adjacent_find(names, {}, &BindingIdentifier::name);
    if (twice == names.end()) return;
    function->duplicate_parameters = true;
    const bool allowed = function->simple_parameters && !context_.strict &&
                         (function->kind == FunctionKind::Declaration || function->kind == FunctionKind::Expression);
    if (!allowed) report(twice[1]->span, "There is already a parameter with this name");
}

void Parser::parse_function_body(Function* function) {
    const std::uint32_t opened = position();
    expect(Token::BraceOpen);
    const InBrackets inside(*this);
    context_.body = context_.block = opened;
    function->body = parse_body(Token::BraceClose);
    expect_close(Token::BraceClose, opened);
}

Expression* Parser::parse_arrow(std::uint32_t start, List<Expression*> parameters, bool async, std::uint16_t uses) {
    if (newline_before()) return fail(lexer_.current.span, "`=>` must stand on the line on which the parameters end");
    if (uses & (use_await | use_yield)) {
        return fail(last_await_or_yield_, "`await` and `yield` cannot be used in parameters");
    }
    Function* function = new_function(FunctionKind::Arrow, start);
    function->async = async;
    {
        const FunctionScope scope(*this, function);
        if (async && (uses & use_await_name))
            return fail(lexer_.current.span, "`await` cannot be used in the parameters of an async function");
        use(static_cast<Use>(uses));
        Items<Pattern*> items(*this);
        for (Expression* parameter : parameters) {
            if (parameter->kind != Kind::Spread) {
                items.add(to_pattern_element(parameter, Leaf::Binding));
            } else if (parameter != parameters.back() || comma_follows(parameter->span.end)) {
                return fail(parameter->span, "The rest parameter must be the last one, without a comma behind it");
            } else {
                function->rest = to_pattern(parameter->as<Spread>().argument, Leaf::Binding);
            }
        }
        function->parameters = items.list();
        finish_parameters(function, context_.first_binding);
        context_.await_reserved = module_;
        next();
        if (at(Token::BraceOpen)) {
            parse_function_body(function);
        } else {
            function->expression_body = true;
            Expression* value = parse_assignment();
            Statement* result = source_.tree.make<Return>(Node{.kind = Kind::Return, .span = value->span}, value);
            function->body = source_.tree.copy(std::span<Statement* const>(&result, 1));
        }
        function->span.end = lexer_.previous_end;
    }
    return make<FunctionExpression>(Kind::FunctionExpression, start, function);
}

List<Statement*> Parser::parse_body(Token close) {
    Items<Statement*> statements(*this);
    last_octal_ = {};
    while (at(Token::String)) {
        const Span string = lexer_.current.span;
        Statement* statement = parse_statement_item();
        statements.add(statement);
        if (failed_) break;
        const Expression* expression = statement->as<ExpressionStatement>().expression;
        if (expression->kind != Kind::StringLiteral || expression->parenthesised) break;
        const std::string_view text = lexer_.text(string);
        if (text.size() == 12 && text.substr(1, 10) == "use strict") use_strict(string);
    }
    const bool items = module_ && close == Token::End;
    while (more(close)) {
        if (at(Token::BraceClose)) fail(lexer_.current.span, "There is nothing open that `}` could close");
        const bool item = items && (at(Token::Import) || at(Token::Export));
        statements.add(item ? parse_module_item() : parse_statement_item());
    }
    return statements.list();
}

/// The directive counts for the whole function, so for what was read before it too.
void Parser::use_strict(Span directive) {
    Function& function = *context_.function;
    if (!function.simple_parameters) {
        report(directive, "\"use strict\" needs parameters without defaults, patterns and `...`");
    }
    context_.strict = true;
    if (last_octal_.end) report(last_octal_, "Octal escape sequences are not allowed in strict code");
    for (std::size_t i = context_.first_binding; i < bindings_.size(); ++i) {
        check_binding_name(bindings_[i]->name, bindings_[i]->span);
    }
    if (function.duplicate_parameters) report(directive, "Strict code cannot have two parameters of the same name");
}

}
