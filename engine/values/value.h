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
    Environment = 128,     // no record: slots of the store, see engine/execution/environment.h
    InlineFraction = 192,  // to 255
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
/// Numbers have one encoding each, in this order: Integer (|v| < 2^53, not -0), InlineFraction (2^-255 <= |d| < 2^257),
/// SmallF64 (low byte zero: -0, infinities, the one NaN), and a record for the rest.
class Value : public Word {
public:
    constexpr Value() = default;
    constexpr explicit Value(Word word) : Word(word) {}
    constexpr Value(Tag tag, std::uint32_t index) : Word(tag, index) {}

    static constexpr Value from_bits(std::uint64_t bits) { return Value(Word::from_bits(bits)); }
    static constexpr Value integer(std::int64_t value) {
        return from_bits(static_cast<std::uint64_t>(value) << 8 | std::uint64_t(Tag::Integer));
    }
    /// A double whose encoding needs no record; word 0 when it does. Integers too.
    static Value inline_number(double number) {
        // Most fractions have digits in the lower half of the mantissa, and below 2^20 no integer has: those need no
        // further test.
        const auto bits = std::bit_cast<std::uint64_t>(number);
        constexpr std::uint64_t smallest = std::uint64_t{1023 - 255} << 53, range = std::uint64_t{255 + 20} << 53;
        if ((bits << 1) - smallest < range && static_cast<std::uint32_t>(bits))
            return from_bits(std::rotl(bits - turned_bias, 9));
        const auto truncated = static_cast<std::int64_t>(number);  // cvttsd2si: anything out of range gives the minimum
        if (static_cast<double>(truncated) == number &&
            std::uint64_t(truncated + max_integer) <= std::uint64_t{2 * max_integer} &&
            (truncated != 0 || !std::signbit(number))) {
            return integer(truncated);
        }
        return inline_fraction(number);
    }
    /// The same for a double that is known not to be an Integer.
    static Value inline_fraction(double number) {
        const std::uint64_t bits = std::bit_cast<std::uint64_t>(number);
        const std::uint64_t turned = std::rotl(bits - fraction_bias, 9);
        if ((turned & 0xC0) == 0) [[likely]]
            return from_bits(turned | 0xC0);
        if (number != number) return from_bits(0x7FF8000000000000 | std::uint64_t(Tag::SmallF64));
        if ((bits & 0xFF) == 0) return from_bits(bits | std::uint64_t(Tag::SmallF64));
        return {};
    }

    constexpr bool is_undefined() const { return bits_ == std::uint64_t(Tag::Undefined); }
    constexpr bool is_null() const { return bits_ == std::uint64_t(Tag::Null); }
    constexpr bool is_nullish() const { return bits_ - 1 <= 1; }
    constexpr bool is_boolean() const { return tag() == Tag::Boolean; }
    constexpr bool is_string() const { return (bits_ & 0xFE) == 4; }
    constexpr bool is_symbol() const { return tag() == Tag::Symbol; }
    constexpr bool is_integer() const { return tag() == Tag::Integer; }
    constexpr bool is_inline_fraction() const { return (bits_ & 0xC0) == 0xC0; }
    constexpr bool is_number() const { return is_inline_fraction() || std::uint8_t(std::uint8_t(bits_) - 7) <= 2; }
    constexpr bool is_bigint() const { return (bits_ & 0xFE) == 10; }
    constexpr bool is_numeric() const { return is_inline_fraction() || std::uint8_t(std::uint8_t(bits_) - 7) <= 4; }
    constexpr bool is_object() const { return static_cast<std::int8_t>(bits_) >= 12; }
    constexpr bool is_function_kind() const { return std::uint8_t(std::uint8_t(bits_) - 13) <= 6; }
    constexpr bool is_typed_array() const { return std::uint8_t(std::uint8_t(bits_) - 41) <= 10; }
    constexpr bool is_ordinary_object() const { return tag() == Tag::Object || tag() == Tag::Arguments; }
    /// Whether the word names a record: such words are marked, and rewritten when records move.
    constexpr bool is_record() const {
        const auto number = std::uint8_t(bits_);
        return number >= 12 ? number < 192 : number == 4 || number == 6 || number == 7 || number == 10;
    }

    constexpr bool as_boolean() const { return bits_ >> 8 != 0; }
    constexpr std::int64_t as_integer() const { return static_cast<std::int64_t>(bits_) >> 8; }
    /// The double of an InlineFraction.
    constexpr double as_inline_fraction() const { return std::bit_cast<double>(std::rotr(bits_, 9) + turned_bias); }
    /// The double of any Number but a record's.
    constexpr double as_inline_number() const {
        if (is_inline_fraction()) return as_inline_fraction();
        if (is_integer()) return static_cast<double>(as_integer());
        return std::bit_cast<double>(bits_ & ~std::uint64_t{0xFF});
    }

    static constexpr std::int64_t max_integer = (std::int64_t{1} << 53) - 1;

private:
    static constexpr std::uint64_t fraction_bias = std::uint64_t{768} << 52;
    static constexpr std::uint64_t turned_bias = fraction_bias - std::rotr(std::uint64_t{0xC0}, 9);  // with the tag
};

inline constexpr Value undefined = Value::from_bits(std::uint64_t(Tag::Undefined));
inline constexpr Value null = Value::from_bits(std::uint64_t(Tag::Null));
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

/// An object with [[Call]]: a function kind, or a Proxy of one.
using Function = Object;

/// A Value that is known to be a string. Texts of up to 7 bytes are inline, the rest of the seven bytes is 0xFF.
class String : public Value {
public:
    constexpr String() : String(std::string_view()) {}
    constexpr explicit String(Word word) : Value(word) { QUOR_DEBUG_CHECK(!word || is_string()); }
    /// Inline text: at most 7 bytes of WTF-8.
    constexpr explicit String(std::string_view text) {
        bits_ = ~std::uint64_t{0};
        for (std::size_t i = text.size(); i-- > 0;) bits_ = bits_ << 8 | static_cast<unsigned char>(text[i]);
        bits_ = bits_ << 8 | std::uint64_t(Tag::SmallString);
    }
    static constexpr std::size_t max_inline_bytes = 7;

    constexpr bool is_inline() const { return tag() == Tag::SmallString; }
    /// The length of an inline text: 0xFF occurs in no WTF-8 text.
    constexpr std::uint32_t inline_size() const { return 7 - std::countl_one(bits_) / 8; }

    // Equal texts may be different words: same_text() of engine/values/string.h compares them.
    friend bool operator==(String, String) = delete;
};

}
