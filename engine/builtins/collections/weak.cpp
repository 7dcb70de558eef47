// 24.3 WeakMap Objects, 24.4 WeakSet Objects, 26.1 WeakRef Objects, 26.2 FinalizationRegistry Objects

#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"
#include "engine/execution/host_hooks.h"

namespace quor {

namespace {

using namespace collection_builtins;

Value weak_map_set(Agent& agent, Value this_value, Arguments arguments);
Value weak_set_add(Agent& agent, Value this_value, Arguments arguments);

/// 9.13 CanBeHeldWeakly: objects, and symbols that Symbol.for didn't make
bool CanBeHeldWeakly(const Heap& heap, Value value) {
    return value.is_object() || (value.is_symbol() && !heap[Index<SymbolHeapData>(value)].registered);
}

Threw throw_invalid_weak_key(Agent& agent, Value value) {
    return agent.throw_type_error(display_text(agent, value) + " is not a non-null object or unique symbol");
}

// --- WeakMap

/// 24.3.1.1 WeakMap ( [ iterable ] )
ThrowOr<> construct_weak_map(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("WeakMap Constructor requires 'new'");
    const Scoped map(agent, TRY(construct_collection<WeakMapHeapData>(agent, Tag::WeakMap, new_target,
                                                                      Intrinsic::WeakMapPrototype, gc)));
    TRY(fill_collection(agent, *map, arguments[0], "set", weak_map_set, "expected 'add' to be a function", gc));
    return *map;
}

/// 24.3.3.5 WeakMap.prototype.set ( key, value )
Value weak_map_set(Agent& agent, Value this_value, Arguments arguments) {
    WeakMapHeapData* const map = record_of<WeakMapHeapData>(agent, this_value);
    if (!map || !CanBeHeldWeakly(agent.heap, arguments[0])) return {};
    map->table.entries[map->table.find_or_insert(agent.heap, arguments[0])].value = arguments[1];
    return this_value;
}
/// What is left for a frame: they throw for another receiver, set() also for a key that can't be held weakly.
ThrowOr<> refuse_map(Agent& agent, Value this_value, Arguments arguments, Gc) {
    if (this_value.tag() != Tag::WeakMap) return agent.throw_type_error("Object is not a WeakMap");
    return throw_invalid_weak_key(agent, arguments[0]);
}

// --- WeakSet

/// 24.4.1.1 WeakSet ( [ iterable ] )
ThrowOr<> construct_weak_set(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("calling a builtin WeakSet constructor without new is forbidden");
    const Scoped set(agent, TRY(construct_collection<WeakSetHeapData>(agent, Tag::WeakSet, new_target,
                                                                      Intrinsic::WeakSetPrototype, gc)));
    TRY(fill_collection(agent, *set, arguments[0], "add", weak_set_add, "Not a callable object", gc));
    return *set;
}

/// 24.4.3.1 WeakSet.prototype.add ( value )
Value weak_set_add(Agent& agent, Value this_value, Arguments arguments) {
    WeakSetHeapData* const set = record_of<WeakSetHeapData>(agent, this_value);
    if (!set || !CanBeHeldWeakly(agent.heap, arguments[0])) return {};
    set->table.find_or_insert(agent.heap, arguments[0]);
    return this_value;
}
/// See refuse_map().
ThrowOr<> refuse_set(Agent& agent, Value this_value, Arguments arguments, Gc) {
    if (this_value.tag() != Tag::WeakSet) return agent.throw_type_error("Expected this to be WeakSet");
    return throw_invalid_weak_key(agent, arguments[0]);
}

// --- WeakRef

/// 9.11 AddToKeptObjects: until the job ends. What is asked for again and again doesn't pile up.
void keep_alive(Agent& agent, Value target) {
    std::vector<Value>& kept = agent.kept_alive;
    if (kept.size() == kept.capacity()) {
        std::ranges::sort(kept, {}, &Value::bits);
        const auto repeated = std::ranges::unique(kept);
        kept.erase(repeated.begin(), repeated.end());
        kept.reserve(std::max<std::size_t>(kept.size() * 2, 16));
    }
    kept.push_back(target);
}

/// 26.1.1.1 WeakRef ( target )
ThrowOr<> construct_weak_ref(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("calling a builtin WeakRef constructor without new is forbidden");
    if (!CanBeHeldWeakly(agent.heap, arguments[0])) return throw_invalid_weak_key(agent, arguments[0]);
    const Object reference =
        TRY(construct_collection<WeakRefHeapData>(agent, Tag::WeakRef, new_target, Intrinsic::WeakRefPrototype, gc));
    agent.heap.edit(Index<WeakRefHeapData>(reference)).target = arguments[0];
    keep_alive(agent, arguments[0]);
    return reference;
}

/// 26.1.3.2 WeakRef.prototype.deref ( )
ThrowOr<> deref(Agent& agent, Value this_value, Arguments, Gc) {
    if (this_value.tag() != Tag::WeakRef)
        return agent.throw_type_error("Receiver of WeakRef.deref call is not a WeakRef");
    const Value target = agent.heap[Index<WeakRefHeapData>(this_value)].target;
    if (!target) return undefined;
    keep_alive(agent, target);
    return target;
}

// --- FinalizationRegistry

ThrowOr<FinalizationRegistryHeapData*> this_registry(Agent& agent, Value value) {
    if (value.tag() != Tag::FinalizationRegistry)
        return agent.throw_type_error("Expected this to be FinalizationRegistry");
    return &agent.heap.edit(Index<FinalizationRegistryHeapData>(value));
}

/// 26.2.1.1 FinalizationRegistry ( cleanupCallback )
ThrowOr<> construct_registry(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    if (!new_target) return agent.throw_type_error("FinalizationRegistry Constructor requires 'new'");
    if (!is_callable(agent, arguments[0])) return agent.throw_type_error("cleanupCallback is not a function");
    const Object registry = TRY(construct_collection<FinalizationRegistryHeapData>(
        agent, Tag::FinalizationRegistry, new_target, Intrinsic::FinalizationRegistryPrototype, gc));
    agent.heap.edit(Index<FinalizationRegistryHeapData>(registry)).callback = arguments[0];
    return registry;
}

/// 26.2.3.2 FinalizationRegistry.prototype.register ( target, heldValue [ , unregisterToken ] )
ThrowOr<> register_target(Agent& agent, Value this_value, Arguments arguments, Gc) {
    FinalizationRegistryHeapData& registry = *TRY(this_registry(agent, this_value));
    const Value token = arguments[2];
    if (!CanBeHeldWeakly(agent.heap, arguments[0]))
        return agent.throw_type_error("expected target to be an object or symbol");
    if (arguments[0] == arguments[1]) return agent.throw_type_error("target cannot be the held value");
    if (!token.is_undefined() && !CanBeHeldWeakly(agent.heap, token)) {
        return agent.throw_type_error("unregisterToken must be undefined, object, or a symbol");
    }
    if (registry.by_token && !token.is_undefined()) registry.by_token->emplace(token.bits(), registry.cells.size());
    agent.heap.charge(sizeof registry.cells[0]);
    registry.cells.push_back({arguments[0], arguments[1], token.is_undefined() ? Value() : token});
    return undefined;
}

/// 26.2.3.3 FinalizationRegistry.prototype.unregister ( unregisterToken )
ThrowOr<> unregister(Agent& agent, Value this_value, Arguments arguments, Gc) {
    FinalizationRegistryHeapData& registry = *TRY(this_registry(agent, this_value));
    const Value token = arguments[0];
    if (!CanBeHeldWeakly(agent.heap, token))
        return agent.throw_type_error("unregisterToken must be undefined, object, or a symbol");
    auto& places = registry.by_token;
    if (!places) {
        places.emplace();
        for (std::size_t i = 0; i < registry.cells.size(); ++i) {
            if (registry.cells[i].token) places->emplace(registry.cells[i].token.bits(), i);
        }
    }
    const auto [first, last] = places->equal_range(token.bits());
    const bool found = first != last;
    for (auto place = first; place != last; ++place) registry.cells[place->second] = {};
    places->erase(first, last);
    return boolean(found);
}

constexpr BuiltinProperty weak_map_properties[] = {
    link("constructor", Intrinsic::WeakMap),      {"delete", 1, refuse_map, remove<WeakMapHeapData>},
    {"get", 1, refuse_map, get<WeakMapHeapData>}, {"has", 1, refuse_map, has<WeakMapHeapData>},
    {"set", 2, refuse_map, weak_map_set},         tag("WeakMap"),
};
constexpr BuiltinProperty weak_set_properties[] = {
    {"add", 1, refuse_set, weak_set_add},
    link("constructor", Intrinsic::WeakSet),
    {"delete", 1, refuse_set, remove<WeakSetHeapData>},
    {"has", 1, refuse_set, has<WeakSetHeapData>},
    tag("WeakSet"),
};
constexpr BuiltinProperty weak_ref_properties[] = {
    link("constructor", Intrinsic::WeakRef), {"deref", 0, deref}, tag("WeakRef")};
constexpr BuiltinProperty registry_properties[] = {
    link("constructor", Intrinsic::FinalizationRegistry),
    {"register", 2, register_target},
    {"unregister", 1, unregister},
    tag("FinalizationRegistry"),
};
template <Intrinsic prototype>
constexpr BuiltinProperty only_prototype[] = {link("prototype", prototype, Attributes(0))};

}

namespace {

void enqueue_clean_up(Agent& agent, Value registry) {
    agent.heap.edit(Index<FinalizationRegistryHeapData>(registry)).queued = true;
    Job job;
    job.kind = Job::CleanUp;
    job.target = registry;
    agent.host.enqueue_job(agent, job);
}

}

/// Held values whose targets are gone wait for a clean-up job.
void FinalizationRegistryHeapData::after_collection(Agent& agent) {
    by_token.reset();
    std::erase_if(cells, [&](const Cell& cell) {
        if (!cell.target && cell.held) pending.push_back(cell.held);
        return !cell.target;
    });
    if (cells.size() < cells.capacity() / 4) cells.shrink_to_fit();
    if (pending.empty() || queued) return;
    const auto place = static_cast<std::uint32_t>(this - &agent.heap.edit(Index<FinalizationRegistryHeapData>(0)));
    enqueue_clean_up(agent, Value(Tag::FinalizationRegistry, place));
}

/// 9.12 CleanupFinalizationRegistry
ThrowOr<void> clean_up_registry(Agent& agent, Object registry, Gc gc) {
    const Scoped object(agent, registry);
    const auto record = [&]() -> FinalizationRegistryHeapData& {
        return agent.heap.edit(Index<FinalizationRegistryHeapData>(*object));
    };
    record().queued = false;
    bool threw = false;
    std::ptrdiff_t done = 0;
    while (!threw && done < std::ssize(record().pending)) {
        const Value held = record().pending[static_cast<std::size_t>(done++)];
        threw = Call(agent, record().callback, undefined, {held}, gc).threw();
    }
    record().pending.erase(record().pending.begin(), record().pending.begin() + done);
    record().pending.shrink_to_fit();
    if (!threw) return {};
    if (!record().pending.empty() && !record().queued) enqueue_clean_up(agent, *object);
    return Threw{};
}

const BuiltinObject builtins::weak_map_prototype{Intrinsic::WeakMapPrototype, weak_map_properties};
const BuiltinConstructor builtins::weak_map{Intrinsic::WeakMap, "WeakMap", 0, construct_weak_map,
                                            only_prototype<Intrinsic::WeakMapPrototype>};
const BuiltinObject builtins::weak_set_prototype{Intrinsic::WeakSetPrototype, weak_set_properties};
const BuiltinConstructor builtins::weak_set{Intrinsic::WeakSet, "WeakSet", 0, construct_weak_set,
                                            only_prototype<Intrinsic::WeakSetPrototype>};
const BuiltinObject builtins::weak_ref_prototype{Intrinsic::WeakRefPrototype, weak_ref_properties};
const BuiltinConstructor builtins::weak_ref{Intrinsic::WeakRef, "WeakRef", 1, construct_weak_ref,
                                            only_prototype<Intrinsic::WeakRefPrototype>};
const BuiltinObject builtins::finalization_registry_prototype{Intrinsic::FinalizationRegistryPrototype,
                                                              registry_properties};
const BuiltinConstructor builtins::finalization_registry{Intrinsic::FinalizationRegistry, "FinalizationRegistry", 1,
                                                         construct_registry,
                                                         only_prototype<Intrinsic::FinalizationRegistryPrototype>};

}
