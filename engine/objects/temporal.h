#pragma once

#include <array>

#include "engine/objects/object.h"

namespace quor {

struct InstantHeapData {
    Index<ObjectRecord> backing_object;
    __int128 nanoseconds = 0;  // since 1970 in UTC
    void for_each_handle(auto&& visit) { visit(backing_object); }
};
struct DurationHeapData {
    Index<ObjectRecord> backing_object;
    std::array<__int128, 10> parts{};  // years to nanoseconds
    void for_each_handle(auto&& visit) { visit(backing_object); }
};
struct PlainTimeHeapData {
    Index<ObjectRecord> backing_object;
    std::int64_t nanoseconds = 0;  // of the day
    void for_each_handle(auto&& visit) { visit(backing_object); }
};

}
