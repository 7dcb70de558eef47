// 20.2.1 The Function Constructor, and what the constructors of generators and async functions share with it

#include "engine/bytecode/operations.h"
#include "engine/execution/builtin_table.h"
#include "engine/execution/host_hooks.h"
#include "engine/execution/script.h"
#include "engine/objects/object.h"
#include "engine/values/convert.h"

namespace quor {

ThrowOr<Object> CreateDynamicFunction(Agent& agent, Value new_target_, DynamicFunction kind, Arguments arguments,
                                      Gc gc) {
    const Scoped new_target(agent, new_target_ ? Object(new_target_) : agent.running_function());
    TRY(agent.host.ensure_can_compile_strings(agent));
    std::string parameters, body;
    for (std::uint32_t i = 0; i < arguments.size(); ++i) {
        const String part = TRY(ToString(agent, arguments[i], gc));
        if (i + 1 == arguments.size()) {
            body = text_of(agent, part);
        } else {
            if (i) parameters += ',';
            parameters += text_of(agent, part);
        }
    }

    demand_tree(agent, body.size() + parameters.size());
    const bool async = kind == DynamicFunction::Async || kind == DynamicFunction::AsyncGenerator;
    const bool generator = kind == DynamicFunction::Generator || kind == DynamicFunction::AsyncGenerator;
    std::shared_ptr<const syntax::ParsedSource> parsed = syntax::parse(body, {.goal = syntax::Goal::FunctionParts,
                                                                              .parameters = parameters,
                                                                              .async = async,
                                                                              .generator = generator,
                                                                              .stack_limit = agent.native_stack_limit});
    if (!parsed->diagnostics.empty()) return throw_diagnostic(agent, *parsed, "");

    constexpr Intrinsic prototypes[] = {Intrinsic::FunctionPrototype, Intrinsic::GeneratorFunctionPrototype,
                                        Intrinsic::AsyncFunctionPrototype, Intrinsic::AsyncGeneratorFunctionPrototype};
    const Scoped prototype(agent,
                           TRY(GetPrototypeFromConstructor(agent, *new_target, prototypes[std::size_t(kind)], gc)));
    // The program is one function expression: its value is the function.
    const Index<FunctionCode> program = add_source(agent, std::move(parsed), "function", realm_index(agent), Word());
    const Scoped function(agent, Object(TRY(run_program(agent, program, Slots(), undefined, gc))));
    name_function(agent, *function, builtin("anonymous"));
    adopt_prototype(agent, *function, *prototype);
    return *function;
}

namespace {

/// 20.2.1.1 Function ( ...parameterArgs, bodyArg )
ThrowOr<> construct(Agent& agent, Value, Arguments arguments, Value new_target, Gc gc) {
    return CreateDynamicFunction(agent, new_target, DynamicFunction::Normal, arguments, gc);
}

constexpr BuiltinProperty properties[] = {link("prototype", Intrinsic::FunctionPrototype, Attributes(0))};

}

const BuiltinConstructor builtins::function{Intrinsic::Function, "Function", 1, construct, properties};

}
