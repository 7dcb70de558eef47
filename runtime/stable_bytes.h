#pragma once

#include <atomic>

#include "runtime/bytes.h"

namespace quillmere {

/// Whether other threads may write to the bytes of a buffer or view at any time.
inline bool is_shared(const Agent& agent, Value value) {
    return buffer_of(agent, value).tag() == quor::Tag::SharedArrayBuffer;
}

inline std::string copy_shared(std::string_view bytes) {
    std::string copy(bytes.size(), 0);
    std::ranges::transform(bytes, copy.begin(), [](const char& byte) {
        return std::atomic_ref(const_cast<char&>(byte)).load(std::memory_order_relaxed);
    });
    return copy;
}

/// The bytes that an op is given, for what first checks them and then relies on that: shared ones are copied.
struct StableBytes {
    std::optional<std::string> copy;
    Bytes given;

    std::string_view text() const { return copy ? std::string_view(*copy) : given.text(); }
};
template <>
struct Parameter<StableBytes> : Parameter<Value> {
    StableBytes get(Agent& agent, Arguments arguments, std::uint32_t at) {
        const Bytes bytes = bytes_of(agent, arguments[at]);
        if (is_shared(agent, arguments[at])) return {copy_shared(bytes.text()), {}};
        return {{}, bytes};
    }
};

}
