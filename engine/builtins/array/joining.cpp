// Array.prototype.join, toString and toLocaleString.

#include "engine/builtins/array/array.h"
#include "support/number_text.h"

namespace quor {

namespace {

/// Joins the texts that `add_text(result, k)` adds.
ThrowOr<> join_texts(Agent& agent, const Scoped<Object>& object, std::int64_t length, const String& separator,
                     auto&& add_text) {
    if (text_of(agent, separator).size() * static_cast<double>(length - 1) > max_string_bytes)
        return agent.throw_allocation_exception();  // whatever the elements are
    const Scoped between(agent, separator);
    TextBuilder result;
    for (std::int64_t k = 0; k < length; ++k) {
        if (k > 0) result.add(text_of(agent, *between));
        const std::size_t before = result.size();
        TRY(add_text(result, k));
        if (result.too_long()) break;
        if (result.size() > before) continue;
        const std::int64_t next = skip_holes(agent, *object, k + 1, length);
        const std::string_view text = text_of(agent, *between);
        for (std::int64_t hole = text.empty() ? next : k + 1; hole < next; ++hole) result.add(text);
        k = next - 1;
    }
    return result.finish(agent);
}

}

namespace array_builtins {

/// 23.1.3.18 Array.prototype.join ( separator )
ThrowOr<> join(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    TRY(agent.check_stack());
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const String separator = arguments[0].is_undefined() ? String(",") : TRY(ToString(agent, arguments[0], gc));
    const auto add_text = [&](TextBuilder& result, std::int64_t k) -> ThrowOr<void> {
        const Value element = TRY(read_element(agent, *object, k, gc));
        if (element.is_string()) {
            const String text(element);
            result.add(text_of(agent, text));
        } else if (element.is_integer()) {
            result.text() += quillmere::NumberText::of(element.as_integer());
        } else if (!element.is_nullish() && element != *object) {  // an Array that contains itself
            const String text = TRY(ToString(agent, element, gc));
            result.add(text_of(agent, text));
        }
        return {};
    };
    return join_texts(agent, object, length, separator, add_text);
}

/// 23.1.3.36 Array.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    Value method = TRY(Get(agent, *object, "join", gc));
    if (!is_callable(agent, method)) method = agent.realm()[Intrinsic::ObjectPrototypeToString];
    return Call(agent, method, *object, {}, gc);
}

/// 23.1.3.32 Array.prototype.toLocaleString ( )
ThrowOr<> to_locale_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    TRY(agent.check_stack());
    const Scoped object(agent, TRY(ToObject(agent, this_value)));
    const std::int64_t length = TRY(length_of(agent, *object, gc));
    const auto add_text = [&](TextBuilder& result, std::int64_t k) -> ThrowOr<void> {
        const Value element = TRY(read_element(agent, *object, k, gc));
        if (element.is_nullish()) return {};
        const Value localised = TRY(Invoke(agent, element, "toLocaleString", {}, gc));
        const String text = TRY(ToString(agent, localised, gc));
        result.add(text_of(agent, text));
        return {};
    };
    return join_texts(agent, object, length, String(", "), add_text);
}

}

}
