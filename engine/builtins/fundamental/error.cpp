// 20.5 Error Objects

#include "engine/execution/builtin_table.h"
#include "engine/execution/iteration.h"
#include "engine/objects/array.h"
#include "engine/objects/object.h"
#include "engine/objects/primitive_object.h"
#include "engine/values/convert.h"

namespace quor {

namespace {

struct ErrorKind {
    Intrinsic constructor, prototype;
};
constexpr ErrorKind kinds[] = {
    // by ErrorType
    {Intrinsic::Error, Intrinsic::ErrorPrototype},
    {Intrinsic::AggregateError, Intrinsic::AggregateErrorPrototype},
    {Intrinsic::EvalError, Intrinsic::EvalErrorPrototype},
    {Intrinsic::RangeError, Intrinsic::RangeErrorPrototype},
    {Intrinsic::ReferenceError, Intrinsic::ReferenceErrorPrototype},
    {Intrinsic::SyntaxError, Intrinsic::SyntaxErrorPrototype},
    {Intrinsic::TypeError, Intrinsic::TypeErrorPrototype},
    {Intrinsic::URIError, Intrinsic::URIErrorPrototype},
};

ThrowOr<Object> make_error(Agent& agent, ErrorType type, Value message, Value options, Value new_target, Gc gc) {
    const Scoped given_message(agent, message), given_options(agent, options);
    const Object target = new_target ? Object(new_target) : agent.running_function();
    const Scoped prototype(agent,
                           TRY(GetPrototypeFromConstructor(agent, target, kinds[std::size_t(type)].prototype, gc)));
    Scoped<Value> text(agent, {}), cause(agent, {});
    if (!given_message->is_undefined()) text = TRY(ToString(agent, *given_message, gc));
    if (given_options->is_object() && TRY(HasProperty(agent, Object(*given_options), "cause", gc))) {
        cause = TRY(Get(agent, Object(*given_options), "cause", gc));
    }
    ErrorHeapData record;
    record.type = type, record.message = *text, record.cause = *cause;
    // A class that extends Error has a constructor: `new` stands where that was called.
    record.place = agent.place(true);
    const Object error(agent.heap.make(record).word());
    adopt_prototype(agent, error, *prototype);
    return error;
}

/// 20.5.1.1 Error ( message [ , options ] ), and 20.5.6.1.1 NativeError
template <ErrorType type>
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    return make_error(agent, type, arguments[0], arguments[1], new_target, gc);
}

/// 20.5.7.1.1 AggregateError ( errors, message [ , options ] )
ThrowOr<> construct_aggregate(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    const Scoped error(agent,
                       TRY(make_error(agent, ErrorType::AggregateError, arguments[1], arguments[2], new_target, gc)));
    ScopedList<> errors(agent);
    TRY(for_of(
        agent, arguments[0], [&](Value item) -> ThrowOr<bool> { return errors.push_back(item), true; }, gc));
    const Object list = create_array(agent, errors.span());
    TRY(DefinePropertyOrThrow(agent, *error, "errors", PropertyDescriptor::data(list, HiddenAttributes), gc));
    return *error;
}

/// 20.5.3.4 Error.prototype.toString ( )
ThrowOr<> to_string(Agent& agent, Value this_value, Arguments, Gc gc) {
    if (!this_value.is_object()) return agent.throw_type_error("'this' is not an object");
    const Scoped object(agent, Object(this_value));
    const auto read = [&](PropertyKey key, std::string_view otherwise) -> ThrowOr<String> {
        const Value value = TRY(Get(agent, *object, key, gc));
        return value.is_undefined() ? ThrowOr<String>(String(otherwise)) : ToString(agent, value, gc);
    };
    const Scoped name(agent, TRY(read("name", "Error")));
    const String message = TRY(read("message", ""));
    if (text_of(agent, *name).empty()) return message;
    if (text_of(agent, message).empty()) return *name;
    TextBuilder text;
    text.add(text_of(agent, *name));
    text.add(": ");
    text.add(text_of(agent, message));
    return text.finish(agent);
}

constexpr BuiltinProperty error_prototype_properties[] = {
    link("constructor", Intrinsic::Error),
    text("message", ""),
    text("name", "Error"),
    {"toString", 0, to_string},
};
constexpr BuiltinProperty error_properties[] = {link("prototype", Intrinsic::ErrorPrototype, Attributes(0))};

}

const BuiltinObject builtins::error_prototype{Intrinsic::ErrorPrototype, error_prototype_properties};
const BuiltinConstructor builtins::error{Intrinsic::Error, "Error", 1, construct<ErrorType::Error>, error_properties};

#define NATIVE_ERROR(Name, variable, length, code)                                                                   \
    static constexpr BuiltinProperty variable##_prototype_properties[] = {link("constructor", Intrinsic::Name),      \
                                                                          text("message", ""), text("name", #Name)}; \
    static constexpr BuiltinProperty variable##_properties[] = {                                                     \
        link("prototype", Intrinsic::Name##Prototype, Attributes(0))};                                               \
    const BuiltinObject builtins::variable##_prototype{Intrinsic::Name##Prototype, variable##_prototype_properties,  \
                                                       Intrinsic::ErrorPrototype};                                   \
    const BuiltinConstructor builtins::variable{Intrinsic::Name,       #Name,           length, code,                \
                                                variable##_properties, Intrinsic::Error};

NATIVE_ERROR(EvalError, eval_error, 1, construct<ErrorType::EvalError>)
NATIVE_ERROR(RangeError, range_error, 1, construct<ErrorType::RangeError>)
NATIVE_ERROR(ReferenceError, reference_error, 1, construct<ErrorType::ReferenceError>)
NATIVE_ERROR(SyntaxError, syntax_error, 1, construct<ErrorType::SyntaxError>)
NATIVE_ERROR(TypeError, type_error, 1, construct<ErrorType::TypeError>)
NATIVE_ERROR(URIError, uri_error, 1, construct<ErrorType::URIError>)
NATIVE_ERROR(AggregateError, aggregate_error, 2, construct_aggregate)

}
