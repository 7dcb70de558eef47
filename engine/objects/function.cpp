#include "engine/objects/function.h"

#include "engine/execution/script.h"
#include "engine/objects/exotic.h"
#include "engine/objects/operations.h"

namespace quor {

Object create_builtin_function(Agent& agent, NativeFunction code, std::uint8_t length, Value name, Value data) {
    BuiltinFunctionHeapData function;
    function.function = code, function.length = length, function.name = name, function.data = data;
    function.realm = realm_index(agent);
    return keep_realm(agent, Object(agent.heap.make(function).word()));
}

Object create_closure(Agent& agent, Index<FunctionCode> code, Slots environment) {
    ECMAScriptFunctionHeapData function;
    function.code = code;
    function.environment = environment;
    const Object closure(agent.heap.make(function).word());
    const syntax::Function& node = *agent.heap[code].node;
    if (node.async || node.generator) {
        adopt_prototype(agent, closure,
                        agent.realm()[!node.generator ? Intrinsic::AsyncFunctionPrototype
                                      : node.async    ? Intrinsic::AsyncGeneratorFunctionPrototype
                                                      : Intrinsic::GeneratorFunctionPrototype]);
    }
    return keep_realm(agent, closure);
}

}
