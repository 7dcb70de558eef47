#include "runtime/install.h"

#include <algorithm>
#include <unordered_map>

#include "engine/execution/script.h"
#include "engine/objects/operations.h"
#include "runtime/modules/sources.h"

namespace quillmere {

namespace {

std::unexpected<CoreError> fail(std::string_view extension, std::string_view message) {
    return std::unexpected(make_error(ErrorKind::ExtensionError, {extension, message}));
}

/// Depth-first search over what extensions need.
class Order {
public:
    explicit Order(std::span<const Extension> extensions) : extensions_(extensions) {}

    std::expected<void, CoreError> visit(const Extension& extension) {
        if (std::ranges::count(done, &extension)) return {};
        const bool cycle = std::ranges::count(path_, &extension) > 0;
        path_.push_back(&extension);
        if (cycle) {
            std::string names;
            for (auto at = std::ranges::find(path_, &extension); at != path_.end(); ++at) {
                names += (names.empty() ? "" : " -> ") + std::string((*at)->name);
            }
            return fail(extension.name, "Dependency cycle: " + names);
        }
        for (const std::string_view needed : extension.needs) {
            const auto found = std::ranges::find(extensions_, needed, &Extension::name);
            if (found == extensions_.end())
                return fail(extension.name, "Required extension '" + std::string(needed) + "' is not installed");
            if (auto result = visit(*found); !result) return result;
        }
        path_.pop_back();
        done.push_back(&extension);
        return {};
    }

    std::vector<const Extension*> done;

private:
    std::span<const Extension> extensions_;
    std::vector<const Extension*> path_;
};

std::expected<void, CoreError> check_modules(std::span<const Extension> extensions) {
    for (const Extension& extension : extensions) {
        if (std::ranges::count(extensions, extension.name, &Extension::name) > 1)
            return fail(extension.name, "Extension was supplied more than once");
    }
    std::unordered_map<std::string_view, std::pair<const Extension*, const ScriptSource*>> providers(128);
    for (const Extension& extension : extensions) {
        for (const ScriptSource* module = extension.modules; module && !module->name.empty(); ++module) {
            const auto& [provider, first] = providers.try_emplace(module->name, &extension, module).first->second;
            if (first != module && first->text != module->text) {
                return fail(extension.name, "Module '" + std::string(module->name) + "' conflicts with the provider '" +
                                                std::string(provider->name) + "'");
            }
        }
    }
    return {};
}

}

std::expected<std::vector<const Extension*>, CoreError> order_extensions(std::span<const Extension> extensions) {
    if (const auto checked = check_modules(extensions); !checked) return std::unexpected(checked.error());
    Order order(extensions);
    for (const Extension& extension : extensions) {
        if (const auto visited = order.visit(extension); !visited) return std::unexpected(visited.error());
    }
    return std::move(order.done);
}

bool add_op(Agent& agent, quor::Object object, const Op& op, std::uint8_t attributes) {
    const quor::Index<quor::ObjectRecord> record(object);
    const quor::PropertyKey key = quor::to_key(agent.heap, quor::make_static_string(agent, op.name));
    if (quor::position_of(agent.heap, agent.heap[record].shape, key)) return false;
    quor::add_property(agent, record, key, quor::create_builtin_function(agent, op.function, op.length, key.value()),
                       attributes);
    return true;
}

namespace {

std::expected<void, CoreError> define_ops(Agent& agent, std::span<const Extension> extensions) {
    const quor::Object object = quor::create_object(agent), global = agent.realm().global_object;
    std::size_t count = 0;
    for (const Extension& extension : extensions) count += extension.ops.size();
    quor::expect_properties(agent, quor::Index<quor::ObjectRecord>(object), static_cast<std::uint32_t>(count));
    quor::add_property(agent, quor::Index<quor::ObjectRecord>(global), quor::to_key(agent.heap, "__quillmere__"),
                       object, quor::HiddenAttributes);
    host_data(agent).modules.keep_ops(agent, object);
    for (const Extension& extension : extensions) {
        const auto refused = [&](const Op& op) {
            return fail(extension.name, "Could not install native operation '" + std::string(op.name) + "'");
        };
        for (const Op& op : extension.ops) {
            if (!add_op(agent, object, op, 0)) return refused(op);
        }
        for (const Op& op : extension.global_ops) {
            if (!add_op(agent, global, op, quor::HiddenAttributes)) return refused(op);
        }
    }
    return {};
}

/// Answers its module.
ThrowOr<quor::ModuleIndex> run_script(Agent& agent, const Extension& extension, const ScriptSource& script, Gc gc) {
    const bool has_specifier = find_builtin_module({&extension, 1}, script.name) != nullptr;
    const std::string name =
        "<ext:" + std::string(extension.name) + ":" + std::to_string(&script - extension.scripts) + ">";
    const quor::Scoped module(agent, has_specifier ? host_data(agent).modules.embedded(agent, script)
                                                   : create_embedded_module(agent, script, name));
    TRY(quor::load_link_and_evaluate_module(agent, *module, gc));
    return *module;
}

// --- Scripts that run when one of their globals is first touched. Until then each is an accessor that the engine knows
//     as lazy: getOwnPropertyDescriptor touches it, too.

struct LazyGlobal {
    std::string_view name;
    char mark;  // see ScriptSource::globals; 0: none

    /// The object that it is a property of. Word 0: a script has replaced `__quillmere__`.
    quor::Index<quor::ObjectRecord> holder(Agent& agent) const {
        const quor::Object global = agent.realm().global_object;
        if (mark != '.') return quor::Index<quor::ObjectRecord>(global);
        const Value ops = quor::lookup_own(agent, global, quor::to_key(agent.heap, "__quillmere__")).value;
        return ops.tag() == quor::Tag::Object ? quor::Index<quor::ObjectRecord>(ops)
                                              : quor::Index<quor::ObjectRecord>();
    }
};
std::vector<LazyGlobal> globals_of(const ScriptSource& script) {
    std::vector<LazyGlobal> globals;
    globals.reserve(std::ranges::count(script.globals, ' ') + 1);
    for (std::string_view rest = script.globals; !rest.empty();) {
        const std::string_view word = rest.substr(0, rest.find(' '));
        rest.remove_prefix(std::min(rest.size(), word.size() + 1));
        const bool marked = std::string_view("+@.").contains(word[0]);
        globals.push_back({word.substr(marked), marked ? word[0] : '\0'});
    }
    return globals;
}

/// The script's own globals that nobody has touched become plain properties, which the script then sets. False: there
/// is none, so the script has begun.
bool wake(Agent& agent, const std::vector<LazyGlobal>& globals) {
    bool waits = false;
    for (const LazyGlobal& global : globals) {
        const quor::Index<quor::ObjectRecord> object = global.holder(agent);
        if (global.mark == '@' || !object) continue;
        const auto position =
            quor::position_of(agent.heap, agent.heap[object].shape, quor::to_key(agent.heap, global.name));
        if (!position) continue;
        const std::uint8_t attributes = quor::attributes_at(agent.heap, agent.heap[object].shape, *position);
        const Value accessor = agent.heap.slots[agent.heap[object].slots][*position];
        if (!(attributes & quor::IsAccessor) || !agent.heap[quor::Index<quor::AccessorHeapData>(accessor)].lazy)
            continue;
        quor::set_attributes(agent, object, *position, (attributes & quor::Enumerable) | quor::HiddenAttributes);
        quor::set_slot(agent, object, *position, quor::undefined);
        waits = true;
    }
    return waits;
}

/// Gives the globals that wake() left undefined what the module exports under their names.
ThrowOr<void> set_from_exports(Agent& agent, const std::vector<LazyGlobal>& globals, quor::ModuleIndex module, Gc gc) {
    const quor::Scoped exports(agent, quor::GetModuleNamespace(agent, module));
    for (const LazyGlobal& global : globals) {
        const quor::PropertyKey name = quor::to_key(agent.heap, global.name);
        if (global.mark == '@' || !quor::find_export(agent, *exports, name)) continue;
        const Value value = TRY(quor::Get(agent, *exports, name, gc));
        const quor::PropertyKey key = quor::to_key(agent.heap, global.name);  // the first may have moved
        const quor::Index<quor::ObjectRecord> object = global.holder(agent);
        const auto position = object ? quor::position_of(agent.heap, agent.heap[object].shape, key) : std::nullopt;
        if (position && agent.heap.slots[agent.heap[object].slots][*position] == quor::undefined)
            quor::set_slot(agent, object, *position, value);
    }
    return {};
}

void define_lazy_globals(Agent& agent, const ScriptSource& script);

/// Runs the scripts that wait for the global whose getter or setter runs.
ThrowOr<quor::PropertyKey> touch(Agent& agent, Gc gc) {
    const quor::Object function = agent.running_function();
    const quor::PropertyKey key(agent.heap[quor::Index<quor::BuiltinFunctionHeapData>(function)].data);
    const std::string name = quor::to_utf8(agent, quor::key_text(agent, key));
    for (const Extension& extension : host_data(agent).extensions) {
        for (const ScriptSource* script = extension.scripts; script && !script->name.empty(); ++script) {
            if (!script->globals.contains(name)) continue;  // most of them, so found out quickly
            const std::vector<LazyGlobal> globals = globals_of(*script);
            if (!std::ranges::count(globals, name, &LazyGlobal::name) || !wake(agent, globals)) continue;
            ThrowOr<quor::ModuleIndex> module = run_script(agent, extension, *script, gc);
            if (!module.threw() && !set_from_exports(agent, globals, module.take(), gc).threw()) continue;
            // It was too deep in the stack, say: the next time it may work.
            define_lazy_globals(agent, *script);
            host_data(agent).modules.forget_failed(agent);
            return quor::Threw{};
        }
    }
    return quor::to_key(agent.heap, name);
}
ThrowOr<> get_lazy(Agent& agent, Value this_value, Arguments, Gc gc) {
    const quor::Scoped receiver(agent, this_value);
    const quor::PropertyKey key = TRY(touch(agent, gc));
    return quor::GetV(agent, *receiver, key, gc);
}
ThrowOr<> set_lazy(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const quor::Scoped receiver(agent, TRY(quor::ToObject(agent, this_value)));
    const quor::PropertyKey key = TRY(touch(agent, gc));
    TRY(quor::Set(agent, *receiver, key, arguments[0], quor::OnRefusal::Throw, gc));
    return quor::undefined;
}

void define_lazy_globals(Agent& agent, const ScriptSource& script) {
    for (const LazyGlobal& global : globals_of(script)) {
        const quor::Index<quor::ObjectRecord> object = global.holder(agent);
        if (global.mark == '@' || !object) continue;
        const quor::PropertyKey key = quor::to_key(agent.heap, global.name);
        const auto function = [&](quor::NativeFunction code, std::uint8_t length) {
            return quor::create_builtin_function(agent, code, length, key.value(), key.value());
        };
        const quor::AccessorHeapData accessor{function(get_lazy, 0), function(set_lazy, 1), true};
        const Value value(agent.heap.make(accessor).word());
        const auto attributes = static_cast<std::uint8_t>(quor::Configurable | quor::IsAccessor |
                                                          (global.mark == '+' ? quor::Enumerable : 0));
        if (const auto position = quor::position_of(agent.heap, agent.heap[object].shape, key)) {
            quor::set_attributes(agent, object, *position, attributes);
            quor::set_slot(agent, object, *position, value);
        } else {
            quor::add_property(agent, object, key, value, attributes);
        }
    }
}

}

std::expected<void, CoreError> install_extensions(HostData& host, Gc gc) {
    Agent& agent = *host.agent;
    if (auto defined = define_ops(agent, host.extensions); !defined) return defined;
    for (const Extension& extension : host.extensions) {
        for (const ScriptSource* script = extension.scripts; script && !script->name.empty(); ++script) {
            if (!script->globals.empty()) {
                define_lazy_globals(agent, *script);
            } else if (run_script(agent, extension, *script, gc).threw()) {
                return fail(extension.name, take_thrown(agent, ErrorKind::RuntimeError, gc).message);
            }
        }
    }
    return {};
}

}
