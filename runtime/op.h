#pragma once

// How native operations are offered to scripts. An op is a plain C++ function; op<function> adapts it:
//
//     std::string url_host(Text url);
//     ThrowOr<std::string> pattern_exec(Agent&, PatternStore&, U32 id, Text input, Flag test_only);
//
//     constexpr Op ops[] = {
//         {"internal_url_get_host", op<url_host>, 1},
//         {"internal_url_pattern_exec", op<pattern_exec>, 3},
//     };
//
// The adapter converts all arguments from left to right, which may run script, then fetches the extension states (the
// parameters taken by reference), and only then calls. So no op ever holds a state while script runs. An op that runs
// script itself is an ordinary native function that takes `gc`.

#include <algorithm>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "engine/objects/array.h"
#include "engine/objects/function.h"
#include "engine/values/convert.h"
#include "support/number_text.h"

namespace quillmere {

using quor::Agent;
using quor::Arguments;
using quor::Gc;
using quor::ThrowOr;
using quor::Value;

/// One native operation as an extension lists it.
struct Op {
    std::string_view name;
    quor::NativeFunction function;
    std::uint8_t length;
};

// --- Parameters

/// ToString, as UTF-8 with U+FFFD for lone surrogates.
struct Text : std::string {};
/// The same, or none when that throws; what was thrown is dropped.
struct AnyText : std::optional<std::string> {};
/// ToUint32
struct U32 {
    std::uint32_t value;
    operator std::uint32_t() const { return value; }
};
/// ToNumber
struct Real {
    double value;
    operator double() const { return value; }
};
/// Exactly `true`; nothing is converted.
struct Flag {
    bool value;
    operator bool() const { return value; }
};

/// What an extension keeps for a runtime: one object per type, see runtime/host_data.h.
template <class State>
State& storage(Agent& agent);

/// What most parameters do between reading and calling: nothing.
struct AcceptsAll {
    bool accepts(Agent&, ThrowOr<>&) { return true; }
};
/// How a parameter is read: `read` may run script and answers false when it threw. Once all are read, `accepts` may
/// refuse: then the op isn't called and answers what was put into the second argument. `get` hands the value on.
template <class Type>
struct Parameter : AcceptsAll {  // by reference: an extension's state
    static constexpr bool is_argument = false;
    bool read(Agent&, Arguments, std::uint32_t, Gc) { return true; }
    Type& get(Agent& agent, Arguments, std::uint32_t) { return storage<std::remove_reference_t<Type>>(agent); }
};
template <>
struct Parameter<Agent&> : AcceptsAll {
    static constexpr bool is_argument = false;
    bool read(Agent&, Arguments, std::uint32_t, Gc) { return true; }
    Agent& get(Agent& agent, Arguments, std::uint32_t) { return agent; }
};
/// A Value is taken as it is when the op begins.
template <>
struct Parameter<Value> : AcceptsAll {
    static constexpr bool is_argument = true;
    bool read(Agent&, Arguments, std::uint32_t, Gc) { return true; }
    Value get(Agent&, Arguments arguments, std::uint32_t at) { return arguments[at]; }
};
template <>
struct Parameter<Flag> : Parameter<Value> {
    Flag get(Agent&, Arguments arguments, std::uint32_t at) { return {arguments[at] == quor::boolean(true)}; }
};
/// Converted parameters keep their result until all are converted.
template <class Type, auto convert>
struct ConvertedParameter : AcceptsAll {
    static constexpr bool is_argument = true;
    bool read(Agent& agent, Arguments arguments, std::uint32_t at, Gc gc) {
        auto result = convert(agent, arguments[at], gc);
        if (result.threw()) return false;
        value = result.take();
        return true;
    }
    Type get(Agent&, Arguments, std::uint32_t) { return std::move(value); }
    Type value{};
};
inline ThrowOr<Text> convert_text(Agent& agent, Value value, Gc gc) {
    const quor::String string = TRY(quor::ToString(agent, value, gc));
    return Text{quor::to_utf8(agent, string)};
}
inline ThrowOr<AnyText> convert_any_text(Agent& agent, Value value, Gc gc) {
    ThrowOr<Text> text = convert_text(agent, value, gc);
    if (!text.threw()) return AnyText{text.take()};
    agent.thrown = {};
    return AnyText();
}
inline ThrowOr<U32> convert_u32(Agent& agent, Value value, Gc gc) { return U32{TRY(quor::ToUint32(agent, value, gc))}; }
inline ThrowOr<Real> convert_real(Agent& agent, Value value, Gc gc) {
    return Real{TRY(quor::ToNumber(agent, value, gc))};
}
template <>
struct Parameter<Text> : ConvertedParameter<Text, convert_text> {};
template <>
struct Parameter<AnyText> : ConvertedParameter<AnyText, convert_any_text> {};
template <>
struct Parameter<U32> : ConvertedParameter<U32, convert_u32> {};
template <>
struct Parameter<Real> : ConvertedParameter<Real, convert_real> {};

// --- Parameters that refuse

/// A text that stands in a type.
template <std::size_t size>
struct Literal {
    char text[size];
    consteval Literal(const char (&from)[size]) { std::copy_n(from, size, text); }
};

/// ToNumber, cut to 32 bits: what is below 0 or no number is 0, what is above the largest is that. Whatever the
/// conversion throws becomes a TypeError with this message.
template <Literal message>
struct Id : U32 {};
template <Literal message>
struct Parameter<Id<message>> : AcceptsAll {
    static constexpr bool is_argument = true;
    bool read(Agent& agent, Arguments arguments, std::uint32_t at, Gc gc) {
        ThrowOr<double> number = quor::ToNumber(agent, arguments[at], gc);
        if (number.threw()) return (void)agent.throw_type_error(message.text), false;
        const double kept = number.take();
        value = kept > 0 ? static_cast<std::uint32_t>(std::min(kept, 4294967295.0)) : 0;
        return true;
    }
    Id<message> get(Agent&, Arguments, std::uint32_t) { return {value}; }
    std::uint32_t value = 0;
};

/// The text if the argument is a String, else none; nothing is converted.
struct GivenText : std::optional<std::string> {};
template <>
struct Parameter<GivenText> : Parameter<Value> {
    GivenText get(Agent& agent, Arguments arguments, std::uint32_t at) {
        if (!arguments[at].is_string()) return {};
        return {quor::to_utf8(agent, quor::String(arguments[at]))};
    }
};

/// A number that is given as decimal digits, perhaps behind "+". For anything else the op answers the text `refusal`.
template <class Number, Literal refusal>
struct Decimal {
    Number value;
    operator Number() const { return value; }
};
template <class Number, Literal refusal>
struct Parameter<Decimal<Number, refusal>> : Parameter<Text> {
    bool accepts(Agent& agent, ThrowOr<>& answer) {
        number = read_integer<Number>(this->value);
        if (!number) answer = quor::make_string(agent, refusal.text);
        return number.has_value();
    }
    Decimal<Number, refusal> get(Agent&, Arguments, std::uint32_t) { return {*number}; }
    std::optional<Number> number;
};

// --- Results

inline ThrowOr<> to_value(Agent&, Value value) { return value; }
inline ThrowOr<> to_value(Agent&, bool value) { return quor::boolean(value); }
inline ThrowOr<> to_value(Agent& agent, double value) { return quor::make_number(agent.heap, value); }
inline ThrowOr<> to_value(Agent&, std::uint32_t value) { return Value::integer(value); }
inline ThrowOr<> to_value(Agent& agent, const std::string& utf8) {
    if (utf8.size() > quor::max_string_bytes) return agent.throw_allocation_exception();
    return quor::make_string_from_utf8(agent, utf8);
}
inline ThrowOr<> to_value(Agent& agent, const std::vector<std::string>& list) {
    std::vector<Value> texts;
    for (const std::string& text : list) texts.push_back(TRY(to_value(agent, text)));
    return quor::create_array(agent, texts);
}
template <class Type>
ThrowOr<> to_value(Agent& agent, ThrowOr<Type> result) {
    if constexpr (std::is_void_v<Type>) {
        TRY(std::move(result));
        return quor::undefined;
    } else {
        return to_value(agent, TRY(std::move(result)));
    }
}

template <auto function>
struct OpAdapter;
template <class Result, class... Types, Result (*function)(Types...)>
struct OpAdapter<function> {
    static ThrowOr<> call(Agent& agent, Value, Arguments arguments, Gc gc) {
        std::tuple<Parameter<Types>...> parameters;
        const auto with_places = [&]<std::size_t... Places>(std::index_sequence<Places...>)->ThrowOr<> {
            // Conversions run from left to right and stop at the first throw.
            if (!(std::get<Places>(parameters).read(agent, arguments, place<Places>, gc) && ...)) return quor::Threw{};
            ThrowOr<> answer = quor::undefined;
            if (!(std::get<Places>(parameters).accepts(agent, answer) && ...)) return answer;
            if constexpr (std::is_void_v<Result>) {
                function(std::get<Places>(parameters).get(agent, arguments, place<Places>)...);
                return quor::undefined;
            } else {
                return to_value(agent, function(std::get<Places>(parameters).get(agent, arguments, place<Places>)...));
            }
        };
        return with_places(std::index_sequence_for<Types...>());
    }

private:
    /// The argument that parameter `at` reads: those that read none don't count.
    template <std::size_t at>
    static constexpr std::uint32_t place = [] {
        constexpr bool reads[] = {Parameter<Types>::is_argument..., false};
        std::uint32_t count = 0;
        for (std::size_t i = 0; i < at; ++i) count += reads[i];
        return count;
    }();
};

template <auto function>
constexpr quor::NativeFunction op = OpAdapter<function>::call;

}
