#pragma once

#include "engine/values/builtin_string.h"
#include "engine/values/value.h"

namespace quor {

/// The well-known symbols: records 1 to 13 of every heap.
enum class WellKnownSymbol : std::uint32_t {
    AsyncIterator = 1,
    HasInstance,
    IsConcatSpreadable,
    Iterator,
    Match,
    MatchAll,
    Replace,
    Search,
    Species,
    Split,
    ToPrimitive,
    ToStringTag,
    Unscopables,
};

constexpr Value symbol(WellKnownSymbol which) { return {Tag::Symbol, std::uint32_t(which)}; }

/// The name of a property in its one canonical form: an Integer, an inline or interned string, a Symbol, or a private
/// name. Equal words are equal keys. to_key() and parse_integer_key() of engine/values/string.h make keys of texts.
class PropertyKey : public Word {
public:
    constexpr PropertyKey() = default;
    constexpr explicit PropertyKey(Word word) : Word(word) {}
    constexpr PropertyKey(WellKnownSymbol which) : Word(symbol(which)) {}

    /// A key that is known when compiling: an inline text, or one of builtin_strings.def. Anything else is an error
    /// there.
    consteval PropertyKey(const char* text) : Word(builtin(text)) {}

    static constexpr PropertyKey integer(std::int64_t index) { return PropertyKey(Value::integer(index)); }

    constexpr bool is_integer() const { return tag() == Tag::Integer; }
    constexpr bool is_symbol() const { return tag() == Tag::Symbol; }
    constexpr bool is_private() const { return tag() == Tag::PrivateName; }
    constexpr bool is_string() const { return tag() == Tag::SmallString || tag() == Tag::String; }
    constexpr std::int64_t as_integer() const { return Value(*this).as_integer(); }
    /// 0 to 2^32 - 2.
    constexpr bool is_array_index() const { return is_integer() && std::uint64_t(as_integer()) < 0xFFFFFFFF; }
    /// Symbols as they are, everything else as its word; integers are Numbers, not yet texts.
    constexpr Value value() const { return Value(*this); }
};

}
