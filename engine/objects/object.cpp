// The internal methods of ordinary objects, and the way from them to all other kinds.

#include "engine/objects/object.h"

#include "engine/bytecode/calls.h"
#include "engine/objects/array.h"
#include "engine/objects/buffer.h"
#include "engine/objects/exotic.h"
#include "engine/objects/inline_cache.h"
#include "engine/objects/module_namespace.h"
#include "engine/objects/proxy.h"
#include "engine/values/compare.h"

namespace quor {

bool find_stored(const Heap& heap, Index<ObjectRecord> record, PropertyKey key, PropertySlot& slot) {
    const ObjectRecord& object = heap[record];
    if (key.is_array_index() && !heap[object.shape].has_index_keys) return false;
    const std::optional<std::uint32_t> position = position_of(heap, object.shape, key);
    if (!position) return false;
    slot.attributes = attributes_at(heap, object.shape, *position);
    slot.kind = slot.attributes & IsAccessor ? PropertySlot::Accessor : PropertySlot::Data;
    slot.value = heap.slots[object.slots][*position];
    slot.slot = *position;
    slot.stored = true;
    return true;
}

std::vector<PropertyKey> stored_keys(const Heap& heap, Index<ObjectRecord> record) {
    const ObjectShape& shape = heap[heap[record].shape];
    std::vector<PropertyKey> keys;
    if (!shape.length) return keys;
    const std::span list(heap[shape.keys].keys.data(), shape.length);
    keys.reserve(shape.length);
    if (shape.has_index_keys) {
        std::ranges::copy_if(list, std::back_inserter(keys), &PropertyKey::is_array_index);
        if (!std::ranges::is_sorted(keys, {}, &PropertyKey::as_integer))
            std::ranges::sort(keys, {}, &PropertyKey::as_integer);
    }
    bool symbols = false;
    for (const PropertyKey key : list) {
        if (key.is_symbol()) symbols = true;
        if (key && !key.is_symbol() && !key.is_private() && !key.is_array_index()) keys.push_back(key);
    }
    if (symbols) std::ranges::copy_if(list, std::back_inserter(keys), &PropertyKey::is_symbol);
    return keys;
}

bool define_stored(Agent& agent, Index<ObjectRecord> record, PropertyKey key, const PropertyDescriptor& descriptor) {
    const Heap& heap = agent.heap;
    PropertySlot slot;
    std::optional<PropertyDescriptor> current;
    if (find_stored(heap, record, key, slot)) current = descriptor_of(heap, slot);
    if (!IsCompatiblePropertyDescriptor(heap, heap[heap[record].shape].extensible, descriptor, current)) return false;
    const PropertyDescriptor merged = merge(current, descriptor);
    if (!current) {
        add_property(agent, record, key, stored_value(agent, merged), attributes_of(merged));
    } else {
        set_attributes(agent, record, slot.slot, attributes_of(merged));
        set_slot(agent, record, slot.slot, stored_value(agent, merged));
    }
    return true;
}

bool delete_stored(Agent& agent, Index<ObjectRecord> record, PropertyKey key) {
    PropertySlot slot;
    if (!find_stored(agent.heap, record, key, slot)) return true;
    if (!(slot.attributes & Configurable)) return false;
    remove_property(agent, record, slot.slot);
    return true;
}

PropertySlot lookup_own(Agent& agent, Object object, PropertyKey key) {
    PropertySlot slot{.holder = object};
    if (!object.is_ordinary_object()) {
        if (answers_itself(object)) return {.kind = PropertySlot::Exotic, .holder = object};
        if (const auto own = exotic_kind(object.tag()).own) {
            switch (own(agent, object, key, slot)) {
                case ExoticKind::Ordinary: break;
                case ExoticKind::NotNow: slot.stable = false; break;
                case ExoticKind::Found:
                case ExoticKind::Stop: slot.stable = false; return slot;
            }
        }
        if (!existing_backing_object(agent.heap, object)) return {.stable = slot.stable};
    }
    if (find_stored(agent.heap, existing_backing_object(agent.heap, object), key, slot)) return slot;
    return {.stable = slot.stable};
}

PropertySlot lookup(Agent& agent, Object start, PropertyKey key) {
    bool stable = !key.is_integer();
    for (Object object = start;;) {
        PropertySlot slot = lookup_own(agent, object, key);
        stable = slot.stable = slot.stable && stable;
        if (slot.kind != PropertySlot::Absent || slot.holder) return slot;
        if (object.tag() == Tag::Array && key.is_array_index() && inherits_no_elements(agent, object)) return slot;
        const Value prototype = ordinary_prototype(agent, object);
        if (!prototype) return slot;
        object = Object(prototype);
    }
}

ThrowOr<> get_prototype_of(Agent& agent, Object object, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_get_prototype_of(agent, object, gc);
    const Value prototype = ordinary_prototype(agent, object);
    return prototype ? prototype : null;
}

/// 10.1.2.1 OrdinarySetPrototypeOf. `prototype`: an object or null
ThrowOr<bool> set_prototype_of(Agent& agent, Object object, Value prototype, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_set_prototype_of(agent, object, prototype, gc);
    const Value current = ordinary_prototype(agent, object);
    if (prototype.is_null()) prototype = Value();
    if (current == prototype) return true;
    const auto is_object_prototype = [&](Index<RealmRecord> realm) {
        return object == agent.heap[realm][Intrinsic::ObjectPrototype];
    };
    if (object.tag() == Tag::Module || std::ranges::any_of(agent.realms, is_object_prototype)) return false;
    if (!TRY(is_extensible(agent, object, gc))) return false;
    for (Value above = prototype; above && !answers_itself(above); above = ordinary_prototype(agent, Object(above))) {
        if (above == object) return false;
    }
    set_prototype(agent, backing_object(agent, object), prototype);
    return true;
}

ThrowOr<bool> is_extensible(Agent& agent, Object object, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_is_extensible(agent, object, gc);
    if (object.tag() == Tag::Module) return false;
    const Index<ObjectRecord> record = existing_backing_object(agent.heap, object);
    return !record || agent.heap[agent.heap[record].shape].extensible;
}

ThrowOr<bool> prevent_extensions(Agent& agent, Object object, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_prevent_extensions(agent, object, gc);
    if (object.tag() == Tag::Module) return true;
    if (!object.is_ordinary_object()) {
        const auto prevent = exotic_kind(object.tag()).prevent_extensions;
        if (prevent && !prevent(agent, object)) return false;
    }
    set_integrity(agent, backing_object(agent, object), Integrity::NotExtensible);
    return true;
}

ThrowOr<std::optional<PropertyDescriptor>> get_own_property(Agent& agent, Object object, PropertyKey key, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_get_own_property(agent, object, key, gc);
    if (object.tag() == Tag::Module) return namespace_get_own_property(agent, object, key);
    const PropertySlot slot = lookup_own(agent, object, key);
    if (slot.kind == PropertySlot::Absent) return std::optional<PropertyDescriptor>();
    if (slot.kind == PropertySlot::Accessor && agent.heap[Index<AccessorHeapData>(slot.value)].lazy) {
        const Scoped kept(agent, object);
        const Scoped kept_key(agent, key);
        TRY(finish_get(agent, slot, key, object, gc));
        return get_own_property(agent, *kept, *kept_key, gc);
    }
    return std::optional(descriptor_of(agent.heap, slot));
}

namespace {

/// What waits to be made comes first: the descriptor may keep its value and attributes.
ThrowOr<bool> define_global(Agent& agent, Object global_, PropertyKey key_, const PropertyDescriptor& descriptor_,
                            Gc gc) {
    const Scoped global(agent, global_);
    const Scoped key(agent, key_);
    const Scoped descriptor(agent, descriptor_);
    TRY(get_own_property(agent, *global, *key, gc));
    return define_stored(agent, Index<ObjectRecord>(*global), *key, *descriptor);
}

}

ThrowOr<bool> define_own_property(Agent& agent, Object object, PropertyKey key, const PropertyDescriptor& descriptor,
                                  Gc gc) {
    if (object.is_ordinary_object()) {
        if (object == agent.realm().global_object) [[unlikely]]
            return define_global(agent, object, key, descriptor, gc);
        return define_stored(agent, Index<ObjectRecord>(object), key, descriptor);
    }
    if (object.tag() == Tag::Proxy) return proxy_define_own_property(agent, object, key, descriptor, gc);
    if (object.tag() == Tag::Module) {
        const std::optional<PropertyDescriptor> current = TRY(namespace_get_own_property(agent, object, key));
        return current && descriptor.configurable != true &&
               descriptor.enumerable.value_or(*current->enumerable) == *current->enumerable &&
               IsCompatiblePropertyDescriptor(agent.heap, false, descriptor, current) &&
               descriptor.writable.value_or(*current->writable) == *current->writable &&
               (!descriptor.value || SameValue(agent.heap, descriptor.value, current->value));
    }
    if (const auto define = exotic_kind(object.tag()).define) {
        // When it has no answer, no script ran, and nothing has moved.
        if (const std::optional<bool> answer = TRY(define(agent, object, key, descriptor, gc))) return *answer;
    }
    return define_stored(agent, backing_object(agent, object), key, descriptor);
}

ThrowOr<bool> HasProperty(Agent& agent, Object object, PropertyKey key, Gc gc) {
    const PropertySlot slot = lookup_known(agent, object, key);
    if (slot.kind != PropertySlot::Exotic) return slot.kind != PropertySlot::Absent;
    if (slot.holder.tag() == Tag::Module) return namespace_has_property(agent, slot.holder, key);
    return proxy_has_property(agent, slot.holder, key, gc);
}

ThrowOr<> get(Agent& agent, Object object, PropertyKey key, Value receiver, Gc gc) {
    return finish_get(agent, lookup_known(agent, object, key), key, receiver, gc);
}

ThrowOr<> finish_get(Agent& agent, const PropertySlot& slot, PropertyKey key, Value receiver, Gc gc) {
    switch (slot.kind) {
        case PropertySlot::Absent: return undefined;
        case PropertySlot::Data: return slot.value;
        case PropertySlot::Accessor: {
            const Value getter = agent.heap[Index<AccessorHeapData>(slot.value)].getter;
            return getter ? Call(agent, getter, receiver, {}, gc) : ThrowOr<>(undefined);
        }
        case PropertySlot::Exotic: break;
    }
    if (slot.holder.tag() == Tag::Proxy) return proxy_get(agent, slot.holder, key, receiver, gc);
    const std::optional<PropertyDescriptor> found = TRY(namespace_get_own_property(agent, slot.holder, key));
    return found ? found->value : undefined;
}

ThrowOr<bool> set(Agent& agent, Object object, PropertyKey key, Value value, Value receiver, Gc gc) {
    return TRY(try_set(agent, object, key, value, receiver, gc)) == SetResult::Done;
}

namespace {

/// 10.1.9.2 OrdinarySetWithOwnDescriptor from step 2.b on: the receiver gets the value.
ThrowOr<SetResult> set_on_receiver(Agent& agent, Value receiver_, PropertyKey key_, Value value_, Gc gc) {
    if (!receiver_.is_object()) return SetResult::ReadOnly;
    const Scoped receiver(agent, Object(receiver_));
    const Scoped key(agent, key_);
    const Scoped value(agent, value_);
    const std::optional<PropertyDescriptor> existing = TRY(get_own_property(agent, *receiver, *key, gc));
    if (existing && existing->is_accessor()) return SetResult::NoSetter;
    if (existing && !*existing->writable) return SetResult::ReadOnly;
    const auto descriptor = existing ? PropertyDescriptor{.value = *value} : PropertyDescriptor::data(*value);
    return TRY(define_own_property(agent, *receiver, *key, descriptor, gc)) ? SetResult::Done : SetResult::ReadOnly;
}

}

ThrowOr<SetResult> try_set(Agent& agent, Object object, PropertyKey key, Value value, Value receiver, Gc gc) {
    const auto write = [&](Object own) -> ThrowOr<std::optional<bool>> {
        const auto set = answers_itself(own) ? nullptr : exotic_kind(own.tag()).set;
        return set ? set(agent, own, key, value, gc) : std::optional<bool>();
    };
    if (receiver == object && !object.is_ordinary_object()) {  // kinds that write into their records
        if (const std::optional<bool> answer = TRY(write(object)))
            return *answer ? SetResult::Done : SetResult::ReadOnly;
    }
    const PropertySlot slot = lookup(agent, object, key);
    if (slot.kind == PropertySlot::Exotic) {
        if (slot.holder.tag() == Tag::Module) return SetResult::ReadOnly;
        return TRY(proxy_set(agent, slot.holder, key, value, receiver, gc)) ? SetResult::Done : SetResult::ReadOnly;
    }
    if (slot.holder && slot.holder.is_typed_array() && receiver == slot.holder) {  // met on the way to the prototypes
        if (const std::optional<bool> answer = TRY(write(slot.holder)))
            return *answer ? SetResult::Done : SetResult::ReadOnly;
    }
    switch (slot.kind) {
        case PropertySlot::Accessor: {
            const Value setter = agent.heap[Index<AccessorHeapData>(slot.value)].setter;
            if (!setter) return SetResult::NoSetter;
            TRY(Call(agent, setter, receiver, {value}, gc));
            return SetResult::Done;
        }
        case PropertySlot::Data:
            if (!(slot.attributes & Writable)) return SetResult::ReadOnly;
            if (slot.stored && slot.holder == receiver) {
                set_slot(agent, existing_backing_object(agent.heap, slot.holder), slot.slot, value);
                return SetResult::Done;
            }
            break;
        default:
            if (slot.holder) return SetResult::Done;  // an index that a typed array doesn't have
    }
    if (object != receiver || !object.is_ordinary_object() || slot.holder == object)
        return set_on_receiver(agent, receiver, key, value, gc);
    const Index<ObjectRecord> record(object);
    if (!agent.heap[agent.heap[record].shape].extensible) return SetResult::ReadOnly;
    add_property(agent, record, key, value, AllAttributes);
    return SetResult::Done;
}

ThrowOr<bool> delete_property(Agent& agent, Object object, PropertyKey key, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_delete(agent, object, key, gc);
    if (object.tag() == Tag::Module) return !namespace_has_property(agent, object, key);
    if (!object.is_ordinary_object()) {
        const ExoticKind& kind = exotic_kind(object.tag());
        if (kind.remove) {
            if (const std::optional<bool> answer = kind.remove(agent, object, key)) return *answer;
        }
        PropertySlot slot;
        if (kind.materialise && kind.own(agent, object, key, slot) == ExoticKind::Found) backing_object(agent, object);
    }
    const Index<ObjectRecord> record = existing_backing_object(agent.heap, object);
    return !record || delete_stored(agent, record, key);
}

ThrowOr<std::vector<PropertyKey>> own_property_keys(Agent& agent, Object object, Gc gc) {
    if (object.tag() == Tag::Proxy) return proxy_own_property_keys(agent, object, gc);
    if (object.tag() == Tag::Module) return namespace_keys(agent, object);
    constexpr std::uint64_t most_elements = std::uint64_t{1} << 27;  // a gigabyte of keys
    if (object.is_typed_array() && view(agent, object).length() > most_elements)
        return agent.throw_allocation_exception();
    const Index<ObjectRecord> record = existing_backing_object(agent.heap, object);
    std::vector<PropertyKey> keys;
    if (record) keys = stored_keys(agent.heap, record);
    if (!object.is_ordinary_object()) {
        if (const auto own_keys = exotic_kind(object.tag()).keys) own_keys(agent, object, keys);
    }
    return keys;
}

}
