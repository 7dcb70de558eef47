#pragma once

#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/execution/module.h"
#include "runtime/extension.h"
#include "runtime/modules/import_map.h"
#include "runtime/modules/loader.h"

namespace quillmere {

/// The modules of a runtime by their resolved name, one map for each realm; and the way to those that aren't there yet.
class ModuleMap {
public:
    ModuleMap(std::span<const Extension> extensions, bool reload) : extensions_(extensions), loader_(reload) {}

    std::optional<ImportMap> import_map;
    std::string jsx_import_source = "react";

    quor::ModuleIndex find(const Agent& agent, const std::string& name);
    void add(const Agent& agent, const std::string& name, quor::ModuleIndex module);
    /// The module that another one imports; `importer` 0: a script does.
    ThrowOr<quor::ModuleIndex> load(Agent& agent, quor::ModuleIndex importer, std::string specifier);
    /// The op object of the realm. Scripts may do with the global `__quillmere__` what they like.
    void keep_ops(const Agent& agent, quor::Object ops) { of_realm(agent).ops = ops; }
    quor::Object ops(const Agent& agent) { return quor::Object(of_realm(agent).ops); }
    /// Defines the properties of a module's import.meta.
    void fill_import_meta(Agent& agent, quor::ModuleIndex module, quor::Object meta);

    /// The exports of an embedded module, which runs when nobody has imported it yet.
    ThrowOr<quor::Object> load_exports(Agent& agent, const std::string& specifier, Gc gc);

    void for_each_handle(quor::HandleVisitor& visitor);

private:
    /// What the modules of a realm share.
    struct RealmModules {
        const quor::RealmRecord* realm;
        std::unordered_map<std::string, quor::ModuleIndex> by_name = {};
        Value ops = {};
        Value native = {};  // import.meta.native; word 0: not made yet
    };
    RealmModules& of_realm(const Agent& agent);
    /// The one module of an embedded source.
    quor::ModuleIndex embedded(Agent& agent, const ScriptSource& source);
    /// The module that an extension has under this name; 0: none has, or not for this importer.
    quor::ModuleIndex load_builtin(Agent& agent, quor::ModuleIndex importer, const std::string& specifier);
    Value native_functions(Agent& agent);
    /// Embedded modules that failed, or never ran since another failed, are made anew when they are asked for next.
    void forget_failed(const Agent& agent);

    std::span<const Extension> extensions_;
    std::vector<RealmModules> realms_;
    ModuleLoader loader_;
};

}
