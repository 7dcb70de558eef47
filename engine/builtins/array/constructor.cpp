// 23.1.1 The Array Constructor

#include "engine/builtins/array/array.h"
#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"

namespace quor {

namespace {

/// 23.1.1.1 Array ( ...values )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    const Object target = new_target ? Object(new_target) : agent.running_function();
    const Scoped prototype(agent, TRY(GetPrototypeFromConstructor(agent, target, Intrinsic::ArrayPrototype, gc)));
    Object made;
    if (arguments.size() == 1 && arguments[0].is_number()) {
        const double length = number_of(agent.heap, arguments[0]);
        if (!(length >= 0 && length <= 0xFFFFFFFF && length == std::floor(length)))
            return agent.throw_range_error("Invalid array length");
        made = MUST(ArrayCreate(agent, length));
    } else {
        made = create_array(agent, arguments.span());
    }
    adopt_prototype(agent, made, *prototype);
    return made;
}

/// Construct ( constructor, « length » ), or an Array when the receiver is no constructor.
ThrowOr<Object> construct_from(Agent& agent, Value constructor, std::optional<std::int64_t> length, Gc gc) {
    if (!is_constructor(agent, constructor) || constructor == agent.realm()[Intrinsic::Array])
        return ArrayCreate(agent, static_cast<double>(length.value_or(0)));
    if (!length) return Construct(agent, Object(constructor), {}, {}, gc);
    const Value argument = make_number(agent.heap, *length);
    return Construct(agent, Object(constructor), {&argument, 1}, {}, gc);
}

/// 23.1.2.1 Array.from ( items [ , mapper [ , thisArg ] ] )
ThrowOr<> from(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped constructor(agent, this_value);
    const bool mapping = !arguments[1].is_undefined();
    if (mapping && !is_callable(agent, arguments[1]))
        return agent.throw_type_error("The map function of Array.from is not callable");
    const auto mapped = [&](Value value, std::int64_t k) -> ThrowOr<> {
        return mapping ? Call(agent, arguments[1], arguments[2], {value, Value::integer(k)}, gc) : ThrowOr<>(value);
    };
    const Scoped method(agent, TRY(GetMethod(agent, arguments[0], WellKnownSymbol::Iterator, gc)));
    if (!method->is_undefined()) {
        const Scoped made(agent, TRY(construct_from(agent, *constructor, {}, gc)));
        const bool plainly = iterates_plainly(agent, arguments[0]);
        Scoped record(agent, TRY(plainly ? GetIterator(agent, arguments[0], gc)
                                         : GetIteratorFromMethod(agent, arguments[0], *method, gc)));
        if (!plainly && !is_callable(agent, record->next)) return agent.throw_type_error("Not a callable object");
        for (std::int64_t k = 0;; ++k) {
            const std::optional<Value> value = TRY(IteratorStepValue(agent, record, gc));
            if (!value) {
                TRY(set_length(agent, *made, k, gc));
                return *made;
            }
            const auto add = [&]() -> ThrowOr<void> {
                const Value element = TRY(mapped(*value, k));
                return create_element(agent, *made, k, element, gc);
            };
            if (add().threw()) return close_after_throw(agent, record, gc);
        }
    }
    const Scoped source(agent, TRY(ToObject(agent, arguments[0])));
    const std::int64_t length = TRY(length_of(agent, *source, gc));
    const Scoped made(agent, TRY(construct_from(agent, *constructor, length, gc)));
    for (std::int64_t k = 0; k < length; ++k) {
        const Value element = TRY(read_element(agent, *source, k, gc));
        const Value value = TRY(mapped(element, k));
        TRY(create_element(agent, *made, k, value, gc));
    }
    TRY(set_length(agent, *made, length, gc));
    return *made;
}

/// 23.1.2.2 Array.isArray ( arg )
ThrowOr<> is_array(Agent& agent, Value, Arguments arguments, Gc) { return boolean(TRY(IsArray(agent, arguments[0]))); }
Value is_array_quickly(Agent&, Value, Arguments arguments) {
    return arguments[0].tag() == Tag::Proxy ? Value() : boolean(arguments[0].tag() == Tag::Array);
}

/// 23.1.2.3 Array.of ( ...items )
ThrowOr<> of(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    const Scoped made(agent, TRY(construct_from(agent, this_value, arguments.size(), gc)));
    for (std::uint32_t k = 0; k < arguments.size(); ++k) TRY(create_element(agent, *made, k, arguments[k], gc));
    TRY(set_length(agent, *made, arguments.size(), gc));
    return *made;
}

constexpr BuiltinProperty properties[] = {
    {"from", 1, from}, {"isArray", 1, is_array, is_array_quickly},
    {"of", 0, of},     link("prototype", Intrinsic::ArrayPrototype, Attributes(0)),
    species(),
};

}

const BuiltinConstructor builtins::array{Intrinsic::Array, "Array", 1, construct, properties};

}
