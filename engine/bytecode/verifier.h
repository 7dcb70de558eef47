#pragma once

#include <string>

#include "engine/bytecode/code.h"

namespace quor {

/// Walks finished code: every register, constant, closure and target must exist, and targets must be the start of an
/// instruction. Answers what is wrong, or "".
std::string verify(const Code& code);

}
