#pragma once

#include <unordered_map>

#include "engine/execution/agent.h"
#include "engine/objects/shape.h"

namespace quor {

enum class Intrinsic : std::uint8_t {
    None,
#define INTRINSIC(name) name,
#include "engine/execution/intrinsics.def"
    Count
};

/// ECMA-262's Realm Record. Realms live as long as their agent and never move.
struct RealmRecord {
    static constexpr bool knows_its_address = true;  // see Pool
    std::array<Value, std::size_t(Intrinsic::Count)> intrinsics;
    Object global_object;
    /// Top-level let, const and class of all scripts: an object without prototype whose own shape grows. Word 0 as a
    /// value: not initialised; constants are not Writable.
    Index<ObjectRecord> global_lexicals;
    /// Moves on when a global name appears, disappears or changes its attributes: sites of global names count only
    /// while it stays.
    std::uint32_t global_epoch = 1;
    Index<ObjectShape> object_shape;           // of plain objects without properties
    Index<ObjectShape> iterator_result_shape;  // of {value, done}
    Index<ObjectShape> match_shape;            // of the Arrays that matches are; 0: not made yet
    /// Of the objects `arguments`, by their number of arguments. 0: not made yet.
    std::array<Index<ObjectShape>, 8> arguments_shapes{};
    Value arguments_callee;  // their accessor `callee`, which they share; word 0: not made yet
    /// By tag: the shapes that stand for primitives, and for objects without properties of their own, when properties
    /// are looked up. 0: not asked yet. See engine/objects/inline_cache.h.
    std::array<Index<ObjectShape>, 256> bare_shapes{};
    /// While it is the agent's prototype epoch, nobody has changed how Arrays iterate, see iterates_plainly().
    std::uint32_t plain_iteration_epoch = 0;
    std::unordered_map<std::string, Word> loaded_modules;

    Object operator[](Intrinsic which) const { return Object(intrinsics[std::size_t(which)]); }
    void for_each_handle(auto&& visit) {
        for (Value& intrinsic : intrinsics) visit(intrinsic);
        visit(global_object), visit(global_lexicals), visit(object_shape), visit(iterator_result_shape);
        visit(match_shape), visit(arguments_callee);
        for (Index<ObjectShape>& shape : arguments_shapes) visit(shape);
        for (Index<ObjectShape>& shape : bare_shapes) visit(shape);
        for (auto& [request, module] : loaded_modules) visit(module);
    }
};

/// The builtin that a global name of ECMA-262 begins with; word 0: there is none.
Value builtin_named(const RealmRecord& realm, std::string_view name);

/// A realm with its intrinsics, its global object and the standard's global properties.
Index<RealmRecord> create_realm(Agent& agent);

}
