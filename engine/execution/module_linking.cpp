// Loading and linking: every module of the graph gets its environment, with its imports bound to the exporters'
// variables. Nothing here runs script.

#include "engine/bytecode/interpreter.h"
#include "engine/execution/environment.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/module.h"

namespace quor {

using syntax::ParsedSource;
using syntax::Scope;
using syntax::ScopeId;
using syntax::Symbol;
using syntax::SymbolId;

namespace {

ThrowOr<void> load_all(Agent& agent, ModuleIndex first, std::vector<ModuleIndex>& visited) {
    struct Visit {
        ModuleIndex module;
        std::size_t next = 0;  // request
    };
    std::vector<Visit> open;
    const auto enter = [&](ModuleIndex module) {
        if (agent.heap[module].status != SourceTextModuleRecord::New) return;
        visited.push_back(module), open.push_back({module});
        agent.heap.edit(module).status = SourceTextModuleRecord::Unlinked;
    };
    enter(first);
    while (!open.empty()) {
        const auto [module, request] = open.back();
        if (request == agent.heap[module].requests.size()) {
            open.pop_back();
            continue;
        }
        ++open.back().next;
        if (!agent.heap[module].loaded_modules[request]) {
            const ModuleRequest asked = agent.heap[module].requests[request];
            ThrowOr<ModuleIndex> loaded = agent.host.load_imported_module(agent, module, asked);
            if (loaded.threw()) {
                if (!agent.thrown_place.source) {
                    const syntax::Span span = agent.heap[module].request_spans[request];
                    agent.blame({agent.heap[agent.heap[module].program].source, span.start, span.end});
                }
                return Threw{};
            }
            agent.heap.edit(module).loaded_modules[request] = loaded.take();
        }
        enter(agent.heap[module].loaded_modules[request]);
    }
    return {};
}

}

ThrowOr<void> LoadRequestedModules(Agent& agent, ModuleIndex first) {
    std::vector<ModuleIndex> visited;
    const ThrowOr<void> loaded = agent.or_out_of_memory([&] { return load_all(agent, first, visited); });
    if (!loaded.threw()) return {};
    for (const ModuleIndex each : visited) agent.heap.edit(each).status = SourceTextModuleRecord::New;
    return Threw{};  // the next attempt asks again
}

namespace {

class Linker {
public:
    explicit Linker(Agent& agent) : agent_(agent) {}

    /// 16.2.1.6.1.2.1 InnerModuleLinking
    ThrowOr<void> visit(ModuleIndex module) {
        TRY(agent_.check_stack());
        if (record(module).status != SourceTextModuleRecord::Unlinked) return {};
        stack_.push_back(module);
        record(module).status = SourceTextModuleRecord::Linking;
        record(module).dfs_index = record(module).dfs_ancestor = next_index_++;
        make_environment(module);
        for (std::size_t i = 0; i < record(module).requests.size(); ++i) {
            const ModuleIndex required = record(module).loaded_modules[i];
            TRY(visit(required));
            if (record(required).status == SourceTextModuleRecord::Linking)
                record(module).dfs_ancestor = std::min(record(module).dfs_ancestor, record(required).dfs_ancestor);
        }
        TRY(initialise_environment(module));
        if (record(module).dfs_ancestor != record(module).dfs_index) return {};
        for (ModuleIndex linked; linked != module; stack_.pop_back()) {
            linked = stack_.back();
            record(linked).status = SourceTextModuleRecord::Linked;
        }
        return {};
    }
    void give_up() {
        for (const ModuleIndex module : stack_) record(module).status = SourceTextModuleRecord::Unlinked;
    }

private:
    SourceTextModuleRecord& record(ModuleIndex module) { return agent_.heap.edit(module); }
    Index<SourceCodeHeapData> source_index(ModuleIndex module) { return agent_.heap[record(module).program].source; }
    const ParsedSource& source(ModuleIndex module) { return *agent_.heap[source_index(module)].parsed; }

    /// In a cycle an import may refer to a module that is not visited yet. A failed link leaves the environment, too.
    void make_environment(ModuleIndex module) {
        const ScopeId id = source(module).program->scope;
        const Scope& scope = source(module).scopes[id];
        if (record(module).environment || !scope.enters_environment()) return;
        const Slots made = agent_.heap.make_slots(first_variable(scope.named) + scope.environment_slots);
        Value* slots = agent_.heap.slots[made];
        slots[0] = Value(environment_header({}, scope.named ? EnvironmentKind::Named : EnvironmentKind::Plain));
        if (scope.named) slots[1] = scope_info(source_index(module).number(), id);
        record(module).environment = made;
    }

    void set(ModuleIndex module, SymbolId id, Value value) {
        const ParsedSource& names = source(module);
        const Symbol& symbol = names.symbols[id];
        const std::uint32_t slot = first_variable(names.scopes[symbol.scope].named) + symbol.slot;
        agent_.heap.slots[record(module).environment][slot] = value;
    }

    /// 16.2.1.7.3.1 InitializeEnvironment
    ThrowOr<void> initialise_environment(ModuleIndex module) {
        const ParsedSource& names = source(module);
        for (const ExportEntry& entry : record(module).exports) {
            if (entry.local) continue;
            const ResolvedBinding binding = ResolveExport(agent_, module, names.names.text(entry.exported));
            const bool found = binding.kind == ResolvedBinding::Found || binding.kind == ResolvedBinding::Type;
            if (!found) return fail(module, entry.span, "ambiguous imports");
        }
        for (const ImportEntry& entry : record(module).imports) {
            const ModuleIndex from = record(module).loaded_modules[entry.request];
            if (!entry.imported) {
                set(module, entry.local, GetModuleNamespace(agent_, from));
                continue;
            }
            const ResolvedBinding binding = ResolveExport(agent_, from, names.names.text(entry.imported));
            if (binding.kind == ResolvedBinding::Type && !names.symbols[entry.local].referenced) continue;
            if (binding.kind != ResolvedBinding::Found)
                return fail(module, entry.span, "resolution is null or ambiguous");
            set(module, entry.local, Value(reference_to(binding)));
        }
        const Scope& scope = names.scopes[names.program->scope];
        for (const SymbolId id : scope.symbols) {
            const Symbol& symbol = names.symbols[id];
            if (symbol.kind != syntax::SymbolKind::Var || symbol.home != syntax::Home::Module) continue;
            const Value json = record(module).json;
            set(module, id, json ? json : undefined);
        }
        for (const syntax::FunctionDeclaration* declaration : scope.functions) {
            const syntax::NameId name = declaration->binding->name;
            const String shown = name_string(agent_, source_index(module),
                                             name == syntax::name_default_export ? syntax::name_default : name);
            const Index<FunctionCode> code = agent_.heap.make(
                FunctionCode{.source = source_index(module), .node = declaration->function, .name = shown});
            set(module, declaration->binding->symbol, create_closure(agent_, code, record(module).environment));
        }
        return {};
    }

    Word reference_to(const ResolvedBinding& binding) {
        if (binding.slot) {
            make_environment(binding.module);
            return import_reference(record(binding.module).environment, binding.slot);
        }
        // A namespace is no variable of its module: it gets one of its own.
        const Slots box = agent_.heap.make_slots(2);
        const Object name_space = GetModuleNamespace(agent_, binding.module);
        agent_.heap.slots[box][0] = Value(environment_header({}, EnvironmentKind::Plain));
        agent_.heap.slots[box][1] = name_space;
        return import_reference(box, 1);
    }

    Threw fail(ModuleIndex module, syntax::Span span, std::string_view message) {
        (void)agent_.throw_error(ErrorType::SyntaxError, message);
        agent_.blame({source_index(module), span.start, span.end});
        return {};
    }

    Agent& agent_;
    std::vector<ModuleIndex> stack_;
    std::uint32_t next_index_ = 0;
};

}

ThrowOr<void> Link(Agent& agent, ModuleIndex module) {
    Linker linker(agent);
    ThrowOr<void> result = agent.or_out_of_memory([&] { return linker.visit(module); });
    if (result.threw()) linker.give_up();
    return result;
}

}
