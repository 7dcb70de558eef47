// 25.3 DataView Objects

#include "engine/builtins/binary/binary.h"

namespace quor {

namespace {

Threw throw_detached(Agent& agent) { return agent.throw_type_error("attempting to access detached ArrayBuffer"); }
Threw throw_outside(Agent& agent) { return agent.throw_range_error("offset is outside the bounds of the buffer"); }

/// 25.3.2.1 DataView ( buffer [ , byteOffset [ , byteLength ] ] )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target_, Gc gc) {
    if (!new_target_) return agent.throw_type_error("calling a builtin DataView constructor without new is forbidden");
    if (arguments[0].tag() != Tag::ArrayBuffer && arguments[0].tag() != Tag::SharedArrayBuffer)
        return agent.throw_type_error("Expected this to be ArrayBuffer");
    const Scoped new_target(agent, Object(new_target_));
    // Looks the record up anew at each use, since the conversions and the prototype lookup below
    // can run script that changes the buffer.
    const auto buffer = [&]() -> const BufferHeapData& { return agent.heap[Index<BufferHeapData>(arguments[0])]; };
    // Converted before the test for a detached buffer, because the conversion itself may detach
    // it.
    const std::uint64_t offset = TRY(to_index(agent, arguments[1], gc));
    if (!buffer().block) return throw_detached(agent);
    const std::uint64_t have = buffer().block->length;
    if (offset > have) return throw_outside(agent);
    std::uint64_t length = tracking;
    if (!arguments[2].is_undefined()) {
        length = TRY(to_index(agent, arguments[2], gc));
        // The subtraction cannot wrap, as the offset was checked against `have`. With 16 bytes and
        // offset 12, a length of 4 fits and 5 throws.
        if (length > have - offset) return throw_outside(agent);
    } else if (!buffer().resizable) {
        length = have - offset;
    }
    const Object prototype = TRY(GetPrototypeFromConstructor(agent, *new_target, Intrinsic::DataViewPrototype, gc));
    // Looking up the prototype may have run a getter that detached or resized the buffer, so the
    // checks are repeated on its present state. A view of 8 bytes at offset 8 fits 16 bytes but
    // throws if the buffer has shrunk to 12. A tracking view needs just its offset to fit.
    if (!buffer().block) return throw_detached(agent);
    const std::uint64_t now = buffer().block->length;
    if (offset > now || (length != tracking && length > now - offset)) return throw_outside(agent);
    const Object made = create_view(agent, Tag::DataView, Index<BufferHeapData>(arguments[0]), offset, length);
    adopt_prototype(agent, made, prototype);
    return made;
}

// Tests the tag and not the bounds, so that get_buffer can still answer for a view whose buffer is
// detached.
ThrowOr<Object> this_view(Agent& agent, Value value) {
    if (value.tag() != Tag::DataView) return agent.throw_type_error("Expected this to be DataView");
    return Object(value);
}
ThrowOr<View> bytes_in_bounds(Agent& agent, Object object) {
    const View bytes = view(agent, object);
    if (!bytes.in_bounds) return agent.throw_type_error("DataView is out of bounds");
    return bytes;
}

/// 25.3.4.1 get DataView.prototype.buffer
ThrowOr<> get_buffer(Agent& agent, Value this_value, Arguments, Gc) {
    return viewed_buffer(agent.heap, TRY(this_view(agent, this_value)));
}
/// 25.3.4.2 get DataView.prototype.byteLength
ThrowOr<> get_byte_length(Agent& agent, Value this_value, Arguments, Gc) {
    // Measured at the time of the call, so the answer for a tracking view changes with its buffer.
    const View bytes = TRY(bytes_in_bounds(agent, TRY(this_view(agent, this_value))));
    return Value::integer(static_cast<std::int64_t>(bytes.bytes));
}
/// 25.3.4.3 get DataView.prototype.byteOffset
ThrowOr<> get_byte_offset(Agent& agent, Value this_value, Arguments, Gc) {
    // The view is checked merely for its error; the offset then comes from the object's record.
    const Object object = TRY(this_view(agent, this_value));
    (void)TRY(bytes_in_bounds(agent, object));
    return Value::integer(static_cast<std::int64_t>(agent.heap[Index<ViewHeapData>(object)].offset));
}

/// The bytes of one element in the order that scripts ask for.
template <class T>
std::array<std::byte, sizeof(T)> ordered(T x, bool little_endian) {
    auto bytes = std::bit_cast<std::array<std::byte, sizeof(T)>>(x);
    // Reverses when the order asked for is not the machine's. On a little-endian machine 0x1234
    // lies as 34 12 and becomes 12 34 for big-endian. Reversing undoes itself, so the same
    // function serves reading and writing.
    if (little_endian != (std::endian::native == std::endian::little)) std::ranges::reverse(bytes);
    return bytes;
}

template <class T>
ThrowOr<std::byte*> find_place(Agent& agent, Object object, std::uint64_t index) {
    // The pointer answered holds until script runs again, so callers convert their arguments first
    // and use it at once.
    const View bytes = TRY(bytes_in_bounds(agent, object));
    // The first test keeps the subtraction from wrapping for a view shorter than the element. In a
    // view of 8 bytes, a 4-byte element fits at index 4 and throws at 5.
    if (sizeof(T) > bytes.bytes || index > bytes.bytes - sizeof(T))
        return agent.throw_range_error("Index out of bounds");
    return bytes.data + index;
}

/// 25.3.1.5 GetViewValue
template <class T>
ThrowOr<> get(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(this_view(agent, this_value)));
    const std::uint64_t index = TRY(to_index(agent, arguments[0], gc));
    const std::byte* place = TRY(find_place<T>(agent, *object, index));
    T x;
    // Copied because the index need not be a multiple of the element's size, and reading through a
    // misaligned pointer would be undefined.
    std::memcpy(&x, place, sizeof x);
    // A missing second argument converts to false, which means big-endian on any machine.
    return element_value<T>(agent, std::bit_cast<T>(ordered(x, ToBoolean(agent, arguments[1]))));
}

/// 25.3.1.6 SetViewValue
template <class T, Element type>
ThrowOr<> set(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped object(agent, TRY(this_view(agent, this_value)));
    const std::uint64_t index = TRY(to_index(agent, arguments[0], gc));
    // Converted before the place is looked for, as it may run script that shrinks the buffer. An
    // index out of range therefore throws after the value's conversion has had its effects.
    const Value content = TRY(to_content(agent, type, arguments[1], gc));
    std::byte* place = TRY(find_place<T>(agent, *object, index));
    const auto bytes = ordered(element_from<T>(agent, content), ToBoolean(agent, arguments[2]));
    std::memcpy(place, bytes.data(), sizeof(T));
    return undefined;
}

// The optional flag for little-endian order is not counted in the lengths, so getters have 1 and
// setters 2. Setters take the Element beside the C++ type because to_content selects its
// conversion by it.
constexpr BuiltinProperty prototype_properties[] = {
    getter("buffer", get_buffer),
    getter("byteLength", get_byte_length),
    getter("byteOffset", get_byte_offset),
    link("constructor", Intrinsic::DataView),
    {"getBigInt64", 1, get<std::int64_t>},
    {"getBigUint64", 1, get<std::uint64_t>},
    {"getFloat32", 1, get<float>},
    {"getFloat64", 1, get<double>},
    {"getInt8", 1, get<std::int8_t>},
    {"getInt16", 1, get<std::int16_t>},
    {"getInt32", 1, get<std::int32_t>},
    {"getUint8", 1, get<std::uint8_t>},
    {"getUint16", 1, get<std::uint16_t>},
    {"getUint32", 1, get<std::uint32_t>},
    {"setBigInt64", 2, set<std::int64_t, Element::BigInt64>},
    {"setBigUint64", 2, set<std::uint64_t, Element::BigUint64>},
    {"setFloat32", 2, set<float, Element::Float32>},
    {"setFloat64", 2, set<double, Element::Float64>},
    {"setInt8", 2, set<std::int8_t, Element::Int8>},
    {"setInt16", 2, set<std::int16_t, Element::Int16>},
    {"setInt32", 2, set<std::int32_t, Element::Int32>},
    {"setUint8", 2, set<std::uint8_t, Element::Uint8>},
    {"setUint16", 2, set<std::uint16_t, Element::Uint16>},
    {"setUint32", 2, set<std::uint32_t, Element::Uint32>},
    tag("DataView"),
};
constexpr BuiltinProperty properties[] = {link("prototype", Intrinsic::DataViewPrototype, Attributes(0))};

}

const BuiltinObject builtins::data_view_prototype{Intrinsic::DataViewPrototype, prototype_properties};
const BuiltinConstructor builtins::data_view{Intrinsic::DataView, "DataView", 1, construct, properties};

}
