// Shapes and the storage of ordinary objects.
//
// The transitions of all shapes stand in one table of the heap. Its hashes are made of what leads from the root shape
// to the child, never of record numbers, so they stay right when records move.

#include "engine/objects/inline_cache.h"
#include "engine/values/hash.h"
#include "engine/values/string.h"

namespace quor {

namespace {

/// Keys of transitions that add none. No property has a key of this kind.
PropertyKey marker(Integrity level) { return PropertyKey(Word(Tag::Boolean, std::uint32_t(level))); }

void append_key(Heap& heap, KeyList& list, PropertyKey key, std::uint8_t attributes) {
    list.keys.push_back(key);
    list.attributes.push_back(attributes);
    if (key.index() == heap.fresh_key) heap.fresh_key = 0;
}

/// Adds the keys that the index doesn't have yet.
void complete_index(const Heap& heap, const KeyList& list) {
    const auto count = static_cast<std::uint32_t>(list.keys.size());
    const auto hash_at = [&](std::uint32_t position) { return hash(heap, list.keys[position]); };
    const auto is_used = [&](std::uint32_t position) { return bool(list.keys[position]); };
    if (list.indexed < count / 2 || list.index.size() > 2 * count) {
        list.index.rebuild(count, hash_at, is_used);
    } else {
        for (std::uint32_t position = list.indexed; position < count; ++position) {
            if (is_used(position)) list.index.insert(hash_at(position), position);
        }
    }
    list.indexed = count;
}

void count_key(ObjectShape& shape, PropertyKey key) {
    ++shape.length;
    if (key.is_private()) shape.has_private_keys = true;
    if (key.is_array_index()) shape.has_index_keys = true;
}

/// A list of its own with the shape's keys; deleted ones keep their places.
Index<KeyList> copy_keys(Heap& heap, const ObjectShape& shape) {
    KeyList copy;
    if (shape.length) {
        const KeyList& list = heap[shape.keys];
        copy.keys.assign(list.keys.begin(), list.keys.begin() + shape.length);
        copy.attributes.assign(list.attributes.begin(), list.attributes.begin() + shape.length);
    }
    heap.charge(shape.length * (sizeof(PropertyKey) + 1));
    return heap.make(std::move(copy));
}

/// The shape that (key, attributes) leads to from `from`; `change(child)` turns a copy of that into the child when
/// there is none yet.
Index<ObjectShape> transition(Heap& heap, Index<ObjectShape> from, PropertyKey key, std::uint8_t attributes,
                              auto&& change) {
    const ObjectShape& parent = heap[from];
    const auto leads_to = [&](const ObjectShape& child) {
        return child.parent == from && child.last_key == key && child.last_attributes == attributes;
    };
    if (parent.last_child) {
        const ObjectShape& child = heap[Index<ObjectShape>(parent.last_child)];
        if (leads_to(child) && child.transition_hash) return Index<ObjectShape>(parent.last_child);
    }
    const std::uint64_t mixed = mix(hash(heap, key) + attributes + std::uint64_t{parent.transition_hash} * 31);
    const auto number = static_cast<std::uint32_t>(mixed) | 1u << 31;
    std::uint32_t place =
        heap.shape_transitions.find(number, [&](std::uint32_t at) { return leads_to(heap[Index<ObjectShape>(at)]); });
    if (place == quillmere::HashIndex::none) {
        ObjectShape child = parent;
        child.last_key = key, child.last_attributes = attributes, child.parent = from;
        child.transition_hash = number, child.last_child = 0, child.roots = {};
        change(child);
        place = heap.make(child).number();
        heap.shape_transitions.insert(number, place);
    }
    if (parent.transition_hash) heap.edit(from).last_child = place;  // shape 1 is never visited: it keeps no hint
    return Index<ObjectShape>(place);
}

/// Tells all who remember something of an own shape that it changes in place: see inline_cache.h.
void forget(Agent& agent, Index<ObjectRecord> object) {
    const ObjectShape& shape = agent.heap[agent.heap[object].shape];
    if (shape.is_prototype) ++agent.prototype_epoch;
    if (shape.holds_globals) {
        for (const Index<RealmRecord> realm : agent.realms) ++agent.heap.edit(realm).global_epoch;
    }
    if (shape.remembered) {
        ObjectShape renumbered = shape;
        renumbered.remembered = false;
        agent.heap.edit(object).shape = agent.heap.make(renumbered);
    }
}

ObjectShape& own_shape(Heap& heap, Index<ObjectRecord> object) { return heap.edit(heap[object].shape); }

/// Marks an object as the prototype of something.
Index<ObjectShape> become_prototype(Agent& agent, Index<ObjectRecord> object) {
    ensure_own_shape(agent, object);
    if (!own_shape(agent.heap, object).is_prototype) {
        forget(agent, object);  // sites may write to it past the epoch
        own_shape(agent.heap, object).is_prototype = true;
    }
    return agent.heap[object].shape;
}

/// Closes the gaps that deleted keys left.
void pack(Heap& heap, Index<ObjectRecord> object) {
    ObjectShape& shape = own_shape(heap, object);
    KeyList& list = heap.edit(shape.keys);
    Value* values = heap.slots[heap[object].slots];
    std::uint32_t to = 0;
    for (std::uint32_t from = 0; from < shape.length; ++from) {
        if (!list.keys[from]) continue;
        list.keys[to] = list.keys[from], list.attributes[to] = list.attributes[from], values[to++] = values[from];
    }
    std::fill(values + to, values + shape.length, Value());
    list.keys.resize(to), list.attributes.resize(to);
    shape.length = to, shape.deleted = 0;
    list.index.clear(), list.indexed = 0;
}

std::uint8_t with_integrity(std::uint8_t attributes, Integrity level) {
    if (level >= Integrity::Sealed) attributes &= ~Configurable;
    if (level == Integrity::Frozen) attributes &= ~Writable;
    return attributes;
}

}

std::uint64_t hash(const Heap& heap, PropertyKey key) {
    switch (key.tag()) {
        case Tag::String:
            return key.index() == heap.last_key ? heap.last_key_hash : heap[Index<StringHeapData>(key)].hash;
        case Tag::Symbol: return mix(heap[Index<SymbolHeapData>(key)].hash << 8 | 1);
        case Tag::PrivateName: return mix(heap[Index<PrivateNameHeapData>(key)].hash << 8 | 2);
        default: return hash_word(key);
    }
}

std::optional<std::uint32_t> position_of(const Heap& heap, Index<ObjectShape> shape, PropertyKey key) {
    const std::uint32_t length = heap[shape].length;
    if (!length) return {};
    const KeyList& list = heap[heap[shape].keys];
    if (length <= KeyList::few_keys) {
        for (std::uint32_t position = 0; position < length; ++position) {
            if (list.keys[position] == key) return position;
        }
        return {};
    }
    const std::uint32_t from = list.last_found, to = std::min(from + KeyList::nearby, length);
    for (std::uint32_t position = from; position < to; ++position) {
        if (list.keys[position] == key) return list.last_found = position;
    }
    if (list.keys[0] == key) return list.last_found = 0;
    if (key.tag() == Tag::String && key.index() == heap.fresh_key) return {};
    if (list.indexed < list.keys.size()) complete_index(heap, list);
    const std::uint32_t position = list.index.find(
        hash(heap, key), [&](std::uint32_t at) { return at < list.keys.size() && list.keys[at] == key; });
    if (position >= length) return {};  // none, or a key of a descendant
    return list.last_found = position;
}

Index<ObjectShape> root_shape(Agent& agent, Value prototype, Tag kind) {
    Heap& heap = agent.heap;
    if (!prototype && kind == Tag::Object) return Index<ObjectShape>(1);
    Index<ObjectShape> owner;  // 0: null, or what answers itself
    if (prototype && prototype.tag() != Tag::Proxy && prototype.tag() != Tag::Module) {
        owner = become_prototype(agent, backing_object(agent, Object(prototype)));
        for (Index<ObjectShape> root = heap[owner].roots; root; root = heap[root].roots) {
            if (heap[root].kind == kind) return root;
        }
    }
    ObjectShape root{.prototype = prototype, .kind = kind};
    root.transition_hash = static_cast<std::uint32_t>(mix(heap.next_symbol_hash++)) | 1;
    if (owner) root.roots = heap[owner].roots;
    const Index<ObjectShape> made = heap.make(root);
    if (owner) heap.edit(owner).roots = made;
    return made;
}

Index<ObjectShape> child_shape(Agent& agent, Index<ObjectShape> shape, PropertyKey key, std::uint8_t attributes) {
    Heap& heap = agent.heap;
    QUOR_DEBUG_CHECK(!heap[shape].own);
    return transition(heap, shape, key, attributes, [&](ObjectShape& child) {
        if (!child.length) {
            child.keys = heap.make(KeyList());
        } else if (heap[child.keys].keys.size() != child.length) {  // a sibling went on with the list
            child.keys = copy_keys(heap, child);
        }
        append_key(heap, heap.edit(child.keys), key, attributes);
        if (key == PropertyKey::integer(child.indexes) && attributes == AllAttributes && child.length < 0xFF &&
            (!child.indexes || child.first_index + child.indexes == std::int64_t{child.length})) {
            if (!child.indexes++) child.first_index = static_cast<std::uint8_t>(child.length);
        }
        count_key(child, key);
    });
}

void reserve_slots(Agent& agent, Index<ObjectRecord> object, std::uint32_t count) {
    Heap& heap = agent.heap;
    ObjectRecord& record = heap.edit(object);
    const auto old = static_cast<std::uint32_t>(heap.slots.capacity(record.slots));
    if (count <= old) return;
    // The next objects of the class begin with enough. Plain objects have nothing in common.
    Index<ObjectShape> root = record.shape;
    while (heap[root].parent) root = heap[root].parent;
    const ObjectShape& shape = heap[root];
    if (!shape.own && shape.prototype && count <= dictionary_keys && count > shape.expected_slots &&
        shape.prototype != agent.realm()[Intrinsic::ObjectPrototype])
        heap.edit(root).expected_slots = static_cast<std::uint8_t>(count);

    const std::uint32_t wanted = std::max({count, old * 2, 4u});
    record.slots = old ? heap.grow_slots(record.slots, old, wanted) : heap.make_slots(wanted);
}

Index<ObjectRecord> make_object(Agent& agent, Index<ObjectShape> shape) {
    QUOR_DEBUG_CHECK(!agent.heap[shape].own);
    const std::uint32_t length = std::max<std::uint32_t>(agent.heap[shape].length, agent.heap[shape].expected_slots);
    return agent.heap.make(ObjectRecord{shape, length ? agent.heap.make_slots(length) : Slots()});
}

void add_property(Agent& agent, Index<ObjectRecord> object, PropertyKey key, Value value, std::uint8_t attributes) {
    Heap& heap = agent.heap;
    const std::uint32_t position = heap[heap[object].shape].length;
    reserve_slots(agent, object, position + 1);
    if (position >= dictionary_keys) ensure_own_shape(agent, object);
    if (heap[heap[object].shape].own) {
        forget(agent, object);
        ObjectShape& shape = own_shape(heap, object);
        if (!shape.keys) shape.keys = heap.make(KeyList());
        append_key(heap, heap.edit(shape.keys), key, attributes);
        count_key(shape, key);
        heap.charge(2 * sizeof(PropertyKey));
    } else {
        const Index<ObjectShape> next = child_shape(agent, heap[object].shape, key, attributes);
        heap.edit(object).shape = next;
    }
    heap.slots[heap[object].slots][position] = value;
}

void put_property(Agent& agent, Index<ObjectRecord> object, PropertyKey key, Value value) {
    if (const auto position = position_of(agent.heap, agent.heap[object].shape, key)) {
        set_slot(agent, object, *position, value);
    } else {
        add_property(agent, object, key, value, AllAttributes);
    }
}

bool copy_all(Agent& agent, Index<ObjectRecord> to, Index<ObjectRecord> from) {
    Heap& heap = agent.heap;
    const Index<ObjectShape> shared = heap[from].shape;
    const ObjectShape &old = heap[heap[to].shape], &shape = heap[shared];
    if (old.length || old.own || !old.extensible || shape.own || !shape.extensible || shape.has_private_keys ||
        shape.prototype != old.prototype || shape.kind != old.kind)
        return false;
    if (!shape.length) return true;
    const auto is_plain = [](std::uint8_t attributes) { return attributes == AllAttributes; };
    if (!std::ranges::all_of(std::span(heap[shape.keys].attributes).first(shape.length), is_plain)) return false;
    const Slots slots = heap.make_slots(shape.length);
    std::copy_n(heap.slots[heap[from].slots], shape.length, heap.slots[slots]);
    heap.edit(to) = {shared, slots};
    return true;
}

bool copy_plain(Agent& agent, Index<ObjectRecord> to, Index<ObjectRecord> from, std::span<const Value> without) {
    Heap& heap = agent.heap;
    const Index<ObjectShape> shape = heap[from].shape;
    if (heap[shape].has_index_keys) return false;  // their order is another one
    for (std::uint32_t position = 0; position < heap[shape].length; ++position) {
        const KeyList& list = heap[heap[shape].keys];
        const PropertyKey key = list.keys[position];
        const std::uint8_t attributes = list.attributes[position];
        if (!key || key.is_private() || !(attributes & Enumerable) || std::ranges::count(without, key.value()))
            continue;
        const Value value = heap.slots[heap[from].slots][position];
        const std::optional<std::uint32_t> place = position_of(heap, heap[to].shape, key);
        if (attributes & IsAccessor || (place && attributes_at(heap, heap[to].shape, *place) != AllAttributes))
            return false;
        place ? set_slot(agent, to, *place, value) : add_property(agent, to, key, value, AllAttributes);
    }
    return true;
}

namespace {

constexpr std::uint32_t shared_after_deletion = 8;  // keys

/// Takes a key out of a small object that shares its shape, which then gets the shape that the other keys lead to.
void remove_from_shared(Agent& agent, Index<ObjectRecord> object, std::uint32_t position) {
    Heap& heap = agent.heap;
    Index<ObjectShape> shape = heap[object].shape;
    const std::uint32_t length = heap[shape].length;
    std::array<PropertyKey, shared_after_deletion> keys;
    std::array<std::uint8_t, shared_after_deletion> attributes;
    std::copy_n(heap[heap[shape].keys].keys.begin(), length, keys.begin());
    std::copy_n(heap[heap[shape].keys].attributes.begin(), length, attributes.begin());
    while (heap[shape].parent) shape = heap[shape].parent;
    Value* values = heap.slots[heap[object].slots];
    std::uint32_t to = 0;
    for (std::uint32_t from = 0; from < length; ++from) {
        if (from == position) continue;
        shape = child_shape(agent, shape, keys[from], attributes[from]);
        values[to++] = values[from];
    }
    values[to] = Value();
    heap.edit(object).shape = shape;
}

}

void remove_property(Agent& agent, Index<ObjectRecord> object, std::uint32_t position) {
    Heap& heap = agent.heap;
    const ObjectShape& current = heap[heap[object].shape];
    heap.slots[heap[object].slots][position] = Value();
    if (!current.own && current.parent && position == current.length - 1 && heap[current.parent].length == position) {
        heap.edit(object).shape = current.parent;
        return;
    }
    if (!current.own && current.extensible && current.length <= shared_after_deletion)
        return remove_from_shared(agent, object, position);
    ensure_own_shape(agent, object);
    forget(agent, object);
    ObjectShape& shape = own_shape(heap, object);
    KeyList& list = heap.edit(shape.keys);
    list.keys[position] = PropertyKey();
    ++shape.deleted;
    while (shape.length && !list.keys.back()) {
        list.keys.pop_back(), list.attributes.pop_back();
        --shape.length, --shape.deleted;
    }
    list.indexed = std::min(list.indexed, shape.length);
    if (shape.deleted > 8 && shape.deleted > shape.length / 2) pack(heap, object);
}

void remove_indexes(Agent& agent, Index<ObjectRecord> object) {
    ensure_own_shape(agent, object);
    forget(agent, object);
    ObjectShape& shape = own_shape(agent.heap, object);
    for (PropertyKey& key : agent.heap.edit(shape.keys).keys) {
        if (key.is_array_index()) key = PropertyKey();
    }
    shape.has_index_keys = false;
    pack(agent.heap, object);
}

void set_attributes(Agent& agent, Index<ObjectRecord> object, std::uint32_t position, std::uint8_t attributes) {
    Heap& heap = agent.heap;
    const Index<ObjectShape> shape = heap[object].shape;
    if (attributes_at(heap, shape, position) == attributes) return;
    if (heap[shape].own) {
        forget(agent, object);
        heap.edit(own_shape(heap, object).keys).attributes[position] = attributes;
        return;
    }
    // Whose attributes change back and forth would get an ever longer chain of shapes.
    constexpr std::uint32_t most_changes = 16;
    std::uint32_t changes = 0;
    for (Index<ObjectShape> each = shape, parent;
         (parent = heap[each].parent) && heap[parent].length == heap[each].length; each = parent) {
        if (++changes < most_changes) continue;
        ensure_own_shape(agent, object);
        return set_attributes(agent, object, position, attributes);
    }
    const PropertyKey key = heap[heap[shape].keys].keys[position];
    const Index<ObjectShape> next = transition(heap, shape, key, attributes, [&](ObjectShape& child) {
        child.keys = copy_keys(heap, child);
        child.indexes = 0;
        heap.edit(child.keys).attributes[position] = attributes;
    });
    heap.edit(object).shape = next;
}

void set_slot(Agent& agent, Index<ObjectRecord> object, std::uint32_t position, Value value) {
    Value& slot = agent.heap.slots[agent.heap[object].slots][position];
    if ((slot.is_function_kind() || slot.tag() == Tag::Accessor) && agent.heap[agent.heap[object].shape].is_prototype)
        ++agent.prototype_epoch;
    slot = value;
}

void set_prototype(Agent& agent, Index<ObjectRecord> object, Value prototype) {
    Heap& heap = agent.heap;
    const Index<ObjectShape> old = heap[object].shape;
    if (heap[old].prototype == prototype) return;
    const Index<ObjectShape> root = root_shape(agent, prototype, heap[old].kind);
    if (heap[old].own) {
        forget(agent, object);
        own_shape(heap, object).prototype = prototype;
        return;
    }
    Index<ObjectShape> shape = root;
    for (std::uint32_t position = 0; position < heap[old].length; ++position) {
        const KeyList& list = heap[heap[old].keys];
        shape = child_shape(agent, shape, list.keys[position], list.attributes[position]);
    }
    heap.edit(object).shape = shape;
    if (!heap[old].extensible) set_integrity(agent, object, Integrity::NotExtensible);
}

void set_integrity(Agent& agent, Index<ObjectRecord> object, Integrity level) {
    Heap& heap = agent.heap;
    const auto change = [&](ObjectShape& shape) {
        shape.extensible = false;
        if (!shape.length || level == Integrity::NotExtensible) return;
        KeyList& list = heap.edit(shape.keys);
        for (std::uint32_t i = 0; i < shape.length; ++i) {
            if (!list.keys[i].is_private()) list.attributes[i] = with_integrity(list.attributes[i], level);
        }
    };
    if (heap[heap[object].shape].own) {
        forget(agent, object);
        return change(own_shape(heap, object));
    }
    const Index<ObjectShape> next = transition(heap, heap[object].shape, marker(level), 0, [&](ObjectShape& child) {
        if (level != Integrity::NotExtensible) child.keys = copy_keys(heap, child);
        change(child);
    });
    heap.edit(object).shape = next;
}

void ensure_own_shape(Agent& agent, Index<ObjectRecord> object) {
    Heap& heap = agent.heap;
    if (heap[heap[object].shape].own) return;
    ObjectShape shape = heap[heap[object].shape];
    shape.keys = shape.length ? copy_keys(heap, shape) : Index<KeyList>();
    shape.own = true;
    shape.parent = {}, shape.last_key = {}, shape.roots = {};
    shape.transition_hash = shape.last_child = shape.indexes = 0;
    const Index<ObjectShape> made = heap.make(shape);
    heap.edit(object).shape = made;
}

void expect_properties(Agent& agent, Index<ObjectRecord> object, std::uint32_t count) {
    Heap& heap = agent.heap;
    ensure_own_shape(agent, object);
    ObjectShape& shape = own_shape(heap, object);
    reserve_slots(agent, object, shape.length + count);
    if (!shape.keys) shape.keys = heap.make(KeyList());
    KeyList& list = heap.edit(shape.keys);
    list.keys.reserve(shape.length + count), list.attributes.reserve(shape.length + count);
}

void hold_globals(Agent& agent, Index<ObjectRecord> object) {
    ensure_own_shape(agent, object);
    own_shape(agent.heap, object).holds_globals = true;
}

}
