#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>

#include "engine/execution/agent.h"

namespace quor {

/// A BigInt beyond the 56 inline bits: sign and magnitude, no leading zero limbs. Up to two limbs stand in the record.
struct BigIntHeapData {
    std::array<std::uint64_t, 2> near = {};
    const std::uint64_t* far = nullptr;  // in `slots`
    Slots slots;
    std::uint32_t size = 0;  // of `far`
    bool negative = false;

    std::span<const std::uint64_t> limbs() const {
        if (far) return {far, size};
        return {near.data(), near[1] ? 2u : 1u};
    }
    void for_each_handle(auto&& visit) { visit.slots(slots, reinterpret_cast<const Value*>(far)); }  // no values
};

constexpr std::size_t max_bigint_bits = std::size_t{1} << 30;

namespace bigint {

Value from(Agent& agent, std::int64_t value);
Value from(Agent& agent, std::uint64_t value);
Value from(Agent& agent, __int128 value);
/// Of an integral double.
Value from_double(Agent& agent, double value);
/// Digits of a literal or of StringToBigInt (white space, prefixes 0x 0o 0b); none: no BigInt.
std::optional<Value> parse(Agent& agent, std::string_view digits, int radix);
std::optional<Value> from_text(Agent& agent, std::string_view text);

std::string to_text(const Agent& agent, Value value, int radix = 10);
/// Rounded once.
double to_double(const Agent& agent, Value value);
bool is_zero(Value value);
bool is_negative(const Agent& agent, Value value);
/// Modulo 2^64: BigInt64Array and BigUint64Array.
std::uint64_t to_uint64(const Agent& agent, Value value);

bool equal(const Heap& heap, Value left, Value right);
int compare(const Heap& heap, Value left, Value right);
/// Against a double that is no NaN: -1, 0, 1.
int compare_to_double(const Heap& heap, Value left, double right);
std::uint64_t hash(const Heap& heap, Value value);

// The operators. Results past max_bigint_bits throw RangeError "BigInt is too large to allocate".
ThrowOr<> add(Agent& agent, Value left, Value right);
ThrowOr<> subtract(Agent& agent, Value left, Value right);
ThrowOr<> multiply(Agent& agent, Value left, Value right);
ThrowOr<> divide(Agent& agent, Value left, Value right);
ThrowOr<> remainder(Agent& agent, Value left, Value right);
ThrowOr<> exponentiate(Agent& agent, Value left, Value right);
ThrowOr<> shift_left(Agent& agent, Value left, Value right);
ThrowOr<> shift_right(Agent& agent, Value left, Value right);
Value bitwise_and(Agent& agent, Value left, Value right);
Value bitwise_or(Agent& agent, Value left, Value right);
Value bitwise_xor(Agent& agent, Value left, Value right);
Value bitwise_not(Agent& agent, Value value);
Value negate(Agent& agent, Value value);
ThrowOr<> as_int(Agent& agent, double bits, Value value);
ThrowOr<> as_uint(Agent& agent, double bits, Value value);

}

}
