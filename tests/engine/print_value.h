#pragma once

#include <ostream>

#include "engine/values/value.h"

namespace quor {

/// How a failed expectation shows a value: numbers and the like as they are, records as their kind and index.
inline void PrintTo(const Value& value, std::ostream* out) {
    if (!value) {
        *out << "none";
    } else if (value.is_undefined() || value.is_null()) {
        *out << (value.is_null() ? "null" : "undefined");
    } else if (value.is_boolean()) {
        *out << (value.as_boolean() ? "true" : "false");
    } else if (value.is_number() && !value.is_record()) {
        *out << value.as_inline_number();
    } else if (value.tag() == Tag::SmallString) {
        const String text(value);
        for (std::uint32_t i = 0; i < text.inline_size(); ++i) *out << static_cast<char>(text.bits() >> (8 + 8 * i));
    } else {
        switch (value.tag()) {
#define TAG(number, Name, pool, prototype) \
    case Tag::Name:                        \
        *out << #Name;                     \
        break;
#include "engine/heap/kinds.def"
            default: *out << "tag " << int(value.tag());
        }
        *out << ' ' << value.index();
    }
}

}
