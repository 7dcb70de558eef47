#pragma once

#include "io/stream.h"
#include "runtime/op.h"
#include "runtime/resource_table.h"

namespace quillmere {

/// The connections that embedded sources hold, by the ids of `streamOpen()` and `streamAccept()`.
struct OpenStreams {
    ResourceTable<std::shared_ptr<Stream>> table;
};
/// A closed one if there is none of this id.
std::shared_ptr<Stream> find_stream(Agent& agent, const OpenStreams& streams, std::uint32_t id);

}
