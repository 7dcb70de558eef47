#include <algorithm>

#include "engine/syntax/analysis.h"

namespace quor::syntax {

// --- Statements

void Analyser::statements(List<Statement*> body) {
    for (Statement* item : body) statement(item);
}

void Analyser::statement(Statement* statement) {
    if (too_deep(statement->span)) return;
    for (;;) {
        switch (statement->kind) {
            case Kind::Block: return block(statement->as<Block>());
            case Kind::ExpressionStatement: return expression(statement->as<ExpressionStatement>().expression);
            case Kind::If: {
                const If& choice = statement->as<If>();
                expression(choice.test);
                if (choice.alternate) this->statement(choice.consequent);
                statement = choice.alternate ? choice.alternate : choice.consequent;
                continue;
            }
            case Kind::While:
            case Kind::DoWhile:
                expression(statement->as<While>().test);
                statement = statement->as<While>().body;
                continue;
            case Kind::For: return for_loop(statement->as<For>());
            case Kind::ForIn:
            case Kind::ForOf: return for_each(statement->as<ForEach>());
            case Kind::Return:
                if (Expression* argument = statement->as<Return>().argument) expression(argument);
                return;
            case Kind::Throw: return expression(statement->as<Throw>().argument);
            case Kind::With: {
                With& with = statement->as<With>();
                expression(with.object);
                const Mark outside = enter(ScopeKind::With, true);
                with.scope = scope_;
                this->statement(with.body);
                return leave(outside);
            }
            case Kind::Switch: return switch_statement(statement->as<Switch>());
            case Kind::Labelled: statement = statement->as<Labelled>().body; continue;
            case Kind::Try: return try_statement(statement->as<Try>());
            case Kind::Variables: {
                const bool var = statement->as<Variables>().type == Variables::Var;
                return variables(statement->as<Variables>(), var ? Binds::Var : Binds::Lexical);
            }
            case Kind::ClassDeclaration:
                class_definition(*statement->as<ClassDeclaration>().definition);
                return bind(*statement->as<ClassDeclaration>().binding, Binds::Lexical);
            case Kind::ExportList:
            case Kind::ExportAll:
            case Kind::ExportDeclaration:
            case Kind::ExportDefault: return module_item(statement);
            default: return;  // functions were walked when their scope was entered
        }
    }
}

void Analyser::block(Block& block, ScopeKind kind) {
    const bool scoped = kind == ScopeKind::StaticBlock || std::ranges::any_of(block.body, declares_lexically);
    if (!scoped) {
        parameters_ = 0;
        return statements(block.body);
    }
    const Mark outside = enter(kind);
    block.scope = scope_;
    if (kind == ScopeKind::StaticBlock) {
        frame_->variables = scope_;
        declare_body(block.body);
    } else {
        declare_block(block.body);
    }
    statements(block.body);
    leave(outside);
}

void Analyser::for_loop(For& loop) {
    Node* const initialiser = loop.initialiser;
    const bool lexical = initialiser && declares_lexically(initialiser);
    const Mark outside = lexical ? enter(ScopeKind::Loop) : Mark{};
    if (lexical) {
        loop.scope = scope_;
        declare_lexical(initialiser);
    }
    if (initialiser) initialiser->kind == Kind::Variables ? statement(initialiser) : expression(initialiser);
    if (loop.test) expression(loop.test);
    if (loop.update) expression(loop.update);
    statement(loop.body);
    if (lexical) leave(outside);
}

/// The right side sees the loop's names, uninitialised.
void Analyser::for_each(ForEach& loop) {
    const bool lexical = declares_lexically(loop.left);
    const Mark outside = lexical ? enter(ScopeKind::Loop) : Mark{};
    if (lexical) {
        loop.scope = scope_;
        declare_lexical(loop.left);
    }
    if (loop.left->kind == Kind::Variables) {
        Variables& declaration = loop.left->as<Variables>();
        if (Expression* initialiser = declaration.declarators[0].initialiser) expression(initialiser);
        expression(loop.right);
        pattern(declaration.declarators[0].target, lexical ? Binds::Lexical : Binds::Var);
    } else {
        expression(loop.right);
        pattern(loop.left);
    }
    statement(loop.body);
    if (lexical) leave(outside);
}

void Analyser::switch_statement(Switch& choice) {
    expression(choice.discriminant);
    const bool scoped = std::ranges::any_of(
        choice.cases, [](const Case& clause) { return std::ranges::any_of(clause.body, declares_lexically); });
    const Mark outside = enter(ScopeKind::Switch);
    choice.scope = scope_;
    const std::size_t first = functions_.size();
    if (scoped) {
        for (const Case& clause : choice.cases) {
            for (Statement* item : clause.body) declare_lexical(item);
        }
        walk_functions(first);
    }
    for (const Case& clause : choice.cases) {
        if (clause.test) expression(clause.test);
    }
    for (const Case& clause : choice.cases) {
        statements(clause.body);
        // The next clause may be entered without this one.
        for (std::size_t i = outside.declared; scoped && i < declared_.size(); ++i) {
            State& state = bindings_[declared_[i]].state;
            if (symbols_[declared_[i]].kind != SymbolKind::Function && state == State::Initialised)
                state = State::Unsure;
        }
    }
    leave(outside);
}

void Analyser::try_statement(Try& attempt) {
    block(*attempt.block);
    if (attempt.parameter) {
        const Mark outside = enter(ScopeKind::Catch);
        attempt.scope = scope_;
        declare_pattern(attempt.parameter, SymbolKind::CatchParameter,
                        attempt.parameter->kind == Kind::BindingIdentifier);
        pattern(attempt.parameter);
        parameters_ = scope_;
        block(*attempt.handler);
        leave(outside);
    } else if (attempt.handler) {
        block(*attempt.handler);
    }
    if (attempt.finaliser) block(*attempt.finaliser);
}

void Analyser::variables(Variables& declaration, Binds binds) {
    for (const Declarator& declarator : declaration.declarators) {
        if (declarator.initialiser) expression(declarator.initialiser);
        pattern(declarator.target, binds);
    }
}

// --- Patterns

/// The targets of a declaration or an assignment, in the order in which they get their values.
void Analyser::pattern(Pattern* pattern, Binds binds) {
    if (too_deep(pattern->span)) return;
    switch (pattern->kind) {
        case Kind::BindingIdentifier: return bind(pattern->as<BindingIdentifier>(), binds);
        case Kind::Identifier: return refer(pattern->as<Identifier>(), true);
        case Kind::Default:
            expression(pattern->as<Default>().initialiser);
            return this->pattern(pattern->as<Default>().target, binds);
        case Kind::ObjectPattern:
            for (const PatternProperty& property : pattern->as<ObjectPattern>().properties) {
                if (property.computed) expression(property.key);
                this->pattern(property.target, binds);
            }
            if (Pattern* rest = pattern->as<ObjectPattern>().rest) this->pattern(rest, binds);
            return;
        case Kind::ArrayPattern:
            for (Pattern* element : pattern->as<ArrayPattern>().elements) {
                if (element) this->pattern(element, binds);
            }
            if (Pattern* rest = pattern->as<ArrayPattern>().rest) this->pattern(rest, binds);
            return;
        default: return expression(pattern);
    }
}

// --- Expressions

/// Nothing inside an expression initialises a name, so the order does not matter here: the longest arm comes last, in
/// the loop, and `a + b + c ...` or `a.b().c() ...` costs no native stack.
void Analyser::expression(Expression* node) {
    if (too_deep(node->span)) return;
    for (;;) {
        switch (node->kind) {
            case Kind::Identifier: return refer(node->as<Identifier>());
            case Kind::This: return refer_hidden(node->as<This>(), &Function::this_symbol, name_this);
            case Kind::NewTarget:
                return refer_hidden(node->as<NewTarget>(), &Function::new_target_symbol, name_new_target);
            case Kind::Super:
                // A property of `super` needs `this` too.
                if (frame_->home != frame_) hidden(&Function::this_symbol, name_this);
                return refer_hidden(node->as<Super>(), &Function::callee_symbol, name_active_function);
            case Kind::Template: return expressions(node->as<Template>().expressions);
            case Kind::TaggedTemplate:
                expressions(node->as<TaggedTemplate>().quasi->expressions);
                node = node->as<TaggedTemplate>().tag;
                continue;
            case Kind::Spread: node = node->as<Spread>().argument; continue;
            case Kind::Array: return expressions(node->as<Array>().elements);
            case Kind::Object:
                for (const Property& property : node->as<Object>().properties) {
                    if (property.computed) expression(property.key);
                    expression(property.value);
                }
                return;
            case Kind::FunctionExpression: return function(*node->as<FunctionExpression>().function);
            case Kind::ClassExpression: return class_definition(*node->as<ClassExpression>().definition);
            case Kind::Unary: node = node->as<Unary>().operand; continue;
            case Kind::Update:
                node = node->as<Update>().target;
                if (node->kind == Kind::Identifier) return refer(node->as<Identifier>(), true);
                continue;
            case Kind::Binary:
                expression(node->as<Binary>().right);
                node = node->as<Binary>().left;
                continue;
            case Kind::Logical:
                expression(node->as<Logical>().right);
                node = node->as<Logical>().left;
                continue;
            case Kind::PrivateIn:
                refer_private(*node->as<PrivateIn>().name);
                node = node->as<PrivateIn>().right;
                continue;
            case Kind::Conditional:
                expression(node->as<Conditional>().test);
                expression(node->as<Conditional>().consequent);
                node = node->as<Conditional>().alternate;
                continue;
            case Kind::Assign:
                pattern(node->as<Assign>().target);
                node = node->as<Assign>().value;
                continue;
            case Kind::Sequence: return expressions(node->as<Sequence>().expressions);
            case Kind::Member: node = node->as<Member>().object; continue;
            case Kind::Index:
                expression(node->as<Index>().key);
                node = node->as<Index>().object;
                continue;
            case Kind::PrivateMember:
                refer_private(*node->as<PrivateMember>().name);
                node = node->as<PrivateMember>().object;
                continue;
            case Kind::Call:
                if (node->direct_eval) see_direct_eval();
                expressions(node->as<Call>().arguments);
                node = node->as<Call>().callee;
                if (node->kind == Kind::Super && frame_->home != frame_)
                    hidden(&Function::new_target_symbol, name_new_target);
                continue;
            case Kind::New:
                expressions(node->as<New>().arguments);
                node = node->as<New>().callee;
                continue;
            case Kind::Chain: node = node->as<Chain>().expression; continue;
            case Kind::ImportCall:
                if (node->as<ImportCall>().options) expression(node->as<ImportCall>().options);
                node = node->as<ImportCall>().specifier;
                continue;
            case Kind::Await: node = node->as<Await>().argument; continue;
            case Kind::Yield:
                node = node->as<Yield>().argument;
                if (!node) return;
                continue;
            default: return;  // literals, holes, import.meta
        }
    }
}

}
