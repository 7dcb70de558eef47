#include "engine/bytecode/compiler/compiler.h"
#include "engine/values/bigint.h"
#include "engine/values/string.h"
#include "support/number_text.h"

namespace quor {

using namespace syntax;

Value Compiler::text(NameId name) { return name_string(agent_, source_, name); }

Value Compiler::key(NameId name) {
    const String string = name_string(agent_, source_, name);
    return to_key(agent_.heap, string).value();
}

Value Compiler::literal_key(const Expression& node) {
    if (node.kind == Kind::StringLiteral) return key(node.as<StringLiteral>().text);
    if (node.kind == Kind::BigIntLiteral) {
        const Value number = literal(node);
        return to_key(agent_.heap, bigint::to_text(agent_, number)).value();
    }
    return to_key(agent_.heap, quillmere::NumberText::of(node.as<NumberLiteral>().value)).value();
}

bool Compiler::takes_name(const Expression& node) {
    if (node.kind == Kind::FunctionExpression) return !node.as<FunctionExpression>().function->self;
    return node.kind == Kind::ClassExpression && !node.as<ClassExpression>().definition->self;
}

Value Compiler::declared_name(const BindingIdentifier& name) {
    return text(name.name == name_default_export ? NameId{name_default} : name.name);
}

bool Compiler::too_deep() {
    too_deep_ |= __builtin_frame_address(0) < agent_.native_stack_limit;
    return too_deep_;
}

}
