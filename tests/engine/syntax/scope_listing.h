#pragma once

#include <string>

#include "engine/syntax/parse.h"

namespace quor::syntax {

/// The scopes of a source as text:
///
///     function/4{a:r1 b:e0? arrow/1{}}
///
/// is a function of 4 registers with `a` in register 1 and `b` in slot 0 of its environment, which it enters before the
/// arrow function. Also `m0` (module) and `global`. Behind a binding: `?` is read where it may be uninitialised, `!`
/// where it surely is; `*` some reference is looked up by name; `=` written later on.
std::string list_scopes(const ParsedSource& source);

}
