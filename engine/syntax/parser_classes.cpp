// Classes. Field initialisers and static blocks become two functions of the class: one runs for each new object, the
// other once.

#include <algorithm>

#include "engine/syntax/parser.h"

namespace quor::syntax {

ClassExpression* Parser::parse_class_expression() {
    const std::uint32_t start = position();
    next();
    const Temporarily strict(context_.strict, true);
    const bool named = at(Token::Identifier) && !(typescript_ && at_word(name_implements));
    BindingIdentifier* name = named ? parse_binding_identifier() : nullptr;
    Class* definition = parse_class_rest(start, name);
    return make<ClassExpression>(Kind::ClassExpression, start, definition);
}

Statement* Parser::parse_class_declaration(std::uint32_t start, bool name_is_optional) {
    next();
    const Temporarily strict(context_.strict, true);
    BindingIdentifier *name, *self = nullptr;
    if (name_is_optional && (!at(Token::Identifier) || (typescript_ && at_word(name_implements)))) {
        name = source_.tree.make<BindingIdentifier>(Node{.kind = Kind::BindingIdentifier, .span = {start, start}},
                                                    NameId{name_default_export});
    } else {
        name = parse_binding_identifier();
        self = source_.tree.make<BindingIdentifier>(*name);
    }
    Class* definition = parse_class_rest(start, self);
    return make<ClassDeclaration>(Kind::ClassDeclaration, start, name, definition);
}

Class* Parser::parse_class_rest(std::uint32_t start, BindingIdentifier* name) {
    Class* definition = source_.tree.make<Class>(name);
    if (too_deep()) return definition;
    if (typescript_ && at(Token::Less)) skip_type_parameters();
    if (eat(Token::Extends)) definition->heritage = parse_left_hand_side();
    if (typescript_) skip_heritage_types();
    const std::uint32_t opened = position();
    expect(Token::BraceOpen);
    const InBrackets inside(*this);
    Items<ClassElement*> elements(*this);
    while (more(Token::BraceClose)) {
        if (!eat(Token::Semicolon)) parse_class_element(*definition, elements);
    }
    expect_close(Token::BraceClose, opened);
    definition->elements = elements.list();
    definition->span = {start, lexer_.previous_end};
    if (!definition->constructor) {
        // Without a constructor of its own, a class that extends a written `null` makes its objects itself.
        const bool is_derived = definition->heritage && definition->heritage->kind != Kind::Null;
        definition->constructor =
            new_function(is_derived ? FunctionKind::DerivedConstructor : FunctionKind::Constructor, start);
        definition->constructor->strict = definition->constructor->is_default = true;
    }
    definition->constructor->span = definition->span;
    definition->constructor->has_fields =
        definition->fields || std::ranges::any_of(definition->elements, [](const ClassElement* element) {
            const bool is_private = element->key && !element->computed && element->key->kind == Kind::Identifier;
            return is_private && !element->is_static;
        });

    Items<ClassElement*> fields(*this);
    for (const bool is_static : {false, true}) {
        Function* function = is_static ? definition->statics : definition->fields;
        if (!function) continue;
        const std::size_t first = fields.size();
        for (ClassElement* element : definition->elements) {
            const bool initialised = element->type == ClassElement::Field || element->type == ClassElement::StaticBlock;
            if (initialised && element->is_static == is_static) fields.add(element);
        }
        const auto list = source_.tree.copy(std::span<ClassElement* const>(fields.view().subspan(first)));
        function->fields = list.data();
        function->field_count = static_cast<std::uint32_t>(list.size());
        function->span = definition->span;
    }
    collect_private_names(*definition);
    return definition;
}

void Parser::parse_class_element(Class& definition, Items<ClassElement*>& elements) {
    if (at(Token::At)) return void(fail(lexer_.current.span, "Decorators are not supported"));
    if (at(Token::Comma)) return void(fail(lexer_.current.span, "No comma stands between the elements of a class"));
    const Modifiers modifiers = typescript_ ? parse_class_modifiers() : Modifiers{eat_modifier(name_static)};
    if (typescript_ && at(Token::BracketOpen) && try_index_signature()) return;
    const std::uint32_t start = position();
    ClassElement* element = source_.tree.make<ClassElement>(Node{.kind = Kind::ClassElement, .span = {start, start}},
                                                            ClassElement::Method, modifiers.is_static);
    if (modifiers.is_static && at(Token::BraceOpen)) {
        parse_static_block(definition, *element);
        return elements.add(element);
    }
    if (at_word(name_accessor) && eat_modifier(name_accessor)) {
        return void(fail({start, lexer_.previous_end}, "`accessor` is not supported"));
    }
    const bool async = eat_modifier(name_async);
    const bool generator = eat(Token::Star);
    if (!async && !generator) {
        if (eat_modifier(name_get))
            element->type = ClassElement::Getter;
        else if (eat_modifier(name_set))
            element->type = ClassElement::Setter;
    }

    const Lexeme name = lexer_.current;
    bool is_constructor = false;
    if (at(Token::PrivateName)) {
        if (name.name == name_private_constructor) report(name.span, "A private name cannot be `#constructor`");
        next();
        element->key = make_identifier(Kind::Identifier, name.name, name.span);
    } else {
        element->key = parse_property_name(element->computed);
        is_constructor =
            !element->computed && name.name == name_constructor && element->key->kind == Kind::StringLiteral;
    }
    const bool is_prototype = modifiers.is_static && !element->computed && element->key->kind == Kind::StringLiteral &&
                              name.name == name_prototype;
    if (is_prototype) report(name.span, "A class cannot have a static element named `prototype`");
    if (typescript_ && !eat(Token::Question) && at(Token::Not) && !newline_before()) next();

    const bool accessor = element->type != ClassElement::Method;
    if (!accessor && !async && !generator && !at(Token::ParenOpen) && !(typescript_ && at(Token::Less))) {
        if (is_constructor) report(name.span, "A field cannot be named `constructor`");
        element->type = ClassElement::Field;
        if (typescript_ && at(Token::Colon)) skip_type_annotation();
        parse_field_initialiser(definition, *element);
        element->span.end = lexer_.previous_end;
        if (name.token == Token::Function && at(Token::Identifier) && !newline_before()) {
            fail(name.span, "A method is written without `function`");
        }
        end_statement();
        if (!modifiers.no_code) elements.add(element);
        return;
    }
    is_constructor &= !modifiers.is_static;
    if (is_constructor && (accessor || async || generator)) {
        report(name.span, "A constructor cannot be a getter, setter, generator or async function");
    }
    const FunctionKind kind = is_constructor
                                  ? (definition.heritage ? FunctionKind::DerivedConstructor : FunctionKind::Constructor)
                              : element->type == ClassElement::Getter ? FunctionKind::Getter
                              : element->type == ClassElement::Setter ? FunctionKind::Setter
                                                                      : FunctionKind::Method;
    FunctionExpression* method = parse_method(kind, start, async, generator);
    if (!method || modifiers.no_code) return;  // an overload or an abstract method
    element->value = method;
    element->span.end = lexer_.previous_end;
    if (!is_constructor) return elements.add(element);
    if (definition.constructor) report(name.span, "A class has one constructor only");
    definition.constructor = method->function;
}

Function* Parser::initialiser_function(Class& definition, bool is_static) {
    Function*& function = is_static ? definition.statics : definition.fields;
    if (!function) function = new_function(is_static ? FunctionKind::Statics : FunctionKind::Fields, position());
    return function;
}

void Parser::parse_field_initialiser(Class& definition, ClassElement& element) {
    const FunctionScope scope(*this, initialiser_function(definition, element.is_static));
    if (eat(Token::Assign)) element.value = parse_assignment();
}

void Parser::parse_static_block(Class& definition, ClassElement& element) {
    element.type = ClassElement::StaticBlock;
    const FunctionScope scope(*this, initialiser_function(definition, true));
    context_.await_reserved = true;
    element.value = parse_block();
    element.span.end = lexer_.previous_end;
}

void Parser::collect_private_names(Class& definition) {
    std::vector<PrivateName> names;
    for (const ClassElement* element : definition.elements) {
        if (element->type == ClassElement::StaticBlock || element->computed || element->key->kind != Kind::Identifier)
            continue;
        const NameId name = element->key->as<Identifier>().name;
        const auto type = static_cast<PrivateName::Type>(element->type == ClassElement::Field    ? PrivateName::Field
                                                         : element->type == ClassElement::Getter ? PrivateName::Getter
                                                         : element->type == ClassElement::Setter ? PrivateName::Setter
                                                                                                 : PrivateName::Method);
        const auto same = std::ranges::find(names, name, &PrivateName::name);
        if (same == names.end()) {
            names.push_back({name, type, element->is_static});
        } else if (same->is_static == element->is_static &&
                   ((same->type == PrivateName::Getter && type == PrivateName::Setter) ||
                    (same->type == PrivateName::Setter && type == PrivateName::Getter))) {
            same->type = PrivateName::Accessor;
        } else {
            report(element->key->span, "The class already has a private element with this name");
        }
    }
    definition.private_names = source_.tree.copy(names);
}

}
