#include "engine/builtins/array/array.h"

#include "engine/execution/builtin_table.h"
#include "engine/objects/inline_cache.h"

namespace quor {

ThrowOr<> find_element_slow(Agent& agent, Object object, std::int64_t index, Gc gc) {
    const PropertyKey key = index_key(index);
    const PropertySlot slot = lookup(agent, object, key);
    if (slot.kind == PropertySlot::Absent) return absent;
    if (slot.kind != PropertySlot::Exotic) return finish_get(agent, slot, key, object, gc);
    const Scoped kept(agent, object);
    if (!TRY(HasProperty(agent, object, key, gc))) return absent;
    return Get(agent, *kept, key, gc);
}

namespace {

/// The first index from `index` on that a dictionary has, or the length.
std::int64_t next_in_dictionary(const Heap& heap, Index<ObjectRecord> backing, std::int64_t index,
                                std::int64_t length) {
    const ObjectShape& shape = heap[heap[backing].shape];
    // To look at all keys takes no longer than to ask for as many in vain.
    for (const std::int64_t end = std::min(length, index + shape.length); index < end; ++index) {
        if (position_of(heap, heap[backing].shape, index_key(index))) return index;
    }
    for (std::uint32_t i = 0; i < shape.length; ++i) {
        const PropertyKey key = heap[shape.keys].keys[i];
        if (key.is_array_index() && key.as_integer() >= index) length = std::min(length, key.as_integer());
    }
    return length;
}

}

std::int64_t skip_holes(Agent& agent, Object object, std::int64_t index, std::int64_t length) {
    if (object.tag() != Tag::Array) return index;
    const ArrayHeapData& array = agent.heap[Index<ArrayHeapData>(object)];
    if (index >= length || element_at(array, std::uint64_t(index)) || !inherits_no_elements(agent, object))
        return index;
    if (array.dictionary) return next_in_dictionary(agent.heap, array.backing_object, index, length);
    for (; index < std::min<std::int64_t>(length, array.stored); ++index) {
        if (array.elements[index]) return index;
    }
    return length;
}

std::int64_t end_of_elements(Agent& agent, Object object, std::int64_t length) {
    if (object.tag() != Tag::Array) return length;
    const ArrayHeapData& array = agent.heap[Index<ArrayHeapData>(object)];
    return array.stored < length && !array.dictionary && inherits_no_elements(agent, object) ? array.stored : length;
}

ThrowOr<> next_element_slow(Agent& agent, const Scoped<Object>& object, std::int64_t& k, std::int64_t end, Gc gc) {
    for (; k < end; k = skip_holes(agent, *object, k + 1, end)) {
        const Value element = TRY(find_element(agent, *object, k, gc));
        if (element != absent) return element;
    }
    return absent;
}

ThrowOr<void> copy_elements(Agent& agent, const Scoped<Object>& source, std::int64_t from, std::int64_t to,
                            const Scoped<Object>& target, std::int64_t next, Gc gc) {
    if (copy_fast(agent, *source, std::size_t(from), std::size_t(to), *target, std::uint64_t(next))) return {};
    for (std::int64_t k = from;; ++k) {
        const Value element = TRY(next_element(agent, source, k, to, gc));
        if (element == absent) return {};
        TRY(create_element(agent, *target, next + k - from, element, gc));
    }
}

ThrowOr<void> move_elements(Agent& agent, const Scoped<Object>& object, std::int64_t from, std::int64_t to,
                            std::int64_t count, Direction direction, Gc gc) {
    // Where both places are among the holes at the end, nothing changes.
    const std::int64_t lower = std::min(from, to);
    count = end_of_elements(agent, *object, lower + count) - lower;
    for (std::int64_t i = 0; i < count; ++i) {
        const std::int64_t k = direction == Direction::Ascending ? i : count - 1 - i;
        const Value element = TRY(find_element(agent, *object, from + k, gc));
        if (element == absent) {
            TRY(DeletePropertyOrThrow(agent, *object, index_key(to + k), gc));
        } else {
            TRY(Set(agent, *object, index_key(to + k), element, OnRefusal::Throw, gc));
        }
    }
    return {};
}

ThrowOr<void> set_length(Agent& agent, Object object, std::int64_t length, Gc gc) {
    if (object.tag() == Tag::Array) {
        const ArrayHeapData& array = agent.heap[Index<ArrayHeapData>(object)];
        if (array.length == length && array.length_writable) return {};
    }
    return Set(agent, object, "length", make_number(agent.heap, length), OnRefusal::Throw, gc);
}

ThrowOr<Splicing> read_splicing(Agent& agent, Arguments arguments, std::int64_t length, Gc gc) {
    const std::int64_t start = TRY(relative_index(agent, arguments[0], length, gc)), rest = length - start;
    std::int64_t removed = arguments.size() == 0 ? 0 : rest;
    if (arguments.size() >= 2) {
        const double count = TRY(ToIntegerOrInfinity(agent, arguments[1], gc));
        removed = static_cast<std::int64_t>(std::clamp(count, 0.0, static_cast<double>(rest)));
    }
    const Arguments items = arguments.from(2);
    const std::int64_t new_length = length + items.size() - removed;
    if (new_length > Value::max_integer) return agent.throw_type_error("Target index overflowed");
    return Splicing{start, removed, new_length, items};
}

namespace {

/// Get ( constructor, %Symbol.species% ), without a call when that answers the constructor itself.
ThrowOr<> read_species(Agent& agent, Object constructor, Gc gc) {
    const PropertySlot slot = find_named(agent, constructor, WellKnownSymbol::Species);
    if (slot.kind == PropertySlot::Accessor &&
        is_builtin(agent.heap, agent.heap[Index<AccessorHeapData>(slot.value)].getter, return_this))
        return constructor;
    return finish_get(agent, slot, WellKnownSymbol::Species, constructor, gc);
}

}

ThrowOr<Object> ArraySpeciesCreate(Agent& agent, Object original, std::int64_t length, Gc gc) {
    const auto plain = [&] { return ArrayCreate(agent, static_cast<double>(length)); };
    if (!TRY(IsArray(agent, original))) return plain();
    Value constructor = TRY(get_element(agent, original, "constructor", gc));
    const Object intrinsic = agent.realm()[Intrinsic::Array];
    if (constructor != intrinsic && is_constructor(agent, constructor)) {
        const RealmRecord& realm = agent.heap[TRY(GetFunctionRealm(agent, Object(constructor)))];
        if (constructor == realm[Intrinsic::Array]) constructor = undefined;  // another realm's
    }
    if (constructor.is_object()) {
        constructor = TRY(read_species(agent, Object(constructor), gc));
        if (constructor.is_null()) constructor = undefined;
    }
    // Faster than ECMA-262's steps because %Array% would do just this.
    if (constructor.is_undefined() || constructor == agent.realm()[Intrinsic::Array]) return plain();
    if (!is_constructor(agent, constructor)) return agent.throw_type_error("Not a constructor");
    const Value argument = make_number(agent.heap, length);
    return Construct(agent, Object(constructor), {&argument, 1}, {}, gc);
}

}
