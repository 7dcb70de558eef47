#pragma once

#include "io/stream.h"
#include "runtime/resource_table.h"

namespace quillmere {

/// The connections that embedded sources hold, by the ids of `streamOpen()` and `streamAccept()`.
struct OpenStreams {
    ResourceTable<std::shared_ptr<Stream>> table;
};

}
