// 22.1.1 The String Constructor

#include <charconv>

#include "engine/execution/builtin_table.h"
#include "engine/objects/object.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"
#include "support/utf.h"

namespace quor {

namespace {

/// 22.1.1.1 String ( value )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    const Value value = arguments[0];
    if (!new_target && value.is_symbol()) return make_string(agent, display_text(agent, value));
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

/// The RangeError for what is no code point. A single Integer is shown in decimal, others as 64 bits in hexadecimal.
Threw refuse_code_point(Agent& agent, Value number, bool single) {
    char text[400];
    if (number.is_integer()) {
        const auto integer = static_cast<long long>(number.as_integer());
        std::snprintf(text, sizeof text, single ? "%lld" : "0x%06llX", integer);
    } else if (const double value = number_of(agent.heap, number); std::isfinite(value)) {
        *std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr = 0;
    } else {
        std::snprintf(text, sizeof text, "%s", std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf");
    }
    return agent.throw_range_error(std::string(text) + " is not a valid code point");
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
