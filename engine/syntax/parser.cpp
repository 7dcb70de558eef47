#include "engine/syntax/parser.h"

#include <algorithm>

namespace quor::syntax {

namespace {

std::string_view text_of(Token token) {
    static constexpr std::string_view texts[] = {
        "the end of the text",
#define RESERVED(token, word) #word,
#include "engine/syntax/names.def"
#define TOKEN(name, text) text,
#include "engine/syntax/tokens.def"
    };
    return texts[static_cast<std::size_t>(token)];
}

std::string quoted(std::string_view text) {
    const char* quote = text.contains('`') ? "\"" : "`";
    return quote + std::string(text) + quote;
}

}

Parser::Parser(ParsedSource& source, const ParseOptions& options)
    : source_(source),
      options_(options),
      lexer_(source.text, source.names, options.goal != Goal::Module),
      stack_limit_(options.stack_limit ? reinterpret_cast<std::uintptr_t>(options.stack_limit)
                                       : reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) - (1 << 20)),
      typescript_(options.typescript),
      module_(options.goal == Goal::Module) {}

void Parser::parse_program(std::size_t body_length) {
    next();
    if (options_.goal == Goal::FunctionParts) return parse_function_parts(body_length);
    const FunctionKind kind = options_.goal == Goal::Module ? FunctionKind::Module
                              : options_.goal == Goal::Eval ? FunctionKind::Eval
                                                            : FunctionKind::Script;
    Function* program = source_.program = new_function(kind, 0);
    const FunctionScope scope(*this, program);
    program->body = parse_body(Token::End);
    add_jsx_imports(*program);
    program->span.end = static_cast<std::uint32_t>(source_.text.size());
}

/// The text is `function anonymous(PARAMETERS\n) {\nBODY\n}`. Both parts must be complete by themselves: a comment or
/// bracket in one must not reach into the other.
void Parser::parse_function_parts(std::size_t body_length) {
    Function* program = source_.program = new_function(FunctionKind::Script, 0);
    const FunctionScope scope(*this, program);
    const auto end = static_cast<std::uint32_t>(source_.text.size());
    const std::uint32_t body_start = end - static_cast<std::uint32_t>(body_length) - 4;  // "{\nBODY\n}"
    if (options_.async) next();
    next();
    if (options_.generator) next();
    Function* function = new_function(FunctionKind::Expression, 0);
    function->async = options_.async, function->generator = options_.generator;
    next();
    {
        const FunctionScope inside(*this, function);
        parse_parameters(function);
        if (!failed_ && position() != body_start)
            fail({lexer_.previous_end - 1, lexer_.previous_end}, "Invalid function source text.");
        parse_function_body(function);
    }
    if (!failed_ && lexer_.previous_end != end)
        fail({lexer_.previous_end - 1, lexer_.previous_end}, "Invalid function source text.");
    function->span = {0, end};
    Statement* statement = make<ExpressionStatement>(Kind::ExpressionStatement, 0,
                                                     make<FunctionExpression>(Kind::FunctionExpression, 0, function));
    program->body = source_.tree.copy(std::span<Statement* const>(&statement, 1));
}

// --- Errors

Expression* Parser::fail(Span span, std::string message) {
    if (!failed_) source_.diagnostics.push_back({std::move(message), {{span, {}}}});
    failed_ = true;
    lexer_.stop();
    return make<Node>(Kind::Null, span.start);
}

Expression* Parser::fail_misplaced(Span span, std::string message) {
    const bool first = !failed_;
    Expression* nothing = fail(span, std::move(message));
    if (first) source_.diagnostics.back().misplaced = true;
    return nothing;
}

void Parser::report(Span span, std::string message) {
    constexpr std::size_t enough = 50;
    if (source_.diagnostics.size() + 1 >= enough) return void(fail(span, std::move(message)));
    if (!failed_) source_.diagnostics.push_back({std::move(message), {{span, {}}}});
}

void Parser::fail_too_deep() {
    if (failed_) return;
    fail(lexer_.current.span, "Maximum call stack size exceeded");
    source_.diagnostics.back().stack_exhausted = true;
}

Expression* Parser::unexpected(std::string_view wanted) {
    const Lexeme& found = lexer_.current;
    if (found.token == Token::Invalid) return fail(found.span, found.problem);
    std::string message = "Expected " + std::string(wanted) + ", found ";
    if (wanted.empty()) message = "Unexpected ";
    if (found.token == Token::End) {
        message += text_of(Token::End);
    } else {
        const std::string_view text = lexer_.text(found.span);
        message += text.size() <= 40 && !text.contains('\n') ? quoted(text) : std::string(text_of(found.token));
    }
    if (found.token == Token::EscapedWord) message += ": a keyword has no escape sequences";
    if (wanted.starts_with("a name") && is_reserved_word(found.token)) message += ", which is a reserved word";
    return fail(found.span, std::move(message));
}

void Parser::expected(Token wanted) {
    const bool kind = wanted == Token::Identifier || wanted == Token::String;
    unexpected(kind ? std::string(text_of(wanted)) : quoted(text_of(wanted)));
}

void Parser::expect_close(Token wanted, std::uint32_t opened, bool list) {
    if (eat(wanted)) return;
    const bool first = !failed_ && !at(Token::Invalid);
    const std::string_view inside = lexer_.text({opened, position()});
    unexpected((list && !at(Token::End) ? "`,` or " : "") + quoted(text_of(wanted)));
    if (!first) return;
    Diagnostic& found = source_.diagnostics.back();
    found.spans.push_back({{opened, opened + 1}, "to close this"});
    if (!inside.contains('\n')) return;
    const auto line = 1 + std::ranges::count(lexer_.text({0, opened}), '\n');
    found.message += ": the " + quoted(inside.substr(0, 1)) + " in line " + std::to_string(line) + " is not closed";
}

void Parser::end_statement() {
    if (eat(Token::Semicolon) || newline_before() || at(Token::BraceClose) || at(Token::End)) return;
    if (at(Token::Invalid)) return void(unexpected());
    const std::string_view before = lexer_.text({0, lexer_.previous_end});
    if (before.ends_with("await") && !context_.await_operator) {
        refuse_await({lexer_.previous_end - 5, lexer_.previous_end});
    } else if (before.ends_with("yield") && !context_.yield_operator) {
        const std::uint32_t start = lexer_.previous_end - 5;
        std::erase_if(source_.diagnostics, [&](const Diagnostic& found) {  // that the name is reserved tells less
            return found.spans[0].span.start == start;
        });
        fail({start, lexer_.previous_end}, "`yield` is only available in generators");
    } else if (before.ends_with("let") && at_property_word()) {
        unexpected("a name");
    } else if (at(Token::ParenClose) || at(Token::BracketClose)) {
        fail(lexer_.current.span, "There is nothing open that " + quoted(text_of(token())) + " could close");
    } else {
        unexpected("`;` or a new line");
    }
}

void Parser::refuse_await(Span span) {
    fail(span, "`await` is only available in async functions and at the top level of modules");
}

// --- Functions

Parser::FunctionScope::FunctionScope(Parser& parser, Function* function) : parser_(parser), outer_(parser.context_) {
    Context& context = parser.context_;
    context = {.function = function, .strict = outer_.strict};
    context.first_label = static_cast<std::uint32_t>(parser.labels_.size());
    context.first_binding = static_cast<std::uint32_t>(parser.bindings_.size());
    context.await_operator = function->async;
    context.yield_operator = function->generator;
    context.await_reserved = parser.module_;
    context.can_return = context.new_target = true;
    switch (function->kind) {
        case FunctionKind::Script:
            context.strict |= parser.options_.strict;
            context.await_operator = parser.options_.top_level_await;
            [[fallthrough]];
        case FunctionKind::Module:
        case FunctionKind::Eval: {
            const EvalContext& eval = parser.options_.eval;
            if (function->kind == FunctionKind::Module) context.strict = context.await_operator = true;
            if (function->kind == FunctionKind::Eval) context.strict = parser.options_.strict;
            context.can_return = false;
            context.new_target = eval.direct && eval.in_function;
            context.super_property = eval.direct && eval.in_method;
            context.super_call = eval.direct && eval.in_derived_constructor;
            context.arguments = !(eval.direct && eval.in_field);
            break;
        }
        case FunctionKind::Arrow:
            context.new_target = outer_.new_target;
            context.super_property = outer_.super_property;
            context.super_call = outer_.super_call;
            context.arguments = outer_.arguments;
            context.await_reserved = outer_.await_reserved;
            break;
        case FunctionKind::Method:
        case FunctionKind::Getter:
        case FunctionKind::Setter:
        case FunctionKind::Constructor: context.super_property = true; break;
        case FunctionKind::DerivedConstructor: context.super_property = context.super_call = true; break;
        case FunctionKind::Fields:
        case FunctionKind::Statics:
            context.super_property = true;
            context.arguments = context.can_return = false;
            break;
        case FunctionKind::Declaration:
        case FunctionKind::Expression: break;
    }
}

Parser::FunctionScope::~FunctionScope() {
    const Context& context = parser_.context_;
    Function& function = *context.function;
    const std::uint16_t uses = context.uses;
    function.strict = context.strict;
    function.uses_arguments |= (uses & use_arguments) != 0;
    function.uses_this |= (uses & use_this) != 0;
    function.uses_super_property |= (uses & use_super_property) != 0;
    function.has_direct_eval |= (uses & use_direct_eval) != 0;
    function.has_await |= (uses & use_await) != 0;
    if (function.kind == FunctionKind::Arrow) outer_.uses |= uses & (passed_by_arrows | use_await_name);
    parser_.bindings_.resize(context.first_binding);
    parser_.context_ = outer_;
}

}
