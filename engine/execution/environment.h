#pragma once

// An environment is a slot array: slot 0 names the outer one, the others are the variables, word 0 until initialised.
// The compiler knows (hops, slot) of every name, so environments need no names, except where `with` or a direct eval
// may ask by name: there slot 1 holds the ScopeInfo.

#include "engine/heap/heap.h"
#include "engine/heap/scoped.h"
#include "engine/values/property_key.h"
#include "engine/values/throw_or.h"

namespace quor {

class Agent;

enum class EnvironmentKind : std::uint8_t {
    Plain,  // slots from 1 on
    Named,  // slot 1: {source code, scope id}; slot 2: an object with the names that a sloppy eval added, or word 0;
            // then the variables
    With,   // slot 1: the object
};

/// The word in slot 0: the outer environment, and this one's kind in bits 8 to 15.
constexpr Word environment_header(Slots outer, EnvironmentKind kind) {
    return Word::from_bits(std::uint64_t{outer.number()} << 32 | std::uint64_t(kind) << 8 |
                           std::uint64_t(Tag::Environment));
}
inline Slots outer_environment(const Heap& heap, Slots environment) { return Slots(heap.slots[environment]->index()); }
inline EnvironmentKind environment_kind(const Heap& heap, Slots environment) {
    return static_cast<EnvironmentKind>(heap.slots[environment]->bits() >> 8 & 0xFF);
}
/// What slot 1 of a Named environment holds: the scope whose names its variables have.
constexpr Value scope_info(std::uint32_t source_code, std::uint32_t scope) {
    return Value::from_bits(std::uint64_t{source_code} << 32 | std::uint64_t{scope} << 8 |
                            std::uint64_t(Tag::SourceCode));
}
constexpr std::uint32_t scope_of(Value info) { return info.bits() >> 8 & 0xFFFFFF; }

/// What the slot of an import holds: the environment of the exporting module and the variable's slot there.
constexpr Word import_reference(Slots environment, std::uint32_t slot) {
    return Word::from_bits(std::uint64_t{environment.number()} << 32 | std::uint64_t{slot} << 8 |
                           std::uint64_t(Tag::Environment));
}
constexpr std::uint32_t imported_slot(Word reference) {
    return static_cast<std::uint32_t>(reference.bits() >> 8 & 0xFFFFFF);
}
/// The first slot that holds a variable.
constexpr std::uint32_t first_variable(bool named) { return named ? 3 : 1; }

/// TypeError or ReferenceError for a binding that is not initialised, worded by what it is.
Threw throw_uninitialised(Agent& agent, PropertyKey name);

}
