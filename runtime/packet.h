#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "engine/objects/buffer.h"

namespace quillmere {

/// A value outside of every heap, on its way to another runtime or to a copy of itself.
struct Packet {
    struct Buffer {
        quor::BlockPointer block;
        bool growable;  // a SharedArrayBuffer that may grow
    };
    std::vector<std::uint64_t> words;
    std::vector<Buffer> buffers;
};

/// Packs plain data: primitives, objects and Arrays of it, buffers and their views. Runs no script. Nothing: there is
/// more in the value than that. Buffers are copied, but for those that `given` accepts, whose blocks go along.
std::optional<Packet> pack(quor::Agent& agent, quor::Value value, const std::function<bool(quor::Value)>& given);
quor::ThrowOr<> unpack(quor::Agent& agent, const Packet& packet);

}
