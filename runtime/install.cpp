#include "runtime/install.h"

#include <algorithm>
#include <unordered_map>

#include "engine/objects/operations.h"
#include "runtime/lazy_globals.h"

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

}

std::expected<void, CoreError> install_extensions(Agent& agent) {
    if (auto defined = define_ops(agent, host_data(agent).extensions); !defined) return defined;
    define_lazy_globals(agent);
    return {};
}

}
