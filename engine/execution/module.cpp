// Module records: what a source imports and exports, where exported names lead, and namespaces.

#include "engine/execution/module.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "engine/execution/environment.h"
#include "engine/execution/script.h"
#include "engine/syntax/analysis.h"
#include "engine/values/string.h"
#include "support/utf.h"

namespace quor {

namespace syntax {

namespace {

/// Reads the import and export declarations of a module's tree.
class EntryReader {
public:
    EntryReader(const ParsedSource& source, SourceTextModuleRecord& module)
        : source_(source), module_(module), symbols_(source.names.count()) {
        for (const SymbolId id : source.scopes[source.program->scope].symbols) symbols_[source.symbols[id].name] = id;
    }

    void read() {
        // Requests in source order; imports before exports, which may name them.
        for (const Statement* item : source_.program->body) {
            span_ = item->span;
            if (item->kind == Kind::Import) imports(item->as<Import>());
            if (item->kind == Kind::ExportList && item->as<ExportList>().source)
                (void)request(item->as<ExportList>().source, item->as<ExportList>().attributes);
            if (item->kind == Kind::ExportAll)
                (void)request(item->as<ExportAll>().source, item->as<ExportAll>().attributes);
        }
        for (const Statement* item : source_.program->body) exports(*item);
    }

private:
    std::uint32_t request(NameId specifier, List<Attribute> attributes) {
        ModuleRequest request{.specifier = text(specifier), .attributes = {}};
        for (const Attribute& attribute : attributes) {
            request.attributes.emplace_back(text(attribute.key), text(attribute.value));
        }
        std::ranges::stable_sort(request.attributes, {}, &std::pair<std::string, std::string>::first);
        const auto found = std::ranges::find(module_.requests, request);
        const auto index = static_cast<std::uint32_t>(found - module_.requests.begin());
        if (found == module_.requests.end()) {
            module_.requests.push_back(std::move(request));
            module_.request_spans.push_back(span_);
        }
        return index;
    }
    std::string text(NameId name) const { return quillmere::utf::to_valid_utf8(source_.names.text(name)); }

    void imports(const Import& item) {
        const std::uint32_t from = request(item.source, item.attributes);
        for (const ImportSpecifier& specifier : item.specifiers) {
            module_.imports.push_back({specifier.local->symbol, specifier.imported, from, specifier.local->span});
        }
    }

    void add_local(NameId exported, SymbolId symbol, Span span) {
        const auto import = std::ranges::find(module_.imports, symbol, &ImportEntry::local);
        if (import != module_.imports.end()) {
            module_.exports.push_back({exported, 0, import->imported, import->request, span});
        } else {
            module_.exports.push_back({exported, symbol, no_name, 0, span});
        }
    }

    void exports(const Statement& item) {
        const auto declared = [&](const BindingIdentifier& name) {
            module_.exports.push_back({name.name, name.symbol, no_name, 0, name.span});
        };
        switch (item.kind) {
            case Kind::ExportList: {
                const ExportList& list = item.as<ExportList>();
                const std::uint32_t from = list.source ? request(list.source, list.attributes) : 0;
                for (const ExportSpecifier& specifier : list.specifiers) {
                    if (list.source) {
                        module_.exports.push_back({specifier.exported, 0, specifier.local, from, specifier.span});
                    } else {
                        add_local(specifier.exported, symbols_[specifier.local], specifier.span);
                    }
                }
                return;
            }
            case Kind::ExportAll: {
                const ExportAll& all = item.as<ExportAll>();
                const std::uint32_t from = request(all.source, all.attributes);
                if (all.exported) {
                    module_.exports.push_back({all.exported, 0, no_name, from, item.span});
                } else {
                    module_.star_exports.push_back(from);
                }
                return;
            }
            case Kind::ExportDeclaration: {
                const Node& declaration = *item.as<ExportDeclaration>().declaration;
                if (declaration.kind == Kind::FunctionDeclaration) {
                    declared(*declaration.as<FunctionDeclaration>().binding);
                } else if (declaration.kind == Kind::ClassDeclaration) {
                    declared(*declaration.as<ClassDeclaration>().binding);
                } else {
                    for (const Declarator& declarator : declaration.as<Variables>().declarators) {
                        for_each_bound_name(declarator.target, declared);
                    }
                }
                return;
            }
            case Kind::ExportDefault: {
                const ExportDefault& exported = item.as<ExportDefault>();
                add_local(name_default, exported.binding->symbol, item.span);
                return;
            }
            default: return;
        }
    }

    const ParsedSource& source_;
    SourceTextModuleRecord& module_;
    Span span_;                      // of the declaration that is being read
    std::vector<SymbolId> symbols_;  // of the module's scope, by name
};

}

}

using syntax::ParsedSource;

namespace {

const ParsedSource& source_of(const Agent& agent, ModuleIndex module) {
    return *agent.heap[agent.heap[agent.heap[module].program].source].parsed;
}

/// Tells the names of exports by their positions.
auto export_name(const ParsedSource& source, const SourceTextModuleRecord& module) {
    return [&](std::uint32_t position) { return source.names.text(module.exports[position].exported); };
}

}

ModuleIndex create_module(Agent& agent, std::shared_ptr<const ParsedSource> parsed, std::string name,
                          Index<RealmRecord> realm) {
    SourceTextModuleRecord module;
    module.realm = realm;
    module.has_tla = parsed->program->has_await;
    syntax::EntryReader(*parsed, module).read();
    module.exports_by_name.resize(module.exports.size());
    std::iota(module.exports_by_name.begin(), module.exports_by_name.end(), 0);
    std::ranges::sort(module.exports_by_name, {}, export_name(*parsed, module));
    module.loaded_modules.resize(module.requests.size());
    const ModuleIndex index = agent.heap.make(std::move(module));
    agent.heap.edit(index).program = add_source(agent, std::move(parsed), std::move(name), realm, index.word());
    return index;
}

ModuleIndex create_json_module(Agent& agent, Value value, std::string name, Index<RealmRecord> realm) {
    static const std::shared_ptr<const ParsedSource> source =
        syntax::parse("var value; export { value as default };", {.goal = syntax::Goal::Module});
    const ModuleIndex module = create_module(agent, source, std::move(name), realm);
    agent.heap.edit(module).json = value;
    return module;
}

const std::string& module_name(const Agent& agent, ModuleIndex module) {
    return agent.heap[agent.heap[agent.heap[module].program].source].name;
}

// --- Exports

namespace {

struct Visited {
    ModuleIndex module;
    std::string_view name;
    friend bool operator==(const Visited&, const Visited&) = default;
};

ResolvedBinding resolve(const Agent& agent, ModuleIndex module, std::string_view name, std::vector<Visited>& visited) {
    for (;;) {
        if (std::ranges::count(visited, Visited{module, name})) return {};  // it leads back to itself
        visited.push_back({module, name});
        const SourceTextModuleRecord& record = agent.heap[module];
        const ParsedSource& source = source_of(agent, module);
        const auto name_of = export_name(source, record);
        const auto position = std::ranges::lower_bound(record.exports_by_name, name, {}, name_of);
        if (position == record.exports_by_name.end() || name_of(*position) != name) break;
        const ExportEntry* found = &record.exports[*position];
        if (found->local) {
            const syntax::Symbol& symbol = source.symbols[found->local];
            return {ResolvedBinding::Found, module, first_variable(source.scopes[symbol.scope].named) + symbol.slot};
        }
        module = record.loaded_modules[found->request];
        if (!found->imported) return {ResolvedBinding::Found, module, 0};
        name = source.names.text(found->imported);
    }
    ResolvedBinding answer;
    if (source_of(agent, module).declares_type(name)) answer.kind = ResolvedBinding::Type;
    if (name == "default") return answer;
    const SourceTextModuleRecord& record = agent.heap[module];
    for (const std::uint32_t request : record.star_exports) {
        const ResolvedBinding binding = resolve(agent, record.loaded_modules[request], name, visited);
        if (binding.kind == ResolvedBinding::Ambiguous) return binding;
        if (answer.kind != ResolvedBinding::Found) {
            if (binding.kind != ResolvedBinding::Missing) answer = binding;
        } else if (binding.kind == ResolvedBinding::Found && answer != binding) {
            return {ResolvedBinding::Ambiguous, {}, 0};
        }
    }
    return answer;
}

/// 16.2.1.7.2.1 GetExportedNames
void add_exported_names(const Agent& agent, ModuleIndex module, std::vector<ModuleIndex>& visited,
                        std::vector<std::string_view>& names) {
    if (std::ranges::count(visited, module)) return;
    const bool starred = !visited.empty();
    visited.push_back(module);
    const ParsedSource& source = source_of(agent, module);
    for (const ExportEntry& entry : agent.heap[module].exports) {
        if (!starred || entry.exported != syntax::name_default) names.push_back(source.names.text(entry.exported));
    }
    for (const std::uint32_t request : agent.heap[module].star_exports) {
        add_exported_names(agent, agent.heap[module].loaded_modules[request], visited, names);
    }
}

}

ResolvedBinding ResolveExport(const Agent& agent, ModuleIndex module, std::string_view name) {
    std::vector<Visited> visited;
    return resolve(agent, module, name, visited);
}

Object GetModuleNamespace(Agent& agent, ModuleIndex module) {
    if (agent.heap[module].name_space) return agent.heap[module].name_space;
    std::vector<ModuleIndex> visited;
    std::vector<std::string_view> names;
    add_exported_names(agent, module, visited, names);
    std::map<std::u16string, std::string_view> sorted;  // by UTF-16 units
    for (const std::string_view name : names) sorted.emplace(quillmere::utf::to_utf16(name), name);

    const Index<NamespaceHeapData> made = agent.heap.make(NamespaceHeapData{.module = module, .exports = {}});
    agent.heap.edit(module).name_space = Object(made.word());
    std::vector<NamespaceHeapData::Export> exports;
    try {
        for (const auto& [units, name] : sorted) {
            const ResolvedBinding binding = ResolveExport(agent, module, name);
            if (binding.kind != ResolvedBinding::Found) continue;
            if (!binding.slot) GetModuleNamespace(agent, binding.module);
            exports.push_back({to_key(agent.heap, name), binding.module, binding.slot});
        }
    } catch (const std::bad_alloc&) {
        agent.heap.edit(module).name_space = {};  // it would stay empty
        throw;
    }
    agent.heap.edit(made).exports = std::move(exports);
    return Object(made.word());
}

}
