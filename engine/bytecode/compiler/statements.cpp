/*
 * Compiles statements and declarations, with statement() choosing the method for each kind and
 * nested bodies coming back to it. State that outlives one call travels in members: pending
 * labels, the current scope, and the register for the completion value if one is wanted.
 * Constructs that a jump can leave push a control entry for as long as their body is compiled. The
 * try statements pair such an entry with a protected region, and their error path restores the
 * scope before any handler code runs.
 */
#include <algorithm>

#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

void Compiler::statement(const Statement& node) {
    if (too_deep()) return;
    // Takes the labels and clears them at once, so that only the statement directly behind a label
    // sees them and nothing nested in it does.
    const Node* const labels = std::exchange(labels_, nullptr);
    const Temporaries saved(*this);
    switch (node.kind) {
        case Kind::Block: return block(node.as<Block>());
        case Kind::ExpressionStatement:
            // The value of an expression statement is kept only where a completion register
            // exists; elsewhere just its effects matter.
            if (completion_ == none) return effect(*node.as<ExpressionStatement>().expression);
            return value_to(*node.as<ExpressionStatement>().expression, completion_);
        case Kind::If: return if_statement(node.as<If>());
        case Kind::DoWhile:
        case Kind::While: return while_loop(node.as<While>(), labels);
        case Kind::For: return for_loop(node.as<For>(), labels);
        case Kind::ForIn:
        case Kind::ForOf: return for_each(node.as<ForEach>(), labels);
        case Kind::Continue:
        case Kind::Break: return jump_statement(node.as<Jump>());
        case Kind::Return: return return_statement(node.as<Return>());
        case Kind::With: return with_statement(node.as<With>());
        case Kind::Switch: return switch_statement(node.as<Switch>());
        case Kind::Labelled: return labelled(node.as<Labelled>(), labels);
        case Kind::Throw:
            value(*node.as<Throw>().argument);
            at(node);
            return emit(Op::Throw);
        case Kind::Try: return try_statement(node.as<Try>());
        case Kind::Debugger: return emit(Op::Debugger);
        case Kind::Variables: return variables(node.as<Variables>());
        case Kind::ClassDeclaration: {
            const ClassDeclaration& declaration = node.as<ClassDeclaration>();
            const Register made = allocate(2);
            class_definition(*declaration.definition, declared_name(*declaration.binding), made);
            emit(Op::Load, made);
            return initialise(*declaration.binding);
        }
        case Kind::ExportDeclaration: return statement(*node.as<ExportDeclaration>().declaration);
        case Kind::ExportDefault: return export_default(node.as<ExportDefault>());
        default: return;  // empty statements, and functions: their scope's entry made them
    }
}

/// Scripts and eval code: a statement without a value of its own gives undefined.
void Compiler::reset_completion() {
    if (completion_ != none) emit_wide(Op::LoadConstantTo, completion_, constant(undefined));
}

void Compiler::block(const Block& node) {
    const InScope scope(*this, node.scope);
    // Functions are created before the first statement runs, so a block can call them above their
    // declaration.
    if (node.scope) create_functions(parsed_.scopes[node.scope]);
    statements(node.body);
}

void Compiler::labelled(const Labelled& node, const Node* around) {
    // In a: b: for (...) both labels belong to the loop. The outermost one is handed down, and the
    // others are found through its body.
    const Node* const labels = around ? around : &node;
    const Kind inner = node.body->kind;
    const bool is_loop = inner == Kind::For || inner == Kind::ForIn || inner == Kind::ForOf || inner == Kind::While ||
                         inner == Kind::DoWhile;
    // Read by the statement() call that follows, which passes the labels on to the loop or the
    // inner label.
    labels_ = labels;
    if (inner == Kind::Labelled || is_loop) return statement(*node.body);
    Label end;
    {
        // Not a plain target, so a break without a label passes it by: in a loop, a: { break; }
        // leaves the loop, and only `break a` ends here.
        const Inside control(*this, {.kind = Control::Jumps, .plain = false, .labelled = labels, .break_target = &end});
        labels_ = nullptr;
        statement(*node.body);
    }
    bind(end);
}

void Compiler::if_statement(const If& node) {
    reset_completion();
    Label otherwise, end;
    condition(*node.test, false, otherwise);
    statement(*node.consequent);
    if (!node.alternate) return bind(otherwise);
    // A consequent that can't reach its end, such as one that returns, needs no jump over the else
    // branch.
    if (!is_unreachable()) jump(Op::Jump, end);
    bind(otherwise);
    statement(*node.alternate);
    bind(end);
}

void Compiler::switch_statement(const Switch& node) {
    reset_completion();
    const Register variable = local(*node.discriminant);
    // A local can be compared in its own register unless a test may change it, as in switch (a) {
    // case a = 2: }. The search gets a new budget for every clause.
    const bool kept = variable == none || std::ranges::none_of(node.cases, [&](const Case& clause) {
                          int budget = 24;
                          return clause.test && may_write(*clause.test, variable, budget);
                      });
    const Register discriminant = kept ? operand(*node.discriminant) : allocate();
    // Copies the local, so every test sees the value from before the first one.
    if (!kept) build(*node.discriminant, discriminant);
    Label end;
    {
        const InScope scope(*this, node.scope);
        create_functions(parsed_.scopes[node.scope]);
        const Inside control(*this, {.kind = Control::Jumps, .break_target = &end});
        std::vector<Label> clauses(node.cases.size());
        // The default clause is only remembered here. It is entered after all tests have failed,
        // even when it stands between other cases, and without one the jump goes to the end.
        Label* otherwise = &end;
        for (std::size_t i = 0; i < node.cases.size(); ++i) {
            const Expression* test = node.cases[i].test;
            if (!test) {
                otherwise = &clauses[i];
            } else if (const auto number = small_integer(*test)) {
                compare_jump(Op::JumpIfStrictlyEqualInteger, discriminant, static_cast<std::uint16_t>(*number),
                             clauses[i]);
            } else {
                // Each test gives its temporaries back, so a long switch doesn't need more
                // registers with every case.
                const Temporaries saved(*this);
                compare_jump(Op::JumpIfStrictlyEqual, discriminant, operand(*test), clauses[i]);
            }
        }
        jump(Op::Jump, *otherwise);
        // The bodies follow each other in source order without jumps between them, which is what
        // makes a case fall through to the next.
        for (std::size_t i = 0; i < node.cases.size(); ++i) {
            bind(clauses[i]);
            statements(node.cases[i].body);
        }
        bind(end);
    }
}

void Compiler::with_statement(const With& node) {
    reset_completion();
    value(*node.object);
    at(node);
    emit(Op::EnterWith);
    {
        const Inside environment(*this, {.kind = Control::Environment});
        // The body's names must be resolved inside the object's environment, while the object
        // itself was evaluated outside it.
        const ScopeId outer = std::exchange(scope_, node.scope);
        statement(*node.body);
        scope_ = outer;
    }
    // Balances EnterWith when the body runs to its end.
    if (!is_unreachable()) emit(Op::ExitScope, 1);
}

// --- try

void Compiler::try_statement(const Try& node) {
    reset_completion();
    if (!node.finaliser) return try_catch(node);
    // Both the normal and the failing path arrive at the same finally block; `way` records which
    // one it was, and `value` holds the error on the failing one.
    Finally finaliser{.way = allocate(), .value = allocate()};
    const Register scope = allocate();
    Label failed;
    Region region;
    emit(Op::SaveScope, scope);
    begin_region(region, failed);
    {
        const Inside control(*this, {.kind = Control::Finally, .finaliser = &finaliser, .region = &region});
        // The catch clause is compiled inside the region too, so an error thrown by the handler
        // still runs the finally block.
        node.handler ? try_catch(node) : block(*node.block);
    }
    end_region(region);
    emit_wide(Op::LoadIntegerTo, finaliser.way, Finally::normal);
    jump(Op::Jump, finaliser.entry);
    bind(failed);
    // The error arrives in the result and is saved before anything else can use that register.
    store_result(finaliser.value);
    emit(Op::RestoreScope, scope, parsed_.scopes[scope_].free_register, function_.registers);
    emit_wide(Op::LoadIntegerTo, finaliser.way, Finally::thrown);
    bind(finaliser.entry);

    const Register completion = completion_ == none ? none : allocate();
    // The finally block's own value doesn't count when it ends normally: try { 1 } finally { 2 }
    // gives 1. The value is set aside and put back.
    if (completion != none) emit(Op::Move, completion, completion_);
    reset_completion();
    block(*node.finaliser);
    if (completion != none) emit(Op::Move, completion_, completion);
    // Goes on by the recorded way, so it must come after the whole finally block.
    finish_finally(finaliser);
}

void Compiler::try_catch(const Try& node) {
    const Register scope = allocate();
    Label failed, end;
    Region region;
    emit(Op::SaveScope, scope);
    begin_region(region, failed);
    {
        const Inside control(*this, {.kind = Control::Protected, .region = &region});
        block(*node.block);
    }
    // The region ends before the handler, so an error thrown in the catch clause goes outwards
    // instead of back into the same handler.
    end_region(region);
    jump(Op::Jump, end);
    bind(failed);
    emit(Op::RestoreScope, scope, parsed_.scopes[scope_].free_register, function_.registers);
    // Drops a value that the failed block left behind. It writes straight to the completion
    // register, so the error stays in the result for the parameter.
    reset_completion();
    {
        const InScope parameter(*this, node.scope);
        if (node.parameter) destructure(*node.parameter, true);
        block(*node.handler);
    }
    bind(end);
}

// --- Declarations

void Compiler::variables(const Variables& node) {
    for (const Declarator& declarator : node.declarators) {
        const Pattern& target = *declarator.target;
        const Temporaries saved(*this);
        if (target.kind != Kind::BindingIdentifier) {
            destructure(*declarator.initialiser, target, true);
            continue;
        }
        const BindingIdentifier& name = target.as<BindingIdentifier>();
        // `var x;` has no effect at run time: after var x = 1; var x; the variable is still 1.
        if (!declarator.initialiser && node.type == Variables::Var) continue;
        if (const Register variable = local_to_initialise(target); variable != none) {
            // Tells named_value_to() that the variable is a let or const without a hole. A var may
            // already hold a value, so it never counts as fresh.
            const bool fresh = node.type != Variables::Var && !parsed_.symbols[name.symbol].needs_hole;
            if (declarator.initialiser) {
                named_value_to(*declarator.initialiser, text(name.name), variable, fresh);
            } else {
                // `let x;` in a loop body has to start as undefined on every pass, so the store
                // can't be left out.
                emit_wide(Op::LoadConstantTo, variable, constant(undefined));
            }
            continue;
        }
        Register resolved = none;
        if (name.dynamic && declarator.initialiser) {
            // The name is resolved before the initialiser runs, because the initialiser may change
            // what the name refers to. PutResolved then writes to the binding found first.
            resolved = allocate();
            emit_wide(Op::ResolveName, resolved, text_constant(name.name));
        }
        declarator.initialiser ? named_value(*declarator.initialiser, text(name.name)) : load_undefined();
        if (resolved != none) {
            at(target);
            emit_wide(Op::PutResolved, resolved, text_constant(name.name));
        } else {
            initialise(name);
        }
    }
}

void Compiler::export_default(const ExportDefault& node) {
    // Functions are created on entry to their scope, so nothing is left to do here.
    if (node.value->kind == Kind::FunctionDeclaration) return;
    // A class declaration initialises its own binding in statement().
    if (node.value->kind == Kind::ClassDeclaration) return statement(*node.value);
    // An anonymous function or class exported this way gets the name "default".
    named_value(*node.value, text(name_default));
    initialise(*node.binding);
}

}
