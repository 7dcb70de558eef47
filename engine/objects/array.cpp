// The Array exotic object (10.4.2).

#include "engine/objects/array.h"

#include "engine/objects/exotic.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

ArrayHeapData& edit(Agent& agent, Object array) { return agent.heap.edit(Index<ArrayHeapData>(array)); }

std::uint8_t element_attributes(const ArrayHeapData& array) {
    return array.frozen ? Enumerable : array.sealed ? Writable | Enumerable : AllAttributes;
}

/// The number of elements of a dense Array, holes left out.
std::uint32_t count_elements(const ArrayHeapData& array) {
    const auto holes = array.maybe_holes ? std::count(array.elements, array.elements + array.stored, Value()) : 0;
    return array.stored - static_cast<std::uint32_t>(holes);
}

/// Whether an element behind the room that there is leaves the others dense: memory follows use.
bool stays_dense(const ArrayHeapData& array, std::uint32_t index) {
    constexpr std::uint32_t near = 1 << 16, known_length = 1 << 25;
    if (index < near || index == array.stored || (index < array.length && array.length <= known_length)) return true;
    return index / 8 <= count_elements(array);
}

/// Nearly always there is one value, and no need to call a function for it.
[[gnu::always_inline]] inline void copy_values(std::span<const Value> values, Value* place) {
    if (values.size() == 1) [[likely]] {
        *place = values[0];
    } else {
        std::ranges::copy(values, place);
    }
}

/// Makes room for `count` elements.
void reserve(Heap& heap, ArrayHeapData& array, std::size_t count) {
    if (count <= array.capacity) return;
    const std::size_t total = heap.slots.capacity(array.slots);
    Value* const start = array.slots ? heap.slots[array.slots] : nullptr;
    if (count <= total && count <= total / 2 + 1) {  // shift() left enough room in front
        std::memmove(static_cast<void*>(start), array.elements, array.stored * sizeof(Value));
        std::fill(std::max(start + array.stored, array.elements), array.elements + array.stored, Value());
    } else {
        const std::size_t wanted = std::max(count, array.stored + std::size_t{array.stored} / 2 + 4);
        if (array.elements == start && start) {
            array.slots = heap.grow_slots(array.slots, array.stored, wanted);
        } else {
            const Slots slots = heap.make_slots(wanted);
            if (array.stored)
                std::memcpy(static_cast<void*>(heap.slots[slots]), array.elements, array.stored * sizeof(Value));
            if (array.slots) heap.slots.release(array.slots);
            array.slots = slots;
        }
    }
    array.elements = heap.slots[array.slots];
    array.capacity = static_cast<std::uint32_t>(std::min<std::size_t>(heap.slots.capacity(array.slots), ~0u));
}

/// Puts an element into a dense Array, which may grow.
void store_element(Heap& heap, ArrayHeapData& array, std::uint32_t index, Value value) {
    reserve(heap, array, std::size_t{index} + 1);
    array.elements[index] = value;
    if (index > array.stored) array.maybe_holes = true;
    array.stored = std::max(array.stored, index + 1);
    array.length = std::max(array.length, array.stored);
}

/// Makes room for `count` elements in front of the others, and for more when there is none: filling an Array by
/// unshift() takes linear time.
void reserve_in_front(Heap& heap, ArrayHeapData& array, std::size_t count) {
    if (static_cast<std::size_t>(array.elements - heap.slots[array.slots]) >= count) return;
    const std::size_t room = count + array.stored / 2;
    array.capacity = std::min(array.capacity, array.stored + array.stored / 2);  // pop() may have left much more
    const Slots slots = heap.make_slots(room + array.capacity);
    Value* const elements = heap.slots[slots] + room;
    std::memcpy(static_cast<void*>(elements), array.elements, array.stored * sizeof(Value));
    heap.slots.release(array.slots);
    array.slots = slots, array.elements = elements;
}

/// Forgets all elements.
void drop_slots(Heap& heap, ArrayHeapData& array) {
    if (array.slots.is_large()) heap.slots.release(array.slots);
    array.slots = {}, array.elements = nullptr;
    array.stored = array.capacity = 0;
    array.maybe_holes = false;
}

/// Moves the elements into the backing object, where each has attributes of its own.
void become_dictionary(Agent& agent, Object array) {
    const Index<ObjectRecord> backing = backing_object(agent, array);
    ArrayHeapData& record = edit(agent, array);
    expect_properties(agent, backing, count_elements(record));  // memory may be refused here: nothing has moved
    for (std::uint32_t i = 0; i < record.stored; ++i) {
        if (record.elements[i])
            add_property(agent, backing, PropertyKey::integer(i), record.elements[i], element_attributes(record));
    }
    drop_slots(agent.heap, record);
    record.dictionary = true, record.sealed = record.frozen = false;
}

/// Takes the elements back once they are many for the length: one that is filled from its end, or here and there.
void leave_dictionary(Agent& agent, Object array) {
    ArrayHeapData& record = edit(agent, array);
    const Index<ObjectRecord> backing = record.backing_object;
    const ObjectShape& shape = agent.heap[agent.heap[backing].shape];
    if (!std::has_single_bit(shape.length) || shape.length - shape.deleted < record.length / 8) return;  // seldom looks
    const KeyList& list = agent.heap[shape.keys];
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        if (list.keys[i].is_array_index() && list.attributes[i] != AllAttributes) record.sparse = false;
    }
    if (!record.sparse) return;
    reserve(agent.heap, record, record.length);
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        if (!list.keys[i].is_array_index()) continue;
        const auto index = static_cast<std::uint32_t>(list.keys[i].as_integer());
        store_element(agent.heap, record, index, agent.heap.slots[agent.heap[backing].slots][i]);
    }
    remove_indexes(agent, backing);
    record.dictionary = record.sparse = false;
}

/// Gives a dense Array a plain element; it may become a dictionary.
void put_element(Agent& agent, Object array, std::uint32_t index, Value value) {
    ArrayHeapData& record = edit(agent, array);
    if (index >= record.capacity && !stays_dense(record, index)) {
        become_dictionary(agent, array);
        record.sparse = true;
        add_property(agent, record.backing_object, PropertyKey::integer(index), value, AllAttributes);
        record.length = std::max(record.length, index + 1);
    } else {
        store_element(agent.heap, record, index, value);
    }
}

ExoticKind::Answer own(Agent& agent, Object array, PropertyKey key, PropertySlot& slot) {
    const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(array)];
    if (key == PropertyKey("length")) {
        slot.kind = PropertySlot::Data;
        slot.value = Value::integer(record.length), slot.attributes = record.length_writable ? Writable : 0;
        return ExoticKind::Found;
    }
    if (!key.is_array_index()) return ExoticKind::Ordinary;
    const Value element = element_at(record, key.as_integer());
    if (!element) return ExoticKind::NotNow;
    slot.kind = PropertySlot::Data;
    slot.value = element, slot.attributes = element_attributes(record);
    return ExoticKind::Found;
}

/// Deletes the elements from `length` on, last one first; answers the length that is left when one refuses.
std::uint32_t shorten(Agent& agent, Object array, std::uint32_t length) {
    ArrayHeapData& record = edit(agent, array);
    if (record.dictionary) {
        if (length + 1 == record.length)  // pop()
            return delete_stored(agent, record.backing_object, PropertyKey::integer(length)) ? length : length + 1;
        std::vector<PropertyKey> keys = stored_keys(agent.heap, record.backing_object);
        const auto end = end_of_indexes(keys);
        for (auto key = end; key != keys.begin() && (--key)->as_integer() >= length;) {
            if (!delete_stored(agent, record.backing_object, *key))
                return static_cast<std::uint32_t>(key->as_integer() + 1);
        }
        return length;
    }
    std::uint32_t left = record.stored;
    if (record.sealed || record.frozen) {
        while (left > length && !record.elements[left - 1]) --left;
        record.stored = std::min(record.stored, left);
        return std::max(left, length);
    }
    if (length == 0) {
        drop_slots(agent.heap, record);
    } else if (length < record.stored) {
        std::fill(record.elements + length, record.elements + record.stored, Value());
        record.stored = length;
    }
    return length;
}

/// 10.4.2.4 ArraySetLength
ThrowOr<bool> ArraySetLength(Agent& agent, Object array_, const PropertyDescriptor& descriptor_, Gc gc) {
    const Scoped array(agent, array_);
    const Scoped descriptor(agent, descriptor_);
    std::uint32_t length = edit(agent, array_).length;
    if (descriptor->value) {
        length = TRY(ToUint32(agent, descriptor->value, gc));
        if (TRY(ToNumber(agent, descriptor->value, gc)) != length)
            return agent.throw_range_error("invalid array length");
    }
    ArrayHeapData& record = edit(agent, *array);
    PropertyDescriptor wanted = *descriptor;
    if (wanted.value) wanted.value = Value::integer(length);
    const auto current = PropertyDescriptor::data(Value::integer(record.length), record.length_writable ? Writable : 0);
    if (!IsCompatiblePropertyDescriptor(agent.heap, true, wanted, current)) return false;
    const std::uint32_t left = length < record.length ? shorten(agent, *array, length) : length;
    record.length = left;
    if (wanted.writable == false) record.length_writable = false;
    return left == length;
}

ThrowOr<std::optional<bool>> define(Agent& agent, Object array, PropertyKey key, const PropertyDescriptor& descriptor,
                                    Gc gc) {
    if (key == PropertyKey("length")) return std::optional(TRY(ArraySetLength(agent, array, descriptor, gc)));
    if (!key.is_array_index()) return std::optional<bool>();
    const auto index = static_cast<std::uint32_t>(key.as_integer());
    ArrayHeapData& record = edit(agent, array);
    if (index >= record.length && !record.length_writable) return std::optional(false);
    if (!record.dictionary) {
        std::optional<PropertyDescriptor> current;
        if (const Value element = element_at(record, index))
            current = PropertyDescriptor::data(element, element_attributes(record));
        if (!IsCompatiblePropertyDescriptor(agent.heap, record.extensible, descriptor, current))
            return std::optional(false);
        const PropertyDescriptor merged = merge(current, descriptor);
        if (attributes_of(merged) == element_attributes(record)) {
            put_element(agent, array, index, merged.value);
            return std::optional(true);
        }
        become_dictionary(agent, array);
    }
    const bool defined = define_stored(agent, record.backing_object, key, descriptor);
    if (defined) record.length = std::max(record.length, index + 1);
    if (record.sparse) leave_dictionary(agent, array);
    return std::optional(defined);
}

/// An element that is there already, or that meets nothing on the prototypes. Any other one takes the ordinary way.
ThrowOr<std::optional<bool>> set(Agent& agent, Object array, PropertyKey key, Value value, Gc) {
    if (!key.is_array_index() || !put_fast(agent, array, static_cast<std::uint32_t>(key.as_integer()), value))
        return std::optional<bool>();
    return std::optional(true);
}

std::optional<bool> remove(Agent& agent, Object array, PropertyKey key) {
    if (key == PropertyKey("length")) return false;
    ArrayHeapData& record = edit(agent, array);
    if (!key.is_array_index() || !element_at(record, key.as_integer())) return {};
    if (record.sealed || record.frozen) return false;
    record.elements[key.as_integer()] = Value();
    if (key.as_integer() + 1 == record.stored) {
        --record.stored;
    } else {
        record.maybe_holes = true;
    }
    return true;
}

bool prevent(Agent& agent, Object array) {
    edit(agent, array).extensible = false;
    return true;
}

void keys(Agent& agent, Object array, std::vector<PropertyKey>& keys) {
    keys.insert(end_of_indexes(keys), "length");
    const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(array)];
    std::vector<PropertyKey> indexes;
    indexes.reserve(record.stored);
    for (std::uint32_t i = 0; i < record.stored; ++i) {
        if (record.elements[i]) indexes.push_back(PropertyKey::integer(i));
    }
    keys.insert(keys.begin(), indexes.begin(), indexes.end());
}

/// Whether elements may come and go, as far as the Array itself is asked.
bool is_open(const ArrayHeapData& array) { return !array.dictionary && array.extensible && array.length_writable; }

/// Whether nothing shows through its holes: they may be copied and moved as they are.
bool has_plain_holes(Agent& agent, Object array) {
    const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(array)];
    return (!record.maybe_holes && record.stored == record.length) || inherits_no_elements(agent, array);
}

}

const ExoticKind array_kind = {
    .own = own, .define = define, .set = set, .remove = remove, .prevent_extensions = prevent, .keys = keys};

Object create_array(Agent& agent, std::span<const Value> elements) {
    const Index<ArrayHeapData> array = agent.heap.make_empty<ArrayHeapData>();
    if (!elements.empty()) {
        ArrayHeapData& record = agent.heap.edit(array);
        record.slots = agent.heap.make_slots(elements.size());  // most never grow
        record.elements = agent.heap.slots[record.slots];
        record.capacity = static_cast<std::uint32_t>(agent.heap.slots.capacity(record.slots));
        std::ranges::copy(elements, record.elements);
        record.length = record.stored = static_cast<std::uint32_t>(elements.size());
        record.maybe_holes = std::ranges::find(elements, Value()) != elements.end();
    }
    return keep_realm(agent, Object(array.word()));
}

ThrowOr<Object> ArrayCreate(Agent& agent, double length) {
    if (!(length >= 0 && length <= 0xFFFFFFFF && length == std::floor(length)))
        return agent.throw_range_error("invalid array length");
    return keep_realm(agent,
                      Object(agent.heap.make(ArrayHeapData{.length = static_cast<std::uint32_t>(length)}).word()));
}

void push_element(Agent& agent, Object array, Value value) {
    ArrayHeapData& record = edit(agent, array);
    if (record.stored == record.capacity) reserve(agent.heap, record, std::size_t{record.stored} + 1);
    record.elements[record.stored] = value;
    record.length = ++record.stored;
}

std::span<Value> plain_slots(Agent& agent, Object array) {
    if (array.tag() != Tag::Array) return {};
    const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(array)];
    if (record.dictionary || record.maybe_holes || record.frozen || record.stored != record.length) return {};
    return {record.elements, record.stored};
}

bool inherits_no_elements(Agent& agent, Object array) {
    if (!agent.heap[Index<ArrayHeapData>(array)].backing_object) {  // as a rule
        const RealmRecord& realm = agent.realm();
        const Object object_prototype = realm[Intrinsic::ObjectPrototype];
        const ArrayHeapData& inherited = agent.heap[Index<ArrayHeapData>(realm[Intrinsic::ArrayPrototype])];
        if (!inherited.stored && !inherited.dictionary &&
            agent.heap[agent.heap[inherited.backing_object].shape].prototype == object_prototype)
            return !agent.heap[agent.heap[Index<ObjectRecord>(object_prototype)].shape].has_index_keys;
    }
    for (Value prototype = ordinary_prototype(agent, array); prototype;
         prototype = ordinary_prototype(agent, Object(prototype))) {
        if (prototype.tag() == Tag::Array) {
            const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(prototype)];
            if (record.stored || record.dictionary) return false;
        } else if (!prototype.is_ordinary_object() ||
                   agent.heap[agent.heap[Index<ObjectRecord>(prototype)].shape].has_index_keys) {
            return false;
        }
    }
    return true;
}

bool put_fast(Agent& agent, Object array, std::uint32_t index, Value value) {
    ArrayHeapData& record = edit(agent, array);
    if (record.frozen) return false;
    if (!element_at(record, index) && (!is_open(record) || !inherits_no_elements(agent, array) ||
                                       (index >= record.capacity && !stays_dense(record, index))))
        return false;
    store_element(agent.heap, record, index, value);
    return true;
}

bool push_fast(Agent& agent, Object array, std::span<const Value> values) {
    if (array.tag() != Tag::Array) return false;
    ArrayHeapData& record = edit(agent, array);
    if (!is_open(record) || record.stored != record.length ||
        record.length + std::uint64_t{values.size()} > 0xFFFFFFFF || !inherits_no_elements(agent, array))
        return false;
    reserve(agent.heap, record, record.stored + values.size());
    copy_values(values, record.elements + record.stored);
    record.length = record.stored += static_cast<std::uint32_t>(values.size());
    return true;
}

Value shift_fast(Agent& agent, Object array) {
    if (array.tag() != Tag::Array) return {};
    ArrayHeapData& record = edit(agent, array);
    if (!is_open(record) || !record.stored || !has_plain_holes(agent, array)) return {};
    const Value first = std::exchange(*record.elements, Value());
    ++record.elements;
    --record.capacity, --record.stored, --record.length;
    return first ? first : undefined;
}

Value pop_fast(Agent& agent, Object array) {
    if (array.tag() != Tag::Array) return {};
    ArrayHeapData& record = edit(agent, array);
    if (!is_open(record) || !record.length || !element_at(record, record.length - 1)) return {};
    record.length = --record.stored;
    return std::exchange(record.elements[record.stored], Value());
}

bool define_fast(Agent& agent, Object array, std::uint64_t index, std::span<const Value> values) {
    if (array.tag() != Tag::Array) return false;
    ArrayHeapData& record = edit(agent, array);
    const std::uint64_t end = index + values.size();
    if (index != record.stored || !is_open(record) || end > 0xFFFFFFFF) return false;
    // An Array that was made with its length is going to be filled.
    constexpr std::uint32_t sure = 1 << 16;
    if (end > record.capacity) reserve(agent.heap, record, std::max<std::size_t>(end, std::min(record.length, sure)));
    copy_values(values, record.elements + index);
    record.stored = static_cast<std::uint32_t>(end);
    record.length = std::max(record.length, record.stored);
    return true;
}

bool copy_fast(Agent& agent, Object source, std::size_t from, std::size_t to, Object target, std::uint64_t index) {
    if (source.tag() != Tag::Array || source == target) return false;
    const ArrayHeapData& record = agent.heap[Index<ArrayHeapData>(source)];
    if (record.dictionary || to > record.stored || !has_plain_holes(agent, source) ||
        !define_fast(agent, target, index, {record.elements + from, to - from}))
        return false;
    if (record.maybe_holes) edit(agent, target).maybe_holes = true;
    return true;
}

bool replace_fast(Agent& agent, Object array, std::size_t start, std::size_t removed, std::span<const Value> values) {
    if (array.tag() != Tag::Array) return false;
    ArrayHeapData& record = edit(agent, array);
    const std::size_t length = record.length - removed + values.size();
    if (!is_open(record) || record.stored != record.length || length > 0xFFFFFFFF || !has_plain_holes(agent, array))
        return false;
    if (removed == 0 && values.empty()) return true;
    if (values.size() > removed && !inherits_no_elements(agent, array)) return false;
    constexpr std::uint32_t many = 64;  // to move fewer is cheap
    if (start == 0 && removed == 0 && record.stored >= many) {
        reserve_in_front(agent.heap, record, values.size());
        record.elements -= values.size(), record.capacity += static_cast<std::uint32_t>(values.size());
        std::ranges::copy(values, record.elements);
        record.length = record.stored = static_cast<std::uint32_t>(length);
        return true;
    }
    if (values.size() > removed) reserve(agent.heap, record, length);
    const std::size_t behind = record.stored - start - removed;
    Value* place = record.elements + start;
    if (values.size() <= removed && start < behind) {  // fewer elements lie in front: they move
        const std::size_t fewer = removed - values.size();
        std::memmove(static_cast<void*>(record.elements + fewer), record.elements, start * sizeof(Value));
        std::fill_n(record.elements, fewer, Value());
        record.elements += fewer, record.capacity -= static_cast<std::uint32_t>(fewer);
        place += fewer;
    } else {
        std::memmove(static_cast<void*>(place + values.size()), place + removed, behind * sizeof(Value));
        if (length < record.stored) std::fill(record.elements + length, record.elements + record.stored, Value());
    }
    std::ranges::copy(values, place);
    record.length = record.stored = static_cast<std::uint32_t>(length);
    return true;
}

bool fill_fast(Agent& agent, Object array, std::size_t from, std::size_t to, Value value) {
    if (array.tag() != Tag::Array) return false;
    ArrayHeapData& record = edit(agent, array);
    if (!is_open(record) || from > record.stored || to > record.length || !inherits_no_elements(agent, array))
        return false;
    reserve(agent.heap, record, to);
    std::fill(record.elements + from, record.elements + to, value);
    if (from == 0 && to >= record.stored) record.maybe_holes = false;
    record.stored = std::max(record.stored, static_cast<std::uint32_t>(to));
    return true;
}

bool move_fast(Agent& agent, Object array, std::size_t from, std::size_t to, std::size_t count) {
    if (array.tag() != Tag::Array) return false;
    ArrayHeapData& record = edit(agent, array);
    const std::size_t present = from < record.stored ? std::min(count, record.stored - from) : 0;
    if (!is_open(record) || to > record.stored || std::max(from, to) + count > record.length ||
        !inherits_no_elements(agent, array))
        return false;
    reserve(agent.heap, record, to + present);
    if (present)
        std::memmove(static_cast<void*>(record.elements + to), record.elements + from, present * sizeof(Value));
    const std::size_t end = std::min<std::size_t>(to + count, record.stored);
    if (to + present < end) std::fill(record.elements + to + present, record.elements + end, Value());
    if (present < count) record.maybe_holes = true;
    record.stored = std::max(record.stored, static_cast<std::uint32_t>(to + present));
    return true;
}

}
