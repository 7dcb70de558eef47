// 10.4.5 TypedArray Exotic Objects

#include "engine/objects/typed_array.h"

#include "engine/objects/exotic.h"
#include "engine/values/convert.h"
#include "support/number_text.h"

namespace quor {

void remember_run(const Agent& agent, ViewHeapData& record, Object array) {
    const View now = view(agent, array);
    record.data = now.data, record.count = now.length(), record.epoch = buffer_epoch;
}

ThrowOr<> to_content(Agent& agent, Element type, Value value, Gc gc) {
    if (holds_bigints(type)) return ToBigInt(agent, value, gc);
    if (value.is_number()) return value;
    return make_number(agent.heap, TRY(ToNumber(agent, value, gc)));
}

ThrowOr<void> TypedArraySetElement(Agent& agent, Object array_, std::int64_t index, Value value, Gc gc) {
    if (fits_content(array_, value)) {
        set_typed_element(agent, array_, index, value);
        return {};
    }
    const Scoped array(agent, array_);
    const Value content = TRY(to_content(agent, element_of(array_), value, gc));
    set_typed_element(agent, *array, index, content);
    return {};
}

Object create_view(Agent& agent, Tag tag, Index<BufferHeapData> buffer, std::uint64_t offset, std::uint64_t length) {
    ViewHeapData record;
    record.buffer = buffer, record.offset = offset, record.length = length;
    return Object(tag, agent.heap.make(record).number());
}

ThrowOr<Object> create_typed_array(Agent& agent, Element type, std::uint64_t length) {
    if (length >= std::uint64_t{1} << 53) return agent.throw_range_error("Failed to allocate ArrayBuffer");
    const std::uint64_t bytes = length * size_of(type);
    const Object buffer = TRY(AllocateArrayBuffer(agent, bytes));
    return create_view(agent, array_tag(type), Index<BufferHeapData>(buffer), 0, bytes);
}

ThrowOr<Object> from_bytes(Agent& agent, std::span<const std::byte> bytes) {
    const Object array = TRY(create_typed_array(agent, Element::Uint8, bytes.size()));
    if (!bytes.empty()) std::memcpy(view(agent, array).data, bytes.data(), bytes.size());
    return array;
}

Object viewed_buffer(const Heap& heap, Object view) {
    const Index<BufferHeapData> buffer = heap[Index<ViewHeapData>(view)].buffer;
    const Block* block = heap[buffer].block.get();
    return Object(block && block->shared ? Tag::SharedArrayBuffer : Tag::ArrayBuffer, buffer.number());
}

namespace {

constexpr std::int64_t no_index = -1;  // a canonical numeric text that names no element

/// 7.1.21 CanonicalNumericIndexString: nothing for an ordinary name.
std::optional<std::int64_t> numeric_index(const Agent& agent, PropertyKey key) {
    if (key.is_integer()) return key.as_integer();
    if (!key.is_string()) return {};
    const String name(key);
    const std::string_view text = text_of(agent, name);
    if (text.empty() ||
        !(std::isdigit(static_cast<unsigned char>(text[0])) || text[0] == '-' || text[0] == 'I' || text[0] == 'N'))
        return {};
    const bool canonical =
        text == "-0" || std::string_view(quillmere::NumberText::of(quillmere::string_to_number(text))) == text;
    return canonical ? std::optional(no_index) : std::nullopt;
}

ExoticKind::Answer own(Agent& agent, Object array, PropertyKey key, PropertySlot& slot) {
    const std::optional<std::int64_t> index = numeric_index(agent, key);
    if (!index) return ExoticKind::Ordinary;
    slot.value = typed_element(agent, array, *index);
    if (!slot.value) return ExoticKind::Stop;
    slot.kind = PropertySlot::Data, slot.attributes = AllAttributes;
    return ExoticKind::Found;
}

ThrowOr<std::optional<bool>> define(Agent& agent, Object array, PropertyKey key, const PropertyDescriptor& descriptor,
                                    Gc gc) {
    const std::optional<std::int64_t> index = numeric_index(agent, key);
    if (!index) return std::optional<bool>();
    if (!known_run(agent, array, *index) || descriptor.configurable == false || descriptor.enumerable == false ||
        descriptor.is_accessor() || descriptor.writable == false)
        return std::optional(false);
    if (descriptor.value) TRY(TypedArraySetElement(agent, array, *index, descriptor.value, gc));
    return std::optional(true);
}

ThrowOr<std::optional<bool>> set(Agent& agent, Object array, PropertyKey key, Value value, Gc gc) {
    const std::optional<std::int64_t> index = numeric_index(agent, key);
    if (!index) return std::optional<bool>();
    TRY(TypedArraySetElement(agent, array, *index, value, gc));
    return std::optional(true);
}

std::optional<bool> remove(Agent& agent, Object array, PropertyKey key) {
    const std::optional<std::int64_t> index = numeric_index(agent, key);
    if (!index) return {};
    return !known_run(agent, array, *index);
}

/// Only what never changes its length can be closed.
bool prevent_extensions(Agent& agent, Object array) {
    const ViewHeapData& record = agent.heap[Index<ViewHeapData>(array)];
    const BufferHeapData& buffer = agent.heap[record.buffer];
    return record.length != tracking && (!buffer.resizable || (buffer.block && buffer.block->shared));
}

void keys(Agent& agent, Object array, std::vector<PropertyKey>& keys) {
    const std::uint64_t length = view(agent, array).length();
    std::vector<PropertyKey> indexes(length);
    for (std::uint64_t i = 0; i < length; ++i) indexes[i] = PropertyKey::integer(static_cast<std::int64_t>(i));
    keys.insert(keys.begin(), indexes.begin(), indexes.end());
}

}

const ExoticKind typed_array_kind = {
    .own = own, .define = define, .set = set, .remove = remove, .prevent_extensions = prevent_extensions, .keys = keys};

}
