// JSX. An element becomes the call of a function that the import source's `jsx-runtime` module provides:
//
//     <a href="x">text {b}</a>      jsxs("a", {href: "x", children: ["text ", b]})
//
// or, when a comment at the top of the file asks for it, React.createElement("a", {href: "x"}, "text ", b).
// The lexer knows no JSX: names with `-`, attribute strings and text are cut out of the source here.

#include "engine/syntax/jsx.h"

#include <algorithm>
#include <cctype>

#include "engine/syntax/parser.h"
#include "engine/syntax/types.h"

namespace quor::syntax {

Expression* Parser::parse_jsx() {
    if (!jsx_.known) read_jsx_pragmas();
    Expression* element = parse_jsx_element();
    next();
    return element;
}

/// `@jsxRuntime classic`, `@jsxImportSource preact`, `@jsx h` and `@jsxFrag Fragment` in the comments before the code, where a
/// comment or a line begins with one: others only talk about them.
void Parser::read_jsx_pragmas() {
    Lexer first(source_.text, source_.names, false);
    first.next();
    const std::string_view comments = std::string_view(source_.text).substr(0, first.current.span.start);
    std::string pragmas;
    for (std::size_t line = 0; (line = comments.find_first_not_of(" \t\r\n*/", line)) != comments.npos;) {
        const std::size_t end = std::min(comments.find_first_of("\n*", line), comments.size());
        if (comments.substr(line).starts_with("@jsx")) pragmas.append(comments, line, end - line).append("\n");
        line = end;
    }
    const auto pragma = [&](std::string_view name) -> std::string_view {
        const std::size_t found = pragmas.find(name);
        if (found == pragmas.npos) return {};
        const std::size_t start = std::min(pragmas.find_first_not_of(' ', found + name.size()), pragmas.size());
        return std::string_view(pragmas).substr(start, pragmas.find_first_of(" \t\r\n*", start) - start);
    };
    const std::string_view factory = pragma("@jsx "), fragment = pragma("@jsxFrag "),
                           source = pragma("@jsxImportSource ");
    jsx_.known = true;
    jsx_.classic = pragma("@jsxRuntime ") == "classic" || !factory.empty();
    if (!factory.empty()) jsx_.factory = factory;
    if (!fragment.empty()) jsx_.fragment = fragment;
    jsx_.source = source.empty() ? options_.jsx_import_source.value_or("") : std::string(source);
    if (!jsx_.classic && jsx_.source.empty()) fail(lexer_.current.span, "JSX needs an import source");
}

// --- Elements

/// `>`, also where the lexer sees it begin a longer operator.
bool Parser::at_jsx_close() {
    if (at(Token::End) || source_.text[position()] != '>') return false;
    if (!at(Token::Greater)) lexer_.split(Token::Greater);
    return true;
}

/// From `<` on. Ends at the last `>`, because text may follow that.
Expression* Parser::parse_jsx_element() {
    const std::uint32_t start = position();
    if (too_deep()) return make<Node>(Kind::Null, start);
    next();
    const std::uint32_t name = position();
    Expression* type = at_jsx_close() ? nullptr : parse_jsx_tag();
    const std::string_view tag = type ? lexer_.text({name, lexer_.previous_end}) : std::string_view();
    if (type && typescript_ && at(Token::Less)) { skip_types(&Types::type_arguments); }
    const List<Property> properties = parse_jsx_attributes();
    List<Expression*> children;
    if (at(Token::Slash)) {
        next();
        if (!at_jsx_close()) return expected(Token::Greater), make<Node>(Kind::Null, start);
    } else {
        children = parse_jsx_children(tag, start);
    }
    const Span span = {start, lexer_.current.span.end};
    return jsx_.classic ? classic_jsx(span, type, properties, children)
                        : automatic_jsx(span, type, properties, children);
}

List<Property> Parser::parse_jsx_attributes() {
    Items<Property> properties(*this);
    while (!at(Token::Slash) && !at(Token::End) && !at_jsx_close()) properties.add(parse_jsx_attribute());
    return properties.list();
}

/// A name that may hold `-` and `:`.
std::string_view Parser::parse_jsx_name() {
    if (!at_property_word()) return unexpected("a name"), std::string_view();
    const auto belongs = [](char c) {
        return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$' || c == '-' || c == ':' || c & 0x80;
    };
    const char* start = source_.text.c_str() + position();
    const char* end = start;
    while (belongs(*end)) ++end;
    if (end == start) return unexpected("a name without escape sequences"), std::string_view();
    lexer_.current.span.end = position() + static_cast<std::uint32_t>(end - start);
    lexer_.go_to(lexer_.current.span.end);
    next();
    return {start, end};
}

/// `div` and `my-element` are texts, `Component` and `module.part` values.
Expression* Parser::parse_jsx_tag() {
    const Span span = lexer_.current.span;
    const bool is_this = at(Token::This);
    const std::string_view text = parse_jsx_name();
    if (text.empty()) return make<Node>(Kind::Null, span.start);
    const NameId name = source_.names.intern(text);
    const bool is_word = text.find_first_of("-:") == text.npos;
    if (!at(Token::Dot) && !is_this && (!is_word || (text.front() >= 'a' && text.front() <= 'z'))) {
        return make_at<StringLiteral>(Kind::StringLiteral, span, name);
    }
    if (is_this) use(use_this);
    Expression* type = make_identifier(is_this ? Kind::This : Kind::Identifier, name, span);
    while (eat(Token::Dot)) type = make<Member>(Kind::Member, span.start, source_.names.intern(parse_jsx_name()), type);
    return type;
}

Property Parser::parse_jsx_attribute() {
    const Span span = lexer_.current.span;
    if (eat(Token::BraceOpen)) {
        expect(Token::Ellipsis);
        Expression* value = parse_assignment();
        expect(Token::BraceClose);
        return {.type = Property::Spread, .value = value};
    }
    const NameId name = source_.names.intern(parse_jsx_name());
    Property property{.type = Property::Init, .key = make_at<StringLiteral>(Kind::StringLiteral, span, name)};
    if (!at(Token::Assign)) {
        property.value = make_at<BooleanLiteral>(Kind::BooleanLiteral, span, true);
        return property;
    }
    const std::size_t quote = source_.text.find_first_not_of(" \t\r\n", lexer_.current.span.end);
    if (quote != source_.text.npos && (source_.text[quote] == '"' || source_.text[quote] == '\'')) {
        const std::size_t end = std::min(source_.text.find(source_.text[quote], quote + 1), source_.text.size() - 1);
        const std::string text = decode_entities(std::string_view(source_.text).substr(quote + 1, end - quote - 1));
        lexer_.current.span = {static_cast<std::uint32_t>(quote), static_cast<std::uint32_t>(end + 1)};
        property.value = make_at<StringLiteral>(Kind::StringLiteral, lexer_.current.span, source_.names.intern(text));
        lexer_.go_to(lexer_.current.span.end);
        next();
        return property;
    }
    next();
    if (eat(Token::BraceOpen)) {
        property.value = parse_assignment();
        expect(Token::BraceClose);
    } else if (at(Token::Less)) {
        property.value = parse_jsx_element();
        next();
    } else {
        property.value = unexpected("a string or `{`");
    }
    return property;
}

/// From the `>` of the opening tag to that of the closing one.
List<Expression*> Parser::parse_jsx_children(std::string_view tag, std::uint32_t opened) {
    const std::string_view text = source_.text;
    Items<Expression*> children(*this);
    while (!failed_) {
        const std::uint32_t start = lexer_.current.span.end;
        const auto end = static_cast<std::uint32_t>(std::min(text.find_first_of("<{>}", start), text.size()));
        const std::string cleaned = clean_jsx_text(text.substr(start, end - start));
        if (!cleaned.empty()) {
            children.add(make_at<StringLiteral>(Kind::StringLiteral, {start, end}, source_.names.intern(cleaned)));
        }
        lexer_.go_to(end);
        next();
        if (at(Token::BraceOpen)) {
            next();
            if (at(Token::Ellipsis)) fail(lexer_.current.span, "A child cannot be spread");
            if (!at(Token::BraceClose)) children.add(parse_expression());  // else only a comment
            if (!at(Token::BraceClose)) expected(Token::BraceClose);
        } else if (!at(Token::Less)) {
            if (at(Token::End)) fail({opened, opened + 1}, "This element has no closing tag");
            fail(lexer_.current.span, "Write this character as {\"" + std::string(text.substr(end, 1)) + "\"}");
        } else if (lexer_.peek().token == Token::Slash) {
            next(), next();
            const Span name = lexer_.current.span;
            if (!at_jsx_close()) parse_jsx_tag();
            const std::string_view closing =
                lexer_.previous_end > name.start ? text.substr(name.start, lexer_.previous_end - name.start) : "";
            if (closing != tag) fail(name, "Expected the closing tag `</" + std::string(tag) + ">`");
            if (!at_jsx_close()) expected(Token::Greater);
            break;
        } else {
            children.add(parse_jsx_element());
        }
    }
    return children.list();
}

// --- The calls

/// One of the functions that the import source provides.
Expression* Parser::jsx_function(JsxFunction function, Span span) {
    if (!jsx_.used) jsx_.first = span;
    jsx_.used |= 1 << function;
    return make_identifier(Kind::Identifier, source_.names.intern(jsx_names[function].local), span);
}

/// "React.createElement" as an expression.
Expression* Parser::dotted_name(std::string_view text, Span span) {
    const std::size_t dot = text.rfind('.');
    const NameId name = source_.names.intern(text.substr(dot + 1));
    if (dot == text.npos) return make_identifier(Kind::Identifier, name, span);
    return make_at<Member>(Kind::Member, span, name, dotted_name(text.substr(0, dot), span));
}

Expression* Parser::classic_jsx(Span span, Expression* type, List<Property> properties, List<Expression*> children,
                                Expression* factory) {
    if (!factory) factory = dotted_name(jsx_.factory, span);
    if (!type) type = dotted_name(jsx_.fragment, span);
    Items<Expression*> arguments(*this);
    arguments.add(type);
    arguments.add(properties.empty() ? make_at<Node>(Kind::Null, span)
                                     : make_at<Object>(Kind::Object, span, properties));
    for (Expression* child : children) arguments.add(child);
    return make_at<Call>(Kind::Call, span, factory, arguments.list());
}

Expression* Parser::automatic_jsx(Span span, Expression* type, List<Property> properties, List<Expression*> children) {
    if (!type) type = jsx_function(jsx_fragment, span);
    const auto key = std::ranges::find_if(properties, [&](const Property& property) {
        return property.key && source_.names.text(property.key->as<StringLiteral>().text) == "key";
    });
    const bool spread_before_key = std::any_of(
        properties.begin(), key, [](const Property& property) { return property.type == Property::Spread; });
    if (key != properties.end() && spread_before_key) {  // the properties may hold a key of their own
        return classic_jsx(span, type, properties, children, jsx_function(jsx_create_element, span));
    }
    Items<Property> rest(*this);
    for (const Property& property : properties) {
        if (&property != std::to_address(key)) rest.add(property);
    }
    if (!children.empty()) {
        Expression* value = children[0];
        if (children.size() > 1) { value = make_at<Array>(Kind::Array, span, children); }
        Expression* name = make_at<StringLiteral>(Kind::StringLiteral, span, source_.names.intern("children"));
        rest.add({.type = Property::Init, .key = name, .value = value});
    }
    Items<Expression*> arguments(*this);
    arguments.add(type);
    arguments.add(make_at<Object>(Kind::Object, span, rest.list()));
    if (key != properties.end()) arguments.add(key->value);
    return make_at<Call>(Kind::Call, span, jsx_function(children.size() > 1 ? jsx_many : jsx_one, span),
                         arguments.list());
}

/// import {jsx, jsxs, Fragment} from "react/jsx-runtime", or import {createElement} from "react". Null: none is used.
Statement* Parser::jsx_import(bool runtime) {
    Items<ImportSpecifier> specifiers(*this);
    for (const JsxFunction function : {jsx_one, jsx_many, jsx_fragment, jsx_create_element}) {
        const bool wanted = jsx_.used >> function & 1 && runtime == (function != jsx_create_element);
        if (!wanted) continue;
        const auto& [exported, local] = jsx_names[function];
        specifiers.add({source_.names.intern(exported),
                        make_at<BindingIdentifier>(Kind::BindingIdentifier, {}, source_.names.intern(local))});
    }
    if (specifiers.empty()) return nullptr;
    const NameId source = source_.names.intern(jsx_.source + (runtime ? "/jsx-runtime" : ""));
    return make_at<Import>(Kind::Import, jsx_.first, source, List<Attribute>{}, specifiers.list());
}

/// Puts the imports of the functions that are used before the module's statements.
void Parser::add_jsx_imports(Function& program) {
    if (!jsx_.used) return;
    Items<Statement*> body(*this);
    for (const bool runtime : {true, false}) {
        if (Statement* import = jsx_import(runtime)) body.add(import);
    }
    for (Statement* statement : program.body) body.add(statement);
    program.body = body.list();
}

}
