#pragma once

#include "engine/bytecode/code.h"
#include "engine/execution/agent.h"

namespace quor {

/// Parses and runs a script in the running realm. A syntax error is thrown as SyntaxError.
ThrowOr<> evaluate_script(Agent& agent, std::string_view code, std::string name, Gc gc);

/// 19.2.1.1 PerformEval. A direct one sees the names of the running code.
ThrowOr<> PerformEval(Agent& agent, Value x, bool strict_caller, bool direct, Gc gc);

/// Takes a parsed source into the heap; answers its program. `module`: word 0 for scripts.
Index<FunctionCode> add_source(Agent& agent, std::shared_ptr<const syntax::ParsedSource> parsed, std::string name,
                               Index<RealmRecord> realm, Word module);

/// The running realm.
Index<RealmRecord> realm_index(Agent& agent);

}
