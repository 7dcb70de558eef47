// Import and export declarations.

#include <algorithm>

#include "engine/syntax/parser.h"
#include "support/utf.h"

namespace quor::syntax {

/// At `import` or `export` at the top level of a module.
Statement* Parser::parse_module_item() {
    if (at(Token::Import)) {
        const Token behind = lexer_.peek().token;
        if (behind == Token::ParenOpen || behind == Token::Dot) return parse_statement();
    }
    return at(Token::Import) ? parse_import() : parse_export();
}

Statement* Parser::parse_import() {
    const std::uint32_t start = position();
    next();
    if (typescript_) {
        if (Statement* statement = try_typescript_import(start)) return statement;
    }
    Items<ImportSpecifier> specifiers(*this);
    bool types = false;  // among the specifiers: without others the import says nothing
    if (!at(Token::String)) {
        bool more_follows = true;
        if (at(Token::Identifier)) {
            specifiers.add({name_default, parse_binding_identifier()});
            more_follows = eat(Token::Comma);
        }
        if (!more_follows) {
        } else if (eat(Token::Star)) {
            if (!eat_word(name_as)) return unexpected("`as`");
            specifiers.add({no_name, parse_binding_identifier()});
        } else {
            const std::uint32_t opened = position();
            if (!eat(Token::BraceOpen)) return unexpected("`{` or `*`");
            while (more(Token::BraceClose)) {
                if (typescript_ && try_type_specifier()) {
                    types = true;
                } else {
                    const Lexeme name = lexer_.current;
                    const NameId imported = parse_module_name();
                    BindingIdentifier* local = nullptr;
                    if (eat_word(name_as))
                        local = parse_binding_identifier();
                    else if (name.token == Token::Identifier)
                        local = make_binding(name.name, name.span);
                    else
                        return unexpected("`as` and a name");
                    specifiers.add({imported, local});
                }
                if (!eat(Token::Comma)) break;
            }
            expect_close(Token::BraceClose, opened, true);
        }
        if (!eat_word(name_from)) return unexpected("`from`");
    }
    const NameId source = parse_module_source();
    const List<Attribute> attributes = parse_attributes();
    end_statement();
    if (types && specifiers.empty()) return erased(start);
    return make<Import>(Kind::Import, start, source, attributes, specifiers.list());
}

NameId Parser::parse_module_source() {
    const NameId source = lexer_.current.name;
    expect(Token::String);
    return source;
}

/// `with { type: "json" }`
List<Attribute> Parser::parse_attributes() {
    if (!eat(Token::With)) return {};
    const std::uint32_t opened = position();
    expect(Token::BraceOpen);
    Items<Attribute> attributes(*this);
    while (more(Token::BraceClose)) {
        const Lexeme key = lexer_.current;
        if (!at(Token::String) && !at_property_word()) unexpected("a name");
        next();
        expect(Token::Colon);
        if (std::ranges::count(attributes.view(), key.name, &Attribute::key))
            report(key.span, "There is already an attribute with this name");
        attributes.add({key.name, lexer_.current.name});
        expect(Token::String);
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::BraceClose, opened, true);
    return attributes.list();
}

NameId Parser::parse_module_name() {
    const Lexeme name = lexer_.current;
    if (at(Token::String)) {
        if (!quillmere::utf::is_valid_utf8(source_.names.text(name.name)))
            report(name.span, "An exported name cannot hold lone surrogates");
    } else if (!at_property_word()) {
        return unexpected("a name"), no_name;
    }
    next();
    return name.name;
}

Statement* Parser::parse_export() {
    const std::uint32_t start = position();
    next();
    if (typescript_) {
        if (Statement* statement = try_typescript_export(start)) return statement;
    }
    switch (token()) {
        case Token::Default: return parse_export_default(start);
        case Token::BraceOpen: return parse_export_list(start);
        case Token::Star: return parse_export_all(start);
        case Token::Var:
        case Token::Const:
        case Token::Function:
        case Token::Class: break;
        default:
            if (at_let_declaration() || at_async_function()) break;
            return unexpected("a declaration, `default`, `{` or `*` behind `export`");
    }
    Statement* declaration = at(Token::Var) ? parse_variable_statement(Variables::Var) : parse_statement_item();
    if (declaration->kind == Kind::Empty) return declaration;  // an overload
    return make<ExportDeclaration>(Kind::ExportDeclaration, start, declaration);
}

Statement* Parser::parse_export_default(std::uint32_t start) {
    next();
    if (typescript_ && at_word(name_abstract) && lexer_.peek().token == Token::Class) next();
    const std::uint32_t value_start = position();
    Node* value;
    BindingIdentifier* binding;
    const bool async = at_async_function();
    if (async) next();
    if (at(Token::Function)) {
        value = parse_function_declaration(value_start, async, true);
        if (value->kind == Kind::Empty) return value;  // an overload
        binding = value->as<FunctionDeclaration>().binding;
    } else if (at(Token::Class)) {
        value = parse_class_declaration(value_start, true);
        binding = value->as<ClassDeclaration>().binding;
    } else {
        value = parse_assignment();
        end_statement();
        binding = source_.tree.make<BindingIdentifier>(Node{.kind = Kind::BindingIdentifier, .span = value->span},
                                                       NameId{name_default_export});
    }
    return make<ExportDefault>(Kind::ExportDefault, start, value, binding);
}

Statement* Parser::parse_export_list(std::uint32_t start) {
    const std::uint32_t opened = position();
    next();
    Items<ExportSpecifier> specifiers(*this);
    bool types = false;
    Lexeme no_local;  // the first name that only another module can have
    while (more(Token::BraceClose)) {
        if (typescript_ && try_type_specifier()) {
            types = true;
        } else {
            const Lexeme name = lexer_.current;
            const NameId local = parse_module_name();
            if (name.token != Token::Identifier && !no_local.span.end) no_local = name;
            const NameId exported = eat_word(name_as) ? parse_module_name() : local;
            const Span span = {name.span.start, lexer_.previous_end};
            specifiers.add({local, exported, span});
        }
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::BraceClose, opened, true);
    NameId source = no_name;
    List<Attribute> attributes;
    if (eat_word(name_from)) {
        source = parse_module_source();
        attributes = parse_attributes();
    } else if (no_local.span.end) {
        return fail(no_local.span, "This cannot be the name of a variable: only `export ... from` can have it here");
    } else {
        for (const ExportSpecifier& specifier : specifiers.view()) check_name(specifier.local, specifier.span);
    }
    end_statement();
    if (types && specifiers.empty()) return erased(start);
    return make<ExportList>(Kind::ExportList, start, source, attributes, specifiers.list());
}

Statement* Parser::parse_export_all(std::uint32_t start) {
    next();
    NameId exported = no_name;
    if (eat_word(name_as)) { exported = parse_module_name(); }
    if (!eat_word(name_from)) return unexpected("`from`");
    const NameId source = parse_module_source();
    const List<Attribute> attributes = parse_attributes();
    end_statement();
    return make<ExportAll>(Kind::ExportAll, start, source, attributes, exported);
}

}
