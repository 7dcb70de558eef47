// 24.1.5 Map Iterator Objects, 24.2.6 Set Iterator Objects, and what all collections share

#include "engine/builtins/array/array.h"
#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"

namespace quor {

namespace {

template <class Record>
Value step(Agent& agent, Object object) {
    CollectionIteratorHeapData& iterator = agent.heap.edit(Index<CollectionIteratorHeapData>(object));
    if (!iterator.target) return finished;
    const auto& table = agent.heap[Index<Record>(iterator.target)].table;
    const std::uint32_t place = table.next_live(std::max(static_cast<std::uint32_t>(iterator.next), table.first));
    if (place == table.entries.size()) {
        iterator.target = {};
        return finished;
    }
    iterator.next = place + 1;
    const auto& entry = table.entries[place];
    const Value value = value_of(entry);
    if (iterator.kind == CollectionIteratorHeapData::Keys) return entry.key;
    if (iterator.kind == CollectionIteratorHeapData::Values) return value;
    const Value pair[] = {entry.key, value};
    return create_array(agent, pair);
}

constexpr BuiltinProperty map_iterator_properties[] = {{"next", 0, map_iterator_next}, tag("Map Iterator")};
constexpr BuiltinProperty set_iterator_properties[] = {{"next", 0, set_iterator_next}, tag("Set Iterator")};

}

ThrowOr<> step_map_iterator(Agent& agent, Object iterator, Gc) { return step<MapHeapData>(agent, iterator); }
ThrowOr<> step_set_iterator(Agent& agent, Object iterator, Gc) { return step<SetHeapData>(agent, iterator); }

/// 24.1.5.2.1 %MapIteratorPrototype%.next ( )
ThrowOr<> map_iterator_next(Agent& agent, Value this_value, Arguments, Gc) {
    if (this_value.tag() != Tag::MapIterator) return agent.throw_type_error("MapIterator expected");
    return result_of_step(agent, step<MapHeapData>(agent, Object(this_value)));
}
/// 24.2.6.2.1 %SetIteratorPrototype%.next ( )
ThrowOr<> set_iterator_next(Agent& agent, Value this_value, Arguments, Gc) {
    if (this_value.tag() != Tag::SetIterator) return agent.throw_type_error("SetIterator expected");
    return result_of_step(agent, step<SetHeapData>(agent, Object(this_value)));
}

Object create_collection_iterator(Agent& agent, Object target, CollectionIteratorHeapData::Kind kind) {
    CollectionIteratorHeapData record;
    record.target = target, record.kind = kind;
    const bool is_map = target.tag() == Tag::Map;
    (is_map ? agent.heap.edit(Index<MapHeapData>(target)).table.walked
            : agent.heap.edit(Index<SetHeapData>(target)).table.walked) = true;
    return Object(is_map ? Tag::MapIterator : Tag::SetIterator, agent.heap.make(record).number());
}

ThrowOr<void> fill_collection(Agent& agent, Object collection, Value iterable, PropertyKey name, QuickFunction own,
                              std::string_view complaint, Gc gc) {
    if (iterable.is_nullish()) return {};
    const Scoped object(agent, collection);
    const Scoped source(agent, iterable);
    const Scoped method(agent, TRY(Get(agent, collection, name, gc)));
    if (!is_callable(agent, *method)) return agent.throw_type_error(complaint);
    const bool pairs = name == PropertyKey("set");
    const bool plainly = is_builtin(agent.heap, *method, own);
    const auto add = [&](Value key, Value value) -> ThrowOr<bool> {
        Value values[] = {key, value};
        const std::uint32_t count = pairs ? 2 : 1;
        if (!plainly || !own(agent, *object, Arguments(values, count)))
            TRY(Call(agent, *method, *object, std::span<const Value>(values, count), gc));
        return true;
    };
    const auto add_pair = [&](Value item) -> ThrowOr<bool> {
        if (!item.is_object()) return agent.throw_type_error("Invalid iterator next return value");
        const Scoped entry(agent, Object(item));
        const Scoped key(agent, TRY(read_element(agent, *entry, 0, gc)));
        const Value value = TRY(read_element(agent, *entry, 1, gc));
        return add(*key, value);
    };
    if (pairs) return for_of(agent, *source, add_pair, gc);
    return for_of(
        agent, *source, [&](Value item) { return add(item, undefined); }, gc);
}

const BuiltinObject builtins::map_iterator_prototype{Intrinsic::MapIteratorPrototype, map_iterator_properties,
                                                     Intrinsic::IteratorPrototype};
const BuiltinObject builtins::set_iterator_prototype{Intrinsic::SetIteratorPrototype, set_iterator_properties,
                                                     Intrinsic::IteratorPrototype};

}
