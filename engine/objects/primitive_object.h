#pragma once

#include "engine/objects/object.h"

namespace quor {

/// A Boolean, Number, BigInt, String or Symbol object.
struct PrimitiveObjectHeapData {
    Index<ObjectRecord> backing_object;
    Value primitive;

    void for_each_handle(auto&& visit) { visit(backing_object), visit(primitive); }
};

/// An Error. Message and cause stand here until a script looks closer; then they become properties, in this order.
struct ErrorHeapData {
    Index<ObjectRecord> backing_object;
    ErrorType type = ErrorType::Error;
    Value message;      // a String, or word 0: absent
    Value cause;        // word 0: absent
    SourcePlace place;  // where it was made, for reports

    void for_each_handle(auto&& visit) { visit(backing_object), visit(message), visit(cause), visit(place.source); }
};

struct DateHeapData {
    Index<ObjectRecord> backing_object;
    double time = 0;  // milliseconds since 1970 in UTC; NaN: invalid

    void for_each_handle(auto&& visit) { visit(backing_object); }
};

}
