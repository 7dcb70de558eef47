// 22.1.1 The String Constructor

#include "engine/execution/builtin_table.h"
#include "engine/objects/operations.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"
#include "support/number_text.h"
#include "support/utf.h"

namespace quor {

namespace {

/// 22.1.1.1 String ( value )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    const Value value = arguments[0];
    if (!new_target && value.is_symbol()) return SymbolDescriptiveString(agent, value);
    const Scoped target(agent, new_target);
    const Scoped text(agent, arguments.size() ? TRY(ToString(agent, value, gc)) : String());
    if (!*target) return *text;
    const Object prototype = TRY(GetPrototypeFromConstructor(agent, Object(*target), Intrinsic::StringPrototype, gc));
    PrimitiveObjectHeapData record;
    record.primitive = *text;
    const Object object(agent.heap.make(record).word());
    adopt_prototype(agent, object, prototype);
    return object;
}

/// 22.1.2.1 String.fromCharCode ( ...codeUnits )
ThrowOr<> from_char_code(Agent& agent, Value, Arguments arguments, Gc gc) {
    if (arguments.size() == 1) return unit_string(static_cast<char16_t>(TRY(ToUint32(agent, arguments[0], gc))));
    TextBuilder text;
    for (std::uint32_t i = 0; i < arguments.size(); ++i)
        text.add_unit(static_cast<char16_t>(TRY(ToUint32(agent, arguments[i], gc))));
    return text.finish(agent);
}

/// The shortest digits of a finite number, without an exponent.
std::string positional_text(double value) {
    std::string text = quillmere::to_exponential(std::abs(value), std::nullopt);
    const std::size_t mark = text.find('e');
    const int exponent = std::atoi(text.c_str() + mark + 1);
    std::string digits = text.substr(0, mark);
    if (digits.size() > 1) digits.erase(1, 1);
    if (exponent < 0) digits.insert(0, static_cast<std::size_t>(-exponent), '0');
    const auto whole = static_cast<std::size_t>(std::max(exponent, 0)) + 1;
    if (digits.size() < whole) digits.resize(whole, '0');
    if (digits.size() > whole) digits.insert(whole, 1, '.');
    return value < 0 ? "-" + digits : digits;
}

/// The RangeError for what is no code point. A single Integer is shown in decimal, others as 64 bits in hexadecimal.
Threw refuse_code_point(Agent& agent, Value number, bool single) {
    std::string text;
    if (number.is_integer()) {
        char digits[24];
        std::snprintf(digits, sizeof digits, single ? "%lld" : "0x%06llX", static_cast<long long>(number.as_integer()));
        text = digits;
    } else if (const double value = number_of(agent.heap, number); std::isfinite(value)) {
        text = positional_text(value);
    } else {
        text = std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf";
    }
    return agent.throw_range_error(text + " is not a valid code point");
}

/// 22.1.2.2 String.fromCodePoint ( ...codePoints )
ThrowOr<> from_code_point(Agent& agent, Value, Arguments arguments, Gc gc) {
    TextBuilder text;
    for (std::uint32_t i = 0; i < arguments.size(); ++i) {
        const double point = TRY(ToNumber(agent, arguments[i], gc));
        if (!(point >= 0 && point <= 0x10FFFF && point == std::trunc(point)))
            return refuse_code_point(agent, make_number(agent.heap, point),
                                     arguments.size() == 1 && arguments[0].is_integer());
        std::string encoded;
        quillmere::utf::append(encoded, static_cast<char32_t>(point));
        text.add(encoded);
    }
    return text.finish(agent);
}

/// 22.1.2.4 String.raw ( template, ...substitutions )
ThrowOr<> raw(Agent& agent, Value, Arguments arguments, Gc gc) {
    const Object cooked = TRY(ToObject(agent, arguments[0]));
    const Scoped literals(agent, TRY(ToObject(agent, TRY(Get(agent, cooked, "raw", gc)))));
    const double count = TRY(LengthOfArrayLike(agent, *literals, gc));
    const Arguments substitutions = arguments.from(1);
    TextBuilder text;
    for (double i = 0; i < count; ++i) {
        const Value literal = TRY(Get(agent, *literals, PropertyKey::integer(static_cast<std::int64_t>(i)), gc));
        const String part = TRY(ToString(agent, literal, gc));
        text.add(text_of(agent, part));
        if (text.too_long()) break;
        if (i + 1 < count && i < substitutions.size()) {
            const String substitution = TRY(ToString(agent, substitutions[static_cast<std::uint32_t>(i)], gc));
            text.add(text_of(agent, substitution));
        }
    }
    return text.finish(agent);
}

constexpr BuiltinProperty properties[] = {
    {"fromCharCode", 1, from_char_code},
    {"fromCodePoint", 1, from_code_point},
    link("prototype", Intrinsic::StringPrototype, Attributes(0)),
    {"raw", 1, raw},
};

}

const BuiltinConstructor builtins::string{Intrinsic::String, "String", 1, construct, properties};

}
