// Primary expressions: literals, names, parentheses and what may be the head of an arrow function.

#include "engine/syntax/parser.h"
#include "support/regex/regex.h"

namespace quor::syntax {

Expression* Parser::parse_primary() {
    const std::uint32_t start = position();
    switch (token()) {
        case Token::Identifier: return parse_name_or_arrow();
        case Token::Number:
        case Token::BigInt: return parse_number();
        case Token::String: return parse_string();
        case Token::ParenOpen: return parse_parenthesised();
        case Token::BraceOpen: return parse_object();
        case Token::BracketOpen: return parse_array();
        case Token::Backtick: return parse_template(false);
        case Token::Function: return parse_function_expression(start, false);
        case Token::Class: return parse_class_expression();
        case Token::This: {
            const Span span = lexer_.current.span;
            next();
            use(use_this);
            return make_identifier(Kind::This, name_this, span);
        }
        case Token::Null: next(); return make<Node>(Kind::Null, start);
        case Token::True:
        case Token::False: {
            const bool value = at(Token::True);
            next();
            return make<BooleanLiteral>(Kind::BooleanLiteral, start, value);
        }
        case Token::Slash:
        case Token::SlashAssign: return parse_regular_expression();
        case Token::Import: return parse_import_expression();
        case Token::Super: return parse_super();
        case Token::Less:
            if (typescript_ || options_.jsx) return parse_angle_bracket(start);
            return unexpected("an expression");
        case Token::At: return fail(lexer_.current.span, "Decorators are not supported");
        case Token::Greater:
            if (lexer_.text({0, start}).ends_with("-") && !lexer_.text({0, start}).ends_with("--"))
                return fail({start - 1, start + 1}, "An arrow function is written with `=>`");
            return unexpected("an expression");
        default: return unexpected("an expression");
    }
}

// --- Names, parentheses, arrow functions

Expression* Parser::parse_name_or_arrow() {
    const std::uint32_t start = position();
    const bool arrow_allowed = start == arrow_start_;
    if (at_word(name_async)) return parse_async(start);
    Identifier* name = parse_identifier();
    if (!at(Token::Arrow) || !arrow_allowed) return name;
    Expression* parameter = name;
    return parse_arrow(start, {&parameter, 1}, false, 0);
}

/// At `async`: a function, an arrow function, or just the name.
Expression* Parser::parse_async(std::uint32_t start) {
    const bool arrow_allowed = start == arrow_start_;
    Identifier* async = parse_identifier();
    if (at(Token::Arrow) && arrow_allowed) {
        Expression* parameter = async;
        return parse_arrow(start, {&parameter, 1}, false, 0);
    }
    if (newline_before()) return async;
    if (at(Token::Function)) return parse_function_expression(start, true);
    if (!arrow_allowed) return async;
    if (at(Token::Identifier) && lexer_.peek().token == Token::Arrow) {
        Expression* parameter = make_identifier(Kind::Identifier, lexer_.current.name, lexer_.current.span);
        next();
        return parse_arrow(start, {&parameter, 1}, true, 0);
    }
    if (at(Token::ParenOpen)) return parse_async_call_or_arrow(start, async);
    if (typescript_ && at(Token::Less)) {
        if (Expression* arrow = try_generic_async_arrow(start)) return arrow;
    }
    return async;
}

/// `async (...)`, a call or an arrow function.
Expression* Parser::parse_async_call_or_arrow(std::uint32_t start, Identifier* async) {
    const CoverList list = parse_cover_list(true);
    if (list.arrow) return parse_arrow(start, list.items, true, list.uses);
    if (list.has_types) return unexpected("`=>`");
    List<Expression*> arguments = list.items;
    return make<Call>(Kind::Call, start, async, arguments);
}

Expression* Parser::parse_parenthesised() {
    const std::uint32_t start = position();
    const bool arrow_allowed = start == arrow_start_;
    const CoverList list = parse_cover_list(arrow_allowed);
    if (list.arrow && arrow_allowed) return parse_arrow(start, list.items, false, list.uses);
    if (list.items.empty() || list.trailing_comma || list.has_types) return unexpected("`=>`");
    for (const Expression* item : list.items) {
        if (item->kind == Kind::Spread) return fail(item->span, "Expected an expression, found `...`");
    }
    Expression* result = list.items.front();
    if (list.items.size() > 1) {
        const Span span = {list.items.front()->span.start, list.items.back()->span.end};
        result = source_.tree.make<Sequence>(Node{.kind = Kind::Sequence, .span = span}, list.items);
    }
    result->parenthesised = true;
    return result;
}

/// What stands between parentheses that may turn out to be the parameters of an arrow function.
Parser::CoverList Parser::parse_cover_list(bool arrow_allowed) {
    const std::uint32_t opened = position();
    CoverList result;
    Items<Expression*> items(*this);
    const std::uint16_t outer_uses = std::exchange(context_.uses, 0);
    const CoverError outer_error = std::exchange(cover_error_, {});
    {
        const InBrackets inside(*this);
        next();
        while (more(Token::ParenClose)) {
            const std::uint32_t start = position();
            Expression* item = at(Token::Ellipsis) ? parse_spread() : parse_cover_assignment();
            if (typescript_ && (at(Token::Question) || at(Token::Colon))) {
                result.has_types = true;
                eat(Token::Question);
                if (at(Token::Colon)) skip_type_annotation();
                if (eat(Token::Assign)) {
                    Pattern* target = to_pattern(item, Leaf::Target);
                    Expression* value = parse_assignment();
                    item = make<Assign>(Kind::Assign, start, Operator::None, target, value);
                }
            }
            items.add(item);
            if (!eat(Token::Comma)) break;
            result.trailing_comma = at(Token::ParenClose);
        }
    }
    expect_close(Token::ParenClose, opened, !items.empty());
    result.uses = std::exchange(context_.uses, context_.uses | outer_uses);
    result.items = items.list();
    if (typescript_ && arrow_allowed && at(Token::Colon)) result.has_types |= try_arrow_return_type();
    result.arrow = at(Token::Arrow) && !newline_before();
    if (!result.arrow) check_cover();
    cover_error_ = outer_error;
    return result;
}

// --- Arrays and objects

Expression* Parser::parse_array() {
    const std::uint32_t start = position();
    next();
    const InBrackets inside(*this);
    Items<Expression*> elements(*this);
    while (more(Token::BracketClose)) {
        if (at(Token::Comma)) {
            elements.add(source_.tree.make<Node>(Node{.kind = Kind::Hole, .span = lexer_.current.span}));
            next();
            continue;
        }
        elements.add(at(Token::Ellipsis) ? parse_spread() : parse_cover_assignment());
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::BracketClose, start, true);
    return make<Array>(Kind::Array, start, elements.list());
}

Expression* Parser::parse_object() {
    const std::uint32_t start = position();
    next();
    const InBrackets inside(*this);
    Items<Property> properties(*this);
    bool has_prototype = false;
    while (more(Token::BraceClose)) {
        const Property property = parse_property();
        if (property.type == Property::Prototype && std::exchange(has_prototype, true) && !cover_error_.message) {
            cover_error_ = {property.key->span, "An object has one `__proto__: ...` only"};
        }
        properties.add(property);
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::BraceClose, start, true);
    return make<Object>(Kind::Object, start, properties.list());
}

Property Parser::parse_property() {
    const std::uint32_t start = position();
    if (eat(Token::Ellipsis)) return {.type = Property::Spread, .value = parse_cover_assignment()};
    Property property{.type = Property::Init};
    const bool async = eat_modifier(name_async);
    const bool generator = eat(Token::Star);
    if (!async && !generator) {
        if (eat_modifier(name_get))
            property.type = Property::Get;
        else if (eat_modifier(name_set))
            property.type = Property::Set;
    }
    const Lexeme name = lexer_.current;
    const bool was_word = at_property_word();
    property.key = parse_property_name(property.computed);
    if (property.type != Property::Init) {
        const FunctionKind kind = property.type == Property::Get ? FunctionKind::Getter : FunctionKind::Setter;
        property.value = parse_method(kind, start, false, false);
    } else if (async || generator || at(Token::ParenOpen) || (typescript_ && at(Token::Less))) {
        property.type = Property::Method;
        property.value = parse_method(FunctionKind::Method, start, async, generator);
    } else if (eat(Token::Colon)) {
        property.value = parse_cover_assignment();
        if (!property.computed && property.key->kind == Kind::StringLiteral &&
            property.key->as<StringLiteral>().text == name_proto) {
            property.type = Property::Prototype;
        }
    } else if (name.token == Token::Identifier) {
        check_name(name.name, name.span);
        if (name.name == name_arguments) {
            if (!context_.arguments) report(name.span, "`arguments` cannot be used in fields and static blocks");
            use(use_arguments);
        }
        property.shorthand = true;
        property.value = make_identifier(Kind::Identifier, name.name, name.span);
        if (at(Token::Assign)) {  // only a pattern may have it
            if (!cover_error_.message)
                cover_error_ = {lexer_.current.span, "Expected `:` between name and value, found `=`"};
            next();
            check_simple_target(property.value, false);
            Expression* value = parse_assignment();
            property.value = make<Assign>(Kind::Assign, start, Operator::None, property.value, value);
        }
    } else if (was_word) {
        fail(name.span, "`" + std::string(source_.names.text(name.name)) +
                            "` is a reserved word and needs a value: `name: value`");
        property.value = property.key;
    } else {
        property.value = unexpected("`:`");
    }
    if (!property.value) property.value = unexpected("`{`");  // a method without a body
    return property;
}

Expression* Parser::parse_property_name(bool& computed) {
    const Lexeme name = lexer_.current;
    computed = false;
    switch (name.token) {
        case Token::Number: return parse_number();
        case Token::BigInt: computed = true; return parse_number();
        case Token::BracketOpen: {
            next();
            computed = true;
            const InBrackets inside(*this);
            Expression* key = parse_assignment();
            expect_close(Token::BracketClose, name.span.start);
            return key;
        }
        case Token::String: return parse_string();
        default:
            if (!at_property_word()) return unexpected("a property name");
            next();
            return source_.tree.make<StringLiteral>(Node{.kind = Kind::StringLiteral, .span = name.span}, name.name);
    }
}

bool Parser::eat_modifier(NameId word) {
    if (!at_word(word)) return false;
    const Lexeme behind = lexer_.peek();
    switch (behind.token) {
        case Token::Identifier:
        case Token::EscapedWord:
        case Token::PrivateName:
        case Token::String:
        case Token::Number:
        case Token::BigInt:
        case Token::BracketOpen: break;
        case Token::Star:
            if (word == name_get || word == name_set) return false;
            break;
        case Token::BraceOpen:
            if (word != name_static) return false;
            break;
        default:
            if (behind.token == Token::End || behind.token > Token::With) return false;
    }
    if (behind.newline_before && (word == name_async || word == name_accessor)) return false;
    next();
    return true;
}

// --- Literals

StringLiteral* Parser::parse_string() {
    const Lexeme string = lexer_.current;
    if (string.legacy_octal) {
        last_octal_ = string.span;
        if (context_.strict) report(string.span, "Octal escape sequences are not allowed in strict code");
    }
    next();
    return make<StringLiteral>(Kind::StringLiteral, string.span.start, string.name);
}

Expression* Parser::parse_number() {
    const Lexeme number = lexer_.current;
    if (number.legacy_octal && context_.strict) {
        report(number.span, "Numbers with a leading 0 are not allowed in strict code: octal numbers begin with 0o");
    }
    next();
    if (number.token == Token::BigInt) {
        return make<BigIntLiteral>(Kind::BigIntLiteral, number.span.start, number.name, number.radix);
    }
    return make<NumberLiteral>(Kind::NumberLiteral, number.span.start, number.number);
}

Expression* Parser::parse_regular_expression() {
    const auto [pattern, flags] = lexer_.regular_expression();
    const Span span = lexer_.current.span;
    if (at(Token::Invalid)) return unexpected();
    if (const auto letters = quillmere::regex::parse_flags(flags); !letters) {
        report({span.end - static_cast<std::uint32_t>(flags.size()), span.end}, "Invalid regular expression flags");
    } else if (const auto error = quillmere::regex::check(pattern, *letters)) {
        const std::uint32_t place = span.start + 1 + static_cast<std::uint32_t>(error->offset);
        report({place, place + 1}, "Invalid regular expression: " + error->message);
    }
    const NameId pattern_name = source_.names.intern(pattern), flags_name = source_.names.intern(flags);
    next();
    return make<RegExpLiteral>(Kind::RegExpLiteral, span.start, pattern_name, flags_name);
}

Template* Parser::parse_template(bool tagged) {
    const std::uint32_t start = position();
    const InBrackets inside(*this);
    std::vector<TemplatePart> parts;
    Items<Expression*> expressions(*this);
    for (;;) {
        const std::uint32_t part_start = lexer_.current.span.end;
        const Lexer::TemplateText text = lexer_.template_part();
        if (text.problem && !tagged) fail({part_start, lexer_.current.span.end}, text.problem);
        parts.push_back(text.part);
        if (at(Token::Invalid)) unexpected();
        if (text.last || failed_) break;
        next();
        expressions.add(parse_expression());
        if (!at(Token::BraceClose)) {
            expected(Token::BraceClose);
            break;
        }
    }
    next();
    return make<Template>(Kind::Template, start, source_.tree.copy(parts), expressions.list());
}

}
