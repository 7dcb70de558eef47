#include "runtime/host_data.h"

#include <algorithm>
#include <atomic>

#include "engine/builtins/json/json.h"
#include "engine/execution/promise.h"
#include "engine/execution/script.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "io/report.h"
#include "runtime/install.h"
#include "runtime/modules/sources.h"
#include "support/url/url.h"

namespace quillmere {

using quor::ErrorType;
using quor::ModuleIndex;
using quor::Object;

HostData::HostData(std::span<const Extension> extensions, ProfileOptions profile)
    : extensions(extensions), profile(std::move(profile)), on_error(report_error), loader_(this->profile.reload) {}
HostData::~HostData() = default;

std::size_t HostData::next_state_number() {
    static std::atomic<std::size_t> count = 0;
    return count++;
}

// --- Ops that end later

OpId HostData::begin_op() {
    if (free_ops_.empty()) {
        free_ops_.push_back(static_cast<OpId>(op_promises_.size()));
        op_promises_.emplace_back();
    }
    const OpId op = free_ops_.back();
    free_ops_.pop_back();
    op_promises_[op] = quor::create_promise(*agent);
    ++loop.pending;
    return op;
}

void HostData::settle_op(OpId op, const std::function<ThrowOr<>(Agent&)>& outcome) {
    loop.announce_task();
    agent->run_in_realm(realm, [&](Gc gc) {
        const quor::PromiseCapability capability = quor::capability_of(Object(op_promises_[op]));
        op_promises_[op] = {};
        free_ops_.push_back(op);
        --loop.pending;
        const ThrowOr<> value = outcome(*agent);
        if (value.threw()) {
            quor::reject_promise(*agent, capability, std::exchange(agent->thrown, {}));
        } else {
            quor::resolve_promise(*agent, capability, value.take(), gc);
        }
    });
}

// --- Jobs and promises

TimeKey HostData::enqueue_timeout_job(Agent&, quor::Job job, double milliseconds) {
    const auto delay = std::chrono::duration<double, std::milli>(std::min(milliseconds, 1e12));
    return loop.timeout_jobs.add(Clock::now() + std::chrono::ceil<Clock::duration>(delay), job);
}

namespace {

bool is_handled(const Agent& agent, Value promise) {
    return agent.heap[quor::Index<quor::PromiseHeapData>(promise)].handled;
}

}

void HostData::promise_rejection_tracker(Agent&, Object promise, Rejection operation) {
    if (operation == Rejection::Reject) {
        rejections_.push_back(promise);
    } else if (++handled_rejections_ * 2 > rejections_.size()) {
        // Not one by one, which would take quadratic time.
        std::erase_if(rejections_, [&](Value each) { return is_handled(*agent, each); });
        handled_rejections_ = 0;
    }
}

Value HostData::take_unhandled_rejection() {
    const auto first = std::ranges::find_if_not(rejections_, [&](Value each) { return is_handled(*agent, each); });
    const Value promise = first == rejections_.end() ? Value() : *first;
    rejections_.clear(), handled_rejections_ = 0;
    return promise;
}

void HostData::post_from_any_thread(std::move_only_function<void(Agent&)> work) {
    loop.channel->post([this, work = std::move(work)]() mutable {
        loop.announce_task();
        work(*agent);
    });
}

void HostData::for_each_handle(quor::HandleVisitor& visitor) {
    loop.jobs.for_each_handle(visitor);
    for (auto& [key, job] : loop.timeout_jobs.entries()) job.for_each_handle(visitor);
    for (Value& promise : op_promises_) visitor(promise);
    for (Value& promise : rejections_) visitor(promise);
    for (auto& [owner, modules] : modules_) {
        for (auto& [name, module] : modules.by_name) visitor(module);
        visitor(modules.native);
    }
    visitor(realm);
}

void HostData::call_back(Value function, std::span<const Value> arguments, Gc gc) {
    if (!quor::is_callable(*agent, function)) return;
    if (quor::Call(*agent, function, quor::undefined, arguments, gc).threw())
        on_error(take_thrown(*agent, ErrorKind::ExecutionError, gc));
}

// --- Modules

namespace {

bool is_embedded(const Agent& agent, ModuleIndex module) {
    return module && agent.heap[agent.heap[agent.heap[module].program].source].embedded;
}

}

HostData::RealmModules& HostData::realm_modules() {
    const auto found = std::ranges::find(modules_, &agent->realm(), [](const auto& entry) { return entry.first; });
    return found != modules_.end() ? found->second : modules_.emplace_back(&agent->realm(), RealmModules()).second;
}

ModuleIndex HostData::find_module(const std::string& name) {
    const auto& modules = realm_modules().by_name;
    const auto found = modules.find(name);
    return found == modules.end() ? ModuleIndex() : found->second;
}

void HostData::register_module(const std::string& name, ModuleIndex module) {
    realm_modules().by_name.insert_or_assign(name, module);
}

/// The functions that extensions have for their embedded sources only. All of these share one object.
Value HostData::native_functions() {
    Value& native = realm_modules().native;
    if (native) return native;
    native = quor::create_object(*agent);
    quor::ensure_own_shape(*agent, quor::Index<quor::ObjectRecord>(native));
    for (const Extension& extension : extensions) {
        for (const Op& op : extension.native_ops) add_op(*agent, Object(native), op, quor::AllAttributes);
    }
    return native;
}

ModuleIndex HostData::embedded_module(const ScriptSource& source) {
    const std::string specifier(source.name);
    if (const ModuleIndex known = find_module(specifier)) return known;
    const ModuleIndex module = create_embedded_module(*agent, source, specifier);
    register_module(specifier, module);
    return module;
}

ThrowOr<Object> HostData::load_exports(const std::string& specifier, Gc gc) {
    const ScriptSource* const source = find_builtin_module(extensions, specifier);
    if (!source) return agent->throw_type_error("There is no embedded module " + specifier);
    const quor::Scoped module(*agent, embedded_module(*source));
    TRY(quor::load_link_and_evaluate_module(*agent, *module, gc));
    return quor::GetModuleNamespace(*agent, *module);
}

void HostData::forget_failed_modules() {
    const auto failed = [&](const auto& entry) {
        const quor::SourceTextModuleRecord& module = agent->heap[entry.second];
        const bool runs_or_ran = module.status >= quor::SourceTextModuleRecord::Evaluating && !module.evaluation_error;
        return is_embedded(*agent, entry.second) && !runs_or_ran;
    };
    for (auto& [realm, modules] : modules_) std::erase_if(modules.by_name, failed);
}

ModuleIndex HostData::load_builtin_module(const std::string& specifier, ModuleIndex importer) {
    const bool allowed = !specifier.starts_with("quillmere:internal/") || is_embedded(*agent, importer);
    const ScriptSource* const source = allowed ? find_builtin_module(extensions, specifier) : nullptr;
    return source ? embedded_module(*source) : ModuleIndex();
}

ThrowOr<ModuleIndex> HostData::load_imported_module(Agent&, ModuleIndex referrer, const quor::ModuleRequest& request) {
    std::string specifier = request.specifier;
    const auto fail = [&](const CoreError& error) { return agent->throw_type_error(error.message); };
    if (const ModuleIndex builtin = load_builtin_module(specifier, referrer)) return builtin;
    std::optional<std::string> importer =
        to_absolute_specifier(referrer ? quor::module_name(*agent, referrer) : "script.js");
    if (import_map) {
        if (auto mapped = resolve_with_import_map(*import_map, specifier, *importer)) {
            specifier = *std::move(mapped);
            importer.reset();
            if (const ModuleIndex builtin = load_builtin_module(specifier, referrer)) return builtin;
        }
    }
    const auto resolved = resolve_module(specifier, importer);
    if (!resolved) return fail(resolved.error());
    if (const ModuleIndex known = find_module(*resolved)) return known;
    auto text = loader_.load(*resolved);
    if (!text) return fail(text.error());
    if (import_map) {
        const auto digest = import_map->integrity.find(*resolved);
        if (digest != import_map->integrity.end() && !matches_integrity(*text, digest->second)) {
            return agent->throw_type_error("The integrity of module " + *resolved + " is not " + digest->second);
        }
    }
    const ModuleIndex module = TRY(parse_module(*agent, *resolved, std::move(*text), jsx_import_source));
    register_module(*resolved, module);
    return module;
}

void HostData::get_import_meta_properties(Agent&, ModuleIndex module, Object meta) {
    const std::string& name = quor::module_name(*agent, module);
    std::string url = name;
    if (name.starts_with('/') || !Url::parse(name)) {
        const auto file = url_of_file(to_absolute_specifier(name));
        url = file ? file->href() : "file://" + name;
    }
    const auto add = [&](Object object, std::string_view key, Value value) {
        quor::add_property(*agent, quor::Index<quor::ObjectRecord>(object), quor::to_key(agent->heap, key), value,
                           quor::AllAttributes);
    };
    add(meta, "url", quor::make_string_from_utf8(*agent, url));
    if (!is_embedded(*agent, module)) return;
    add(meta, "native", native_functions());
}

}
