#pragma once

#include "engine/objects/promise.h"

namespace quor {

/// What an import asks for: specifier and attributes, UTF-8.
struct ModuleRequest {
    std::string specifier;
    std::vector<std::pair<std::string, std::string>> attributes;  // sorted by key

    friend bool operator==(const ModuleRequest&, const ModuleRequest&) = default;
};

/// 16.2.1.7 Source Text Module Record
struct SourceTextModuleRecord {
    enum Status : std::uint8_t { New, Unlinked, Linking, Linked, Evaluating, EvaluatingAsync, Evaluated } status = New;
    bool has_tla = false, async_evaluation = false;
    Index<SourceCodeHeapData> source;
    Index<RealmRecord> realm;
    Slots environment;
    Object name_space, import_meta;       // word 0: not made yet
    std::vector<ModuleRequest> requests;  // in source order
    std::vector<Word> loaded_modules;     // by request; word 0: not loaded
    Value evaluation_error;               // word 0: none
    std::uint32_t dfs_index = 0, dfs_ancestor = 0, async_order = 0, pending_async = 0;
    Index<SourceTextModuleRecord> cycle_root;
    std::vector<Index<SourceTextModuleRecord>> async_parents;
    PromiseCapability capability;
    Value host_defined;

    void for_each_handle(auto&& visit) {
        visit(source), visit(realm), visit(name_space), visit(import_meta), visit(evaluation_error), visit(cycle_root);
        visit(host_defined), capability.for_each_handle(visit), visit.environment(environment);
        for (Word& module : loaded_modules) visit(module);
        for (auto& parent : async_parents) visit(parent);
    }
};

/// What follows when the promise of an asynchronous module is settled.
ThrowOr<void> async_module_settled(Agent& agent, Index<SourceTextModuleRecord> module, Value value, bool rejected,
                                   Gc gc);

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

}
