// 27.3 to 27.7: generators, async generators and the prototypes of their functions. How they run on is in
// engine/bytecode/suspension.cpp and async_generators.cpp.

#include "engine/execution/generator.h"

#include "engine/execution/builtin_table.h"
#include "engine/execution/script.h"

namespace quor {

namespace {

/// 27.5.1.2 to 27.5.1.4: next, return and throw
template <Resume how>
ThrowOr<> resume(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return resume_generator(agent, this_value, how, arguments[0], gc);
}
/// 27.6.1.2 to 27.6.1.4
template <Resume how>
ThrowOr<> resume_async(Agent& agent, Value this_value, Arguments arguments, Gc gc) {
    return resume_async_generator(agent, this_value, how, arguments[0], gc);
}

/// 27.3.1.1 GeneratorFunction ( ...parameterArgs, bodyArg ) and its siblings
template <DynamicFunction kind>
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    return TRY(CreateDynamicFunction(agent, new_target, kind, arguments, gc));
}
constexpr BuiltinProperty generator_function_constructor[] = {
    link("prototype", Intrinsic::GeneratorFunctionPrototype, Attributes(0))};
constexpr BuiltinProperty async_generator_function_constructor[] = {
    link("prototype", Intrinsic::AsyncGeneratorFunctionPrototype, Attributes(0))};
constexpr BuiltinProperty async_function_constructor[] = {
    link("prototype", Intrinsic::AsyncFunctionPrototype, Attributes(0))};

constexpr BuiltinProperty generator_function_properties[] = {
    link("constructor", Intrinsic::GeneratorFunction, Configurable),
    link("prototype", Intrinsic::GeneratorPrototype, Configurable),
    tag("GeneratorFunction"),
};
constexpr BuiltinProperty generator_properties[] = {
    link("constructor", Intrinsic::GeneratorFunctionPrototype, Configurable),
    {"next", 1, resume<Resume::Next>, Intrinsic::GeneratorPrototypeNext},
    {"return", 1, resume<Resume::Return>},
    {"throw", 1, resume<Resume::Throw>},
    tag("Generator"),
};
constexpr BuiltinProperty async_generator_function_properties[] = {
    link("constructor", Intrinsic::AsyncGeneratorFunction, Configurable),
    link("prototype", Intrinsic::AsyncGeneratorPrototype, Configurable),
    tag("AsyncGeneratorFunction"),
};
constexpr BuiltinProperty async_generator_properties[] = {
    link("constructor", Intrinsic::AsyncGeneratorFunctionPrototype, Configurable),
    {"next", 1, resume_async<Resume::Next>},
    {"return", 1, resume_async<Resume::Return>},
    {"throw", 1, resume_async<Resume::Throw>},
    tag("AsyncGenerator"),
};
constexpr BuiltinProperty async_function_properties[] = {
    link("constructor", Intrinsic::AsyncFunction, Configurable),
    tag("AsyncFunction"),
};

}

const BuiltinObject builtins::generator_function_prototype{Intrinsic::GeneratorFunctionPrototype,
                                                           generator_function_properties, Intrinsic::FunctionPrototype};
const BuiltinObject builtins::generator_prototype{Intrinsic::GeneratorPrototype, generator_properties,
                                                  Intrinsic::IteratorPrototype};
const BuiltinObject builtins::async_generator_function_prototype{
    Intrinsic::AsyncGeneratorFunctionPrototype, async_generator_function_properties, Intrinsic::FunctionPrototype};
const BuiltinObject builtins::async_generator_prototype{Intrinsic::AsyncGeneratorPrototype, async_generator_properties,
                                                        Intrinsic::AsyncIteratorPrototype};
const BuiltinObject builtins::async_function_prototype{Intrinsic::AsyncFunctionPrototype, async_function_properties,
                                                       Intrinsic::FunctionPrototype};

const BuiltinConstructor builtins::generator_function{
    Intrinsic::GeneratorFunction,   "GeneratorFunction", 1, construct<DynamicFunction::Generator>,
    generator_function_constructor, Intrinsic::Function};
const BuiltinConstructor builtins::async_generator_function{
    Intrinsic::AsyncGeneratorFunction,    "AsyncGeneratorFunction", 1, construct<DynamicFunction::AsyncGenerator>,
    async_generator_function_constructor, Intrinsic::Function};
const BuiltinConstructor builtins::async_function{
    Intrinsic::AsyncFunction,   "AsyncFunction",    1, construct<DynamicFunction::Async>,
    async_function_constructor, Intrinsic::Function};

}
