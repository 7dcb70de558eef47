#include "engine/bytecode/compiler/compiler.h"

namespace quor {

using namespace syntax;

// Loops test at their end, with a conditional jump back to the body.

/// The limit in `i < 100000` waits in a register, unless an instruction can hold it.
Compiler::KeptLiteral Compiler::keep_limit(const Expression& test) {
    if (test.kind != Kind::Binary || test.as<Binary>().right->kind != Kind::NumberLiteral) return {};
    const Expression& limit = *test.as<Binary>().right;
    if (small_integer(limit)) return {};
    const Register place = allocate();
    value_to(limit, place);
    return {&limit, place};
}

void Compiler::loop_test(const Expression& test, KeptLiteral limit, Label& body) {
    kept_literal_ = limit;
    condition(test, true, body);
    kept_literal_ = {};
}

void Compiler::while_loop(const While& node, const Node* labels) {
    reset_completion();
    Label body, test, end;
    const std::optional<bool> constant_test = constant_condition(*node.test);
    if (node.kind == Kind::While && constant_test == false) return;
    const KeptLiteral limit = keep_limit(*node.test);
    if (node.kind == Kind::While && !constant_test) jump(Op::Jump, test);
    bind(body);
    {
        const Inside control(
            *this, {.kind = Control::Jumps, .labelled = labels, .break_target = &end, .continue_target = &test});
        statement(*node.body);
    }
    bind(test);
    if (!constant_test) {
        loop_test(*node.test, limit, body);
    } else if (*constant_test) {
        jump(Op::Loop, body);
    }
    bind(end);
}

void Compiler::for_loop(const For& node, const Node* labels) {
    const InScope scope(*this, node.scope);
    if (node.initialiser) {
        const Temporaries saved(*this);
        node.initialiser->kind == Kind::Variables ? variables(node.initialiser->as<Variables>())
                                                  : effect(*node.initialiser);
    }
    reset_completion();
    // Closures of each turn see variables of their own.
    const bool copies = node.scope && parsed_.scopes[node.scope].enters_environment() &&
                        node.initialiser->as<Variables>().type == Variables::Let;
    if (copies) emit(Op::CopyScope);
    Label body, next, test, end;
    const std::optional<bool> constant_test = node.test ? constant_condition(*node.test) : true;
    const KeptLiteral limit = node.test ? keep_limit(*node.test) : KeptLiteral{};
    if (!constant_test) {
        jump(Op::Jump, test);
    } else if (!*constant_test) {
        jump(Op::Jump, end);
    }
    bind(body);
    {
        const Inside control(
            *this, {.kind = Control::Jumps, .labelled = labels, .break_target = &end, .continue_target = &next});
        statement(*node.body);
    }
    bind(next);
    if (copies) emit(Op::CopyScope);
    if (node.update) effect(*node.update);
    bind(test);
    if (!constant_test) {
        loop_test(*node.test, limit, body);
    } else {
        jump(Op::Loop, body);
    }
    bind(end);
}

/// for-in and for-of. The right side sees the loop's names uninitialised; each turn has its own copy of them.
void Compiler::for_each(const ForEach& node, const Node* labels) {
    const Variables* declaration = node.left->kind == Kind::Variables ? &node.left->as<Variables>() : nullptr;
    if (declaration && declaration->declarators[0].initialiser) variables(*declaration);  // for (var x = 1 in object)
    const Pattern& target = declaration ? *declaration->declarators[0].target : *node.left;
    const InScope names(*this, node.scope);
    const bool copies = node.scope && parsed_.scopes[node.scope].enters_environment();
    value(*node.right);
    reset_completion();
    const Register iterator = allocate(3), scope = allocate();
    at(*node.right);
    emit(node.kind == Kind::ForIn ? Op::EnumerateProperties
         : node.await             ? Op::GetAsyncIterator
                                  : Op::GetIterator,
         iterator);
    emit(Op::SaveScope, scope);

    const Register variable = declaration ? local_to_initialise(target) : assignable_local(target);
    const Register next_value = variable == none ? allocate() : variable;
    Label body, next, failed, end;
    {
        const Inside ends(*this, {.kind = Control::Jumps, .labelled = labels, .break_target = &end});
        jump(Op::Jump, next);
        bind(body);
        const bool closes = node.kind == Kind::ForOf;
        Region region;
        if (closes) begin_region(region, failed);
        {
            const Control::Kind kind = !closes      ? Control::Protected
                                       : node.await ? Control::AsyncIterator
                                                    : Control::Iterator;
            const Inside inside(*this, {.kind = kind, .iterator = iterator, .region = closes ? &region : nullptr});
            const Inside turns(*this, {.kind = Control::Jumps, .labelled = labels, .continue_target = &next});
            if (copies) emit(Op::CopyScope);
            if (variable == none) {
                emit(Op::Load, next_value);
                destructure(target, declaration != nullptr);
            }
            statement(*node.body);
        }
        if (closes) end_region(region);
        bind(next);
        at(*node.right);
        if (node.await) {
            Label done;
            emit(Op::AsyncIteratorNext, iterator);
            await_result();
            jump(Op::IteratorResult, done, iterator);
            store_result(next_value);
            jump(Op::Loop, body);
            bind(done);
        } else {
            next_value_jump(iterator, next_value, body);
        }
        if (closes) {
            jump(Op::Jump, end);
            bind(failed);
            close_and_throw(iterator, scope, node.await);
        }
    }
    bind(end);
}

}
