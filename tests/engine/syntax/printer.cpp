#include "tests/engine/syntax/printer.h"

#include <charconv>
#include <cmath>
#include <utility>

namespace quor::syntax {

namespace {

/// Brackets come from the source: a node knows whether it stood in them. Only what lowering uncovers needs new ones.
class Printer {
public:
    explicit Printer(const ParsedSource& source) : source_(source) {}

    std::string program() {
        for (const Statement* item : source_.program->body) statement(item);
        return std::move(text_);
    }

private:
    void write(std::string_view text) { text_ += text; }
    void name(NameId name) { text_ += source_.names.text(name); }
    void line() { text_.append(1, '\n').append(static_cast<std::size_t>(depth_) * 4, ' '); }
    void separated(const auto& items, auto&& print) {
        bool first = true;
        for (const auto& item : items) {
            if (!std::exchange(first, false)) write(", ");
            print(item);
        }
    }

    void string(NameId name);
    void number(double value);
    void template_text(const Template& quasi);
    void key(bool computed, const Expression* key);
    void expression(const Expression* node);
    void bare_expression(const Expression* node);
    void object(const Object& object);
    void pattern(const Pattern* pattern) { pattern ? expression(pattern) : void(); }
    void function(const Function& function, std::string_view keyword);
    void method(const Function& function, std::string_view before, bool computed, const Expression* name);
    void class_definition(const Class& definition);
    void body(const auto& statements);
    void block(const Block& block) { body(block.body); }
    void nested(const Statement* statement);
    void statement(const Statement* statement);
    void bare_statement(const Statement* statement);
    void variables(const Variables& declaration);
    void module_item(const Node* item);
    void attributes(List<Attribute> attributes);
    /// Puts brackets around what was written since `start` if it would begin a block or declaration there.
    void protect(std::size_t start, bool statement);

    const ParsedSource& source_;
    std::string text_;
    int depth_ = 0;
};

constexpr std::string_view operators[] = {"",    "+", "-",  "*",       "/",          "%",      "**",  "<<",  ">>",
                                          ">>>", "&", "|",  "^",       "==",         "!=",     "===", "!==", "<",
                                          "<=",  ">", ">=", "in",      "instanceof", "&&",     "||",  "??",  "+",
                                          "-",   "~", "!",  "typeof ", "void ",      "delete "};

std::string_view text_of(Operator op) { return operators[static_cast<std::size_t>(op)]; }

// --- Literals

void Printer::string(NameId name) {
    static constexpr char digits[] = "0123456789abcdef";
    const std::string_view text = source_.names.text(name);
    text_ += '"';
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        const bool surrogate = byte == 0xED && i + 2 < text.size() && static_cast<unsigned char>(text[i + 1]) >= 0xA0;
        if (surrogate) {
            const unsigned unit = 0xD000 | (text[i + 1] & 0x3F) << 6 | (text[i + 2] & 0x3F);
            write("\\u");
            for (int shift = 12; shift >= 0; shift -= 4) text_ += digits[unit >> shift & 15];
            i += 2;
        } else if (byte == '\n') {
            write("\\n");
        } else if (byte < 0x20) {
            write("\\x"), text_ += digits[byte >> 4], text_ += digits[byte & 15];
        } else {
            if (byte == '"' || byte == '\\') text_ += '\\';
            text_ += text[i];
        }
    }
    text_ += '"';
}

void Printer::number(double value) {
    if (std::isinf(value)) return write("1e999");
    char buffer[32];
    const auto end = std::to_chars(buffer, std::end(buffer), value).ptr;
    const bool negative = std::signbit(value);
    if (negative) text_ += '(';
    text_.append(buffer, end);
    if (negative) text_ += ')';
}

void Printer::template_text(const Template& quasi) {
    text_ += '`';
    for (std::size_t i = 0; i < quasi.parts.size(); ++i) {
        if (i > 0) write("${"), expression(quasi.expressions[i - 1]), write("}");
        name(quasi.parts[i].raw);
    }
    text_ += '`';
}

void Printer::key(bool computed, const Expression* key) {
    if (computed) text_ += '[';
    expression(key);
    if (computed) text_ += ']';
}

void Printer::object(const Object& object) {
    write("{");
    separated(object.properties, [&](const Property& property) {
        switch (property.type) {
            case Property::Spread: write("..."), expression(property.value); return;
            case Property::Get:
            case Property::Set:
            case Property::Method: {
                const std::string_view word = property.type == Property::Get   ? "get "
                                              : property.type == Property::Set ? "set "
                                                                               : "";
                return method(*property.value->as<FunctionExpression>().function, word, property.computed,
                              property.key);
            }
            default:
                if (property.shorthand) return expression(property.value);
                key(property.computed, property.key);
                write(": "), expression(property.value);
        }
    });
    write("}");
}

// --- Expressions and patterns

void Printer::protect(std::size_t start, bool statement) {
    const std::string_view written = std::string_view(text_).substr(start);
    const bool unclear = written.starts_with('{') ||
                         (statement && (written.starts_with("function") || written.starts_with("async function") ||
                                        written.starts_with("class") || written.starts_with("let[")));
    if (unclear) text_.insert(start, "("), text_ += ')';
}

void Printer::expression(const Expression* node) {
    if (node->parenthesised) text_ += '(';
    bare_expression(node);
    if (node->parenthesised) text_ += ')';
}

void Printer::bare_expression(const Expression* node) {
    const auto list = [&](List<Expression*> items) {
        separated(items, [&](const Expression* item) { expression(item); });
    };
    switch (node->kind) {
        case Kind::Null: return write("null");
        case Kind::BooleanLiteral: return write(node->as<BooleanLiteral>().value ? "true" : "false");
        case Kind::NumberLiteral: return number(node->as<NumberLiteral>().value);
        case Kind::BigIntLiteral: {
            const auto& literal = node->as<BigIntLiteral>();
            write(literal.radix == 16 ? "0x" : literal.radix == 8 ? "0o" : literal.radix == 2 ? "0b" : "");
            return name(literal.digits), write("n");
        }
        case Kind::StringLiteral: return string(node->as<StringLiteral>().text);
        case Kind::RegExpLiteral:
            write("/"), name(node->as<RegExpLiteral>().pattern), write("/");
            return name(node->as<RegExpLiteral>().flags);
        case Kind::Template: return template_text(node->as<Template>());
        case Kind::TaggedTemplate:
            expression(node->as<TaggedTemplate>().tag);
            return template_text(*node->as<TaggedTemplate>().quasi);
        case Kind::Identifier: return name(node->as<Identifier>().name);
        case Kind::BindingIdentifier: return name(node->as<BindingIdentifier>().name);
        case Kind::This: return write("this");
        case Kind::NewTarget: return write("new.target");
        case Kind::ImportMeta: return write("import.meta");
        case Kind::Super: return write("super");
        case Kind::Spread: return write("..."), expression(node->as<Spread>().argument);
        case Kind::Hole: return;
        case Kind::Array: {
            const List<Expression*> elements = node->as<Array>().elements;
            write("["), list(elements);
            return write(!elements.empty() && elements.back()->kind == Kind::Hole ? ",]" : "]");
        }
        case Kind::Object: return object(node->as<Object>());
        case Kind::FunctionExpression: return function(*node->as<FunctionExpression>().function, "function");
        case Kind::ClassExpression: return class_definition(*node->as<ClassExpression>().definition);
        case Kind::Unary: {
            const Expression* operand = node->as<Unary>().operand;
            write(text_of(node->as<Unary>().op));
            if (operand->kind == Kind::Unary || operand->kind == Kind::Update) text_ += ' ';
            return expression(operand);
        }
        case Kind::Update: {
            const auto& update = node->as<Update>();
            const std::string_view sign = update.increment ? "++" : "--";
            if (update.prefix) write(sign);
            expression(update.target);
            return update.prefix ? void() : write(sign);
        }
        case Kind::Binary:
        case Kind::Logical: {
            const bool logical = node->kind == Kind::Logical;
            expression(logical ? node->as<Logical>().left : node->as<Binary>().left);
            write(" "), write(text_of(logical ? node->as<Logical>().op : node->as<Binary>().op)), write(" ");
            return expression(logical ? node->as<Logical>().right : node->as<Binary>().right);
        }
        case Kind::PrivateIn:
            expression(node->as<PrivateIn>().name), write(" in ");
            return expression(node->as<PrivateIn>().right);
        case Kind::Conditional:
            expression(node->as<Conditional>().test), write(" ? ");
            expression(node->as<Conditional>().consequent), write(" : ");
            return expression(node->as<Conditional>().alternate);
        case Kind::Assign:
            expression(node->as<Assign>().target);
            write(" "), write(text_of(node->as<Assign>().op)), write("= ");
            return expression(node->as<Assign>().value);
        case Kind::Sequence: return list(node->as<Sequence>().expressions);
        case Kind::Member: {
            const Expression* object = node->as<Member>().object;
            const bool number = object->kind == Kind::NumberLiteral && !object->parenthesised;
            if (number) text_ += '(';
            expression(object);
            if (number) text_ += ')';
            write(node->optional ? "?." : ".");
            return name(node->as<Member>().name);
        }
        case Kind::Index:
            expression(node->as<Index>().object);
            write(node->optional ? "?.[" : "["), expression(node->as<Index>().key);
            return write("]");
        case Kind::PrivateMember:
            expression(node->as<PrivateMember>().object);
            write(node->optional ? "?." : ".");
            return expression(node->as<PrivateMember>().name);
        case Kind::Call:
            expression(node->as<Call>().callee);
            write(node->optional ? "?.(" : "("), list(node->as<Call>().arguments);
            return write(")");
        case Kind::New:
            write("new "), expression(node->as<New>().callee);
            write("("), list(node->as<New>().arguments);
            return write(")");
        case Kind::Chain: return expression(node->as<Chain>().expression);
        case Kind::ImportCall:
            write("import("), expression(node->as<ImportCall>().specifier);
            if (const Expression* options = node->as<ImportCall>().options) write(", "), expression(options);
            return write(")");
        case Kind::Await: return write("await "), expression(node->as<Await>().argument);
        case Kind::Yield:
            write(node->as<Yield>().delegate ? "yield* " : "yield ");
            return pattern(node->as<Yield>().argument);
        case Kind::ObjectPattern: {
            const auto& object = node->as<ObjectPattern>();
            write("{");
            separated(object.properties, [&](const PatternProperty& property) {
                key(property.computed, property.key), write(": "), expression(property.target);
            });
            if (object.rest) write(object.properties.empty() ? "..." : ", ..."), expression(object.rest);
            return write("}");
        }
        case Kind::ArrayPattern: {
            const auto& array = node->as<ArrayPattern>();
            write("["), separated(array.elements, [&](const Pattern* element) { pattern(element); });
            if (array.rest) write(array.elements.empty() ? "..." : ", ..."), expression(array.rest);
            return write(!array.rest && !array.elements.empty() && !array.elements.back() ? ",]" : "]");
        }
        case Kind::Default:
            expression(node->as<Default>().target), write(" = ");
            return expression(node->as<Default>().initialiser);
        default: std::unreachable();
    }
}

// --- Functions and classes

/// `keyword` is empty for methods, whose name is written already.
void Printer::function(const Function& function, std::string_view keyword) {
    const bool arrow = function.kind == FunctionKind::Arrow;
    if (!keyword.empty()) {
        if (function.async) write("async ");
        if (!arrow) write(keyword);
        if (function.generator) write("*");
        if (function.self) write(" "), name(function.self->name);
    }
    write("(");
    separated(function.parameters, [&](const Pattern* parameter) { pattern(parameter); });
    if (function.rest) write(function.parameters.empty() ? "..." : ", ..."), expression(function.rest);
    write(arrow ? ") => " : ") ");
    if (!function.expression_body) return body(function.body);
    const std::size_t start = text_.size();
    expression(function.body[0]->as<Return>().argument);
    protect(start, false);
}

void Printer::method(const Function& function, std::string_view before, bool computed, const Expression* name) {
    write(before);
    if (function.async) write("async ");
    if (function.generator) write("*");
    key(computed, name);
    this->function(function, "");
}

void Printer::class_definition(const Class& definition) {
    write("class");
    if (definition.self) write(" "), name(definition.self->name);
    if (definition.heritage) write(" extends "), expression(definition.heritage);
    write(" {");
    ++depth_;
    if (definition.constructor && !definition.constructor->is_default)
        line(), write("constructor"), function(*definition.constructor, "");
    for (const ClassElement* element : definition.elements) {
        line();
        if (element->is_static) write("static ");
        switch (element->type) {
            case ClassElement::StaticBlock: block(element->value->as<Block>()); break;
            case ClassElement::Field:
                key(element->computed, element->key);
                if (element->value) write(" = "), expression(element->value);
                write(";");
                break;
            default: {
                const std::string_view word = element->type == ClassElement::Getter   ? "get "
                                              : element->type == ClassElement::Setter ? "set "
                                                                                      : "";
                method(*element->value->as<FunctionExpression>().function, word, element->computed, element->key);
            }
        }
    }
    --depth_;
    line();
    write("}");
}

// --- Statements

void Printer::body(const auto& statements) {
    write("{");
    ++depth_;
    for (const Statement* item : statements) {
        if (item->kind == Kind::Empty) continue;
        line();
        bare_statement(item);
    }
    --depth_;
    if (!statements.empty()) line();
    write("}");
}

/// The body of a loop or branch.
void Printer::nested(const Statement* statement) { write(" "), bare_statement(statement); }

/// At the top level: what TypeScript has left behind does not show.
void Printer::statement(const Statement* statement) {
    if (statement->kind == Kind::Empty) return;
    bare_statement(statement);
    line();
}

void Printer::variables(const Variables& declaration) {
    constexpr std::string_view words[] = {"var ", "let ", "const "};
    write(words[declaration.type]);
    separated(declaration.declarators, [&](const Declarator& declarator) {
        expression(declarator.target);
        if (declarator.initialiser) write(" = "), expression(declarator.initialiser);
    });
}

void Printer::bare_statement(const Statement* statement) {
    const auto head = [&](std::string_view word, const Expression* expression) {
        write(word), write(" ("), this->expression(expression), write(")");
    };
    switch (statement->kind) {
        case Kind::Block: return block(statement->as<Block>());
        case Kind::Empty: return write(";");
        case Kind::ExpressionStatement: {
            const std::size_t start = text_.size();
            expression(statement->as<ExpressionStatement>().expression);
            protect(start, true);
            return write(";");
        }
        case Kind::If: {
            const auto& choice = statement->as<If>();
            head("if", choice.test);
            if (!choice.alternate) return nested(choice.consequent);
            write(" {"), nested(choice.consequent), write(" } else");
            return nested(choice.alternate);
        }
        case Kind::DoWhile:
            write("do"), nested(statement->as<While>().body);
            head(" while", statement->as<While>().test);
            return write(";");
        case Kind::While: head("while", statement->as<While>().test); return nested(statement->as<While>().body);
        case Kind::For: {
            const auto& loop = statement->as<For>();
            write("for (");
            if (loop.initialiser && loop.initialiser->kind == Kind::Variables) {
                variables(loop.initialiser->as<Variables>());
            } else {
                pattern(loop.initialiser);
            }
            write("; "), pattern(loop.test), write("; "), pattern(loop.update), write(")");
            return nested(loop.body);
        }
        case Kind::ForIn:
        case Kind::ForOf: {
            const auto& loop = statement->as<ForEach>();
            write(loop.await ? "for await (" : "for (");
            loop.left->kind == Kind::Variables ? variables(loop.left->as<Variables>()) : expression(loop.left);
            write(loop.kind == Kind::ForIn ? " in " : " of "), expression(loop.right), write(")");
            return nested(loop.body);
        }
        case Kind::Continue:
        case Kind::Break:
            write(statement->kind == Kind::Break ? "break" : "continue");
            if (const NameId label = statement->as<Jump>().label) write(" "), name(label);
            return write(";");
        case Kind::Return: write("return "), pattern(statement->as<Return>().argument); return write(";");
        case Kind::With: head("with", statement->as<With>().object); return nested(statement->as<With>().body);
        case Kind::Switch:
            head("switch", statement->as<Switch>().discriminant);
            write(" {");
            for (const Case& clause : statement->as<Switch>().cases) {
                line();
                clause.test ? (write("case "), expression(clause.test)) : write("default");
                write(":");
                for (const Statement* item : clause.body) nested(item);
            }
            line();
            return write("}");
        case Kind::Labelled:
            name(statement->as<Labelled>().label), write(":");
            return nested(statement->as<Labelled>().body);
        case Kind::Throw: write("throw "), expression(statement->as<Throw>().argument); return write(";");
        case Kind::Try: {
            const auto& attempt = statement->as<Try>();
            write("try "), block(*attempt.block);
            if (attempt.handler) {
                attempt.parameter ? head(" catch", attempt.parameter) : write(" catch");
                write(" "), block(*attempt.handler);
            }
            if (attempt.finaliser) write(" finally "), block(*attempt.finaliser);
            return;
        }
        case Kind::Debugger: return write("debugger;");
        case Kind::Variables: variables(statement->as<Variables>()); return write(";");
        case Kind::FunctionDeclaration: {
            const auto& declaration = statement->as<FunctionDeclaration>();
            const Function& function = *declaration.function;
            write(function.async ? "async function" : "function"), write(function.generator ? "* " : " ");
            if (declaration.binding->name != name_default_export) name(declaration.binding->name);
            return this->function(function, "");
        }
        case Kind::ClassDeclaration: return class_definition(*statement->as<ClassDeclaration>().definition);
        default: return module_item(statement);
    }
}

void Printer::attributes(List<Attribute> attributes) {
    if (attributes.empty()) return write(";");
    write(" with {");
    separated(attributes,
              [&](const Attribute& attribute) { string(attribute.key), write(": "), string(attribute.value); });
    write("};");
}

void Printer::module_item(const Node* item) {
    switch (item->kind) {
        case Kind::Import: {
            const auto& import = item->as<Import>();
            write("import ");
            const bool names = !import.specifiers.empty();
            const bool last_is_namespace = names && !import.specifiers.back().imported;
            if (last_is_namespace) {
                if (import.specifiers.size() > 1) name(import.specifiers[0].local->name), write(", ");
                write("* as "), name(import.specifiers.back().local->name);
            } else if (names) {
                write("{");
                separated(import.specifiers, [&](const ImportSpecifier& specifier) {
                    string(specifier.imported), write(" as "), name(specifier.local->name);
                });
                write("}");
            }
            if (names) write(" from ");
            return string(import.source), attributes(import.attributes);
        }
        case Kind::ExportList: {
            const auto& list = item->as<ExportList>();
            write("export {");
            separated(list.specifiers, [&](const ExportSpecifier& specifier) {
                list.source ? string(specifier.local) : name(specifier.local);
                write(" as "), string(specifier.exported);
            });
            write("}");
            if (list.source) write(" from "), string(list.source);
            return attributes(list.attributes);
        }
        case Kind::ExportDeclaration:
            write("export ");
            return bare_statement(item->as<ExportDeclaration>().declaration);
        case Kind::ExportDefault: {
            const Node* value = item->as<ExportDefault>().value;
            write("export default ");
            if (value->kind == Kind::FunctionDeclaration || value->kind == Kind::ClassDeclaration)
                return bare_statement(value);
            expression(value);
            return write(";");
        }
        case Kind::ExportAll: {
            const auto& all = item->as<ExportAll>();
            write("export *");
            if (all.exported) write(" as "), string(all.exported);
            write(" from "), string(all.source);
            return attributes(all.attributes);
        }
        default: std::unreachable();
    }
}

}

std::string print(const ParsedSource& source) { return Printer(source).program(); }

}
