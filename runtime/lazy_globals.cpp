// Globals like `fetch` are exports of embedded modules. To run all of these at the start would take longer than most
// scripts do, so a module runs when a script first touches one of its globals:
//
// 1. At the start, each global is an accessor that stands in for the value. The engine hides it from scripts: when they
//    ask for the property's descriptor, it calls the getter first (see AccessorHeapData::lazy).
// 2. The getter or setter makes all stand-ins of the module plain properties, runs the module, and gives them what it
//    exports under their names.
// 3. Then it gets or sets the property again, now a plain one.
//
// A module that throws, since the stack is nearly used up, say, gets its stand-ins back: the next touch tries again.

#include "runtime/lazy_globals.h"

#include <ranges>

#include "engine/objects/operations.h"
#include "runtime/modules/sources.h"

namespace quillmere {

namespace {

/// A word of ScriptSource::globals.
struct LazyGlobal {
    std::string_view name;
    bool enumerable, is_op;

    /// What it is a property of.
    quor::Object holder(Agent& agent) const {
        return is_op ? host_data(agent).modules.ops(agent) : agent.realm().global_object;
    }
    quor::PropertyKey key(Agent& agent) const { return quor::to_key(agent.heap, name); }
};

std::vector<LazyGlobal> globals_of(const ScriptSource& module) {
    std::vector<LazyGlobal> globals;
    for (const auto part : std::views::split(module.globals, ' ')) {
        const std::string_view word(part.begin(), part.end());
        const bool enumerable = word[0] == '+', is_op = word[0] == '.';
        globals.push_back({word.substr(enumerable || is_op), enumerable, is_op});
    }
    return globals;
}

ThrowOr<> get_lazy(Agent& agent, Value this_value, Arguments, Gc gc);
ThrowOr<> set_lazy(Agent& agent, Value this_value, Arguments arguments, Gc gc);

void define_stand_in(Agent& agent, const LazyGlobal& global, Value specifier) {
    const quor::Index<quor::ObjectRecord> holder(global.holder(agent));
    const quor::PropertyKey key = global.key(agent);
    const auto function = [&](quor::NativeFunction code, std::uint8_t length) {
        return quor::create_builtin_function(agent, code, length, key.value(), specifier);
    };
    const quor::AccessorHeapData accessor{function(get_lazy, 0), function(set_lazy, 1), true};
    const Value value(agent.heap.make(accessor).word());
    const std::uint8_t attributes = quor::Configurable | quor::IsAccessor | (global.enumerable ? quor::Enumerable : 0);
    if (const auto position = quor::position_of(agent.heap, agent.heap[holder].shape, key)) {
        quor::set_attributes(agent, holder, *position, attributes);
        quor::set_slot(agent, holder, *position, value);
    } else {
        quor::add_property(agent, holder, key, value, attributes);
    }
}

/// Makes a stand-in a plain property that is undefined. False: a script has deleted or redefined it.
bool remove_stand_in(Agent& agent, const LazyGlobal& global) {
    const quor::Object holder = global.holder(agent);
    const quor::PropertySlot found = quor::lookup_own(agent, holder, global.key(agent));
    if (found.kind != quor::PropertySlot::Accessor ||
        !agent.heap[quor::Index<quor::AccessorHeapData>(found.value)].lazy)
        return false;
    const quor::Index<quor::ObjectRecord> record(holder);
    quor::set_attributes(agent, record, found.slot, (found.attributes & quor::Enumerable) | quor::HiddenAttributes);
    quor::set_slot(agent, record, found.slot, quor::undefined);
    return true;
}

ThrowOr<void> run_module(Agent& agent, const std::string& specifier, std::span<const LazyGlobal> globals, Gc gc) {
    const quor::Scoped exports(agent, TRY(host_data(agent).modules.load_exports(agent, specifier, gc)));
    for (const LazyGlobal& global : globals) {
        if (!quor::find_export(agent, *exports, global.key(agent))) continue;  // the module has defined it itself
        const Value value = TRY(quor::Get(agent, *exports, global.key(agent), gc));
        TRY(quor::Set(agent, global.holder(agent), global.key(agent), value, quor::OnRefusal::Throw, gc));
    }
    return {};
}

/// Gives the global whose getter or setter runs its value, and the module's other globals theirs. Answers its name.
ThrowOr<quor::PropertyKey> touch(Agent& agent, Gc gc) {
    const auto& function = agent.heap[quor::Index<quor::BuiltinFunctionHeapData>(agent.running_function())];
    const quor::Scoped name(agent, quor::PropertyKey(function.name));
    const quor::Scoped specifier(agent, quor::String(function.data));
    const std::string module = quor::to_utf8(agent, *specifier);
    std::vector<LazyGlobal> globals = globals_of(*find_builtin_module(host_data(agent).extensions, module));
    std::erase_if(globals, [&](const LazyGlobal& global) { return !remove_stand_in(agent, global); });
    if (agent.or_out_of_memory([&] { return run_module(agent, module, globals, gc); }).threw()) {
        for (const LazyGlobal& global : globals) define_stand_in(agent, global, *specifier);
        return quor::Threw{};
    }
    return *name;
}

ThrowOr<> get_lazy(Agent& agent, Value this_value, Arguments, Gc gc) {
    const quor::Scoped receiver(agent, this_value);
    const quor::PropertyKey name = TRY(touch(agent, gc));
    return quor::GetV(agent, *receiver, name, gc);
}

ThrowOr<> set_lazy(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const quor::Scoped receiver(agent, TRY(quor::ToObject(agent, this_value)));
    const quor::PropertyKey name = TRY(touch(agent, gc));
    TRY(quor::Set(agent, *receiver, name, arguments[0], quor::OnRefusal::Throw, gc));
    return quor::undefined;
}

}

void define_lazy_globals(Agent& agent) {
    for (const Extension& extension : host_data(agent).extensions) {
        for (const ScriptSource* module = extension.modules; module && !module->name.empty(); ++module) {
            if (module->globals.empty()) continue;
            const quor::String specifier = quor::make_static_string(agent, module->name);
            for (const LazyGlobal& global : globals_of(*module)) define_stand_in(agent, global, specifier);
        }
    }
}

}
