#pragma once

#include "engine/objects/typed_array.h"
#include "runtime/op.h"

namespace quillmere {

/// Whether a value is a buffer or a view.
inline bool holds_bytes(Value value) {
    return value.is_typed_array() || value.tag() == quor::Tag::DataView || value.tag() == quor::Tag::ArrayBuffer ||
           value.tag() == quor::Tag::SharedArrayBuffer;
}

/// The buffer that a value is, or that it is a view of. Only for what holds bytes.
inline Value buffer_of(const Agent& agent, Value value) {
    const bool is_view = value.is_typed_array() || value.tag() == quor::Tag::DataView;
    return is_view ? quor::viewed_buffer(agent.heap, quor::Object(value)) : value;
}

/// The bytes of a buffer or view that an op is given; none for a detached one and for anything else. Shared memory may
/// change while they are read.
struct Bytes : std::span<std::byte> {
    std::string_view text() const { return {reinterpret_cast<const char*>(data()), size()}; }
};
inline Bytes bytes_of(const Agent& agent, Value value) {
    if (value.tag() == quor::Tag::DataView || value.is_typed_array()) {
        const quor::View view = quor::view(agent, quor::Object(value));
        return {{view.data, view.bytes}};
    }
    if (value.tag() != quor::Tag::ArrayBuffer && value.tag() != quor::Tag::SharedArrayBuffer) return {};
    quor::Block* const block = agent.heap[quor::Index<quor::BufferHeapData>(value)].block.get();
    return block ? Bytes{{block->data(), block->length.load()}} : Bytes();
}
template <>
struct Parameter<Bytes> : Parameter<Value> {
    Bytes get(Agent& agent, Arguments arguments, std::uint32_t at) { return bytes_of(agent, arguments[at]); }
};

/// The bytes of a Uint8Array over memory that isn't shared. For anything else the op throws a TypeError with this
/// message.
template <Literal message>
struct GivenBytes : std::string {};
template <Literal message>
struct Parameter<GivenBytes<message>> : Parameter<Value> {
    bool read(Agent& agent, Arguments arguments, std::uint32_t at, Gc) {
        const Value given = arguments[at];
        fits = given.tag() == quor::Tag::Uint8Array && !quor::view(agent, quor::Object(given)).shared;
        return true;
    }
    bool accepts(Agent& agent, ThrowOr<>& answer) {
        if (!fits) answer = agent.throw_type_error(message.text);
        return fits;
    }
    GivenBytes<message> get(Agent& agent, Arguments arguments, std::uint32_t at) {
        return {std::string(bytes_of(agent, arguments[at]).text())};
    }
    bool fits = false;
};

/// A result that scripts get as a Uint8Array.
struct ByteString : std::string {};

/// A string of text that is valid UTF-8 for sure.
inline ThrowOr<> to_string(Agent& agent, std::string_view text) {
    if (text.size() > quor::max_string_bytes) return agent.throw_allocation_exception();
    return quor::make_string(agent, text);
}
/// A Uint8Array with a copy of these bytes.
inline ThrowOr<> to_byte_array(Agent& agent, std::string_view bytes) {
    return TRY(quor::from_bytes(agent, std::as_bytes(std::span(bytes))));
}
inline ThrowOr<> to_value(Agent& agent, const ByteString& bytes) { return to_byte_array(agent, bytes); }

/// Answers the place behind the copy. (std::ranges::copy of libstdc++ 12 copies constant bytes one by one.)
inline std::byte* copy_bytes(std::string_view bytes, std::byte* to) {
    std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char*>(to));
    return to + bytes.size();
}

/// A Uint8Array over bytes that any thread has filled: nothing is copied. The result of an op that has many of them.
struct ByteArray {
    quor::BlockPointer block;

    /// Zeroed bytes, to be filled. Throws std::bad_alloc when there is no memory for them.
    static ByteArray allocate(std::uint64_t size);
    std::span<std::byte> bytes() const { return {block->data(), block->length.load()}; }
    /// Leaves the first `size` bytes.
    void shorten(std::uint64_t size);
};
ThrowOr<> to_value(Agent& agent, ByteArray array);

// The op object's operations take and give bytes as decimal numbers between commas.

std::string to_byte_text(std::string_view bytes);
/// Pieces that are no numbers up to 255 are left out.
std::string from_byte_text(std::string_view text);

}
