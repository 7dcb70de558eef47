// TypeScript around expressions, functions and classes: types are read over, modifiers are dropped.

#include "engine/syntax/parser.h"
#include "engine/syntax/types.h"

namespace quor::syntax {

/// Whether `read` finds its part of a type. If not, the lexer stands where it stood.
bool Parser::try_types(bool (Types::*read)()) {
    const Lexer::State state = lexer_.save();
    Types types(lexer_, stack_limit_, source_.mentioned_types);
    if ((types.*read)()) return true;
    lexer_.restore(state);
    if (types.too_deep()) fail_too_deep();
    return false;
}

void Parser::skip_types(bool (Types::*read)()) {
    Types types(lexer_, stack_limit_, source_.mentioned_types);
    if ((types.*read)()) return;
    types.too_deep() ? fail_too_deep() : void(unexpected("a type"));
}

void Parser::skip_type() { skip_types(&Types::type); }

void Parser::skip_type_annotation() { next(), skip_type(); }

void Parser::skip_return_type() {
    next();
    skip_types(&Types::return_type);
}

void Parser::skip_type_parameters() { skip_types(&Types::type_parameters); }

void Parser::skip_type_operator() {
    next();
    skip_type();
}

/// `f<T>(x)`, `new Map<K, V>`, "tag<T>`...`", but not `a < b > c`, `a < b >> c`, `a < b >= c`: what follows decides.
bool Parser::try_type_arguments() {
    const Lexer::State state = lexer_.save();
    if (!try_types(&Types::type_arguments)) return false;
    const char behind = source_.text.c_str()[lexer_.previous_end];
    if (behind == '>' || behind == '=') {
        lexer_.restore(state);
        return false;
    }
    switch (token()) {
        case Token::ParenOpen:
        case Token::Backtick: return true;
        case Token::Less:
        case Token::Greater:
        case Token::Plus:
        case Token::Minus: break;
        default:
            if (newline_before() || !begins_expression()) return true;
    }
    lexer_.restore(state);
    return false;
}

bool Parser::begins_expression() const {
    switch (token()) {
        case Token::Identifier: return !at_word(name_as) && !at_word(name_satisfies);
        case Token::EscapedWord:
        case Token::PrivateName:
        case Token::Number:
        case Token::BigInt:
        case Token::String:
        case Token::Backtick:
        case Token::ParenOpen:
        case Token::BracketOpen:
        case Token::BraceOpen:
        case Token::Not:
        case Token::Tilde:
        case Token::Increment:
        case Token::Decrement:
        case Token::At:
        case Token::Function:
        case Token::Class:
        case Token::New:
        case Token::Delete:
        case Token::TypeOf:
        case Token::Void:
        case Token::This:
        case Token::Super:
        case Token::Null:
        case Token::True:
        case Token::False:
        case Token::Import: return true;
        default: return false;
    }
}

// --- Arrow functions and assertions

/// In `a ? (b) : c => d` the colon belongs to the conditional, in `a ? (b): c => d : e` to the arrow function.
bool Parser::try_arrow_return_type() {
    const Lexer::State state = lexer_.save();
    next();
    const bool arrow = try_types(&Types::return_type) && at(Token::Arrow) && !newline_before() &&
                       (!consequents_ || colons_follow_arrow());
    if (!arrow) lexer_.restore(state);
    return arrow;
}

/// Whether the conditionals around an arrow function find their `:` behind its `=>`, the current token.
bool Parser::colons_follow_arrow() {
    const Lexer::State state = lexer_.save();
    next();
    int missing = consequents_;
    while (missing && !at(Token::End) && !at(Token::Comma) && !at(Token::Semicolon) && !at(Token::ParenClose) &&
           !at(Token::BracketClose) && !at(Token::BraceClose)) {
        missing += at(Token::Question) - at(Token::Colon);
        skip_balanced();
    }
    lexer_.restore(state);
    return !missing;
}

/// Reads over one token, or over brackets with all that stands in them.
void Parser::skip_balanced() {
    if (too_deep()) return;
    Token close;
    switch (token()) {
        case Token::ParenOpen: close = Token::ParenClose; break;
        case Token::BracketOpen: close = Token::BracketClose; break;
        case Token::BraceOpen: close = Token::BraceClose; break;
        case Token::Backtick:
            while (!lexer_.template_part().last && !at(Token::End)) {
                next();
                while (more(Token::BraceClose)) skip_balanced();
            }
            return next();
        default: return next();
    }
    next();
    while (more(close)) skip_balanced();
    next();
}

/// Whether `<>`, `<a/`, `<a b=` or `<a b-` stands here, which no type can be.
bool Parser::at_jsx_tag() {
    const Lexer::State state = lexer_.save();
    next();
    bool found = at(Token::Greater);
    if (at_property_word()) {
        next();
        found = at(Token::Slash) || (eat(Token::Identifier) && (at(Token::Assign) || at(Token::Minus)));
    }
    lexer_.restore(state);
    return found;
}

Expression* Parser::parse_angle_bracket(std::uint32_t start) {
    if (options_.jsx && !(typescript_ && at_generic_arrow())) return parse_jsx();
    const bool arrow_allowed = start == arrow_start_;
    const bool generic = try_types(&Types::type_parameters) && at(Token::ParenOpen);
    const auto refuse_jsx = [&] {
        return fail({start, lexer_.previous_end}, "JSX is only available in .jsx and .tsx files");
    };
    if (!generic && at(Token::Less)) {
        if (at_jsx_tag()) return refuse_jsx();
        skip_types(&Types::type_arguments);  // <T>value
    }
    if (arrow_allowed && generic) arrow_start_ = position();
    Expression* operand = parse_unary();
    if (at(Token::Less) && source_.text[lexer_.current.span.end] == '/') return refuse_jsx();
    if (generic && is_arrow(operand)) {
        operand->span.start = start;
        operand->as<FunctionExpression>().function->span.start = start;
    }
    return operand;
}

/// With JSX, `<T>` begins an element; `<T,>`, `<T extends U>` and `<const T>` begin a generic arrow function.
bool Parser::at_generic_arrow() {
    const Lexer::State state = lexer_.save();
    next();
    bool generic = eat(Token::Const);
    if (!generic && eat(Token::Identifier)) {
        generic = at(Token::Comma) || at(Token::Assign);
        if (eat(Token::Extends)) generic = !at(Token::Assign) && !at(Token::Greater) && !at(Token::Slash);
    }
    lexer_.restore(state);
    return generic;
}

Expression* Parser::try_generic_async_arrow(std::uint32_t start) {
    const Lexer::State state = lexer_.save();
    if (try_types(&Types::type_parameters) && at(Token::ParenOpen)) {
        return parse_async_call_or_arrow(start, make_identifier(Kind::Identifier, name_async, {start, start + 5}));
    }
    lexer_.restore(state);
    return nullptr;
}

// --- Parameters and classes

void Parser::skip_parameter_modifiers(Function* function) {
    const Span first = lexer_.current.span;
    bool property = false;
    while (at_word(name_public) || at_word(name_private) || at_word(name_protected) || at_word(name_readonly) ||
           at_word(name_override)) {
        const Token behind = lexer_.peek().token;
        if (behind != Token::Identifier && behind != Token::BraceOpen && behind != Token::BracketOpen) break;
        next();
        property = true;
    }
    if (property && function->kind >= FunctionKind::Constructor) {
        const Lexer::State state = lexer_.save();
        next();
        eat(Token::Question);
        if (at(Token::Colon)) skip_type_annotation();
        report({first.start, lexer_.previous_end},
               "TypeScript parameter properties are not supported, assign the field in the constructor instead");
        if (!failed_) lexer_.restore(state);
    } else if (property) {
        report(first, "Only the parameters of a constructor can have modifiers");
    }
    if (!at(Token::This)) return;
    next();  // `this: T` is a type for the function's own use
    if (at(Token::Colon)) skip_type_annotation();
    if (!at(Token::ParenClose)) expect(Token::Comma);
}

void Parser::skip_heritage_types() {
    if (at(Token::Less) || at(Token::ShiftLeft)) skip_types(&Types::type_arguments);
    if (!eat_word(name_implements)) return;
    do skip_type();
    while (eat(Token::Comma));
}

Parser::Modifiers Parser::parse_class_modifiers() {
    Modifiers found;
    for (;;) {
        if (eat_modifier(name_static)) {
            found.is_static = true;
            if (at(Token::BraceOpen)) return found;
        } else if (eat_modifier(name_abstract) || eat_modifier(name_declare)) {
            found.no_code = true;
        } else if (!eat_modifier(name_public) && !eat_modifier(name_private) && !eat_modifier(name_protected) &&
                   !eat_modifier(name_readonly) && !eat_modifier(name_override)) {
            return found;
        }
    }
}

/// [key: string]: T;
bool Parser::try_index_signature() {
    const Lexer::State state = lexer_.save();
    next();
    if (eat(Token::Identifier) && at(Token::Colon)) {
        skip_type_annotation();
        expect(Token::BracketClose);
        if (at(Token::Colon)) skip_type_annotation();
        end_statement();
        return true;
    }
    lexer_.restore(state);
    return false;
}

}
