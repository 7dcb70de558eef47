// Evaluating modules: each body runs once, behind those that it imports. A module that awaits, and all that import it,
// go on in promise jobs.

#include <algorithm>

#include "engine/bytecode/interpreter.h"
#include "engine/bytecode/operations.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/module.h"
#include "engine/execution/promise.h"

namespace quor {

namespace {

SourceTextModuleRecord& record_of(Agent& agent, ModuleIndex module) { return agent.heap.edit(module); }

/// Runs the body. The result of one that awaits is its promise.
ThrowOr<> run_body(Agent& agent, ModuleIndex module, Gc gc) {
    const SourceTextModuleRecord& record = agent.heap[module];
    return run_program(agent, record.program, record.environment, undefined, gc);
}

/// 16.2.1.6.1.3.2 ExecuteAsyncModule
void execute_async_module(Agent& agent, ModuleIndex index, Gc gc) {
    const Scoped module(agent, index);
    const ThrowOr<> result = run_body(agent, *module, gc);
    PromiseReactionRecord reaction;
    reaction.handler = PromiseReactionRecord::Module;
    reaction.on_fulfilled = Value(module->word());
    if (!result.threw()) return perform_then(agent, Object(result.take()), reaction);
    // It could not even begin.
    const Scoped promise(agent, create_promise(agent));
    perform_then(agent, *promise, reaction);
    reject_promise(agent, capability_of(*promise), std::exchange(agent.thrown, {}));
}

/// One call of Evaluate. `modules` is the stack of ECMA-262's algorithm.
class Evaluation {
public:
    explicit Evaluation(Agent& agent) : agent_(agent), modules_(agent) {}

    /// 16.2.1.6.1.3.1 InnerModuleEvaluation
    ThrowOr<void> visit(ModuleIndex index, Gc gc) {
        using enum SourceTextModuleRecord::Status;
        TRY(agent_.check_stack());
        const Scoped module(agent_, index);
        if (const Value error = edit(*module).evaluation_error) return agent_.throw_value(error);
        if (edit(*module).status != Linked) return {};
        modules_.push_back(*module);
        edit(*module).status = Evaluating;
        edit(*module).dfs_index = edit(*module).dfs_ancestor = next_index_++;
        for (std::size_t i = 0; i < edit(*module).loaded_modules.size(); ++i) {
            TRY(visit(edit(*module).loaded_modules[i], gc));
            ModuleIndex required = edit(*module).loaded_modules[i];
            if (edit(required).status == Evaluating) {
                edit(*module).dfs_ancestor = std::min(edit(*module).dfs_ancestor, edit(required).dfs_ancestor);
            } else {
                required = edit(required).cycle_root;
                if (const Value error = edit(required).evaluation_error) return agent_.throw_value(error);
            }
            if (edit(required).is_async()) {
                ++edit(*module).pending_async;
                edit(required).async_parents.push_back(*module);
            }
        }
        if (edit(*module).pending_async || edit(*module).has_tla) {
            edit(*module).async_order = ++agent_.async_modules;
            if (!edit(*module).pending_async) execute_async_module(agent_, *module, gc);
        } else {
            TRY(run_body(agent_, *module, gc));
        }
        if (edit(*module).dfs_ancestor != edit(*module).dfs_index) return {};
        for (ModuleIndex ended; ended != *module; modules_.pop_back()) {
            ended = modules_[modules_.size() - 1];
            edit(ended).status = edit(ended).async_order ? EvaluatingAsync : Evaluated;
            edit(ended).cycle_root = *module;
        }
        return {};
    }
    void fail(Value error) {
        for (const ModuleIndex module : modules_.span()) {
            edit(module).status = SourceTextModuleRecord::Evaluated;
            edit(module).evaluation_error = error;
        }
    }

private:
    SourceTextModuleRecord& edit(ModuleIndex module) { return record_of(agent_, module); }

    Agent& agent_;
    ScopedList<ModuleIndex> modules_;
    std::uint32_t next_index_ = 0;
};

}

Object Evaluate(Agent& agent, ModuleIndex module, Gc gc) {
    const ModuleIndex root = agent.heap[module].cycle_root;  // a module that threw may have none
    const Scoped index(agent, root ? root : module);
    if (const auto promise = agent.heap[*index].capability.promise) return Object(promise.word());
    const Scoped promise(agent, create_promise(agent));
    record_of(agent, *index).capability = capability_of(*promise);

    Evaluation evaluation(agent);
    if (agent.or_out_of_memory([&] { return evaluation.visit(*index, gc); }).threw()) {
        const Value error = std::exchange(agent.thrown, {});
        evaluation.fail(error);
        reject_promise(agent, capability_of(*promise), error);
    } else if (agent.heap[*index].status == SourceTextModuleRecord::Evaluated) {
        resolve_promise(agent, capability_of(*promise), undefined, gc);
    }
    return *promise;
}

ThrowOr<> load_link_and_evaluate_module(Agent& agent, ModuleIndex index, Gc gc) {
    const Scoped module(agent, index);
    TRY(LoadRequestedModules(agent, *module));
    TRY(Link(agent, *module));
    const Object promise = Evaluate(agent, *module, gc);
    const PromiseHeapData& record = agent.heap[Index<PromiseHeapData>(promise)];
    if (record.state == PromiseHeapData::Pending) return promise;
    if (record.state == PromiseHeapData::Fulfilled) return undefined;
    mark_handled(agent, promise);
    agent.thrown = record.result;  // not thrown anew: reports show where it was
    return Threw{};
}

// --- After an asynchronous module

namespace {

using Modules = ScopedList<ModuleIndex>;

/// 16.2.1.6.1.3.3 GatherAvailableAncestors
void gather_ancestors(Agent& agent, ModuleIndex module, Modules& found) {
    for (const ModuleIndex parent : agent.heap[module].async_parents) {
        SourceTextModuleRecord& record = record_of(agent, parent);
        if (std::ranges::count(found.span(), parent) || record.evaluation_error ||
            agent.heap[record.cycle_root].evaluation_error)
            continue;
        if (--record.pending_async) continue;
        found.push_back(parent);
        if (!record.has_tla) gather_ancestors(agent, parent, found);
    }
}

void finish(Agent& agent, ModuleIndex module, Gc gc) {
    SourceTextModuleRecord& record = record_of(agent, module);
    record.async_order = SourceTextModuleRecord::async_done;
    record.status = SourceTextModuleRecord::Evaluated;
    if (record.capability.promise) resolve_promise(agent, record.capability, undefined, gc);
}

/// 16.2.1.6.1.3.5 AsyncModuleExecutionRejected
void fail(Agent& agent, ModuleIndex first, Value error) {
    std::vector<ModuleIndex> failed = {first};
    for (std::size_t i = 0; i < failed.size(); ++i) {
        SourceTextModuleRecord& record = record_of(agent, failed[i]);
        if (record.status == SourceTextModuleRecord::Evaluated) continue;
        record.async_order = SourceTextModuleRecord::async_done;
        record.status = SourceTextModuleRecord::Evaluated;
        record.evaluation_error = error;
        failed.insert(failed.end(), record.async_parents.begin(), record.async_parents.end());
        if (record.capability.promise) reject_promise(agent, record.capability, error);
    }
}

}

/// 16.2.1.6.1.3.4 AsyncModuleExecutionFulfilled
ThrowOr<void> async_module_settled(Agent& agent, ModuleIndex index, Value value, bool rejected, Gc gc) {
    const Scoped module(agent, index);
    if (agent.heap[*module].status == SourceTextModuleRecord::Evaluated) return {};
    if (rejected) {
        fail(agent, *module, value);
        return {};
    }
    finish(agent, *module, gc);
    Modules ready(agent);
    gather_ancestors(agent, *module, ready);
    std::ranges::sort(ready.items(), {}, [&](ModuleIndex each) { return agent.heap[each].async_order; });
    for (std::size_t i = 0; i < ready.size(); ++i) {
        if (agent.heap[ready[i]].status == SourceTextModuleRecord::Evaluated) continue;
        if (agent.heap[ready[i]].has_tla) {
            execute_async_module(agent, ready[i], gc);
        } else if (run_body(agent, ready[i], gc).threw()) {
            fail(agent, ready[i], std::exchange(agent.thrown, {}));
        } else {
            finish(agent, ready[i], gc);
        }
    }
    return {};
}

// --- import() and import.meta

ModuleIndex running_module(const Agent& agent, bool embedded) {
    for (const Frame* frame = agent.frame; frame > agent.frames; --frame) {
        if (!frame->code) continue;
        const SourceCodeHeapData& source = agent.heap[agent.heap[code_of(agent.heap, frame->registers[-1])].source];
        if (embedded || !source.embedded) return ModuleIndex(source.module ? source.module : source.maker);
    }
    return {};
}

namespace {

Threw throw_options_error(Agent& agent, Value value) {
    const String type = type_of(agent, value);
    return agent.throw_type_error("import: expected object or undefined, got " + to_utf8(agent, type));
}

ThrowOr<ModuleRequest> read_request(Agent& agent, Value specifier, Value options_value, Gc gc) {
    const Scoped options(agent, options_value);
    const String text = TRY(ToString(agent, specifier, gc));
    const ModuleRequest request{.specifier = to_utf8(agent, text), .attributes = {}};
    if (options->is_undefined()) return request;
    if (!options->is_object()) return throw_options_error(agent, *options);
    const Value attributes = TRY(Get(agent, Object(*options), "with", gc));
    if (attributes.is_undefined()) return request;
    if (!attributes.is_object()) return throw_options_error(agent, attributes);
    const auto entries = TRY(EnumerableOwnProperties(agent, Object(attributes), PropertyPart::Both, gc));
    if (!entries.empty()) return agent.throw_type_error("Unsupported import attributes");
    return request;
}

/// The module that import() asks for, with all that it imports.
ThrowOr<ModuleIndex> load_dynamically(Agent& agent, Value specifier, Value options, Gc gc) {
    const ModuleRequest request = TRY(read_request(agent, specifier, options, gc));
    const ModuleIndex module = TRY(agent.host.load_imported_module(agent, running_module(agent), request));
    TRY(LoadRequestedModules(agent, module));
    return module;
}

PromiseReactionRecord import_reaction(ModuleIndex module, PromiseCapability capability, bool evaluated) {
    PromiseReactionRecord reaction;
    reaction.handler = PromiseReactionRecord::Import;
    reaction.number = evaluated;
    reaction.capability = capability;
    reaction.on_fulfilled = Value(module.word());
    return reaction;
}

}

/// 13.3.10.1 EvaluateImportCall
ThrowOr<> import_call(Agent& agent, Value specifier, Value options, Gc gc) {
    const Scoped promise(agent, create_promise(agent));
    ThrowOr<ModuleIndex> module = load_dynamically(agent, specifier, options, gc);
    if (module.threw()) {
        reject_promise(agent, capability_of(*promise), std::exchange(agent.thrown, {}));
        return *promise;
    }
    const auto reaction = agent.heap.make(import_reaction(module.take(), capability_of(*promise), false));
    agent.host.enqueue_job(agent, Job{.kind = Job::Reaction, .target = Value(reaction.word()), .argument = undefined});
    return *promise;
}

void continue_import(Agent& agent, ModuleIndex index, PromiseCapability import, bool evaluated, Value value,
                     bool rejected, Gc gc) {
    const Scoped module(agent, index);
    const Scoped capability(agent, import);
    if (!evaluated) {
        if (Link(agent, *module).threw()) return reject_promise(agent, *capability, std::exchange(agent.thrown, {}));
        const Object promise = Evaluate(agent, *module, gc);
        const PromiseHeapData& record = agent.heap[Index<PromiseHeapData>(promise)];
        if (record.state == PromiseHeapData::Pending)
            return perform_then(agent, promise, import_reaction(*module, *capability, true));
        mark_handled(agent, promise);
        rejected = record.state == PromiseHeapData::Rejected;
        value = record.result;
    }
    if (rejected) return reject_promise(agent, *capability, value);
    resolve_promise(agent, *capability, GetModuleNamespace(agent, *module), gc);
}

/// 13.3.12.1 import.meta
ThrowOr<> import_meta(Agent& agent, Gc) {
    const ModuleIndex module = running_module(agent);
    if (!agent.heap[module].import_meta) {
        const Object meta = create_object_with_prototype(agent, null);
        agent.heap.edit(module).import_meta = meta;
        agent.host.get_import_meta_properties(agent, module, meta);
    }
    return agent.heap[module].import_meta;
}

}
