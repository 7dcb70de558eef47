// 24.1.5 Map Iterator Objects, 24.2.6 Set Iterator Objects, and what all collections share

#include "engine/builtins/collections/collections.h"
#include "engine/execution/builtin_table.h"
#include "engine/objects/array.h"

namespace quor {

namespace {

/// The next value of a Map or Set iterator, or the word `finished`.
template <class Record>
Value step(Agent& agent, Index<CollectionIteratorHeapData> index) {
    CollectionIteratorHeapData& iterator = agent.heap.edit(index);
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

ThrowOr<> next(Agent& agent, Value this_value, Tag tag, std::string_view message) {
    if (this_value.tag() != tag) return agent.throw_type_error(message);
    const Value value = step_collection(agent, Object(this_value));
    return value == finished ? create_iterator_result(agent, undefined, true)
                             : create_iterator_result(agent, value, false);
}

constexpr BuiltinProperty map_iterator_properties[] = {{"next", 0, map_iterator_next}, tag("Map Iterator")};
constexpr BuiltinProperty set_iterator_properties[] = {{"next", 0, set_iterator_next}, tag("Set Iterator")};

}

Value step_collection(Agent& agent, Object iterator) {
    const Index<CollectionIteratorHeapData> index(iterator);
    return iterator.tag() == Tag::MapIterator ? step<MapHeapData>(agent, index) : step<SetHeapData>(agent, index);
}

/// 24.1.5.2.1 %MapIteratorPrototype%.next ( )
ThrowOr<> map_iterator_next(Agent& agent, Value this_value, Arguments, Gc) {
    return next(agent, this_value, Tag::MapIterator, "MapIterator expected");
}
/// 24.2.6.2.1 %SetIteratorPrototype%.next ( )
ThrowOr<> set_iterator_next(Agent& agent, Value this_value, Arguments, Gc) {
    return next(agent, this_value, Tag::SetIterator, "SetIterator expected");
}

Object create_collection_iterator(Agent& agent, Tag tag, Object target, CollectionIteratorHeapData::Kind kind) {
    CollectionIteratorHeapData record;
    record.target = target, record.kind = kind;
    return Object(tag, agent.heap.make(record).number());
}

ThrowOr<void> add_from_iterable(Agent& agent, Object collection, Value iterable, Value adder, bool pairs, Gc gc) {
    const Scoped object(agent, collection);
    const Scoped method(agent, adder);
    const auto add = [&](Value item) -> ThrowOr<bool> {
        if (!pairs) {
            TRY(Call(agent, *method, *object, {item}, gc));
            return true;
        }
        if (!item.is_object()) return agent.throw_type_error("Invalid iterator next return value");
        const Scoped entry(agent, Object(item));
        const Scoped key(agent, TRY(Get(agent, *entry, PropertyKey::integer(0), gc)));
        const Value value = TRY(Get(agent, *entry, PropertyKey::integer(1), gc));
        TRY(Call(agent, *method, *object, {*key, value}, gc));
        return true;
    };
    return for_of(agent, iterable, add, gc);
}

const BuiltinObject builtins::map_iterator_prototype{Intrinsic::MapIteratorPrototype, map_iterator_properties,
                                                     Intrinsic::IteratorPrototype};
const BuiltinObject builtins::set_iterator_prototype{Intrinsic::SetIteratorPrototype, set_iterator_properties,
                                                     Intrinsic::IteratorPrototype};

}
