// Names, binding patterns, and expressions that turn out to be patterns.

#include "engine/syntax/parser.h"

namespace quor::syntax {

// --- Names

void Parser::check_special_name(NameId name, Span span) {
    const auto refuse = [&](std::string_view where) {
        report(span, "`" + std::string(source_.names.text(name)) + "` is reserved " + std::string(where));
    };
    if (name == name_await) {
        if (module_) {
            refuse("in modules");
        } else if (context_.await_operator) {
            refuse("in async code");
        } else if (context_.await_reserved) {
            refuse("in static blocks");
        }
        use(use_await_name);
    } else if (name == name_yield && context_.yield_operator) {
        refuse("in generators");
    } else if (name >= name_implements && name <= name_yield && context_.strict) {
        refuse("in strict code");
    }
}

void Parser::check_special_binding_name(NameId name, Span span) {
    check_special_name(name, span);
    if (context_.strict && (name == name_eval || name == name_arguments)) {
        report(span, "`" + std::string(source_.names.text(name)) + "` cannot be declared or assigned in strict code");
    }
}

Identifier* Parser::make_identifier(Kind kind, NameId name, Span span) {
    return source_.tree.make<Identifier>(Node{.kind = kind, .span = span}, name);
}

Identifier* Parser::parse_identifier() {
    const Lexeme name = lexer_.current;
    if (!at(Token::Identifier)) return unexpected("a name"), make_identifier(Kind::Identifier, name_empty, name.span);
    next();
    if (name.name == name_await && module_)
        return refuse_await(name.span), make_identifier(Kind::Identifier, name_await, name.span);
    check_name(name.name, name.span);
    if (name.name == name_arguments) {
        if (!context_.arguments) report(name.span, "`arguments` cannot be used in fields and static blocks");
        use(use_arguments);
    }
    return make_identifier(Kind::Identifier, name.name, name.span);
}

BindingIdentifier* Parser::make_binding(NameId name, Span span) {
    check_binding_name(name, span);
    return source_.tree.make<BindingIdentifier>(Node{.kind = Kind::BindingIdentifier, .span = span}, name);
}

BindingIdentifier* Parser::parse_binding_identifier() {
    const Lexeme name = lexer_.current;
    if (!at(Token::Identifier)) {
        unexpected("a name");
        return source_.tree.make<BindingIdentifier>(Node{.kind = Kind::BindingIdentifier}, NameId{name_empty});
    }
    next();
    return make_binding(name.name, name.span);
}

// --- Binding patterns

Pattern* Parser::parse_binding_pattern() {
    if (too_deep()) return make<Node>(Kind::Null, position());
    const std::uint32_t start = position();
    if (at(Token::Identifier)) {
        bindings_.push_back(parse_binding_identifier());
        return bindings_.back();
    }
    if (eat(Token::BracketOpen)) {
        Items<Pattern*> elements(*this);
        Pattern* rest = nullptr;
        bool has_expressions = false;
        while (more(Token::BracketClose)) {
            if (eat(Token::Comma)) {
                elements.add(nullptr);
                continue;
            }
            if (eat(Token::Ellipsis)) {
                rest = parse_binding_pattern();
                has_expressions |= rest->has_expressions;
                break;
            }
            elements.add(parse_binding_element());
            has_expressions |= elements.view().back()->has_expressions;
            if (!eat(Token::Comma)) break;
        }
        expect_close(Token::BracketClose, start, !rest);
        auto* pattern = make<ArrayPattern>(Kind::ArrayPattern, start, elements.list(), rest);
        pattern->has_expressions = has_expressions;
        return pattern;
    }
    if (!eat(Token::BraceOpen)) return unexpected("a name or pattern");
    Items<PatternProperty> properties(*this);
    Pattern* rest = nullptr;
    bool has_expressions = false;
    while (more(Token::BraceClose)) {
        if (eat(Token::Ellipsis)) {
            bindings_.push_back(parse_binding_identifier());
            rest = bindings_.back();
            break;
        }
        const Lexeme name = lexer_.current;
        PatternProperty property{};
        property.key = parse_property_name(property.computed);
        if (eat(Token::Colon)) {
            property.target = parse_binding_element();
        } else if (name.token == Token::Identifier) {
            bindings_.push_back(make_binding(name.name, name.span));
            property.target = with_initialiser(name.span.start, bindings_.back());
        } else {
            unexpected("`:`");
            break;
        }
        has_expressions |= property.computed || property.target->has_expressions;
        properties.add(property);
        if (!eat(Token::Comma)) break;
    }
    expect_close(Token::BraceClose, start, !rest);
    auto* pattern = make<ObjectPattern>(Kind::ObjectPattern, start, properties.list(), rest);
    pattern->has_expressions = has_expressions;
    return pattern;
}

Pattern* Parser::parse_binding_element() {
    const std::uint32_t start = position();
    return with_initialiser(start, parse_binding_pattern());
}

Pattern* Parser::with_initialiser(std::uint32_t start, Pattern* target) {
    if (!eat(Token::Assign)) return target;
    const InBrackets inside(*this);
    Expression* initialiser = parse_assignment();
    auto* result = make<Default>(Kind::Default, start, target, initialiser);
    result->has_expressions = true;
    return result;
}

// --- From expressions to patterns

void Parser::check_simple_target(const Expression* target, bool call) {
    switch (target->kind) {
        case Kind::Call:
            if (call && !context_.strict) return;
            break;
        case Kind::Identifier: check_binding_name(target->as<Identifier>().name, target->span); return;
        case Kind::Member:
        case Kind::Index:
        case Kind::PrivateMember: return;
        default: break;
    }
    fail(target->span, "This cannot be assigned to: a name, a property or a pattern can");
}

Pattern* Parser::to_pattern(Expression* expression, Leaf leaf) {
    const bool binding = leaf == Leaf::Binding;
    if (!expression->parenthesised) {
        if (expression->kind == Kind::Object) return to_object_pattern(expression->as<Object>(), leaf);
        if (expression->kind == Kind::Array) return to_array_pattern(expression->as<Array>(), leaf);
        if (binding && expression->kind == Kind::Identifier) {
            bindings_.push_back(make_binding(expression->as<Identifier>().name, expression->span));
            return bindings_.back();
        }
    }
    if (binding) return fail(expression->span, "Expected a name or pattern");
    check_simple_target(expression, false);
    if (expression->kind != Kind::Identifier) expression->has_expressions = true;
    return expression;
}

Pattern* Parser::to_pattern_element(Expression* expression, Leaf leaf) {
    if (expression->kind != Kind::Assign || expression->parenthesised) return to_pattern(expression, leaf);
    const Assign& assign = expression->as<Assign>();
    if (assign.op != Operator::None) return fail(expression->span, "Expected `=` before a default value");
    if (assign.target->kind == Kind::Call) check_simple_target(assign.target, false);
    // The target of an assignment is a pattern already; a declaration wants its names as bindings.
    Pattern* target = leaf == Leaf::Binding ? to_binding(assign.target) : assign.target;
    auto* result =
        source_.tree.make<Default>(Node{.kind = Kind::Default, .span = expression->span}, target, assign.value);
    result->has_expressions = true;
    return result;
}

/// Makes an assignment's pattern one that declares its names.
Pattern* Parser::to_binding(Pattern* pattern) {
    if (!pattern) return nullptr;
    switch (pattern->kind) {
        case Kind::Default: pattern->as<Default>().target = to_binding(pattern->as<Default>().target); return pattern;
        case Kind::ArrayPattern:
            for (Pattern*& element : pattern->as<ArrayPattern>().elements) element = to_binding(element);
            pattern->as<ArrayPattern>().rest = to_binding(pattern->as<ArrayPattern>().rest);
            return pattern;
        case Kind::ObjectPattern: {
            auto& object = pattern->as<ObjectPattern>();
            for (PatternProperty& property : object.properties) property.target = to_binding(property.target);
            object.rest = to_binding(object.rest);
            return pattern;
        }
        default: return to_pattern(pattern, Leaf::Binding);
    }
}

/// Whether a comma stands behind an expression that ends at `end`, perhaps in parentheses.
bool Parser::comma_follows(std::uint32_t end) {
    const Lexer::State state = lexer_.save();
    lexer_.go_to(end);
    do next();
    while (at(Token::ParenClose));
    const bool result = at(Token::Comma);
    lexer_.restore(state);
    return result;
}

Pattern* Parser::to_array_pattern(Array& array, Leaf leaf) {
    Items<Pattern*> elements(*this);
    Pattern* rest = nullptr;
    bool has_expressions = false;
    for (Expression* element : array.elements) {
        if (element->kind == Kind::Hole) {
            elements.add(nullptr);
            continue;
        }
        if (element->kind == Kind::Spread) {
            if (element != array.elements.back() || comma_follows(element->span.end)) {
                return fail(element->span, "The rest element must be the last one, without a comma behind it");
            }
            rest = to_pattern(element->as<Spread>().argument, leaf);
            has_expressions |= rest->has_expressions;
            break;
        }
        elements.add(to_pattern_element(element, leaf));
        has_expressions |= elements.view().back()->has_expressions;
    }
    auto* pattern =
        source_.tree.make<ArrayPattern>(Node{.kind = Kind::ArrayPattern, .span = array.span}, elements.list(), rest);
    pattern->has_expressions = has_expressions;
    return pattern;
}

Pattern* Parser::to_object_pattern(Object& object, Leaf leaf) {
    Items<PatternProperty> properties(*this);
    Pattern* rest = nullptr;
    bool has_expressions = false;
    for (const Property& property : object.properties) {
        if (property.type == Property::Spread) {
            if (&property != &object.properties.back() || comma_follows(property.value->span.end)) {
                return fail(property.value->span, "The rest element must be the last one, without a comma behind it");
            }
            rest = to_pattern(property.value, leaf);
            if (rest->kind == Kind::ObjectPattern || rest->kind == Kind::ArrayPattern) {
                return fail(rest->span, "The rest of an object needs a name");
            }
            has_expressions |= rest->has_expressions;
            break;
        }
        if (property.type != Property::Init && property.type != Property::Prototype) {
            return fail(property.value->span, "A pattern has no methods");
        }
        Pattern* target = to_pattern_element(property.value, leaf);
        has_expressions |= property.computed || target->has_expressions;
        properties.add({property.computed, property.key, target});
    }
    auto* pattern = source_.tree.make<ObjectPattern>(Node{.kind = Kind::ObjectPattern, .span = object.span},
                                                     properties.list(), rest);
    pattern->has_expressions = has_expressions;
    return pattern;
}

}
