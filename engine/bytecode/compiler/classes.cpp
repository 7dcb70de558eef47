#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

void Compiler::class_definition(const Class& definition, Value name, Register target, Register key) {
    const std::uint32_t start = position();
    const InScope scope(*this, definition.scope);
    if (definition.heritage) {
        build(*definition.heritage, target);
    } else {
        emit(Op::StoreHole, target);
    }
    for (const SymbolId id : parsed_.scopes[definition.scope].symbols) {
        if (parsed_.symbols[id].kind != SymbolKind::PrivateName) continue;
        emit_wide(Op::CreatePrivateName, 0, text_constant(parsed_.symbols[id].name));
        initialise_symbol(id);
    }
    at(definition.heritage ? *definition.heritage : Node{.kind = Kind::ClassExpression, .span = definition.span});
    emit_wide(Op::CreateClass, target, closure(*definition.constructor, name));
    if (key != none) {
        emit(Op::Load, target);
        emit(Op::NameFunction, key);
    }
    for (const ClassElement* element : definition.elements) {
        const Temporaries saved(*this);
        class_element(*element, target);
    }
    if (definition.self && definition.self->symbol) {
        emit(Op::Load, target);
        initialise_symbol(definition.self->symbol);
    }
    if (definition.fields) {
        create_closure(*definition.fields, Value());
        emit(Op::SetFields, target);
    }
    if (definition.statics) {
        create_closure(*definition.statics, Value());
        at(Node{.kind = Kind::ClassExpression, .span = definition.span});
        emit(Op::RunStatics, target);
    }
    if (!function_.strict) code_.strict_parts.push_back({start, position()});
}

/// A method, or the key of a computed field.
void Compiler::class_element(const ClassElement& element, Register target) {
    if (element.type == ClassElement::StaticBlock) return;
    const bool is_private = !element.computed && element.key->kind == Kind::Identifier;
    const Register key = allocate();
    if (element.computed) {
        build(*element.key, key);
        at(*element.key);
        emit(Op::ToPropertyKey, key);
    }
    if (element.type == ClassElement::Field) {
        if (!element.computed) return;
        emit(Op::Load, key);
        return initialise_symbol(element.key_symbol);
    }
    if (is_private) {
        private_name(element.key->as<Identifier>(), key);
    } else if (!element.computed) {
        emit_wide(Op::LoadConstantTo, key, constant(literal_key(*element.key)));
    }
    create_closure(*element.value->as<FunctionExpression>().function, Value());
    at(element);
    if (is_private) {
        const PrivateElement kind = element.is_static ? PrivateElement::Method : PrivateElement::OfInstances;
        return emit(Op::DefinePrivate, target, key, std::uint32_t(kind));
    }
    emit(Op::DefineMethod, element.is_static ? target : target + 1, key, false);
}

// --- Fields

/// Gives `this` the private methods and fields of the constructor that runs.
void Compiler::initialise_fields() {
    const Temporaries saved(*this);
    const Register constructor = allocate();
    emit(Op::LoadFunction, constructor);
    emit(Op::InitialiseFields, 0, constructor);
}

/// The body of a function that initialises fields: `this` is the new object, or the class itself.
void Compiler::fields() {
    for (const ClassElement* element : std::span(function_.fields, function_.field_count)) {
        const Temporaries saved(*this);
        field(*element);
    }
}

void Compiler::field(const ClassElement& element) {
    if (element.type == ClassElement::StaticBlock) return block(element.value->as<Block>());
    const bool is_private = !element.computed && element.key->kind == Kind::Identifier;
    const Register key = allocate();
    Value name;
    if (element.computed) {
        read_symbol(scope_, element.key_symbol);
        move_result(key);
    } else if (is_private) {
        private_name(element.key->as<Identifier>(), key);
        name = text(element.key->as<Identifier>().name);
    } else {
        name = literal_key(*element.key);
        emit_wide(Op::LoadConstantTo, key, constant(name));
        name = property_name(name);
    }
    element.value ? named_value(*element.value, name, element.computed ? key : none) : load_undefined();
    at(element);
    is_private ? emit(Op::DefinePrivate, 0, key, std::uint32_t(PrivateElement::Field)) : emit(Op::DefineField, 0, key);
}

}
