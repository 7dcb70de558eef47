#pragma once

#include "engine/heap/scoped.h"
#include "engine/objects/shape.h"
#include "engine/values/throw_or.h"

namespace quor {

struct RealmRecord;

/// The code of a builtin function. `this_value` is good until the first call that takes `gc`; the arguments always are.
using NativeFunction = ThrowOr<> (*)(Agent&, Value this_value, Arguments, Gc);
/// What a builtin answers at once: it runs no script, throws nothing, and has no frame, so it doesn't ask for the running
/// function or realm. Word 0: call the function itself.
using QuickFunction = Value (*)(Agent&, Value this_value, Arguments);
/// The code of a builtin constructor. `new_target` is word 0 when it was called without `new`.
using NativeConstructor = ThrowOr<> (*)(Agent&, Value this_value, Arguments, Value new_target, Gc);

// Functions are objects whose own properties `length` and `name` stand in the record until a script touches them; then
// they move into the backing object, in this order (see engine/objects/exotic.h).

struct BuiltinFunctionHeapData {
    Index<ObjectRecord> backing_object;
    std::uint8_t length = 0;
    bool constructor = false;  // which of the two codes holds
    Index<RealmRecord> realm;
    Value name;  // a String or a Symbol; word 0: ""
    union {
        NativeFunction function = nullptr;
        NativeConstructor construct;
    };
    QuickFunction quick = nullptr;  // tried first, unless null
    Value data;                     // whatever the code keeps here, or word 0: see running_function()

    void for_each_handle(auto&& visit) { visit(backing_object), visit(realm), visit(name), visit(data); }
};

struct BoundFunctionHeapData {
    Index<ObjectRecord> backing_object;
    bool constructor = false;
    std::uint32_t argument_count = 0;
    Slots arguments;
    Object target;
    Value this_value, name, length;

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit(target), visit(this_value), visit(name), visit(length), visit.slots(arguments);
    }
};

/// What only some functions have: methods that use `super`, class constructors, functions named at run time.
struct ClassParts {
    Object home_object;
    Object fields;           // the function that initialises a new instance's fields; word 0: none
    Value name;              // word 0: the name in the FunctionCode
    Object private_methods;  // an object that has those of new instances; word 0: none

    void for_each_handle(auto&& visit) { visit(home_object), visit(fields), visit(name), visit(private_methods); }
};

/// A closure.
struct ECMAScriptFunctionHeapData {
    Index<ObjectRecord> backing_object;
    Index<FunctionCode> code;            // shared by all closures of one function node
    Slots environment;                   // where it was made
    Index<ObjectShape> construct_shape;  // of the objects that `new` makes while `prototype` stays; 0: not asked yet
    Value prototype;                     // the property `prototype`, always virtual. Word 0: none, or not looked at yet
    Index<ClassParts> parts;
    bool prototype_fixed = false;  // a script made the property `prototype` read-only

    void for_each_handle(auto&& visit) {
        visit(backing_object), visit(code), visit(construct_shape), visit(prototype), visit(parts);
        visit.environment(environment);
    }
};

/// A new builtin function of the running realm that is no constructor.
Object create_builtin_function(Agent& agent, NativeFunction code, std::uint8_t length, Value name, Value data = {});
/// A closure.
Object create_closure(Agent& agent, Index<FunctionCode> code, Slots environment);

}
