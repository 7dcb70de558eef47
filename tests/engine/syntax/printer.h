#pragma once

#include <string>

#include "engine/syntax/parse.h"

namespace quor::syntax {

/// The tree as JavaScript: shows what TypeScript and JSX have become. Comments are gone, the layout is plain.
std::string print(const ParsedSource& source);

}
