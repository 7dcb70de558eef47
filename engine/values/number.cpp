#include "engine/values/number.h"

namespace quor {

Value Value::other_number(double number) noexcept {
    if (number >= -0x1p53 && number < 0x1p53) {
        const auto truncated = static_cast<std::int64_t>(number);
        if (static_cast<double>(truncated) == number && (truncated != 0 || !std::signbit(number)))
            return integer(truncated);
    }
    if (turned(number).is_inline_fraction()) return turned(number);
    const auto bits = std::bit_cast<std::uint64_t>(number);
    if (number != number) return from_bits(0x7FF8000000000000 | std::uint64_t(Tag::SmallF64));
    if ((bits & 0xFF) == 0) return from_bits(bits | std::uint64_t(Tag::SmallF64));
    return {};
}

}
