#include <algorithm>

#include "engine/syntax/analysis.h"

namespace quor::syntax {

// --- Functions

namespace {

ScopeKind scope_kind(FunctionKind kind) {
    switch (kind) {
        case FunctionKind::Script: return ScopeKind::Script;
        case FunctionKind::Module: return ScopeKind::Module;
        case FunctionKind::Eval: return ScopeKind::Eval;
        case FunctionKind::Arrow: return ScopeKind::Arrow;
        case FunctionKind::Fields:
        case FunctionKind::Statics: return ScopeKind::Fields;
        default: return ScopeKind::Function;
    }
}

bool has_arguments_object(FunctionKind kind) {
    return kind > FunctionKind::Eval && kind != FunctionKind::Arrow && kind < FunctionKind::Fields;
}

}

void Analyser::function(Function& function) {
    if (too_deep(function.span)) return;
    Frame frame{.function = &function};
    frame.home = function.kind == FunctionKind::Arrow ? frame_->home : &frame;
    Frame* const outer = std::exchange(frame_, &frame);
    const ScopeKind kind = scope_kind(function.kind);
    // A sloppy direct eval may add variables to a function; those of scripts and modules are not resolved here.
    const bool dynamic = function.has_direct_eval && !function.strict && function.kind > FunctionKind::Eval;
    const Mark outside = enter(kind, dynamic);
    function.scope = frame.variables = scope_;

    if (function.self) {
        function.self_symbol = declare(function.self->name, SymbolKind::FunctionSelf, function.self->span);
        bindings_[function.self_symbol].dynamic_scopes -= dynamic;  // an eval's variables may hide the own name
    }
    parameters(function);
    // Default values see the parameters, not the variables of the body: what closures and evals in them do later, and
    // what is looked up by name.
    const auto seen_by_closure = [&](SymbolId symbol) {
        return (symbols_[symbol].kind == SymbolKind::Parameter || symbol == function.arguments_symbol) &&
               symbols_[symbol].home == Home::Environment;
    };
    const bool separate_body = function.parameter_expressions &&
                               (dynamic_scopes_ > 0 || options_.eval.direct || scopes_[scope_].direct_eval ||
                                std::any_of(declared_.begin() + outside.declared, declared_.end(), seen_by_closure));
    if (separate_body) {
        scopes_[scope_].kind = ScopeKind::Parameters;
        parameters_ = scope_;
        enter(kind, dynamic);
        function.body_scope = frame.variables = scope_;
    }

    if (function.fields) {
        for (std::uint32_t i = 0; i < function.field_count; ++i) field(*function.fields[i]);
    } else {
        declare_body(function.body);
        statements(function.body);
        if (kind == ScopeKind::Module && !source_.mentioned_types.empty()) drop_type_imports(function.body);
    }

    if (function.this_symbol) {  // an arrow may call super() in this constructor: `this` has one home
        for (Identifier* own : frame.own_this) {
            own->symbol = function.this_symbol;
            own->tdz = Identifier::Check;
        }
    }
    const auto drop_unused = [&](SymbolId& symbol) {
        if (!symbol || symbols_[symbol].referenced || scopes_[function.scope].direct_eval) return;
        symbols_[symbol].scope = 0;
        symbol = 0;
    };
    leave(outside);
    drop_unused(function.self_symbol);
    drop_unused(function.arguments_symbol);
    frame_ = outer;
}

void Analyser::parameters(Function& function) {
    for (std::size_t i = 0; i < function.parameters.size(); ++i) {
        Pattern* parameter = function.parameters[i];
        declare_pattern(parameter, SymbolKind::Parameter);
        if (parameter->kind == Kind::Default) parameter = parameter->as<Default>().target;
        if (parameter->kind != Kind::BindingIdentifier) continue;
        symbols_[parameter->as<BindingIdentifier>().symbol].slot = static_cast<std::uint32_t>(i + 1);
    }
    if (function.rest) declare_pattern(function.rest, SymbolKind::Parameter);
    const bool wants_arguments = function.uses_arguments || function.has_direct_eval;
    if (wants_arguments && has_arguments_object(function.kind)) {
        const SymbolId existing = innermost_[name_arguments];
        const bool parameter = symbols_[existing].scope == scope_ && symbols_[existing].kind == SymbolKind::Parameter;
        if (!parameter) function.arguments_symbol = declare(name_arguments, SymbolKind::Var, function.span);
    }
    for (Pattern* parameter : function.parameters) pattern(parameter);
    if (function.rest) pattern(function.rest);
}

// --- Classes

/// The heritage sees the class's name, uninitialised, but not its private names. Methods run when the name has its
/// value, so they are walked last.
void Analyser::class_definition(Class& definition) {
    const bool computed_fields = std::ranges::any_of(definition.elements, [](const ClassElement* element) {
        return element->computed && element->type == ClassElement::Field;
    });
    const bool scoped = definition.self || !definition.private_names.empty() || computed_fields;
    const Mark outside = scoped ? enter(ScopeKind::Class) : Mark{};
    if (scoped) definition.scope = scope_;
    if (definition.self) declare_pattern(definition.self, SymbolKind::ClassSelf);
    if (definition.heritage) expression(definition.heritage);

    for (const PrivateName& name : definition.private_names) {
        symbols_[declare(name.name, SymbolKind::PrivateName, definition.span)].home = Home::Environment;
    }
    for (ClassElement* element : definition.elements) {
        if (element->type == ClassElement::StaticBlock) continue;
        if (element->computed) expression(element->key);
        if (element->key->kind == Kind::Identifier && !element->computed && element->type != ClassElement::Field) {
            refer_private(element->key->as<Identifier>());
        }
        if (element->computed && element->type == ClassElement::Field) {
            element->key_symbol =
                add_symbol(name_empty, SymbolKind::Hidden, scope_, frame_->function->id, element->span);
            symbols_[element->key_symbol].home = Home::Environment;  // read by the function that makes the fields
        }
    }

    if (definition.self) initialise(definition.self->symbol);
    if (!definition.constructor->is_default) function(*definition.constructor);
    for (ClassElement* element : definition.elements) {
        const bool method = element->type != ClassElement::Field && element->type != ClassElement::StaticBlock;
        if (method) function(*element->value->as<FunctionExpression>().function);
    }
    if (definition.fields) function(*definition.fields);
    if (definition.statics) function(*definition.statics);

    if (!scoped) return;
    const bool unused = definition.self && !symbols_[definition.self->symbol].referenced;
    leave(outside);
    if (unused && !scopes_[definition.scope].direct_eval) {
        symbols_[definition.self->symbol].scope = 0;
        definition.self->symbol = 0;
    }
}

/// A field or static block, inside the function that runs it.
void Analyser::field(ClassElement& element) {
    if (element.type == ClassElement::StaticBlock) {
        const ScopeId outer = frame_->variables;
        block(element.value->as<Block>(), ScopeKind::StaticBlock);
        frame_->variables = outer;
        return;
    }
    if (!element.computed && element.key->kind == Kind::Identifier) refer_private(element.key->as<Identifier>());
    if (element.value) expression(element.value);
}

// --- Module items

namespace {

template <class T>
void keep(List<T>& items, auto&& wanted) {
    items = items.first(static_cast<std::size_t>(std::ranges::stable_partition(items, wanted).begin() - items.begin()));
}

}

/// Whether a name is that of a TypeScript type and of nothing else.
bool Analyser::is_type(NameId name) const {
    return !innermost_[name] && std::ranges::binary_search(source_.declared_types, name);
}

void Analyser::add_type(NameId name) {
    source_.declared_types.insert(std::ranges::lower_bound(source_.declared_types, name), name);
}

/// TypeScript: an import that is only mentioned in types may not exist at run time.
void Analyser::drop_type_imports(List<Statement*> body) {
    const auto is_used = [&](const ImportSpecifier& specifier) {
        Symbol& symbol = symbols_[specifier.local->symbol];
        const bool used = symbol.referenced || symbol.exported || scopes_[scope_].direct_eval ||
                          !std::ranges::binary_search(source_.mentioned_types, symbol.name);
        if (!used) symbol.scope = 0;
        return used;
    };
    for (Statement* item : body) {
        if (item->kind != Kind::Import || item->as<Import>().specifiers.empty()) continue;
        keep(item->as<Import>().specifiers, is_used);
        if (item->as<Import>().specifiers.empty()) item->kind = Kind::Empty;
    }
}

void Analyser::export_name(NameId exported, Span span) {
    if (exported_.size() <= exported) exported_.resize(source_.names.count());
    if (exported_[exported]) { report("`" + std::string(source_.names.text(exported)) + "` is exported twice", span); }
    exported_[exported] = true;
}

void Analyser::declare_export(const BindingIdentifier& name) {
    symbols_[name.symbol].exported = true;
    export_name(name.name, name.span);
}

/// `export { a, b as c }`, with or without `from`
void Analyser::export_list(ExportList& list) {
    if (!list.source) {
        keep(list.specifiers, [&](const ExportSpecifier& specifier) {
            const bool type = is_type(specifier.local);
            if (type && specifier.exported != specifier.local) add_type(specifier.exported);
            return !type;
        });
    }
    for (const ExportSpecifier& specifier : list.specifiers) {
        export_name(specifier.exported, specifier.span);
        if (list.source) continue;
        const SymbolId symbol = innermost_[specifier.local];
        symbols_[symbol].exported = true;
        if (!symbol) {
            report("`" + std::string(source_.names.text(specifier.local)) + "` is exported but not declared",
                   specifier.span);
        }
    }
}

void Analyser::export_default(ExportDefault& exported) {
    if (exported.value->kind == Kind::Identifier && is_type(exported.value->as<Identifier>().name)) {
        symbols_[exported.binding->symbol].scope = 0;
        exported.kind = Kind::Empty;
        return add_type(name_default);
    }
    export_name(name_default, exported.span);
    if (exported.value->kind == Kind::FunctionDeclaration) {
        symbols_[exported.value->as<FunctionDeclaration>().binding->symbol].exported = true;
    } else if (exported.value->kind == Kind::ClassDeclaration) {
        statement(exported.value);
        symbols_[exported.value->as<ClassDeclaration>().binding->symbol].exported = true;
    } else {
        expression(exported.value);
        bind(*exported.binding, Binds::Lexical);
        symbols_[exported.binding->symbol].exported = true;
    }
}

void Analyser::module_item(Node* item) {
    switch (item->kind) {
        case Kind::ExportList: return export_list(item->as<ExportList>());
        case Kind::ExportAll:
            if (const NameId exported = item->as<ExportAll>().exported) export_name(exported, item->span);
            return;
        case Kind::ExportDeclaration: {
            Node* declaration = item->as<ExportDeclaration>().declaration;
            statement(declaration);
            if (declaration->kind == Kind::FunctionDeclaration) {
                declare_export(*declaration->as<FunctionDeclaration>().binding);
            } else if (declaration->kind == Kind::ClassDeclaration) {
                declare_export(*declaration->as<ClassDeclaration>().binding);
            } else {
                for (const Declarator& declarator : declaration->as<Variables>().declarators) {
                    for_each_bound_name(declarator.target,
                                        [&](const BindingIdentifier& name) { declare_export(name); });
                }
            }
            return;
        }
        case Kind::ExportDefault: return export_default(item->as<ExportDefault>());
        default: return;
    }
}

}
