#include "engine/objects/inline_cache.h"

#include "engine/objects/exotic.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

// In the table, epoch 0 stands for a property of the object itself; this bit of its slot for a read-only one.
constexpr std::uint32_t read_only = 1u << 31;

Agent::CachedLookup& place_in_table(Agent& agent, std::uint32_t shape, PropertyKey key) {
    const std::uint64_t bits = (key.bits() ^ std::uint64_t{shape} << 20) * 0x9E3779B97F4A7C15;
    static_assert(std::tuple_size_v<decltype(agent.lookup_cache)> == 1 << 10);
    return agent.lookup_cache[bits >> 54];
}

/// Where the table says that an ordinary object itself keeps a data property.
struct KnownPlace {
    Value* value = nullptr;  // null: it doesn't know
    Site site;               // shape 0: sites can't know the place
    bool writable = false;
};
inline KnownPlace known_place(const Agent& agent, Index<ObjectRecord> record, PropertyKey key) {
    const ObjectRecord& object = agent.heap[record];
    const Agent::CachedLookup& known = place_in_table(const_cast<Agent&>(agent), object.shape.number(), key);
    if (known.shape != object.shape.number() || known.key != key || known.epoch) return {};
    const std::uint32_t slot = known.slot & ~read_only;
    Value* const value = agent.heap.slots[object.slots] + slot;
    if (!*value || value->tag() == Tag::Accessor) return {};
    return {value, {object.slots.is_large() ? 0 : known.shape, slot}, slot == known.slot};
}

/// The shape that stands for a value, see site_shape(); made when it is the first of its kind.
std::uint32_t shape_for(Agent& agent, Value base) {
    RealmRecord& realm = agent.realm();
    // A new String("a") inherits what "a" does; its own names come from no table.
    if (base.tag() == Tag::PrimitiveObject && !existing_backing_object(agent.heap, Object(base)))
        base = agent.heap[Index<PrimitiveObjectHeapData>(base)].primitive;
    if (const std::uint32_t known = site_shape(agent.heap, realm, base)) return known;
    Value prototype;
    if (!base.is_object()) {
        prototype = realm[prototype_of_primitive(base)];
    } else if (const Intrinsic kind = kind_prototype(base.tag()); kind != Intrinsic::None) {
        prototype = realm[kind];
    }
    if (!prototype) return 0;
    root_shape(agent, prototype, base.tag());  // marks the prototype
    realm.bare_shapes[std::uint8_t(base.tag())] =
        agent.heap.make(ObjectShape{.prototype = prototype, .kind = base.tag()});
    return site_shape(agent.heap, realm, base);
}

/// Where the storage of an object lies, when sites may know its slots.
const Value* small_slots(const Heap& heap, Value base) {
    if (!base.is_ordinary_object() && !base.is_function_kind()) return nullptr;
    const Index<ObjectRecord> record = existing_backing_object(heap, Object(base));
    if (!record || !heap[record].slots || heap[record].slots.is_large()) return nullptr;
    return heap.slots[heap[record].slots];
}

/// What a named property of a value is: from the table, or found and entered there. `computed`: the key changes from
/// call to call, so dictionaries, which change all the time, aren't entered.
PropertySlot find(Agent& agent, Value base, PropertyKey key, std::uint32_t shape, bool computed) {
    const Heap& heap = agent.heap;
    Agent::CachedLookup& known = place_in_table(agent, shape, key);
    if (shape && known.shape == shape && known.key == key && (!known.epoch || known.epoch == agent.prototype_epoch)) {
        PropertySlot slot{.slot = known.slot & ~read_only, .holder = known.epoch ? known.holder : Object(base)};
        if (!slot.holder) return slot;
        const ObjectRecord& record = heap[existing_backing_object(heap, slot.holder)];
        slot.value = heap.slots[record.slots][slot.slot];
        slot.kind = slot.value.tag() == Tag::Accessor ? PropertySlot::Accessor : PropertySlot::Data;
        slot.stored = true;
        if (slot.value) return slot;
    }
    const bool primitive = !base.is_object();
    PropertySlot slot = lookup(agent, primitive ? agent.realm()[prototype_of_primitive(base)] : Object(base), key);
    if (!shape || !slot.stable || slot.kind == PropertySlot::Exotic) return slot;
    if (ObjectShape& own = agent.heap.edit(Index<ObjectShape>(shape)); own.own) {
        if (computed && !own.is_prototype) return slot;
        own.remembered = true;
    }
    const bool inherited = slot.holder != base;
    if (inherited) {
        known = {shape, agent.prototype_epoch, key, slot.slot, slot.holder};
    } else {
        known = {shape, 0, key, slot.attributes & Writable ? slot.slot : slot.slot | read_only, Object()};
    }
    return slot;
}

}

PropertySlot lookup_known(Agent& agent, Object object, PropertyKey key) {
    if (key.is_integer()) return lookup(agent, object, key);
    return find(agent, object, key, shape_for(agent, object), true);
}

namespace {

bool is_own_data(const PropertySlot& slot, Value base) {
    return slot.kind == PropertySlot::Data && slot.stored && slot.stable && slot.holder == base;
}

/// A string's own `length` and characters; word 0: none.
Value string_own(const Agent& agent, Value base, PropertyKey key) {
    if (!base.is_string() || (!key.is_integer() && key != PropertyKey("length"))) return {};
    const String text(base);
    const std::uint32_t length = utf16_length(agent, text);
    if (!key.is_integer()) return Value::integer(length);
    if (std::uint64_t(key.as_integer()) >= length) return {};
    return unit_string(unit_at(agent, text, static_cast<std::uint32_t>(key.as_integer())));
}

}

Value value_in_table(const Agent& agent, Value base, PropertyKey key) {
    if (!base.is_ordinary_object()) return {};
    const Heap& heap = agent.heap;
    Index<ObjectRecord> record(base);
    const std::uint32_t shape = heap[record].shape.number();
    const Agent::CachedLookup& known = place_in_table(const_cast<Agent&>(agent), shape, key);
    if (known.shape != shape || known.key != key) return {};
    if (known.epoch) {
        if (known.epoch != agent.prototype_epoch) return {};
        if (!known.holder) return undefined;
        record = existing_backing_object(heap, known.holder);
    }
    const Value value = heap.slots[heap[record].slots][known.slot & ~read_only];
    return value.tag() == Tag::Accessor ? Value() : value;
}

PropertySlot find_named(Agent& agent, Value base, PropertyKey key) {
    return find(agent, base, key, shape_for(agent, base), false);
}

ThrowOr<> get_named(Agent& agent, Value base, PropertyKey key, Site& site, Gc gc) {
    if (base.is_ordinary_object()) {
        if (const KnownPlace known = known_place(agent, Index<ObjectRecord>(base), key); known.value) {
            if (known.site.shape) site = known.site;
            return *known.value;
        }
    }
    if (const Value own = string_own(agent, base, key)) return own;
    if (key == PropertyKey("prototype") && base.tag() == Tag::ECMAScriptFunction) {
        if (const Value own = function_prototype(agent, Object(base))) return own;
    }
    const std::uint32_t shape = shape_for(agent, base);
    const PropertySlot slot = find(agent, base, key, shape, false);
    if (is_own_data(slot, base) && small_slots(agent.heap, base)) site = {shape, slot.slot};
    return finish_get(agent, slot, key, base, gc);
}

ThrowOr<> get_method(Agent& agent, Value base, PropertyKey key, Site* sites, Gc gc) {
    if (const Value own = string_own(agent, base, key)) return own;
    const std::uint32_t shape = shape_for(agent, base);
    const PropertySlot slot = find(agent, base, key, shape, false);
    if (is_own_data(slot, base)) {
        if (small_slots(agent.heap, base))
            sites[0] = {shape, 0}, sites[1] = std::bit_cast<Site>(Value::integer(slot.slot));
    } else if (shape && slot.stored && slot.stable && slot.value.is_function_kind()) {
        sites[0] = {shape, agent.prototype_epoch}, sites[1] = std::bit_cast<Site>(slot.value);
    }
    return finish_get(agent, slot, key, base, gc);
}

ThrowOr<> get_element(Agent& agent, Value base, PropertyKey key, Gc gc) {
    if (const Value own = string_own(agent, base, key)) return own;
    const std::uint32_t shape = key.is_integer() ? 0 : shape_for(agent, base);
    return finish_get(agent, find(agent, base, key, shape, true), key, base, gc);
}

Value* private_field(Agent& agent, Value base, PropertyKey name, Site* sites) {
    if (!base.is_ordinary_object()) return nullptr;
    const Index<ObjectRecord> object(base);
    KnownPlace known = known_place(agent, object, name);
    if (!known.value) {
        PropertySlot slot;
        if (!find_stored(agent.heap, object, name, slot) || !(slot.attributes & Writable)) return nullptr;
        const std::uint32_t shape = agent.heap[object].shape.number();
        if (ObjectShape& own = agent.heap.edit(agent.heap[object].shape); own.own) own.remembered = true;
        place_in_table(agent, shape, name) = {shape, 0, name, slot.slot, Object()};
        known = known_place(agent, object, name);
    }
    if (!known.writable) return nullptr;
    if (known.site.shape) sites[0] = known.site, sites[1] = {name.index(), 0};
    return known.value;
}

namespace {

/// The record that an assignment may go to straight away; 0: another kind of object, or nothing there yet.
Index<ObjectRecord> writable_record(const Heap& heap, Value base) {
    if (base.is_ordinary_object()) return Index<ObjectRecord>(base);
    return base.is_function_kind() ? existing_backing_object(heap, Object(base)) : Index<ObjectRecord>();
}

}

ThrowOr<void> put_named(Agent& agent, Value base, PropertyKey key, Value value, bool strict, Site* sites, Gc gc) {
    Heap& heap = agent.heap;
    if (const Index<ObjectRecord> object = writable_record(heap, base)) {
        const Index<ObjectShape> shape = heap[object].shape;
        if (const KnownPlace known = known_place(agent, object, key); known.value && known.writable) {
            if (!heap[shape].is_prototype) {
                if (known.site.shape) sites[0] = known.site, sites[1] = {};
                *known.value = value;
            } else {
                set_slot(agent, object, known.site.slot, value);
            }
            return {};
        }
        if (sites[1].shape && sites[0].shape == shape.number() && sites[1].slot == agent.prototype_epoch) {
            reserve_slots(agent, object, sites[0].slot + 1);  // all is known; only room was missing
            if (put_remembered(agent, base, value, sites)) return {};
        }
        PropertySlot slot = find(agent, base, key, shape.number(), false);
        if (slot.stored) {
            const Index<ObjectRecord> holder = existing_backing_object(heap, slot.holder);
            slot.attributes = attributes_at(heap, heap[holder].shape, slot.slot);
        }
        if (is_own_data(slot, base) && (slot.attributes & Writable)) {
            if (!heap[shape].is_prototype && !heap[object].slots.is_large()) {
                if (heap[shape].own) heap.edit(shape).remembered = true;
                sites[0] = {shape.number(), slot.slot}, sites[1] = {};
            }
            set_slot(agent, object, slot.slot, value);
            return {};
        }
        const bool gains = slot.kind == PropertySlot::Absent ||
                           (slot.kind == PropertySlot::Data && slot.holder != base && (slot.attributes & Writable));
        if (gains && slot.stable && heap[shape].extensible) {
            const std::uint32_t position = heap[shape].length;
            add_property(agent, object, key, value, AllAttributes);
            const Index<ObjectShape> next = heap[object].shape;
            if (!heap[next].own)
                sites[0] = {shape.number(), position}, sites[1] = {next.number(), agent.prototype_epoch};
            return {};
        }
    }
    const Scoped kept_base(agent, base);
    const Scoped kept_key(agent, key);
    const Object object = TRY(base.is_object() ? ThrowOr<Object>(Object(base)) : ToObject(agent, base));
    if (!TRY(set(agent, object, key, value, base, gc)) && strict) return throw_not_set(agent, *kept_key, *kept_base);
    return {};
}

Threw throw_not_set(Agent& agent, PropertyKey key, Value base) {
    return agent.throw_type_error("Could not set property '" + display_text(agent, key) + "' of " +
                                  display_text(agent, base) + ".");
}

bool put_by_table(Agent& agent, Value base, PropertyKey key, Value value) {
    const Index<ObjectRecord> object = writable_record(agent.heap, base);
    if (!object) return false;
    const KnownPlace known = known_place(agent, object, key);
    if (!known.value || !known.writable) return false;
    set_slot(agent, object, known.site.slot, value);
    return true;
}

bool overwrite(Agent& agent, Value base, PropertyKey key, Value value) {
    if (!key.is_integer() && put_by_table(agent, base, key, value)) return true;
    const Index<ObjectRecord> object = writable_record(agent.heap, base);
    if (!object) return false;
    PropertySlot slot;
    if (!find_stored(agent.heap, object, key, slot) || !(slot.attributes & Writable)) return false;
    set_slot(agent, object, slot.slot, value);
    return true;
}

void define_named(Agent& agent, Object object, PropertyKey key, Value value, Site* sites) {
    Heap& heap = agent.heap;
    const Index<ObjectRecord> record(object);
    const Index<ObjectShape> shape = heap[record].shape;
    if (const std::optional<std::uint32_t> position = position_of(heap, shape, key)) {
        set_attributes(agent, record, *position, AllAttributes);
        set_slot(agent, record, *position, value);
        return;
    }
    const std::uint32_t position = heap[shape].length;
    add_property(agent, record, key, value, AllAttributes);
    const Index<ObjectShape> next = heap[record].shape;
    if (!heap[next].own) sites[0] = {shape.number(), position}, sites[1] = {next.number(), agent.prototype_epoch};
}

}
