#pragma once

#include "runtime/op.h"
#include "support/error.h"

namespace quillmere {

/// The error that is on its way, as reports show it.
CoreError take_thrown(Agent& agent, ErrorKind kind, Gc gc);
/// The same for a value that a promise was rejected with.
CoreError describe_rejection(Agent& agent, Value reason, ErrorKind kind, Gc gc);

/// "server.js:3:15": where an error was made. Empty if it is none, or if no script had a part in it.
std::string place_of(Agent& agent, Value error);

}
