#pragma once

// Typed arrays, as the rest of the engine and native code see them.

#include "engine/objects/buffer.h"
#include "engine/values/bigint.h"

namespace quor {

/// A Number or a BigInt.
template <class T>
Value element_value(Agent& agent, T x) {
    if constexpr (is_bigint<T>) {
        return bigint::from(agent, x);
    } else if constexpr (std::same_as<T, float>) {
        Value fraction;
        return Value::plain_fraction(x, fraction) ? fraction : make_number(agent.heap, static_cast<double>(x));
    } else if constexpr (std::floating_point<T>) {
        return make_number(agent.heap, static_cast<double>(x));
    } else {
        return Value::integer(x);
    }
}
/// The element that a Number or BigInt becomes: a BigInt for T that holds BigInts.
template <class T>
T element_from(const Agent& agent, Value numeric) {
    if constexpr (is_bigint<T>) {
        return static_cast<T>(bigint::to_uint64(agent, numeric));
    } else {
        if (numeric.is_integer()) return convert<T>(numeric.as_integer());
        return convert<T>(number_of(agent.heap, numeric));
    }
}

/// Makes the record remember where its elements lie.
void remember_run(const Agent& agent, ViewHeapData& record, Object array);

/// The record, when it knows the element at an index.
inline ViewHeapData* known_run(Agent& agent, Value array, std::int64_t index) {
    ViewHeapData& record = agent.heap.edit(Index<ViewHeapData>(array));
    if (record.epoch == buffer_epoch && std::uint64_t(index) < record.count) [[likely]]
        return &record;
    remember_run(agent, record, Object(array));
    return std::uint64_t(index) < record.count ? &record : nullptr;
}

/// The element at an index; word 0 when there is none.
inline Value typed_element(Agent& agent, Value array, std::int64_t index) {
    const ViewHeapData* record = known_run(agent, array, index);
    if (!record) return {};
    return with_element(element_of(array), [&]<class T>() {
        return element_value<T>(agent, reinterpret_cast<const Racy<T>*>(record->data)[index]);
    });
}
/// Stores a Number or BigInt, as the array holds them. Nothing happens when there is no such element.
inline void set_typed_element(Agent& agent, Value array, std::int64_t index, Value numeric) {
    const ViewHeapData* record = known_run(agent, array, index);
    if (!record) return;
    with_element(element_of(array),
                 [&]<class T>() { reinterpret_cast<Racy<T>*>(record->data)[index] = element_from<T>(agent, numeric); });
}
/// Whether a value can be stored without a conversion.
inline bool fits_content(Value array, Value value) {
    return holds_bigints(element_of(array)) ? value.is_bigint() : value.is_number();
}

/// ToNumber or ToBigInt, as the elements need it.
ThrowOr<> to_content(Agent& agent, Element type, Value value, Gc gc);
/// 10.4.5.17 TypedArraySetElement
ThrowOr<void> TypedArraySetElement(Agent& agent, Object array, std::int64_t index, Value value, Gc gc);

/// A typed array over a buffer. Offset and length in bytes; or `tracking`.
Object create_view(Agent& agent, Tag tag, Index<BufferHeapData> buffer, std::uint64_t offset, std::uint64_t length);
/// A typed array of zeroes in a buffer of its own.
ThrowOr<Object> create_typed_array(Agent& agent, Element type, std::uint64_t length);

/// A Uint8Array with these bytes.
ThrowOr<Object> from_bytes(Agent& agent, std::span<const std::byte> bytes);

/// The buffer of a view, or the buffer itself.
Object viewed_buffer(const Heap& heap, Object view);

}
