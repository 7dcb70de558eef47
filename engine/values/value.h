#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

#include "support/check.h"

namespace quor {

/// The low byte of a word says what the rest of it holds. Nobody outside this file compares these numbers.
enum class Tag : std::uint8_t {
    None = 0,
    Undefined = 1,
    Null = 2,
    Boolean = 3,
    SmallString = 5,
    Integer = 8,
    SmallF64 = 9,
    SmallBigInt = 11,
#define TAG(number, Name, pool, prototype) Name = number,
#include "engine/heap/kinds.def"
    Environment = 16,     // no record: slots of the store, see engine/execution/environment.h
    InlineFraction = 96,  // to 159: the upper digits of the exponent
    FirstObject = 160,
};

template <class Record>
struct TagOf;  // the first tag of a record's pool, see index.h

/// 64 bits that name a value or a record of the heap: the tag in the low byte, for records a 1-based index in the upper
/// half. Word 0 is "none" everywhere: a hole, an empty slot, a missing prototype, a cleared weak target.
class Word {
public:
    constexpr Word() = default;
    constexpr Word(Tag tag, std::uint32_t index) : bits_(std::uint64_t{index} << 32 | std::uint64_t(tag)) {}
    static constexpr Word from_bits(std::uint64_t bits) {
        Word word;
        word.bits_ = bits;
        return word;
    }

    constexpr std::uint64_t bits() const { return bits_; }
    constexpr Tag tag() const { return static_cast<Tag>(bits_ & 0xFF); }
    constexpr std::uint32_t index() const { return static_cast<std::uint32_t>(bits_ >> 32); }
    constexpr explicit operator bool() const { return bits_ != 0; }
    friend constexpr bool operator==(Word, Word) = default;

protected:
    std::uint64_t bits_ = 0;
};

/// An ECMAScript value. `==` is identity of words: it decides equality only for objects, symbols, inline numbers,
/// property keys and texts of up to 7 bytes. The language's comparisons are in engine/values/compare.h.
///
/// Numbers have one encoding each, in this order: Integer (-2^53 <= v < 2^53, not -0), InlineFraction (2^-255 <= |d| <
/// 2^257), SmallF64 (low byte zero: -0, infinities, the one NaN), and a record for the rest.
///
/// An InlineFraction is the double itself, turned left by 9 bits: the upper digits of the exponent become the low byte,
/// and no other kind has the tags that those of usual size give.
class Value : public Word {
public:
    constexpr Value() = default;
    constexpr explicit Value(Word word) : Word(word) {}
    constexpr Value(Tag tag, std::uint32_t index) : Word(tag, index) {}

    static constexpr Value from_bits(std::uint64_t bits) { return Value(Word::from_bits(bits)); }
    static constexpr Value integer(std::int64_t value) {
        return from_bits(static_cast<std::uint64_t>(value) << 8 | std::uint64_t(Tag::Integer));
    }
    /// Encodes a double that is seen at once to be an InlineFraction.
    static bool plain_fraction(double number, Value& value) {
        // Nearly every fraction below 2^25 has digits among the lower 23 of the mantissa, where no integer of that size
        // has any.
        constexpr std::uint8_t range = (1023 + 25) / 8 - std::uint8_t(Tag::InlineFraction);
        value = turned(number);
        return value.distance(Tag::InlineFraction) < range && static_cast<std::uint32_t>(value.bits_) >> 9;
    }
    /// The same for a float, which has no digits there. All its fractions are InlineFractions.
    static bool plain_fraction(float number, Value& value) {
        if (!(std::abs(number) < 0x1p23f)) return false;  // from there on there are no fractions
        if (static_cast<float>(static_cast<std::int32_t>(number)) == number) return false;
        value = turned(number);
        return true;
    }
    /// A double whose encoding needs no record; word 0 when it does. Integers too.
    static Value inline_number(double number) {
        Value value;
        return plain_fraction(number, value) ? value : other_number(number);
    }
    static Value other_number(double number) noexcept;

    constexpr bool is_undefined() const { return bits_ == std::uint64_t(Tag::Undefined); }
    constexpr bool is_null() const { return bits_ == std::uint64_t(Tag::Null); }
    constexpr bool is_nullish() const { return bits_ - 1 <= 1; }
    constexpr bool is_boolean() const { return tag() == Tag::Boolean; }
    constexpr bool is_string() const { return (bits_ & 0xFE) == 4; }
    constexpr bool is_symbol() const { return tag() == Tag::Symbol; }
    constexpr bool is_integer() const { return tag() == Tag::Integer; }
    constexpr bool is_inline_fraction() const { return distance(Tag::InlineFraction) < 64; }
    constexpr bool is_number() const { return is_inline_fraction() || distance(Tag::Number) <= 2; }
    constexpr bool is_bigint() const { return (bits_ & 0xFE) == 10; }
    constexpr bool is_numeric() const { return is_inline_fraction() || distance(Tag::Number) <= 4; }
    constexpr bool is_object() const { return tag() >= Tag::FirstObject; }
    constexpr bool is_function_kind() const { return distance(Tag::BoundFunction) <= 6; }
    constexpr bool is_typed_array() const { return distance(Tag::Int8Array) <= 10; }
    constexpr bool is_ordinary_object() const { return distance(Tag::Arguments) <= 1; }
    /// Whether the word names a record: such words are marked, and rewritten when records move.
    constexpr bool is_record() const {
        if (tag() > Tag::SmallBigInt) return !is_inline_fraction();
        return tag() == Tag::String || tag() == Tag::Symbol || tag() == Tag::Number || tag() == Tag::BigInt;
    }

    /// Whether a different word may be the same value: long strings, records of numbers, 0 and -0.
    constexpr bool has_twins() const {
        constexpr std::uint32_t tags = 1u << int(Tag::String) | 1u << int(Tag::Number) | 1u << int(Tag::Integer) |
                                       1u << int(Tag::SmallF64) | 1u << int(Tag::BigInt);
        return std::uint8_t(bits_) <= std::uint8_t(Tag::BigInt) && (tags >> (bits_ & 31) & 1);
    }

    constexpr bool as_boolean() const { return bits_ >> 8 != 0; }
    constexpr std::int64_t as_integer() const { return static_cast<std::int64_t>(bits_) >> 8; }
    /// The double of an InlineFraction.
    constexpr double as_inline_fraction() const { return std::bit_cast<double>(std::rotr(bits_, 9)); }
    /// The double of any Number but a record's.
    constexpr double as_inline_number() const {
        if (is_inline_fraction()) return as_inline_fraction();
        if (is_integer()) return static_cast<double>(as_integer());
        return std::bit_cast<double>(bits_ & ~std::uint64_t{0xFF});
    }

    static constexpr std::int64_t max_integer = (std::int64_t{1} << 53) - 1;
    /// Whether a number is in the range of Integers: [-2^53, 2^53).
    static constexpr bool holds(std::int64_t number) {
        return static_cast<std::uint64_t>(number) + max_integer + 1 < std::uint64_t{1} << 54;
    }

private:
    static Value turned(double number) { return from_bits(std::rotl(std::bit_cast<std::uint64_t>(number), 9)); }
    constexpr std::uint8_t distance(Tag from) const { return std::uint8_t(std::uint8_t(bits_) - std::uint8_t(from)); }
};

inline constexpr Value undefined = Value::from_bits(std::uint64_t(Tag::Undefined));
inline constexpr Value null = Value::from_bits(std::uint64_t(Tag::Null));
inline constexpr Value minus_zero = Value::from_bits(std::uint64_t{1} << 63 | std::uint64_t(Tag::SmallF64));
constexpr Value boolean(bool value) {
    return Value::from_bits(std::uint64_t{value} << 8 | std::uint64_t(Tag::Boolean));
}

/// A Value that is known to be an object. Word 0: none.
class Object : public Value {
public:
    constexpr Object() = default;
    constexpr explicit Object(Word word) : Value(word) { QUOR_DEBUG_CHECK(!word || is_object()); }
    constexpr Object(Tag tag, std::uint32_t index) : Value(tag, index) {}
};

/// A Value that is known to be a string. Texts of up to 7 bytes are inline, the rest of the seven bytes is 0xFF.
class String : public Value {
public:
    constexpr String() : String(std::string_view()) {}
    constexpr explicit String(Word word) : Value(word) { QUOR_DEBUG_CHECK(!word || is_string()); }
    /// Inline text: at most 7 bytes of WTF-8.
    constexpr explicit String(std::string_view text) {
        const std::uint64_t rest = ~std::uint64_t{0} << text.size() * 8;
        bits_ = (rest | packed(text)) << 8 | std::uint64_t(Tag::SmallString);
    }
    static constexpr std::size_t max_inline_bytes = 7;

    constexpr bool is_inline() const { return tag() == Tag::SmallString; }
    /// The length of an inline text: 0xFF occurs in no WTF-8 text.
    constexpr std::uint32_t inline_size() const { return 7 - std::countl_one(bits_) / 8; }
    constexpr bool is_inline_ascii() const {
        const std::uint64_t text = bits_ << (7 - inline_size()) * 8;  // and the tag, which is ASCII as well
        return (text & 0x8080808080808080) == 0;
    }

    // Equal texts may be different words: same_text() of engine/values/string.h compares them.
    friend bool operator==(String, String) = delete;

private:
    /// At most 7 bytes as a number, the first one lowest. Without a loop, since parts of texts are made all the time.
    static constexpr std::uint64_t packed(std::string_view text) {
        const std::size_t size = text.size();
        const auto byte = [&](std::size_t at) { return std::uint64_t{static_cast<unsigned char>(text[at])}; };
        const auto four = [&](std::size_t at) {
            return (byte(at) | byte(at + 1) << 8 | byte(at + 2) << 16 | byte(at + 3) << 24) << at * 8;
        };
        if (size >= 4) return four(0) | four(size - 4);
        return size ? byte(0) | byte(size / 2) << size / 2 * 8 | byte(size - 1) << (size - 1) * 8 : 0;
    }
};

}
