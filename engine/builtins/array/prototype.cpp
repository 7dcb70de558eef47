// 23.1.3 Properties of the Array Prototype Object

#include "engine/builtins/array/array.h"
#include "engine/execution/builtin_table.h"

namespace quor {

namespace {

using namespace array_builtins;

constexpr BuiltinProperty properties[] = {
    {"at", 1, at},
    {"concat", 1, concat},
    link("constructor", Intrinsic::Array),
    {"copyWithin", 2, copy_within},
    {"entries", 0, entries},
    {"every", 1, every},
    {"fill", 1, fill},
    {"filter", 1, filter},
    {"find", 1, find},
    {"findIndex", 1, find_index},
    {"findLast", 1, find_last},
    {"findLastIndex", 1, find_last_index},
    {"flat", 0, flat},
    {"flatMap", 1, flat_map},
    {"forEach", 1, for_each},
    {"includes", 1, includes},
    {"indexOf", 1, index_of},
    {"join", 1, join},
    {"keys", 0, keys},
    {"lastIndexOf", 1, last_index_of},
    {"map", 1, map},
    {"pop", 0, pop, pop_quickly},
    {"push", 1, push, push_quickly},
    {"reduce", 1, reduce},
    {"reduceRight", 1, reduce_right},
    {"reverse", 0, reverse},
    {"shift", 0, shift, shift_quickly},
    {"slice", 2, slice},
    {"some", 1, some},
    {"sort", 1, sort, Intrinsic::ArrayPrototypeSort},
    {"splice", 2, splice},
    {"toLocaleString", 0, to_locale_string},
    {"toReversed", 0, to_reversed},
    {"toSorted", 1, to_sorted},
    {"toSpliced", 2, to_spliced},
    {"toString", 0, to_string, Intrinsic::ArrayPrototypeToString},
    {"unshift", 1, unshift},
    {"values", 0, values, Intrinsic::ArrayPrototypeValues},
    {"with", 2, with},
    same_as("[Symbol.iterator]", Intrinsic::ArrayPrototypeValues),
    link("[Symbol.unscopables]", Intrinsic::ArrayPrototypeUnscopables, Configurable),
};

constexpr BuiltinProperty unscopables[] = {
    marker("at"),         marker("copyWithin"), marker("entries"),   marker("fill"),
    marker("find"),       marker("findIndex"),  marker("findLast"),  marker("findLastIndex"),
    marker("flat"),       marker("flatMap"),    marker("includes"),  marker("keys"),
    marker("toReversed"), marker("toSorted"),   marker("toSpliced"), marker("values"),
};

}

const BuiltinObject builtins::array_prototype{Intrinsic::ArrayPrototype, properties};
const BuiltinObject builtins::array_unscopables{Intrinsic::ArrayPrototypeUnscopables, unscopables, Intrinsic::None};

}
