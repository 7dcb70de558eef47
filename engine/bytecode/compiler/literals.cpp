#include <algorithm>

#include "engine/bytecode/compiler/compiler.h"
#include "engine/execution/realm.h"

namespace quor {

using namespace syntax;

// --- Arrays

bool Compiler::is_plain(const Array& node) {
    return !node.elements.empty() && node.elements.size() <= 64 &&
           std::ranges::none_of(node.elements, [](const Expression* item) {
               return item->kind == Kind::Spread || item->kind == Kind::Hole;
           });
}

Compiler::Register Compiler::build_elements(List<Expression*> elements) {
    const Register first = allocate(static_cast<std::uint32_t>(elements.size()));
    for (std::uint32_t i = 0; i < elements.size(); ++i) {
        const Temporaries saved(*this);
        build(*elements[i], first + i);
    }
    return first;
}

void Compiler::array(const Array& node, Register target) {
    const auto elements = node.elements;
    const auto count = static_cast<std::uint32_t>(elements.size());
    if (is_plain(node)) {
        emit(Op::CreateArrayOf, build_elements(elements), count, nowhere);
        return move_result(target);
    }
    emit(Op::CreateArray, std::min<std::uint32_t>(count, 0xFFFF), nowhere);
    move_result(target);
    for (const Expression* element : elements) {
        const Temporaries saved(*this);
        if (element->kind == Kind::Hole) {
            emit(Op::ArrayPushHole, target);
        } else if (element->kind == Kind::Spread) {
            value(*element->as<Spread>().argument);
            at(*element);
            emit(Op::ArrayAppend, target);
        } else {
            value(*element);
            emit(Op::ArrayPush, target);
        }
    }
}

// --- Objects

namespace {

/// A property that every object of the literal has under the same name, and that needs to know nothing of the object.
bool has_fixed_slot(const Property& property) {
    if (property.computed || property.key == nullptr) return false;
    if (property.type == Property::Init) return true;
    return property.type == Property::Method &&
           !property.value->as<FunctionExpression>().function->uses_super_property &&
           !property.value->as<FunctionExpression>().function->has_direct_eval;
}

}

void Compiler::object(const syntax::Object& node, Register target) {
    // The values of the first properties are built side by side; a prepared shape makes an object of them.
    constexpr std::size_t most = 32;
    quor::Index<ObjectShape> shape = agent_.heap[agent_.heap[source_].realm].object_shape;
    std::vector<Value> keys;
    for (const Property& property : node.properties) {
        if (keys.size() == most || !has_fixed_slot(property)) break;
        const Value key = literal_key(*property.key);
        if (key.is_integer() || std::ranges::count(keys, key)) break;
        keys.push_back(key);
    }
    for (const Value key : keys) shape = child_shape(agent_, shape, PropertyKey(key), AllAttributes);

    if (keys.empty()) {
        emit(Op::CreateObject, nowhere);
        move_result(target);
    } else {
        const auto count = static_cast<std::uint32_t>(keys.size());
        const bool in_place = target + 1 == next_register();
        const Register first = in_place ? target : allocate();
        allocate(count - 1);
        for (std::uint32_t i = 0; i < count; ++i) {
            const Temporaries saved(*this);
            named_value_to(*node.properties[i].value, property_name(keys[i]), first + i, true);
        }
        emit_wide(Op::CreateObjectOf, first, constant(Value(shape.word())));
        if (!in_place) emit(Op::Store, target);
    }
    for (const Property& property : node.properties.subspan(keys.size())) {
        const Temporaries saved(*this);
        object_property(property, target);
    }
}

/// The name that a function gets from its property.
Value Compiler::property_name(Value key) {
    return key.is_integer() ? Value(intern(agent_.heap, std::to_string(key.as_integer()))) : key;
}

void Compiler::object_property(const Property& property, Register target) {
    if (property.type == Property::Spread) {
        value(*property.value);
        at(*property.value);
        return emit(Op::CopyDataProperties, target);
    }
    if (property.type == Property::Prototype) {
        value(*property.value);
        return emit(Op::SetLiteralPrototype, target);
    }
    const bool is_function = property.type != Property::Init;
    Value name;
    if (!property.computed) {
        name = literal_key(*property.key);
        const std::uint32_t name_constant = constant(name);
        if (!is_function && !name.is_integer() && name_constant <= 0xFFFF) {
            named_value(*property.value, name);
            return emit(Op::DefineNamed, target, 0, name_constant);
        }
    }
    const Register key = allocate();
    if (property.computed) {
        build(*property.key, key);
        at(*property.key);
        // A value without a name of its own is there before its key is converted.
        if (is_function || takes_name(*property.value)) emit(Op::ToPropertyKey, key);
    } else {
        emit_wide(Op::LoadConstantTo, key, constant(name));
    }
    if (is_function) {
        create_closure(*property.value->as<FunctionExpression>().function, Value());
        return emit(Op::DefineMethod, target, key, true);
    }
    if (property.computed) {
        named_value(*property.value, Value(), key);
        at(*property.key);
    } else {
        named_value(*property.value, property_name(name));
    }
    emit(Op::DefineElement, target, key);
}

// --- Templates and regular expressions

void Compiler::template_literal(const Template& node) {
    const auto texts =
        std::ranges::count_if(node.parts, [](const TemplatePart& part) { return part.cooked != name_empty; });
    constexpr std::ptrdiff_t most = 1000;
    const auto count =
        static_cast<std::uint32_t>(std::min(most, texts + static_cast<std::ptrdiff_t>(node.expressions.size())));
    const Register first = allocate(count);
    Register next = first;
    const auto place = [&] {
        if (next == first + count) {
            emit(Op::StringConcat, first, count, first);
            next = first + 1;
        }
        return next++;
    };
    // StringConcat converts too. That is early enough when no other expression comes in between.
    std::size_t converted = node.expressions.size();
    while (converted &&
           (local(*node.expressions[converted - 1]) != none || small_integer(*node.expressions[converted - 1])))
        --converted;
    for (std::size_t i = 0; i < node.parts.size(); ++i) {
        const Temporaries saved(*this);
        if (node.parts[i].cooked != name_empty) {
            emit_wide(Op::LoadConstantTo, place(), text_constant(node.parts[i].cooked));
        }
        if (i == node.expressions.size()) break;
        const Expression& expression = *node.expressions[i];
        const Register target = place();
        if (i + 1 >= converted) {
            build(expression, target);
        } else {
            value(expression);
            at(expression);
            emit(Op::ToStringValue);
            store_result(target);
        }
    }
    at(node);
    emit(Op::StringConcat, first, next - first, nowhere);
}

/// The object of a tagged template's texts: made once for each site.
void Compiler::template_object(const Template& node) {
    std::vector<Value> row{undefined};
    for (const TemplatePart& part : node.parts) row.push_back(part.cooked ? text(part.cooked) : undefined);
    for (const TemplatePart& part : node.parts) row.push_back(text(part.raw));
    emit_wide(Op::GetTemplateObject, static_cast<std::uint32_t>(node.parts.size()), constant_row(row));
}

void Compiler::regexp(const RegExpLiteral& node) {
    const Value row[] = {text(node.pattern), text(node.flags)};
    emit_wide(Op::CreateRegExp, 0, constant_row(row));
}

}
