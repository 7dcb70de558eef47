#pragma once

// Modules. All of them are source text modules: a module of JSON is one whose only variable is there from the start.

#include <memory>

#include "engine/objects/promise.h"
#include "engine/syntax/scopes.h"

namespace quor {

namespace syntax {
struct ParsedSource;
}

/// What an import asks for: specifier and attributes, UTF-8.
struct ModuleRequest {
    std::string specifier;
    std::vector<std::pair<std::string, std::string>> attributes;  // sorted by key

    friend bool operator==(const ModuleRequest&, const ModuleRequest&) = default;
};

/// A variable of the module that refers to another module's. `request` is an index into the module's requests.
struct ImportEntry {
    syntax::SymbolId local;
    syntax::NameId imported;  // no_name: the namespace
    std::uint32_t request;
    syntax::Span span;
};
/// A name under which others see one of the module's variables, or what it imports itself.
struct ExportEntry {
    syntax::NameId exported;
    syntax::SymbolId local;   // 0: what `request` exports as `imported`
    syntax::NameId imported;  // no_name: its namespace
    std::uint32_t request;
    syntax::Span span;
};

/// 16.2.1.7 Source Text Module Record
struct SourceTextModuleRecord {
    enum Status : std::uint8_t { New, Unlinked, Linking, Linked, Evaluating, EvaluatingAsync, Evaluated } status = New;
    bool has_tla = false;
    Index<FunctionCode> program;
    Index<RealmRecord> realm;
    Slots environment;
    Object name_space, import_meta;       // word 0: not made yet
    std::vector<ModuleRequest> requests;  // in source order, each once
    std::vector<syntax::Span> request_spans;
    std::vector<Index<SourceTextModuleRecord>> loaded_modules;  // by request; 0: not loaded
    std::vector<ImportEntry> imports;
    std::vector<ExportEntry> exports;
    std::vector<std::uint32_t> exports_by_name;  // positions in `exports`, sorted by the names' texts
    std::vector<std::uint32_t> star_exports;     // requests
    Value json;                                  // what the variable of a JSON module holds; word 0 for others
    Value evaluation_error;                      // word 0: none
    std::uint32_t dfs_index = 0, dfs_ancestor = 0, pending_async = 0;
    /// When its asynchronous evaluation began, among all modules. 0: it has none; `async_done`: it is over.
    std::uint32_t async_order = 0;
    static constexpr std::uint32_t async_done = ~0u;
    Index<SourceTextModuleRecord> cycle_root;
    std::vector<Index<SourceTextModuleRecord>> async_parents;
    PromiseCapability capability;

    bool is_async() const { return async_order != 0 && async_order != async_done; }
    void for_each_handle(auto&& visit) {
        visit(program), visit(realm), visit(name_space), visit(import_meta), visit(json), visit(evaluation_error);
        visit(cycle_root), capability.for_each_handle(visit), visit.environment(environment);
        for (auto& module : loaded_modules) visit(module);
        for (auto& parent : async_parents) visit(parent);
    }
};
using ModuleIndex = Index<SourceTextModuleRecord>;

/// A module namespace object: its exports by name, each a variable of some module.
struct NamespaceHeapData {
    struct Export {
        PropertyKey name;
        Index<SourceTextModuleRecord> module;  // whose environment holds it
        std::uint32_t slot = 0;                // 0: that module's namespace itself
    };
    Index<SourceTextModuleRecord> module;
    std::vector<Export> exports;  // sorted by name

    void for_each_handle(auto&& visit) {
        visit(module);
        for (Export& entry : exports) visit(entry.name), visit(entry.module);
    }
};

/// The module of a parsed source: what ParseModule does behind the parser. `name` is how reports show it, and how the
/// host knows it again.
ModuleIndex create_module(Agent& agent, std::shared_ptr<const syntax::ParsedSource> parsed, std::string name,
                          Index<RealmRecord> realm);
/// A module whose default export is `value`.
ModuleIndex create_json_module(Agent& agent, Value value, std::string name, Index<RealmRecord> realm);
/// The name that the module was made with.
const std::string& module_name(const Agent& agent, ModuleIndex module);

// --- Reading exports. The modules that they come from are loaded.

/// 16.2.1.7.2.2 ResolveExport: where a name's variable is
struct ResolvedBinding {
    /// Type: only a TypeScript type has the name. What imports or exports it says nothing to the engine.
    enum Kind : std::uint8_t { Missing, Ambiguous, Found, Type } kind = Missing;
    ModuleIndex module;
    std::uint32_t slot = 0;  // of its environment; 0: the module's namespace

    friend bool operator==(const ResolvedBinding&, const ResolvedBinding&) = default;
};
ResolvedBinding ResolveExport(const Agent& agent, ModuleIndex module, std::string_view name);
/// 16.2.1.10 GetModuleNamespace
Object GetModuleNamespace(Agent& agent, ModuleIndex module);
/// What a namespace says of one of its names; null: it has none.
const NamespaceHeapData::Export* find_export(const Agent& agent, Object name_space, PropertyKey key);

// --- Running

/// 16.2.1.6.1.1 LoadRequestedModules: asks the host for all that the module imports, directly or not.
ThrowOr<void> LoadRequestedModules(Agent& agent, ModuleIndex module);
/// 16.2.1.6.1.2 Link
ThrowOr<void> Link(Agent& agent, ModuleIndex module);
/// 16.2.1.6.1.3 Evaluate: a promise
Object Evaluate(Agent& agent, ModuleIndex module, Gc gc);
/// All three. A promise while the module awaits something, else undefined; throws what the module throws.
ThrowOr<> load_link_and_evaluate_module(Agent& agent, ModuleIndex module, Gc gc);

/// The module whose code runs, also when it made that code from a text; 0: a script's. Without `embedded` the program's
/// own code is looked past.
ModuleIndex running_module(const Agent& agent, bool embedded = true);

// --- What promise jobs go on with

/// The promise of an asynchronous module's body is settled.
ThrowOr<void> async_module_settled(Agent& agent, ModuleIndex module, Value value, bool rejected, Gc gc);
/// The next step of an import(): `evaluated` tells which.
void continue_import(Agent& agent, ModuleIndex module, PromiseCapability capability, bool evaluated, Value value,
                     bool rejected, Gc gc);

}
