#include "engine/syntax/types.h"

namespace quor::syntax {

bool Types::type(bool conditional) {
    too_deep_ |= reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) < stack_limit_;
    if (too_deep_) return false;
    if (at(Token::Bar) || at(Token::Ampersand)) lexer_.next();
    do {
        if (!operand(conditional)) return false;
    } while (eat(Token::Bar) || eat(Token::Ampersand));
    if (!conditional || !at(Token::Extends) || lexer_.current.newline_before) return true;
    lexer_.next();
    return type(false) && eat(Token::Question) && type() && eat(Token::Colon) && type();
}

bool Types::return_type() {
    if (at_word(name_asserts)) {
        const Lexeme behind = lexer_.peek();
        const bool name = behind.token == Token::Identifier || behind.token == Token::This;
        if (name && !behind.newline_before && behind.name != name_is) lexer_.next();
    }
    if (at(Token::Identifier) || at(Token::This)) {
        const Lexeme behind = lexer_.peek();
        if (behind.token == Token::Identifier && behind.name == name_is && !behind.newline_before) {
            lexer_.next(), lexer_.next();
        }
    }
    return type();
}

/// Whether `keyof`, `readonly` and their like, standing before `token`, are operators and not themselves a name.
bool Types::begins_type(Token token) const {
    switch (token) {
        case Token::End:
        case Token::Extends:
        case Token::In:
        case Token::InstanceOf: return false;
        case Token::String:
        case Token::Number:
        case Token::BigInt:
        case Token::Backtick:
        case Token::ParenOpen:
        case Token::BracketOpen:
        case Token::BraceOpen: return true;
        default: return token <= Token::Identifier;
    }
}

bool Types::operand(bool conditional) {
    while (at_word(name_keyof) || at_word(name_unique) || at_word(name_readonly)) {
        if (!begins_type(lexer_.peek().token)) break;
        lexer_.next();
    }
    const bool infers = at_word(name_infer) && lexer_.peek().token == Token::Identifier;
    if (infers ? !infer(conditional) : !primary()) return false;
    while (at(Token::BracketOpen) && !lexer_.current.newline_before) {
        lexer_.next();
        if (!at(Token::BracketClose) && !type()) return false;
        if (!eat(Token::BracketClose)) return false;
    }
    return true;
}

/// `infer U extends C`, where `extends` may also begin a conditional type.
bool Types::infer(bool conditional) {
    lexer_.next(), lexer_.next();
    if (!at(Token::Extends)) return true;
    const Lexer::State state = lexer_.save();
    lexer_.next();
    if (!type(false) || (conditional && at(Token::Question))) lexer_.restore(state);
    return true;
}

bool Types::primary() {
    switch (lexer_.current.token) {
        case Token::Identifier:
            if (at_word(name_abstract) && lexer_.peek().token == Token::New) return lexer_.next(), primary();
            mentioned_.push_back(lexer_.current.name);
            return entity();
        case Token::TypeOf:
            lexer_.next();
            if (at(Token::Import)) return import_type();
            if (at(Token::Identifier)) mentioned_.push_back(lexer_.current.name);
            return at_name() && entity();
        case Token::Import: return import_type();
        case Token::Const:  // behind `as`
        case Token::This:
        case Token::Null:
        case Token::Void:
        case Token::True:
        case Token::False:
        case Token::String:
        case Token::Number:
        case Token::BigInt: return lexer_.next(), true;
        case Token::Minus: return lexer_.next(), eat(Token::Number) || eat(Token::BigInt);
        case Token::Backtick: return template_type();
        case Token::New: return lexer_.next(), (at(Token::Less) || at(Token::ParenOpen)) && primary();
        case Token::Less: return type_parameters() && at(Token::ParenOpen) && primary();
        case Token::ParenOpen: {
            const Lexer::State start = lexer_.save();
            if (!list(Token::ParenClose)) return false;
            return !at(Token::Arrow) || !began_parameters(start) || (lexer_.next(), return_type());
        }
        case Token::BracketOpen: return list(Token::BracketClose);
        case Token::BraceOpen: return members();
        default: return false;
    }
}

/// Whether the brackets that opened at `start` hold parameters. If not, the `=>` behind them is not theirs:
/// `(): (<T>(x: T) => T) => { ... }`.
bool Types::began_parameters(const Lexer::State& start) {
    const Lexer::State state = lexer_.save();
    lexer_.restore(start);
    lexer_.next();
    bool parameters = at(Token::ParenClose) || at(Token::Ellipsis);
    if (!parameters && (at(Token::Identifier) || at(Token::This) || at(Token::BraceOpen) || at(Token::BracketOpen))) {
        at(Token::Identifier) || at(Token::This) ? lexer_.next() : void(primary());
        parameters = at(Token::ParenClose) || at(Token::Colon) || at(Token::Comma) || at(Token::Question);
    }
    lexer_.restore(state);
    return parameters;
}

bool Types::entity() {
    const NameId name = lexer_.current.name;
    lexer_.next();
    if (name >= name_type_any && name <= name_type_unknown) return true;  // in `a as number < b` no arguments follow
    while (eat(Token::Dot)) {
        if (!at_name() && !at(Token::PrivateName)) return false;
        lexer_.next();
    }
    const bool arguments = (at(Token::Less) || at(Token::ShiftLeft)) && !lexer_.current.newline_before;
    return !arguments || type_arguments();
}

/// import("module", { with: ... }).Name<T>
bool Types::import_type() {
    lexer_.next();
    if (!eat(Token::ParenOpen) || !type()) return false;
    if (eat(Token::Comma) && !at(Token::ParenClose) && (!type() || (eat(Token::Comma), false))) return false;
    return at(Token::ParenClose) && entity();
}

/// Parameters with their patterns and types, or the elements of a tuple.
bool Types::list(Token close) {
    lexer_.next();
    while (!at(close)) {
        if (eat(Token::Comma)) continue;  // a hole in a pattern
        eat(Token::Ellipsis);
        const bool keyword = lexer_.current.token < Token::Identifier && !at(Token::End);
        if (keyword && (lexer_.peek().token == Token::Colon || lexer_.peek().token == Token::Question)) {
            lexer_.next();  // the name of an element, such as [in: string]
        } else if (!type()) {
            return false;
        }
        eat(Token::Question);
        if (eat(Token::Colon) && !type()) return false;
        if (!eat(Token::Comma)) break;
    }
    return eat(close);
}

/// An object type, a mapped type, the body of an interface, or a pattern of a parameter.
bool Types::members() {
    lexer_.next();
    while (!at(Token::BraceClose)) {
        if (eat(Token::Semicolon) || eat(Token::Comma)) continue;
        const std::uint32_t start = lexer_.current.span.start;
        eat(Token::Ellipsis);
        if (at(Token::Plus) || at(Token::Minus)) lexer_.next();  // -readonly
        while (at_name() || at(Token::String) || at(Token::Number) || at(Token::BigInt)) lexer_.next();
        if (eat(Token::BracketOpen)) {
            if (!type()) return false;
            if (eat(Token::In)) {
                if (!type()) return false;
                if (at_word(name_as) && (lexer_.next(), !type())) return false;
            } else if (eat(Token::Colon) && !type()) {
                return false;
            }
            if (!eat(Token::BracketClose)) return false;
        }
        if (at(Token::Plus) || at(Token::Minus)) lexer_.next();  // -?
        eat(Token::Question);
        if (at(Token::Less) && !type_parameters()) return false;
        if (at(Token::ParenOpen) && !list(Token::ParenClose)) return false;
        if (eat(Token::Colon) && !return_type()) return false;
        if (lexer_.current.span.start == start) return false;
    }
    lexer_.next();
    return true;
}

bool Types::template_type() {
    while (!lexer_.template_part().last) {
        lexer_.next();
        if (!type() || !at(Token::BraceClose)) return false;
    }
    lexer_.next();
    return true;
}

// --- Angle brackets

bool Types::type_parameters() {
    lexer_.next();
    while (!at(Token::Greater)) {
        while (at(Token::Const) || at(Token::In) ||
               (at(Token::Identifier) && lexer_.peek().token == Token::Identifier)) {
            lexer_.next();  // const T, in T, out T
        }
        if (!eat(Token::Identifier)) return false;
        if (eat(Token::Extends) && !type()) return false;
        if (eat(Token::Assign) && !type()) return false;
        if (!eat(Token::Comma)) break;
    }
    return close_angle();
}

bool Types::type_arguments() {
    if (at(Token::ShiftLeft)) lexer_.split(Token::Less);
    lexer_.next();
    do {
        if (!type()) return false;
    } while (eat(Token::Comma) && !at(Token::Greater));
    return close_angle();
}

/// `>`, also as the beginning of `>>` or `>=`.
bool Types::close_angle() {
    switch (lexer_.current.token) {
        case Token::Greater: break;
        case Token::GreaterEqual:
        case Token::ShiftRight:
        case Token::ShiftRightZeroFill:
        case Token::ShiftRightAssign:
        case Token::ShiftRightZeroFillAssign: lexer_.split(Token::Greater); break;
        default: return false;
    }
    lexer_.next();
    return true;
}

}
