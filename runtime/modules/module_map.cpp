#include "runtime/modules/module_map.h"

#include <algorithm>

#include "engine/objects/operations.h"
#include "runtime/install.h"
#include "runtime/modules/resolution.h"
#include "runtime/modules/sources.h"
#include "support/url/url.h"

namespace quillmere {

using quor::ModuleIndex;
using quor::Object;

namespace {

bool is_embedded(const Agent& agent, ModuleIndex module) {
    return module && agent.heap[agent.heap[agent.heap[module].program].source].embedded;
}

}

ModuleMap::RealmModules& ModuleMap::of_realm(const Agent& agent) {
    const auto found = std::ranges::find(realms_, &agent.realm(), &RealmModules::realm);
    return found != realms_.end() ? *found : realms_.emplace_back(&agent.realm());
}

ModuleIndex ModuleMap::find(const Agent& agent, const std::string& name) {
    const auto& modules = of_realm(agent).by_name;
    const auto found = modules.find(name);
    return found == modules.end() ? ModuleIndex() : found->second;
}

void ModuleMap::add(const Agent& agent, const std::string& name, ModuleIndex module) {
    of_realm(agent).by_name.insert_or_assign(name, module);
}

void ModuleMap::for_each_handle(quor::HandleVisitor& visitor) {
    for (RealmModules& modules : realms_) {
        for (auto& [name, module] : modules.by_name) visitor(module);
        visitor(modules.ops);
        visitor(modules.native);
    }
}

// --- Embedded modules

ModuleIndex ModuleMap::embedded(Agent& agent, const ScriptSource& source) {
    const std::string specifier(source.name);
    if (const ModuleIndex known = find(agent, specifier)) return known;
    const ModuleIndex module = create_embedded_module(agent, source, specifier);
    add(agent, specifier, module);
    return module;
}

ThrowOr<Object> ModuleMap::load_exports(Agent& agent, const std::string& specifier, Gc gc) {
    const ScriptSource* const source = find_builtin_module(extensions_, specifier);
    if (!source) return agent.throw_type_error("There is no embedded module " + specifier);
    const quor::Scoped module(agent, embedded(agent, *source));
    if (quor::load_link_and_evaluate_module(agent, *module, gc).threw()) {
        forget_failed(agent);  // it was too deep in the stack, say: the next time it may work
        return quor::Threw{};
    }
    return quor::GetModuleNamespace(agent, *module);
}

void ModuleMap::forget_failed(const Agent& agent) {
    const auto failed = [&](const auto& entry) {
        const quor::SourceTextModuleRecord& module = agent.heap[entry.second];
        const bool runs_or_ran = module.status >= quor::SourceTextModuleRecord::Evaluating && !module.evaluation_error;
        return is_embedded(agent, entry.second) && !runs_or_ran;
    };
    for (RealmModules& modules : realms_) std::erase_if(modules.by_name, failed);
}

ModuleIndex ModuleMap::load_builtin(Agent& agent, ModuleIndex importer, const std::string& specifier) {
    const bool allowed = !specifier.starts_with("quillmere:internal/") || is_embedded(agent, importer);
    const ScriptSource* const source = allowed ? find_builtin_module(extensions_, specifier) : nullptr;
    return source ? embedded(agent, *source) : ModuleIndex();
}

// --- import and import.meta

ThrowOr<ModuleIndex> ModuleMap::load(Agent& agent, ModuleIndex importer, std::string specifier) {
    const auto fail = [&](const CoreError& error) { return agent.throw_type_error(error.message); };
    if (const ModuleIndex builtin = load_builtin(agent, importer, specifier)) return builtin;
    std::optional<std::string> referrer =
        to_absolute_specifier(importer ? quor::module_name(agent, importer) : "script.js");
    if (import_map) {
        if (auto mapped = resolve_with_import_map(*import_map, specifier, *referrer)) {
            specifier = *std::move(mapped);
            referrer.reset();
            if (const ModuleIndex builtin = load_builtin(agent, importer, specifier)) return builtin;
        }
    }
    const auto resolved = resolve_module(specifier, referrer);
    if (!resolved) return fail(resolved.error());
    if (const ModuleIndex known = find(agent, *resolved)) return known;
    auto text = loader_.load(*resolved);
    if (!text) return fail(text.error());
    if (import_map) {
        const auto digest = import_map->integrity.find(*resolved);
        if (digest != import_map->integrity.end() && !matches_integrity(*text, digest->second)) {
            return agent.throw_type_error("The integrity of module " + *resolved + " is not " + digest->second);
        }
    }
    const ModuleIndex module = TRY(parse_module(agent, *resolved, std::move(*text), jsx_import_source));
    add(agent, *resolved, module);
    return module;
}

void ModuleMap::fill_import_meta(Agent& agent, ModuleIndex module, Object meta) {
    const std::string& name = quor::module_name(agent, module);
    std::string url = name;
    if (name.starts_with('/') || !Url::parse(name)) {
        const auto file = url_of_file(to_absolute_specifier(name));
        url = file ? file->href() : "file://" + name;
    }
    const auto add = [&](std::string_view key, Value value) {
        quor::add_property(agent, quor::Index<quor::ObjectRecord>(meta), quor::to_key(agent.heap, key), value,
                           quor::AllAttributes);
    };
    add("url", quor::make_string_from_utf8(agent, url));
    if (is_embedded(agent, module)) add("native", native_functions(agent));
}

/// The functions that extensions have for their embedded sources only. All of these share one object.
Value ModuleMap::native_functions(Agent& agent) {
    Value& native = of_realm(agent).native;
    if (native) return native;
    native = quor::create_object(agent);
    quor::ensure_own_shape(agent, quor::Index<quor::ObjectRecord>(native));
    quor::add_property(agent, quor::Index<quor::ObjectRecord>(native), quor::to_key(agent.heap, "ops"),
                       of_realm(agent).ops, quor::AllAttributes);
    for (const Extension& extension : extensions_) {
        for (const Op& op : extension.native_ops) add_op(agent, Object(native), op, quor::AllAttributes);
    }
    return native;
}

}
