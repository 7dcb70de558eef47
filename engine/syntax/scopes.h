#pragma once

// What the scope analysis says about names. The compiler decides nothing about bindings itself.
//
// - Look at Symbol::home before Symbol::slot. In a module, names that only its own body uses have Home::Stack, all
//   others and every import and function Home::Module. A script's top-level names have Home::Global; its scope enters
//   an environment only for a hidden `this`.
// - `this`, `new.target` and `super`: symbol 0 is the frame's own, or with `dynamic` (direct eval) found by name.
//   When a derived constructor has a `this_symbol`, all its `this` refer to it, and `super()` initialises it.
// - The right side of `for (let x of ...)` stands in the loop's scope, the heritage of a class in the class's scope:
//   both see the names uninitialised.
// - Sloppy eval code: its `var`s and functions are symbols of the Eval scope with Home::Global. They are made in the
//   variable environment of the code around, and found there by name (`dynamic`).
// - `arguments` and a function's own name are symbols only where they are used.

#include "engine/syntax/tree.h"

namespace quor::syntax {

// clang-format off
enum class SymbolKind : std::uint8_t {
    Var, Let, Const, Class, Function, Parameter, CatchParameter, Import, ClassSelf, FunctionSelf,
    PrivateName,  // "#x": bound in the class's scope like any constant, its value is the private name
    Hidden,       // `this`, `new.target`, active function, computed field keys
};

/// Where a binding lives.
// clang-format on

enum class Home : std::uint8_t {
    Stack,        // `slot` is a register of the function's frame: 0 is `this`, then parameters, then locals
    Environment,  // `slot` of the environment that its scope enters
    Module,       // like Environment, in the module's environment; imports refer to another module's
    Global,       // a script's top-level name
};

struct Symbol {
    NameId name;
    SymbolKind kind;
    Home home = Home::Stack;
    bool written = false;  // after its initialisation
    bool exported = false;
    bool needs_hole = false;  // some read checks for "uninitialised": the slot starts as word 0
    // What its references are like: is there any, and are some of them checked, always too early, found by name?
    bool referenced = false, checked = false, early = false, dynamic = false;
    std::uint32_t slot = 0;
    ScopeId scope = 0;
    Span declaration;
};

enum class ScopeKind : std::uint8_t {
    Script,
    Module,
    Eval,
    Function,
    Arrow,
    Parameters,
    Block,
    Loop,
    Switch,
    Catch,
    Class,
    With,
    StaticBlock,
    Fields,
};

struct Scope {
    ScopeId parent = 0;
    ScopeKind kind;
    bool strict = false;
    bool direct_eval = false;  // a direct eval stands in it or further in: all its names have Home::Environment
    bool dynamic = false;      // names may appear at run time: `with`, or a sloppy direct eval in a function
    bool named = false;        // its names may be asked for at run time: a direct eval, or a reference through a `with`
    FunctionId function = 0;   // the function whose frame it belongs to
    std::uint32_t free_register = 0;      // the first one behind its locals and those of the scopes around
    std::uint32_t environment_slots = 0;  // 0: enters no environment (a dynamic scope enters one all the same)
    std::span<const SymbolId> symbols;    // source order
    std::span<const FunctionDeclaration* const>
        functions;  // to initialise at entry: source order, the last of equal names

    bool enters_environment() const { return environment_slots > 0 || dynamic; }
};

}
