#pragma once

#include "runtime/op.h"
#include "support/error.h"

namespace quillmere {

/// What was thrown, perhaps into a promise, as reports show it.
CoreError describe_thrown(Agent& agent, Value value, ErrorKind kind, Gc gc);
/// The same for what is on its way.
CoreError take_thrown(Agent& agent, ErrorKind kind, Gc gc);

/// "server.js:3:15": where an error was made. Other values have a place only while they are the last that was thrown.
/// Empty: none is known.
std::string place_of(Agent& agent, Value value);

}
