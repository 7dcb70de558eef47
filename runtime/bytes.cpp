#include "runtime/bytes.h"

#include <charconv>

#include "support/memory.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quillmere {

ByteArray ByteArray::allocate(std::uint64_t size) {
    ByteArray array{quor::BlockPointer::allocate(size, size, false)};
    if (!array.block) throw std::bad_alloc();
    expect_filling(array.block->data(), size);
    return array;
}

void ByteArray::shorten(std::uint64_t size) {
    if (size >= block->maximum / 2) {
        block->length = size;
    } else {  // an array that is kept doesn't keep much that nobody sees
        ByteArray part = allocate(size);
        std::ranges::copy(bytes().first(size), part.bytes().begin());
        *this = std::move(part);
    }
}

ThrowOr<> to_value(Agent& agent, ByteArray array) {
    const std::uint64_t size = array.block->length;
    if (!agent.heap.has_room(size)) return agent.throw_out_of_memory();
    const quor::Object buffer = quor::create_buffer(agent, std::move(array.block), false);
    return quor::create_view(agent, quor::Tag::Uint8Array, quor::Index<quor::BufferHeapData>(buffer), 0, size);
}

std::string to_byte_text(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) {
        if (!text.empty()) text += ',';
        char digits[3];
        text.append(digits, std::to_chars(digits, std::end(digits), static_cast<unsigned char>(byte)).ptr);
    }
    return text;
}

std::string from_byte_text(std::string_view text) {
    std::string bytes;
    while (!text.empty()) {
        const std::size_t comma = std::min(text.find(','), text.size());
        const auto byte = read_integer<std::uint8_t>(utf::trim(text.substr(0, comma)));
        text.remove_prefix(std::min(comma + 1, text.size()));
        if (byte) bytes += static_cast<char>(*byte);
    }
    return bytes;
}

}
