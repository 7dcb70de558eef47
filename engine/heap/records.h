#pragma once

// All records: for the few places that handle every kind (collector, dispatch over kinds).

#include "engine/bytecode/frame.h"
#include "engine/execution/module.h"
#include "engine/execution/realm.h"
#include "engine/objects/array.h"
#include "engine/objects/buffer.h"
#include "engine/objects/collection.h"
#include "engine/objects/function.h"
#include "engine/objects/primitive_object.h"
#include "engine/objects/promise.h"
#include "engine/objects/proxy.h"
#include "engine/objects/regexp.h"
#include "engine/objects/shape.h"
#include "engine/objects/temporal.h"
#include "engine/values/bigint.h"
#include "engine/values/number.h"
#include "engine/values/string.h"

namespace quor {

/// Calls `visit(Index, Record&)` with the record that a word names: the engine's only switch over kinds.
decltype(auto) with_record(Heap& heap, Word word, auto&& visit) {
    switch (word.tag()) {
#define TAG(number, Name, pool, prototype) \
    case Tag::Name:                        \
        return visit(heap.pool[Index<typename decltype(heap.pool)::record>(word)]);
#include "engine/heap/kinds.def"
        default: QUOR_CHECK(!"a record"); std::unreachable();
    }
}

}
