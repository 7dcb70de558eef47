// TypeScript's declarations. Those of types and of what exists elsewhere (`declare`) leave an Empty statement.

#include <algorithm>

#include "engine/syntax/parser.h"
#include "engine/syntax/types.h"

namespace quor::syntax {

// --- Statements

Statement* Parser::try_typescript_statement() {
    const std::uint32_t start = position();
    if (at(Token::Enum)) return parse_enum(start);
    const Lexeme behind = lexer_.peek();
    if (at(Token::Const)) return behind.token == Token::Enum ? next(), parse_enum(start) : nullptr;
    if (behind.newline_before || lexer_.current.escaped) return nullptr;
    const bool name_follows = behind.token == Token::Identifier;
    switch (lexer_.current.name) {
        case name_type: return name_follows ? skip_type_alias(start) : nullptr;
        case name_interface: return name_follows ? skip_interface(start) : nullptr;
        case name_namespace:
        case name_module: return name_follows ? parse_namespace(start) : nullptr;
        case name_abstract: return behind.token == Token::Class ? next(), parse_class_declaration(start) : nullptr;
        case name_declare:
            switch (behind.token) {
                case Token::Var:
                case Token::Const:
                case Token::Function:
                case Token::Class:
                case Token::Enum:
                case Token::Import: return skip_declared(start);
                case Token::Identifier:
                    switch (behind.name) {
                        case name_let:
                        case name_type:
                        case name_interface:
                        case name_namespace:
                        case name_module:
                        case name_abstract:
                        case name_global:
                        case name_async: return skip_declared(start);
                        default: return nullptr;
                    }
                default: return nullptr;
            }
        default: return nullptr;
    }
}

Statement* Parser::erased(std::uint32_t start) { return make<Node>(Kind::Empty, start); }

/// The name that a type declaration gives: an `export { Name }` of it vanishes too.
void Parser::declare_type() {
    source_.declared_types.push_back(lexer_.current.name);
    if (at(Token::String)) return next();
    expect(Token::Identifier);
}

/// type Name<T> = ...
Statement* Parser::skip_type_alias(std::uint32_t start) {
    next();
    declare_type();
    if (at(Token::Less)) skip_type_parameters();
    expect(Token::Assign);
    skip_type();
    end_statement();
    return erased(start);
}

/// interface Name<T> extends A, B { ... }
Statement* Parser::skip_interface(std::uint32_t start) {
    next();
    declare_type();
    if (at(Token::Less)) skip_type_parameters();
    if (eat(Token::Extends)) {
        do skip_type();
        while (eat(Token::Comma));
    }
    at(Token::BraceOpen) ? skip_type() : expect(Token::BraceOpen);
    return erased(start);
}

/// At `declare`: something that exists elsewhere.
Statement* Parser::skip_declared(std::uint32_t start) {
    next();
    eat_word(name_abstract), eat_word(name_async);
    if (at(Token::Const) && lexer_.peek().token == Token::Enum) next();
    if (at_word(name_type) || at_word(name_interface)) return try_typescript_statement();
    if (eat(Token::Import)) return try_typescript_import(start);
    if (eat(Token::Function)) {
        eat(Token::Star);
        declare_type();
        if (at(Token::Less)) skip_type_parameters();
        at(Token::ParenOpen) ? skip_balanced() : expect(Token::ParenOpen);
        if (at(Token::Colon)) skip_return_type();
        end_statement();
    } else if (at(Token::Var) || at(Token::Const) || at_word(name_let)) {
        do {
            next();
            at(Token::Identifier) ? declare_type() : skip_balanced();
            if (at(Token::Colon)) skip_type_annotation();
            if (eat(Token::Assign)) parse_assignment();
        } while (at(Token::Comma));
        end_statement();
    } else {  // class, enum, namespace, module "name", global
        const bool global = at_word(name_global);
        next();
        if (!global) declare_type();
        if (at(Token::Less)) skip_type_parameters();
        while (eat(Token::Dot)) expect(Token::Identifier);
        if (eat(Token::Extends)) skip_type();
        skip_heritage_types();
        at(Token::BraceOpen) ? skip_balanced() : end_statement();
    }
    return erased(start);
}

/// A namespace may hold types only.
Statement* Parser::parse_namespace(std::uint32_t start) {
    next();
    declare_type();
    while (eat(Token::Dot)) expect(Token::Identifier);
    const std::uint32_t opened = position();
    expect(Token::BraceOpen);
    bool has_code = false;
    while (more(Token::BraceClose)) {
        const std::uint32_t item_start = position();
        Statement* item = nullptr;
        if (eat(Token::Export)) {
            item = try_typescript_export(item_start);
        } else if (at(Token::Import) && lexer_.peek().token != Token::ParenOpen && lexer_.peek().token != Token::Dot) {
            next();
            item = try_typescript_import(item_start);
        }
        if (!item) item = parse_statement_item();
        has_code |= item->kind != Kind::Empty;
    }
    expect_close(Token::BraceClose, opened);
    if (has_code) report({start, lexer_.previous_end}, "TypeScript namespaces with runtime code are not supported");
    return erased(start);
}

// --- Imports and exports

/// Whatever stands before the module's name, then that and its attributes. All its names are types.
Statement* Parser::skip_type_import(std::uint32_t start) {
    while (!at(Token::String) && !at(Token::End)) {
        if (at(Token::Identifier)) source_.declared_types.push_back(lexer_.current.name);
        next();
    }
    parse_module_source();
    parse_attributes();
    end_statement();
    return erased(start);
}

/// Behind `import`.
Statement* Parser::try_typescript_import(std::uint32_t start) {
    if (!at(Token::Identifier)) return nullptr;
    Lexeme behind = lexer_.peek();
    const Lexer::State state = lexer_.save();
    const bool type = at_word(name_type) && (behind.token == Token::Identifier || behind.token == Token::BraceOpen ||
                                             behind.token == Token::Star);
    if (type) {
        next();
        const bool from = at_word(name_from);
        behind = lexer_.peek();
        if (from && behind.token == Token::String) {  // import type from "module"
            lexer_.restore(state);
            return nullptr;
        }
        if (behind.token != Token::Assign) return skip_type_import(start);
    }
    if (behind.token != Token::Assign) return nullptr;
    source_.declared_types.push_back(lexer_.current.name);
    next(), next();
    parse_assignment();  // require("module") or a name
    end_statement();
    if (!type) report({start, lexer_.previous_end}, "TypeScript `import x = ...` is not supported");
    return erased(start);
}

/// Behind `export`.
Statement* Parser::try_typescript_export(std::uint32_t start) {
    const Lexeme behind = lexer_.peek();
    switch (token()) {
        case Token::Assign:
            next();
            parse_expression();
            end_statement();
            report({start, lexer_.previous_end}, "TypeScript `export =` is not supported");
            return erased(start);
        case Token::Import: next(); return try_typescript_import(start);
        case Token::Default:
            if (behind.token == Token::Identifier && behind.name == name_interface) {
                const Lexer::State state = lexer_.save();
                next();
                source_.declared_types.push_back(name_default);
                if (Statement* statement = try_typescript_statement()) return statement;
                source_.declared_types.pop_back();
                lexer_.restore(state);
            }
            return nullptr;
        case Token::Enum: break;
        case Token::Const:
            if (behind.token != Token::Enum) return nullptr;
            break;
        case Token::Identifier:
            if (at_word(name_as) && behind.name == name_namespace) {  // export as namespace Name;
                next(), next(), next();
                end_statement();
                return erased(start);
            }
            if (at_word(name_type) && (behind.token == Token::BraceOpen || behind.token == Token::Star)) {
                next();
                const bool all = at(Token::Star);
                if (!all) skip_balanced();
                if (all || at_word(name_from)) return skip_type_import(start);
                end_statement();
                return erased(start);
            }
            if (at_word(name_abstract) && behind.token == Token::Class) return next(), nullptr;
            break;
        default: return nullptr;
    }
    Statement* declaration = try_typescript_statement();
    if (!declaration || declaration->kind != Kind::Variables) return declaration;
    // A second part of the same enum exports nothing new.
    const auto name = declaration->as<Variables>().declarators[0].target->as<BindingIdentifier>().name;
    if (std::ranges::count(exported_enums_, name)) return declaration;
    exported_enums_.push_back(name);
    return make<ExportDeclaration>(Kind::ExportDeclaration, start, declaration);
}

/// `type Name` or `type Name as Other`; but `type`, `type as other` and `type as as` speak of a value named `type`.
bool Parser::try_type_specifier() {
    if (!at_word(name_type)) return false;
    const Lexer::State state = lexer_.save();
    next();
    const auto ends = [&] { return at(Token::Comma) || at(Token::BraceClose); };
    bool type = !ends();
    if (type && at_word(name_as)) {
        next();
        const bool as_again = at_word(name_as);
        if (!ends()) {
            next();
            type = as_again && !ends();
        }
    }
    lexer_.restore(state);
    if (!type) return false;
    for (next(); !ends() && !at(Token::End); next()) source_.declared_types.push_back(lexer_.current.name);
    return true;
}

}
