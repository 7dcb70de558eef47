#include "engine/bytecode/code.h"

#include <algorithm>

#include "engine/bytecode/compiler/compiler.h"
#include "engine/bytecode/trace.h"
#include "engine/bytecode/verifier.h"

namespace quor {

ThrowOr<void> compile(Agent& agent, Index<FunctionCode> function) {
    if (agent.trace) trace_compiling(*agent.heap[function].node);
    // Nearly every function gets by with short jumps; the first one that does not is compiled anew.
    for (const bool far_jumps : {false, true}) {
        auto code = std::make_unique<Code>();
        Compiler compiler(agent, function, *code, far_jumps);
        const bool complete = compiler.run();
        if (compiler.too_complex()) return agent.throw_stack_overflow();
        if (compiler.too_large()) return agent.throw_range_error("Too many variables in one function");
        if (!complete) continue;
        QUOR_DEBUG_CHECK(verify(*code).empty());
        agent.heap.edit(function).code = std::move(code);
        break;
    }
    return {};
}

String name_string(Agent& agent, Index<SourceCodeHeapData> source, syntax::NameId name) {
    std::vector<Value>& names = agent.heap.edit(source).names;
    if (names.empty()) names.resize(agent.heap[source].parsed->names.count());
    if (!names[name]) names[name] = intern(agent.heap, agent.heap[source].parsed->names.text(name));
    return String(names[name]);
}

bool Code::is_strict_at(std::uint32_t instruction) const {
    const auto covers = [&](Range part) { return part.start <= instruction && instruction < part.end; };
    return strict || std::ranges::any_of(strict_parts, covers);
}

syntax::Span Code::position_of(std::uint32_t instruction) const {
    const auto after = std::ranges::upper_bound(positions, instruction, {}, &Position::instruction);
    return after == positions.begin() ? syntax::Span{} : std::prev(after)->span;
}

bool constructs(const syntax::Function& node) {
    switch (node.kind) {
        case syntax::FunctionKind::Declaration:
        case syntax::FunctionKind::Expression: return !node.async && !node.generator;
        case syntax::FunctionKind::Constructor:
        case syntax::FunctionKind::DerivedConstructor: return true;
        default: return false;
    }
}

}
