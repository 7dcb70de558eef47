// 25.1 ArrayBuffer Objects and 25.2 SharedArrayBuffer Objects

#include "engine/builtins/binary/binary.h"

namespace quor {

namespace {

using BufferIndex = Index<BufferHeapData>;

/// 25.1.3.7 GetArrayBufferMaxByteLengthOption ( options )
ThrowOr<std::optional<std::uint64_t>> GetArrayBufferMaxByteLengthOption(Agent& agent, Value options, Gc gc) {
    if (!options.is_object()) return std::optional<std::uint64_t>();
    const Value maximum = TRY(Get(agent, Object(options), "maxByteLength", gc));
    if (maximum.is_undefined()) return std::optional<std::uint64_t>();
    return std::optional(TRY(to_index(agent, maximum, gc)));
}

ThrowOr<> construct(Agent& agent, Arguments arguments, Value new_target_, bool shared, Gc gc) {
    if (!new_target_)
        return agent.throw_type_error(shared ? "SharedArrayBuffer Constructor requires 'new'"
                                             : "Constructor ArrayBuffer requires 'new'");
    const Scoped new_target(agent, Object(new_target_));
    const std::uint64_t length = TRY(to_index(agent, arguments[0], gc));
    const std::optional<std::uint64_t> maximum = TRY(GetArrayBufferMaxByteLengthOption(agent, arguments[1], gc));
    if (maximum && length > *maximum)
        return agent.throw_range_error(shared ? "byte length is larger than maximum byte length"
                                              : "Byte length is over maximumm byte length");
    const Intrinsic kind = shared ? Intrinsic::SharedArrayBufferPrototype : Intrinsic::ArrayBufferPrototype;
    const Object prototype = TRY(GetPrototypeFromConstructor(agent, *new_target, kind, gc));
    const Object buffer = TRY(AllocateArrayBuffer(agent, length, maximum, shared));
    adopt_prototype(agent, buffer, prototype);
    return buffer;
}

ThrowOr<BufferIndex> this_buffer(Agent& agent, Value value) {
    if (value.tag() != Tag::ArrayBuffer) return agent.throw_type_error("Expected this to be ArrayBuffer");
    return BufferIndex(value);
}
ThrowOr<BufferIndex> this_shared_buffer(Agent& agent, Value value) {
    if (value.tag() != Tag::SharedArrayBuffer) return agent.throw_type_error("Expected this to be SharedArrayBuffer");
    return BufferIndex(value);
}

Value length_value(std::uint64_t length) { return Value::integer(static_cast<std::int64_t>(length)); }

std::uint64_t max_byte_length(const BufferHeapData& buffer) { return buffer.block ? buffer.block->maximum : 0; }

/// The buffer that the species constructor of `buffer` makes for `length` bytes.
ThrowOr<Object> construct_species(Agent& agent, Object buffer, std::uint64_t length, Gc gc) {
    const Intrinsic kind =
        buffer.tag() == Tag::SharedArrayBuffer ? Intrinsic::SharedArrayBuffer : Intrinsic::ArrayBuffer;
    const Object constructor = TRY(SpeciesConstructor(agent, buffer, kind, gc));
    const Value argument = length_value(length);
    return Construct(agent, constructor, {&argument, 1}, {}, gc);
}

struct Range {
    std::uint64_t first, length;
};
ThrowOr<Range> read_range(Agent& agent, Arguments arguments, std::uint64_t length_, Gc gc) {
    const auto length = static_cast<std::int64_t>(length_);
    const std::int64_t first = TRY(relative_index(agent, arguments[0], length, gc));
    const std::int64_t end = TRY(relative_end(agent, arguments[1], length, gc));
    return Range{std::uint64_t(first), std::uint64_t(std::max(end - first, std::int64_t{0}))};
}

View bytes_of(const BufferHeapData& buffer) {
    return {buffer.block.get()->data(), buffer.block->length, Element::Uint8, buffer.block->shared, true};
}

// --- ArrayBuffer

/// 25.1.4.1 ArrayBuffer ( length [ , options ] )
ThrowOr<> construct_private(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    return construct(agent, arguments, new_target, false, gc);
}

/// 25.1.5.1 ArrayBuffer.isView ( arg )
ThrowOr<> is_view(Agent&, Value, Arguments arguments, Gc) {
    return boolean(arguments[0].tag() == Tag::DataView || arguments[0].is_typed_array());
}

/// 25.1.6.1 get ArrayBuffer.prototype.byteLength
ThrowOr<> get_byte_length(Agent& agent, Value this_value, Arguments, Gc) {
    return length_value(byte_length(agent.heap, TRY(this_buffer(agent, this_value))));
}
/// 25.1.6.3 get ArrayBuffer.prototype.detached
ThrowOr<> get_detached(Agent& agent, Value this_value, Arguments, Gc) {
    return boolean(!agent.heap[TRY(this_buffer(agent, this_value))].block);
}
/// 25.1.6.4 get ArrayBuffer.prototype.maxByteLength
ThrowOr<> get_max_byte_length(Agent& agent, Value this_value, Arguments, Gc) {
    return length_value(max_byte_length(agent.heap[TRY(this_buffer(agent, this_value))]));
}
/// 25.1.6.5 get ArrayBuffer.prototype.resizable
ThrowOr<> get_resizable(Agent& agent, Value this_value, Arguments, Gc) {
    return boolean(agent.heap[TRY(this_buffer(agent, this_value))].resizable);
}

/// 25.1.6.6 ArrayBuffer.prototype.resize ( newLength )
ThrowOr<> resize(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped buffer(agent, TRY(this_buffer(agent, this_value)));
    if (!agent.heap[*buffer].resizable) return agent.throw_type_error("Attempted to resize fixed length ArrayBuffer");
    const std::uint64_t length = TRY(to_index(agent, arguments[0], gc));
    const BufferHeapData& record = agent.heap[*buffer];
    if (!record.block) return agent.throw_type_error("Cannot resize a detached ArrayBuffer");
    if (length > record.block->maximum)
        return agent.throw_range_error("Attempted to resize beyond ArrayBuffer maxByteLength");
    if (length > record.block->length && !agent.heap.has_room(length - record.block->length))
        return agent.throw_allocation_exception();
    resize_buffer(agent, *buffer, length);
    return undefined;
}

/// 25.1.6.7 ArrayBuffer.prototype.slice ( start, end )
ThrowOr<> slice(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped buffer(agent, TRY(this_buffer(agent, this_value)));
    if (!agent.heap[*buffer].block) return agent.throw_type_error("Cannot slice a detached ArrayBuffer");
    const Range range = TRY(read_range(agent, arguments, byte_length(agent.heap, *buffer), gc));
    const Object made = TRY(construct_species(agent, Object(buffer->word()), range.length, gc));
    const BufferHeapData& target = agent.heap[TRY(this_buffer(agent, made))];
    const BufferHeapData& source = agent.heap[*buffer];
    if (!target.block) return agent.throw_type_error("Construction produced a detached ArrayBuffer");
    if (&target == &source) return agent.throw_type_error("Construction returned the original ArrayBuffer");
    if (target.block->length < range.length)
        return agent.throw_type_error("Construction returned a smaller ArrayBuffer than requested");
    if (!source.block) return agent.throw_type_error("Construction detached ArrayBuffer being sliced");
    if (const std::uint64_t have = source.block->length; range.first < have)
        copy_elements(bytes_of(target), bytes_of(source).from(range.first), std::min(range.length, have - range.first));
    return made;
}

/// 25.1.3.3 ArrayBufferCopyAndDetach. The new buffer takes the block over when it has room.
ThrowOr<> copy_and_detach(Agent& agent, Value this_value, Value new_length, bool keep_resizable, Gc gc) {
    const Scoped buffer(agent, TRY(this_buffer(agent, this_value)));
    const std::uint64_t length =
        new_length.is_undefined() ? byte_length(agent.heap, *buffer) : TRY(to_index(agent, new_length, gc));
    const BufferHeapData& record = agent.heap[*buffer];
    if (!record.block) return agent.throw_type_error("Cannot transfer a detached ArrayBuffer");
    const bool resizable = keep_resizable && record.resizable;
    if (resizable && length > record.block->maximum)
        return agent.throw_range_error("Byte length is over maximumm byte length");
    if (resizable || length == record.block->maximum) {
        if (length != record.block->length) resize_buffer(agent, *buffer, length);
        const BlockPointer block = record.block;
        DetachArrayBuffer(agent, *buffer);
        return create_buffer(agent, block, resizable);
    }
    const Object made = TRY(AllocateArrayBuffer(agent, length));
    copy_elements(bytes_of(agent.heap[BufferIndex(made)]), bytes_of(agent.heap[*buffer]),
                  std::min(length, byte_length(agent.heap, *buffer)));
    DetachArrayBuffer(agent, *buffer);
    return made;
}
/// 25.1.6.8 ArrayBuffer.prototype.transfer ( [ newLength ] )
ThrowOr<> transfer(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return copy_and_detach(agent, this_value, arguments[0], true, gc);
}
/// 25.1.6.9 ArrayBuffer.prototype.transferToFixedLength ( [ newLength ] )
ThrowOr<> transfer_to_fixed_length(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return copy_and_detach(agent, this_value, arguments[0], false, gc);
}

constexpr BuiltinProperty prototype_properties[] = {
    getter("byteLength", get_byte_length),
    link("constructor", Intrinsic::ArrayBuffer),
    getter("detached", get_detached),
    getter("maxByteLength", get_max_byte_length),
    getter("resizable", get_resizable),
    {"resize", 1, resize},
    {"slice", 2, slice},
    {"transfer", 0, transfer},
    {"transferToFixedLength", 0, transfer_to_fixed_length},
    tag("ArrayBuffer"),
};
constexpr BuiltinProperty properties[] = {
    {"isView", 1, is_view},
    link("prototype", Intrinsic::ArrayBufferPrototype, Attributes(0)),
    species(),
};

// --- SharedArrayBuffer

/// 25.2.3.1 SharedArrayBuffer ( length [ , options ] )
ThrowOr<> construct_shared(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    return construct(agent, arguments, new_target, true, gc);
}

/// 25.2.5.1 get SharedArrayBuffer.prototype.byteLength
ThrowOr<> get_shared_byte_length(Agent& agent, Value this_value, Arguments, Gc) {
    return length_value(byte_length(agent.heap, TRY(this_shared_buffer(agent, this_value))));
}
/// 25.2.5.4 get SharedArrayBuffer.prototype.growable
ThrowOr<> get_growable(Agent& agent, Value this_value, Arguments, Gc) {
    return boolean(agent.heap[TRY(this_shared_buffer(agent, this_value))].resizable);
}
/// 25.2.5.5 get SharedArrayBuffer.prototype.maxByteLength
ThrowOr<> get_shared_max_byte_length(Agent& agent, Value this_value, Arguments, Gc) {
    return length_value(max_byte_length(agent.heap[TRY(this_shared_buffer(agent, this_value))]));
}

/// 25.2.5.3 SharedArrayBuffer.prototype.grow ( newLength ). Other threads may grow the block at the same time.
ThrowOr<> grow(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped buffer(agent, TRY(this_shared_buffer(agent, this_value)));
    if (!agent.heap[*buffer].resizable) return agent.throw_type_error("Expected this to be growable SharedArrayBuffer");
    const std::uint64_t length = TRY(to_index(agent, arguments[0], gc));
    Block& block = *agent.heap[*buffer].block.get();
    if (length > block.maximum)
        return agent.throw_range_error("Attempted to resize beyond SharedArrayBuffer maxByteLength");
    std::uint64_t current = block.length;
    do {
        if (length < current) return agent.throw_range_error("Attempted to shrink SharedArrayBuffer");
    } while (!block.length.compare_exchange_weak(current, length));
    count_growth(agent, *buffer);
    return undefined;
}

/// 25.2.5.6 SharedArrayBuffer.prototype.slice ( start, end )
ThrowOr<> slice_shared(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped buffer(agent, TRY(this_shared_buffer(agent, this_value)));
    const Range range = TRY(read_range(agent, arguments, byte_length(agent.heap, *buffer), gc));
    const Object made =
        TRY(construct_species(agent, Object(Tag::SharedArrayBuffer, buffer->number()), range.length, gc));
    const BufferHeapData& target = agent.heap[TRY(this_shared_buffer(agent, made))];
    const BufferHeapData& source = agent.heap[*buffer];
    if (target.block.get() == source.block.get())
        return agent.throw_type_error("SharedArrayBuffer subclass returned this from species constructor");
    if (target.block->length < range.length)
        return agent.throw_type_error("SharedArrayBuffer subclass returned smaller buffer from species constructor");
    copy_elements(bytes_of(target), bytes_of(source).from(range.first), range.length);
    return made;
}

constexpr BuiltinProperty shared_prototype_properties[] = {
    getter("byteLength", get_shared_byte_length),
    link("constructor", Intrinsic::SharedArrayBuffer),
    {"grow", 1, grow},
    getter("growable", get_growable),
    getter("maxByteLength", get_shared_max_byte_length),
    {"slice", 2, slice_shared},
    tag("SharedArrayBuffer"),
};
constexpr BuiltinProperty shared_properties[] = {
    link("prototype", Intrinsic::SharedArrayBufferPrototype, Attributes(0)),
    species(),
};

}

const BuiltinObject builtins::array_buffer_prototype{Intrinsic::ArrayBufferPrototype, prototype_properties};
const BuiltinConstructor builtins::array_buffer{Intrinsic::ArrayBuffer, "ArrayBuffer", 1, construct_private,
                                                properties};
const BuiltinObject builtins::shared_array_buffer_prototype{Intrinsic::SharedArrayBufferPrototype,
                                                            shared_prototype_properties};
const BuiltinConstructor builtins::shared_array_buffer{Intrinsic::SharedArrayBuffer, "SharedArrayBuffer", 1,
                                                       construct_shared, shared_properties};

}
